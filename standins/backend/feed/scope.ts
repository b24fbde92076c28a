import { sha256 } from '../../../main/support/digest.ts';
import { utcTime } from '../clock.ts';
import { type Context, assertMember } from '../procedures/procedure.ts';
import type { FeedCollection } from '../store/collections.ts';

export const CONTRACT_VERSION = 1;
export const PAGE_LIMIT = 20;

export interface StoredRecord {
  readonly collection: FeedCollection;
  readonly id: string;
  readonly organization_id: string;
  readonly revision: number;
  readonly updated_at: string;
  readonly payload: string;
}

/** The record form that all versions of the refresh protocol share. */
export const cacheRecord = (row: StoredRecord) => ({
  id: row.id,
  organizationId: row.organization_id,
  payload: JSON.parse(row.payload) as unknown,
  revision: row.revision,
  updatedAt: utcTime(Date.parse(row.updated_at)),
});

/** The scope of a reply, once it is sure that the member belongs to the organization. */
export function scopeOf(context: Context, organizationId: string) {
  assertMember(context, organizationId);
  return { accountId: context.caller.id, organizationId };
}

/**
 * Tells the desktop when its copy as a whole is worthless: after this database was made anew, or when the member gained
 * or lost sight of records that did not change themselves.
 */
export function fingerprintsOf({ caller, store, databaseId }: Context, organizationId: string) {
  const epoch = store.database.get<{ epoch: number }>(
    'SELECT epoch FROM access_epochs WHERE organization_id = :organizationId AND user_id = :userId',
    { organizationId, userId: caller.id },
  )?.epoch;
  return {
    library: sha256([databaseId, 'library', organizationId].join('/')),
    organization: sha256([databaseId, organizationId, caller.id, epoch ?? 0].join('/')),
  };
}
