/*
 * Records that a member has finished the onboarding or has seen a release, as a yes-or-no state
 * under a namespace and key in the organization's scope. One service class serves both cases, and
 * the milestone given to its constructor decides which record it works on. Loading reads that one
 * record, while completing may write several, because finishing the onboarding also marks the
 * known releases as seen.
 */
import type { ProductResult } from '../../contracts/product/result.ts';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import {
  isWhatsNewReleaseId,
  parseMemberOnboardingState,
  whatsNewReleaseIds,
  type MemberOnboardingScope,
  type MemberOnboardingState,
} from '../../contracts/product-api/member/scope.ts';
import type { DeviceStateCodec, SqliteDeviceStateRepository } from '../../local-data/device-state.ts';
import type { CloudProductContext } from '../context/context.ts';
import { organizationRecord, readableRecord } from '../../local-data/device-records.ts';
import { recordsOf } from './member-records.ts';

/** Something that a member goes through once in each organization. */
interface Milestone {
  readonly namespace: string;
  readonly key: string;
}

const MEMBER_ONBOARDING: Milestone = {
  namespace: 'desktop-member-onboarding',
  key: 'daily-brief-v1',
};
/**
 * This must stand above the list of releases below, which is built while the module loads and
 * reads this name through whatsNewRelease.
 */
const WHATS_NEW_NAMESPACE = 'desktop-whats-new';

/**
 * The release name becomes part of the key, so item-chat is kept under release-item-chat. An
 * unknown name throws before an address can be made from it.
 */
export function whatsNewRelease(release: string): Milestone {
  if (!isWhatsNewReleaseId(release)) throw new TypeError('Unknown release');
  return { namespace: WHATS_NEW_NAMESPACE, key: `release-${release}` };
}

/** Nothing that a new member sees is news to them. */
const MEMBER_ONBOARDING_ALSO = whatsNewReleaseIds.map(whatsNewRelease);

const stateCodec: DeviceStateCodec<MemberOnboardingState> = {
  schemaVersion: 1,
  encode: ({ complete }) => ({ complete }),
  decode(value, version) {
    if (version !== 1) throw new TypeError('Unsupported member onboarding schema');
    return parseMemberOnboardingState(value);
  },
};

export class MemberOnboardingService {
  readonly #context: CloudProductContext;
  readonly #milestone: Milestone;

  constructor(context: CloudProductContext, milestone = MEMBER_ONBOARDING) {
    this.#context = context;
    this.#milestone = milestone;
  }

  load(member: MemberOnboardingScope): Promise<ProductResult<MemberOnboardingState>> {
    return this.#context.run(async () => {
      const { scope, records } = await recordsOf(this.#context, member);
      return { complete: isComplete(records, scope, this.#milestone) };
    });
  }

  complete(member: MemberOnboardingScope): Promise<ProductResult<MemberOnboardingState>> {
    return this.#context.run(async () => {
      const { scope, records } = await recordsOf(this.#context, member);
      const value = { complete: true };
      // A finished milestone returns before anything is written. Releases added later are thus not
      // marked as seen for a member who finished the onboarding earlier.
      if (isComplete(records, scope, this.#milestone)) return value;
      // The comparison is by identity: an equal copy of the onboarding milestone would not bring
      // the releases along.
      const also = this.#milestone === MEMBER_ONBOARDING ? MEMBER_ONBOARDING_ALSO : [];
      const updatedAt = this.#context.now();
      for (const milestone of [this.#milestone, ...also]) {
        // A release seen earlier keeps its record and the time it was seen.
        if (isComplete(records, scope, milestone)) continue;
        records.set({ ...addressOf(scope, milestone), value, updatedAt });
      }
      return value;
    });
  }
}

/** A record that cannot be read counts as none, and the next completion replaces it. */
function isComplete(
  records: SqliteDeviceStateRepository,
  scope: LocalDataScope,
  milestone: Milestone,
): boolean {
  return readableRecord(records, addressOf(scope, milestone))?.value.complete ?? false;
}

function addressOf(scope: LocalDataScope, { namespace, key }: Milestone) {
  return organizationRecord(scope, namespace, key, stateCodec);
}
