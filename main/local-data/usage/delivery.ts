/*
 * Sends one batch of waiting usage events and records in the outbox what came of it. Both flush
 * functions share one course: take the next batch, count the attempt, send, acknowledge, and count
 * what still waits. They differ only in the send step, which calls the backend and then lets the
 * outbox drop what was received. A failure is passed on to the caller, after the attempt is taken
 * back if the events were not to blame.
 */
import { CloudSupabaseError } from '../../cloud/errors.ts';
import type { LibraryUsageEvent } from '../../contracts/agents/library-usage.ts';
import type { PlanUsageEvent } from '../../contracts/agents/plan-usage.ts';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { QueuedBatch } from './event-queue.ts';
import type { LibraryUsageReceipt, SqliteLibraryUsageOutbox } from './library-outbox.ts';
import type { SqlitePlanUsageOutbox } from './plan-outbox.ts';

export interface LibraryUsageDelivery {
  ingestLibraryUsageEvents(
    events: readonly LibraryUsageEvent[],
    signal?: AbortSignal,
  ): Promise<readonly LibraryUsageReceipt[]>;
}

export interface PlanUsageDelivery {
  /** Returns the events that the backend has now. */
  recordPlanUsage(
    organizationId: string,
    events: readonly PlanUsageEvent[],
    signal?: AbortSignal,
  ): Promise<readonly string[]>;
}

export interface UsageFlush {
  readonly attempted: number;
  /**
   * Can be less than attempted for plan usage, where the backend may accept a part of a batch.
   */
  readonly delivered: number;
  /** What waits still. */
  readonly pending: number;
}

export async function flushLibraryUsageOutbox(
  outbox: SqliteLibraryUsageOutbox,
  scope: LocalDataScope,
  delivery: LibraryUsageDelivery,
  attemptedAt: string,
  signal?: AbortSignal,
): Promise<UsageFlush> {
  return flushBatch(outbox, scope, attemptedAt, signal, async (batch) => {
    const receipts = await delivery.ingestLibraryUsageEvents(batch.events, signal);
    // Done within the send step, so receipts that do not fit the batch fail it like a refusal
    // would, and the attempt stays counted.
    outbox.acknowledge(scope, batch, receipts);
    return receipts.length;
  });
}

export async function flushPlanUsageOutbox(
  outbox: SqlitePlanUsageOutbox,
  scope: LocalDataScope,
  delivery: PlanUsageDelivery,
  attemptedAt: string,
  signal?: AbortSignal,
): Promise<UsageFlush> {
  return flushBatch(outbox, scope, attemptedAt, signal, async ({ events, runtimeEventIds }) => {
    const accepted = await delivery.recordPlanUsage(scope.organizationId, events, signal);
    outbox.acknowledge(scope, runtimeEventIds, accepted);
    return accepted.length;
  });
}

/**
 * What flushBatch needs of either outbox. Acknowledging is not part of it, because the two take
 * different arguments for that.
 */
interface Outbox<Event> {
  nextBatch(scope: LocalDataScope): QueuedBatch<Event> | null;
  markAttempt(scope: LocalDataScope, runtimeEventIds: readonly string[], attemptedAt: string): void;
  withdrawAttempt(scope: LocalDataScope, runtimeEventIds: readonly string[]): void;
  pendingCount(scope: LocalDataScope): number;
}

/** Delivers one batch. One that fails stays queued, and only a refusal counts against its events. */
async function flushBatch<Event>(
  outbox: Outbox<Event>,
  scope: LocalDataScope,
  attemptedAt: string,
  signal: AbortSignal | undefined,
  send: (batch: QueuedBatch<Event>) => Promise<number>,
): Promise<UsageFlush> {
  // Comes before the batch is marked, so a signal that is already aborted changes no attempt
  // count.
  signal?.throwIfAborted();
  const batch = outbox.nextBatch(scope);
  if (batch === null) return { attempted: 0, delivered: 0, pending: outbox.pendingCount(scope) };
  // Counted before sending, so a process that dies in the middle leaves the attempt on record.
  outbox.markAttempt(scope, batch.runtimeEventIds, attemptedAt);
  const delivered = await send(batch).catch((error: unknown) => {
    // Three new events go from 0 attempts to 1 when marked and back to 0 here, so an outage never
    // pushes them towards being sent alone.
    if (signal?.aborted || isOutage(error)) outbox.withdrawAttempt(scope, batch.runtimeEventIds);
    throw error;
  });
  return { attempted: batch.events.length, delivered, pending: outbox.pendingCount(scope) };
}

/** A plain 500 may be the events' fault; no reply, a gateway's failure, a rate limit or an ended sign-in is not. */
function isOutage(error: unknown): boolean {
  // An error of any other class counts against the events, a mismatch found by acknowledge
  // included.
  if (!(error instanceof CloudSupabaseError)) return false;
  return error.code === 'unauthenticated' || (error.retryable && error.status !== 500);
}
