import type { EffectiveConfigurationRevision } from '../../repositories/managed-policy.ts';
import { GatewayAuthorityChangedError } from '../errors.ts';

/** The backend's word on which policy holds for a member, and on how often capabilities were revoked. */
export type Revision = EffectiveConfigurationRevision;

const AUTHORITY_RACE_ATTEMPTS = 3;

export function sameEpochs(left: Revision, right: Revision): boolean {
  return (
    left.sourcePolicyEpoch === right.sourcePolicyEpoch &&
    left.organizationCapabilityRevocationEpoch === right.organizationCapabilityRevocationEpoch &&
    left.userCapabilityRevocationEpoch === right.userCapabilityRevocationEpoch
  );
}

/** For two revisions of one member; the catalogue refuses any other's. */
export function sameAuthority(left: Revision, right: Revision): boolean {
  return (
    left.revision === right.revision &&
    left.searchAvailable === right.searchAvailable &&
    sameEpochs(left, right)
  );
}

/** Tries again when the policy changed between two reads that must agree. */
export async function retryAuthorityRace<Value>(read: () => Promise<Value>): Promise<Value> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await read();
    } catch (error) {
      const raced = error instanceof GatewayAuthorityChangedError && error.reason === 'authority-raced';
      if (!raced || attempt === AUTHORITY_RACE_ATTEMPTS) throw error;
    }
  }
}
