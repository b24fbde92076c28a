import {
  assertCanonicalTimestamp,
  assertOpaqueId,
  compareCacheCursors,
  type CacheCursor,
} from '../../contracts/cloud/local-data.ts';
import { CloudSupabaseError } from '../errors.ts';
import { asExactObject, assertReply, isStrictlyAscending, readOpaqueId, readTimestamp } from './contract.ts';

// Snapshots, differences and receipts give a collection's records by time of change and then identifier.

export function readCursor(value: unknown, label: string): CacheCursor {
  const fields = asExactObject(value, label, ['id', 'updatedAt']);
  return {
    id: readOpaqueId(fields.id, `${label} id`),
    updatedAt: readTimestamp(fields.updatedAt, `${label} updatedAt`),
  };
}

export function assertRecordOrder(records: readonly CacheCursor[], after: CacheCursor | null = null): void {
  assertReply(
    isStrictlyAscending(records, compareCacheCursors, after),
    'Cache records are not in strict cursor order.',
  );
}

/** A page leads on from its last record, and an empty one nowhere. */
export function assertNextCursor(
  records: readonly CacheCursor[],
  next: CacheCursor | null,
  label: string,
): void {
  const last = records.at(-1);
  assertReply(
    last?.id === next?.id && last?.updatedAt === next?.updatedAt,
    `${label} returned an inconsistent next cursor.`,
  );
}

/** Runs the checks of a caller's own position; what they find is the caller's mistake, and nothing is sent. */
export function assertPosition(message: string, check: () => void): void {
  try {
    check();
  } catch (cause) {
    throw new CloudSupabaseError('invalid_argument', message, { cause });
  }
}

export function assertCursor(cursor: CacheCursor): void {
  assertOpaqueId(cursor.id, 'after.id');
  assertCanonicalTimestamp(cursor.updatedAt, 'after.updatedAt');
}
