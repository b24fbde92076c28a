/** The cache is not in the state its caller expected: another run or a newer state came between. */
export class CacheConflictError extends Error {
  override readonly name = 'CacheConflictError';
  readonly code = 'cache_conflict';
}

type CacheInvariant =
  | 'collection_incomplete'
  | 'collection_revision_regressed'
  | 'collection_set'
  | 'cursor_not_advanced'
  | 'duplicate_id'
  | 'equal_revision_changed'
  | 'generation_missing'
  | 'generation_mode'
  | 'generation_state'
  | 'overlay_state'
  | 'payload_missing'
  | 'record_revision_regressed'
  | 'record_scope'
  | 'record_tombstone_collision'
  | 'record_withdrawal_collision'
  | 'removal_key_mismatch'
  | 'stale_deletion'
  | 'stale_resurrection'
  | 'tombstone_scope';

/** What was offered to the cache, or found in it, breaks a rule that always holds. */
export class CacheInvariantError extends Error {
  override readonly name = 'CacheInvariantError';
  readonly code: `cache_invariant_${CacheInvariant}`;

  constructor(reason: CacheInvariant) {
    super('A local cache consistency check failed.');
    this.code = `cache_invariant_${reason}`;
  }
}

/** A record's content changed without a new version: only reading everything anew settles that. */
export function isContentChangedInPlace(error: unknown): boolean {
  return error instanceof CacheInvariantError && error.code === 'cache_invariant_equal_revision_changed';
}

/** A stored value that its reader no longer understands; callers treat it as absent. */
export class DeviceStateDecodeError extends Error {
  override readonly name = 'DeviceStateDecodeError';
  readonly code = 'device_state_decode_failed';
  readonly namespace: string;

  constructor(namespace: string, key: string, cause: unknown) {
    super(`Device state ${namespace}/${key} could not be decoded.`, { cause });
    this.namespace = namespace;
  }
}
