import type { LocalDataScope } from '../contracts/cloud/local-data.ts';
import type { DeviceAccess, DeviceData } from '../local-data/device-records.ts';
import { sha256 } from '../support/digest.ts';

export function isSameId(left: string, right: string): boolean {
  return left.toLowerCase() === right.toLowerCase();
}

/** The open local data, which must be that of the organization when one is named. */
export function activeAccess(
  { access }: DeviceData,
  Refusal: new (code: 'not_active' | 'permission_denied') => Error,
  organizationId?: string,
): DeviceAccess {
  if (access === null) throw new Refusal('not_active');
  if (organizationId !== undefined && !isSameId(organizationId, access.scope.organizationId)) {
    throw new Refusal('permission_denied');
  }
  return access;
}

/** Keeps one member's files apart from another's, and tells nobody whose they are. */
export function scopeFolderName({ accountId, organizationId }: LocalDataScope): string {
  return sha256(JSON.stringify([accountId, organizationId]));
}
