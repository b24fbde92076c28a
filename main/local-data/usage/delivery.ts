import type { LibraryUsageEvent } from '../../contracts/agents/library-usage.ts';
import type { PlanUsageEvent } from '../../contracts/agents/plan-usage.ts';
import type { LocalDataScope } from '../../contracts/values/local-data.ts';
import type { LibraryUsageReceipt, SqliteLibraryUsageOutbox } from './library-outbox.ts';
import type { SqlitePlanUsageOutbox } from './plan-outbox.ts';

export interface LibraryUsageDelivery {
  ingestLibraryUsageEvents(
    events: readonly LibraryUsageEvent[],
    signal?: AbortSignal,
  ): Promise<readonly LibraryUsageReceipt[]>;
}

export interface PlanUsageDelivery {
  /** Answers the events that the backend has now. */
  recordPlanUsage(
    organizationId: string,
    events: readonly PlanUsageEvent[],
    signal?: AbortSignal,
  ): Promise<readonly string[]>;
}

export interface UsageFlush {
  readonly attempted: number;
  readonly delivered: number;
  /** What waits still. */
  readonly pending: number;
}

const NOTHING_QUEUED: UsageFlush = { attempted: 0, delivered: 0, pending: 0 };

/** Delivers one batch. One that fails stays queued, with its attempt counted. */
export async function flushLibraryUsageOutbox(
  outbox: SqliteLibraryUsageOutbox,
  scope: LocalDataScope,
  delivery: LibraryUsageDelivery,
  attemptedAt: string,
  signal?: AbortSignal,
): Promise<UsageFlush> {
  signal?.throwIfAborted();
  const batch = outbox.nextBatch(scope);
  if (batch === null) return { ...NOTHING_QUEUED, pending: outbox.pendingCount(scope) };
  outbox.markAttempt(scope, batch.runtimeEventIds, attemptedAt);
  const receipts = await delivery.ingestLibraryUsageEvents(batch.events, signal);
  outbox.acknowledge(scope, batch, receipts);
  return {
    attempted: batch.events.length,
    delivered: receipts.length,
    pending: outbox.pendingCount(scope),
  };
}

export async function flushPlanUsageOutbox(
  outbox: SqlitePlanUsageOutbox,
  scope: LocalDataScope,
  delivery: PlanUsageDelivery,
  attemptedAt: string,
  signal?: AbortSignal,
): Promise<UsageFlush> {
  signal?.throwIfAborted();
  const batch = outbox.nextBatch(scope);
  if (batch === null) return { ...NOTHING_QUEUED, pending: outbox.pendingCount(scope) };
  const { events, runtimeEventIds } = batch;
  outbox.markAttempt(scope, runtimeEventIds, attemptedAt);
  const accepted = await delivery.recordPlanUsage(scope.organizationId, events, signal);
  outbox.acknowledge(scope, runtimeEventIds, accepted);
  return { attempted: events.length, delivered: accepted.length, pending: outbox.pendingCount(scope) };
}
