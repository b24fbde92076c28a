import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { currentTaskPredicate, effectivePayload, payloadField } from './fragments.ts';
import { activeStorage, type CacheStore } from './store.ts';

export const STORED_PAYLOAD = 'r.payload_json';

/** Few of an organization's tasks are open at a time, and most lists and counts are about those. */
export function openTask(payload: string): string {
  return `${payloadField(payload, 'archived_at')} IS NULL AND ${payloadField(payload, 'deleted_at')} IS NULL
    AND ${currentTaskPredicate(payload)} AND ${payloadField(payload, 'status')} NOT IN ('completed', 'cancelled')`;
}

/**
 * Without a pending change every filter can read the stored payload itself, and then the schema's indexes serve
 * it. That is nearly always so: local changes wait for seconds.
 */
export function taskPayload(store: CacheStore, scope: LocalDataScope): string {
  const active = activeStorage(store, scope);
  const pending = store.connection.get(
    `SELECT 1 FROM cache_optimistic_overlays
     WHERE generation_id = @storageId AND state = 'pending' AND collection = 'tasks'`,
    { storageId: active?.storageId ?? null },
  );
  return pending === undefined ? STORED_PAYLOAD : effectivePayload('r', 'o');
}
