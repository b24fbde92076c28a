/*
 * Stores plan usage events in SQLite until the backend has accepted them. Enqueue validates an
 * event and inserts its JSON, the shared queue picks batches and keeps attempt counts, and
 * acknowledge removes what was accepted. A batch is bounded by its number of events alone, and a
 * partial acceptance is normal here.
 */
import { PlanUsageEventSchema, type PlanUsageEvent } from '../../contracts/agents/plan-usage.ts';
import { normalizeScope, type LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { SqliteConnection } from '../sqlite/connection.ts';
import { EventQueue, type QueuedBatch } from './event-queue.ts';

const PLAN_USAGE_BATCH_MAX_EVENTS = 100;

/** Turns on the member's own subscriptions that the backend does not have yet. */
export class SqlitePlanUsageOutbox {
  readonly #connection: SqliteConnection;
  readonly #queue: EventQueue<PlanUsageEvent>;

  constructor(connection: SqliteConnection) {
    this.#connection = connection;
    // Id and scope are not compared with the payload here. Text that is not JSON or does not fit
    // the schema throws, and the queue passes over the row.
    this.#queue = new EventQueue(connection, 'plan_usage_outbox', (payload) =>
      parsePlanUsageEvent(JSON.parse(payload)),
    );
  }

  enqueue(scope: LocalDataScope, value: unknown, enqueuedAt: string): void {
    const event = parsePlanUsageEvent(value);
    const { runtimeEventId } = event;
    // Taken from the parsed event and not from the caller's value, so the same turn with its keys
    // in another order gives the same text.
    const payload = JSON.stringify(event);
    this.#connection.transaction(() => {
      const queued = this.#queue.payloadOf(runtimeEventId);
      // Enqueueing a waiting event again changes nothing, but the same id with other data throws.
      // The comparison covers only what is still queued; an accepted event has left no trace.
      if (queued === payload) return;
      if (queued !== null) throw new Error('Plan usage runtime event id collided with different data.');
      this.#connection.run(
        `INSERT INTO plan_usage_outbox (runtime_event_id, account_id, organization_id, payload_json, enqueued_at)
         VALUES (@runtimeEventId, @accountId, @organizationId, @payload, @enqueuedAt)`,
        { ...normalizeScope(scope), runtimeEventId, payload, enqueuedAt },
      );
    });
  }

  nextBatch(scope: LocalDataScope): QueuedBatch<PlanUsageEvent> | null {
    return this.#queue.nextBatch(scope, { events: PLAN_USAGE_BATCH_MAX_EVENTS });
  }

  withdrawAttempt(scope: LocalDataScope, runtimeEventIds: readonly string[]): void {
    this.#queue.withdrawAttempt(scope, runtimeEventIds);
  }

  markAttempt(scope: LocalDataScope, runtimeEventIds: readonly string[], attemptedAt: string): void {
    this.#queue.markAttempt(scope, runtimeEventIds, attemptedAt);
  }

  /** The backend may take a part of a batch; the rest waits for the next one. */
  acknowledge(scope: LocalDataScope, sentIds: readonly string[], acceptedIds: readonly string[]): void {
    // Both sides are put in lower case, since the queue's remove ignores case as well.
    const sent = new Set(sentIds.map((id) => id.toLowerCase()));
    // One id that was not sent fails the whole answer before anything is removed. If A and B were
    // sent and only A is accepted, A goes and B stays with its attempt counted.
    if (!acceptedIds.every((id) => sent.has(id.toLowerCase()))) {
      throw new Error('Plan usage upload returned an unexpected receipt.');
    }
    this.#queue.remove(scope, acceptedIds);
  }

  pendingCount(scope: LocalDataScope): number {
    return this.#queue.pendingCount(scope);
  }
}

function parsePlanUsageEvent(value: unknown): PlanUsageEvent {
  const { success, data, error } = PlanUsageEventSchema.safeParse(value);
  if (success) return data;
  throw new TypeError('Invalid plan usage event.', { cause: error });
}
