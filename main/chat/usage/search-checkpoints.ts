/*
 * Keeps resumable search positions on the device, one record for each pair of session and
 * operation. A request without a checkpoint or an expected revision reads; one with both saves,
 * and must name the revision it continues from. Expired records are removed when they are met, by
 * a read, a save or the search for room, so no timer is needed.
 */
import { isDeepStrictEqual } from 'node:util';
import { z } from 'zod';
import { CapabilityFailure } from '../../contracts/agents/failures.ts';
import { jsonSize } from '../../contracts/values/text.ts';
import {
  SEARCH_CHECKPOINT_BYTES,
  SearchCheckpointSchema,
  type SearchCheckpointRequest,
  type SearchCheckpointResponse,
} from '../../governance/bridge.ts';
import {
  firstVersionCodec,
  OrganizationRecords,
  type DeviceAccess,
} from '../../local-data/device-records.ts';
import { sha256 } from '../../support/digest.ts';

const MAX_OPERATIONS = 64;
/** Making room reads every checkpoint, so it makes room for several searches at once. */
const MAX_EVICTED_FINISHED = 16;
const TTL_MS = 24 * 60 * 60_000;

const StoredSchema = z.strictObject({
  sessionId: z.string(),
  /** The stamp of the policy under which it was saved. */
  authority: z.string(),
  revision: z.int().positive(),
  expiresAt: z.number(),
  checkpoint: SearchCheckpointSchema,
});
type Stored = z.infer<typeof StoredSchema>;

const records = new OrganizationRecords(
  'local-search-checkpoints',
  firstVersionCodec(StoredSchema, 'Unsupported search checkpoint.'),
);

/** Reads, or saves under an optimistic revision, how far an agent's file search has come. */
export function accessSearchCheckpoint(
  access: DeviceAccess,
  { sessionId, operation, expectedRevision, checkpoint }: SearchCheckpointRequest,
  authority: string,
  now: number,
): SearchCheckpointResponse {
  // Reading, comparing and writing share one transaction, so that two saves cannot both pass the
  // check for the same revision.
  return access.deviceState.transaction(() => {
    const key = sha256(JSON.stringify([sessionId, operation]));
    const stored = live(access, key, now);
    // A record saved under another policy stamp is refused for reading as well as saving, until it
    // expires.
    if (stored && (stored.authority !== authority || stored.sessionId !== sessionId)) {
      throw new CapabilityFailure('permission_denied');
    }
    if (checkpoint === undefined || expectedRevision === undefined) {
      return stored && { revision: stored.revision, checkpoint: stored.checkpoint };
    }
    if (jsonSize(checkpoint) > SEARCH_CHECKPOINT_BYTES) throw new CapabilityFailure('limit_exceeded');
    const revision = expectedRevision + 1;
    // A save sent again after its answer was lost succeeds without writing: with revision 3
    // stored, expecting 2 and sending the same checkpoint returns 3. Different content falls
    // through to the conflict.
    const repeated = stored?.revision === revision && isDeepStrictEqual(stored.checkpoint, checkpoint);
    if (repeated) return { revision, checkpoint };
    // No record counts as revision 0, so a first save must expect 0 and gets 1.
    if ((stored?.revision ?? 0) !== expectedRevision) {
      throw new Error('Search checkpoint revision conflict. Inspect the saved continuation before retrying.');
    }
    if (!stored) makeRoom(access, now);
    // The 24 hours run from the first save; later saves do not extend them.
    const expiresAt = stored?.expiresAt ?? now + TTL_MS;
    records.set(
      access,
      key,
      { sessionId, authority, revision, expiresAt, checkpoint },
      new Date(now).toISOString(),
    );
    return { revision, checkpoint };
  });
}

/** Deletes a record that has expired or cannot be read. */
function live(access: DeviceAccess, key: string, now: number): Stored | null {
  const stored = records.find(access, key, () => records.delete(access, key));
  if (!stored || stored.expiresAt > now) return stored;
  records.delete(access, key);
  return null;
}

/** Every search saves a checkpoint, so the limit must never refuse a new one. Finished searches go first. */
function makeRoom(access: DeviceAccess, now: number): void {
  // Copied into an array first, because live may delete records during the walk.
  const keys = [...records.keys(access)];
  if (keys.length < MAX_OPERATIONS) return;
  const oldestFirst = keys
    .flatMap((key) => {
      const stored = live(access, key, now);
      return stored ? [{ key, expiresAt: stored.expiresAt, finished: stored.checkpoint.finished }] : [];
    })
    .toSorted((left, right) => left.expiresAt - right.expiresAt);
  if (oldestFirst.length < MAX_OPERATIONS) return;
  // With 64 live records of which 20 are finished, the 16 finished ones nearest to expiry go and
  // 48 stay. With none finished, the single oldest search goes.
  const finished = oldestFirst.filter((search) => search.finished).slice(0, MAX_EVICTED_FINISHED);
  for (const { key } of finished.length > 0 ? finished : oldestFirst.slice(0, 1)) records.delete(access, key);
}
