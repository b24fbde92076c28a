/*
 * Gives task-changing tools two things for one fixed scope: a task only while the mirror is fresh,
 * and a lasting mark for each command key already sent. Every call first checks that the open data
 * still belongs to that scope.
 */
import { scopesEqual, type LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { TaskRecord } from '../../repositories/records.ts';
import { systemClock, timestamp, type Clock } from '../../support/clock.ts';
import type { DeviceStateCodec } from '../device/state-store.ts';
import type { DesktopLocalDataRuntime } from '../runtime/runtime.ts';
import { taskFromCache } from './mappers.ts';

/**
 * The entry's presence is the whole message, so the stored value is just true, and decoding
 * refuses anything else.
 */
const attemptCodec: DeviceStateCodec<true> = {
  schemaVersion: 1,
  encode: () => true,
  decode(value, schemaVersion) {
    if (schemaVersion !== 1 || value !== true) throw new TypeError('Invalid task update attempt marker');
    return value;
  },
};

/** What tools that change tasks need of this device: a task known to be current, and which commands were sent before. */
export function taskUpdateLocalState(
  localData: Pick<DesktopLocalDataRuntime, 'access' | 'snapshot'>,
  { accountId, organizationId }: LocalDataScope,
  now: Clock = systemClock,
) {
  const currentAccess = () => {
    const { access } = localData;
    const isSame = access !== null && scopesEqual(access.scope, { accountId, organizationId });
    if (!isSame) throw new Error('Task update scope changed');
    return access;
  };
  // Reading and writing share this address; if they differed, a recorded attempt would never be
  // found again.
  const attempt = (idempotencyKey: string) =>
    ({
      scope: { kind: 'organization', scope: { accountId, organizationId } },
      namespace: 'product-mcp-task-update-attempts',
      key: idempotencyKey,
      codec: attemptCodec,
    }) as const;
  return {
    freshTask(taskId: string): TaskRecord | null {
      const { cache, scope } = currentAccess();
      if (localData.snapshot.phase !== 'fresh') return null;
      const record = cache.getRecord(scope, 'tasks', taskId);
      // A record with an optimistic change on it does not count as current, even in a fresh
      // mirror, and gives null like a missing one.
      return record && record.optimistic === null ? taskFromCache(record) : null;
    },
    wasAttempted: (idempotencyKey: string): boolean =>
      currentAccess().deviceState.get(attempt(idempotencyKey)) !== null,
    recordAttempt(idempotencyKey: string): void {
      const updatedAt = timestamp(now);
      currentAccess().deviceState.set({ ...attempt(idempotencyKey), value: true, updatedAt });
    },
  };
}
