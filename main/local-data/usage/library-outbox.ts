/*
 * Stores library usage events in SQLite until the backend has confirmed them. An event is parsed,
 * checked against the scope, turned into canonical JSON and inserted; the shared queue then picks
 * batches and keeps the attempt counts. A batch is acknowledged as a whole or not at all. Skill
 * activations also leave a lasting receipt in a second table, written at enqueue or at the latest
 * on acknowledgement, so that a repeated report is recognised after its row is gone.
 */
import { canonicalJson, parseBoundedJson, type JsonLimits } from '../../support/canonical-json.ts';
import { LibraryUsageEventSchema, type LibraryUsageEvent } from '../../contracts/agents/library-usage.ts';
import { assertLocalDataScope, type LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { sha256 } from '../../support/digest.ts';
import type { SqliteConnection } from '../sqlite/connection.ts';
import { EventQueue, type QueuedBatch } from './event-queue.ts';

const LIBRARY_USAGE_BATCH_MAX_EVENTS = 100;
const LIBRARY_USAGE_BATCH_MAX_BYTES = 262_144;
/**
 * The payloads and the commas between them get what the 13 bytes of the enclosing object leave
 * over: 262,144 - 13 = 262,131.
 */
const MAX_PAYLOAD_BYTES = LIBRARY_USAGE_BATCH_MAX_BYTES - '{"events":[]}'.length;
/**
 * A duplicate counts as delivered too, so an event that is sent a second time can still leave the
 * queue.
 */
const LIBRARY_USAGE_RECEIPT_STATUSES: readonly string[] = ['duplicate', 'inserted'];

/**
 * Applied both when an event is written and when it is read back.
 */
const EVENT_LIMITS: JsonLimits = {
  maximumBytes: LIBRARY_USAGE_BATCH_MAX_BYTES,
  maximumDepth: 8,
  maximumKeys: 512,
};

export interface LibraryUsageReceipt {
  readonly runtimeEventId: string;
  readonly status: string;
}

/** Uses of the Library that the backend does not have yet. */
export class SqliteLibraryUsageOutbox {
  readonly #connection: SqliteConnection;
  readonly #queue: EventQueue<LibraryUsageEvent>;

  constructor(connection: SqliteConnection) {
    this.#connection = connection;
    // Whatever readStoredEvent throws makes the queue pass over that row, so one bad row does not
    // fail the batch.
    this.#queue = new EventQueue(connection, 'library_usage_outbox', readStoredEvent);
  }

  /** Queues all of them or none. An event that is known already is not queued twice. */
  enqueue(scope: LocalDataScope, events: readonly unknown[], enqueuedAt: string): void {
    assertLocalDataScope(scope);
    // An empty call is refused as well. A caller with 250 events has to split them, for instance
    // into 100, 100 and 50.
    if (events.length < 1 || events.length > LIBRARY_USAGE_BATCH_MAX_EVENTS) {
      throw new RangeError(
        `Library usage enqueue must contain 1 to ${LIBRARY_USAGE_BATCH_MAX_EVENTS} events.`,
      );
    }
    // The first event that throws undoes the inserts and the activation receipts of those before
    // it.
    this.#connection.transaction(() => {
      for (const value of events) this.#enqueueEvent(scope, value, enqueuedAt);
    });
  }

  nextBatch(scope: LocalDataScope): QueuedBatch<LibraryUsageEvent> | null {
    return this.#queue.nextBatch(scope, {
      events: LIBRARY_USAGE_BATCH_MAX_EVENTS,
      bytes: MAX_PAYLOAD_BYTES,
    });
  }

  withdrawAttempt(scope: LocalDataScope, runtimeEventIds: readonly string[]): void {
    this.#queue.withdrawAttempt(scope, runtimeEventIds);
  }

  markAttempt(scope: LocalDataScope, runtimeEventIds: readonly string[], attemptedAt: string): void {
    this.#connection.transaction(() => {
      // Fewer changed rows than ids means that some of the batch is gone. Throwing inside the
      // transaction undoes the counts, and nothing is sent.
      if (this.#queue.markAttempt(scope, runtimeEventIds, attemptedAt) === runtimeEventIds.length) return;
      throw new Error('Library usage batch changed before delivery.');
    });
  }

  /** Lets go of a batch once the backend has named every event of it. */
  acknowledge(
    scope: LocalDataScope,
    { events, runtimeEventIds }: QueuedBatch<LibraryUsageEvent>,
    receipts: readonly LibraryUsageReceipt[],
  ): void {
    const acknowledged = new Set(receipts.map(({ runtimeEventId }) => runtimeEventId));
    // The set drops repeats, so an event named twice makes it smaller than the list and is
    // refused, as is an id that was not in the batch.
    if (
      acknowledged.size !== receipts.length ||
      ![...acknowledged].every((id) => runtimeEventIds.includes(id))
    ) {
      throw new Error('Library usage ingestion returned an unexpected receipt set.');
    }
    if (!receipts.every(({ status }) => LIBRARY_USAGE_RECEIPT_STATUSES.includes(status))) {
      throw new Error('Library usage ingestion returned an invalid receipt status.');
    }
    // By now the ids are known to be distinct and part of the batch, so equal size means that
    // every event is named.
    if (acknowledged.size !== runtimeEventIds.length) {
      throw new Error('Library usage ingestion returned an incomplete receipt set.');
    }
    // Receipts and removal stand or fall together. If the count of removed rows does not match,
    // the throw keeps the whole batch queued.
    this.#connection.transaction(() => {
      // Events may be older than the table that remembers activations.
      for (const event of events) if (isActivation(event)) this.#isKnownActivation(event);
      if (this.#queue.remove(scope, runtimeEventIds) === runtimeEventIds.length) return;
      throw new Error('Library usage receipt did not match queued data.');
    });
  }

  pendingCount(scope: LocalDataScope): number {
    return this.#queue.pendingCount(scope);
  }

  #enqueueEvent(scope: LocalDataScope, value: unknown, enqueuedAt: string): void {
    const event = parseLocalLibraryUsageEvent(value);
    assertEventScope(event, scope);
    // This text is what gets stored, and what a later report with the same id is compared with.
    const { json } = canonicalJson(event, EVENT_LIMITS);
    const payloadBytes = Buffer.byteLength(json);
    // The queue lets the first event of a batch through whatever its size, so one that is too
    // large has to be stopped before it is stored.
    if (payloadBytes > MAX_PAYLOAD_BYTES) {
      throw new RangeError('A library usage event exceeds the delivery byte limit.');
    }
    // For a new activation this call also writes the receipt. It relies on the transaction in
    // enqueue: a receipt that outlived a failed insert would make later reports look known
    // although nothing was queued.
    if (isActivation(event) && this.#isKnownActivation(event)) return;
    const { runtimeEventId, userId, occurredAt } = event;
    // The lookup is by id alone, so an event queued under another scope is found as well and has
    // to match.
    const queued = this.#queue.payloadOf(runtimeEventId);
    if (queued !== null) {
      // An activation can be queued without having a receipt. It is then compared by identity,
      // because its time or project may differ from the stored text.
      const isSame =
        queued === json || (isActivation(event) && identityOfStored(queued) === skillIdentity(event));
      if (isSame) return;
      throw collision();
    }
    this.#connection.run(
      `INSERT INTO library_usage_outbox (runtime_event_id, account_id, organization_id, user_id, payload_json,
         payload_bytes, occurred_at, enqueued_at)
       VALUES (@runtimeEventId, @accountId, @organizationId, @userId, @json, @payloadBytes, @occurredAt, @enqueuedAt)`,
      { ...scope, runtimeEventId, userId, json, payloadBytes, occurredAt, enqueuedAt },
    );
  }

  /** An agent that starts again reports the same activation: it counts once, also after its delivery. */
  #isKnownActivation(event: LibraryUsageEvent): boolean {
    const { runtimeEventId } = event;
    const identityHash = sha256(skillIdentity(event));
    const { changes } = this.#connection.run(
      `INSERT OR IGNORE INTO library_usage_skill_receipts (runtime_event_id, identity_hash)
       VALUES (@runtimeEventId, @identityHash)`,
      { runtimeEventId, identityHash },
    );
    if (changes === 1) return false;
    const known = this.#connection.get(
      'SELECT identity_hash FROM library_usage_skill_receipts WHERE runtime_event_id = @runtimeEventId',
      { runtimeEventId },
    );
    // The id is known, so the identity must be too. The same id with branch revision 2 instead of
    // 1 gives another hash and throws.
    if (known?.['identity_hash'] !== identityHash) throw collision();
    return true;
  }
}

function parseLocalLibraryUsageEvent(value: unknown): LibraryUsageEvent {
  const { success, data, error } = LibraryUsageEventSchema.safeParse(value);
  if (success) return data;
  throw new TypeError('Stored library usage event is invalid.', { cause: error });
}

function readStoredEvent(payload: string, runtimeEventId: string, scope: LocalDataScope): LibraryUsageEvent {
  const event = parseLocalLibraryUsageEvent(parseBoundedJson(payload, EVENT_LIMITS));
  assertEventScope(event, scope);
  // Rows are marked and removed by the id in their column, so a payload that carries another id
  // must not be sent under it.
  if (event.runtimeEventId === runtimeEventId) return event;
  throw new TypeError('Stored library usage event identity does not match its row.');
}

/**
 * The event's user is held against the scope's account. Case is ignored, as it is in the queue's
 * own scope condition.
 */
function assertEventScope({ organizationId, userId }: LibraryUsageEvent, scope: LocalDataScope): void {
  const isOwn =
    organizationId.toLowerCase() === scope.organizationId.toLowerCase() &&
    userId.toLowerCase() === scope.accountId.toLowerCase();
  if (!isOwn) throw new TypeError('Library usage event does not belong to the active local-data scope.');
}

function isActivation({ componentType, eventType }: LibraryUsageEvent): boolean {
  return componentType === 'skill' && eventType === 'activated';
}

/** What stays the same when an activation is reported again. */
function skillIdentity(event: LibraryUsageEvent): string {
  const identity: Record<string, unknown> = { ...event, occurredAt: null };
  // Deleted rather than set to null, so that a report with a null project and one without the
  // field come out the same.
  delete identity['projectId'];
  return canonicalJson(identity, EVENT_LIMITS).json;
}

function identityOfStored(payload: string): string {
  return skillIdentity(parseLocalLibraryUsageEvent(parseBoundedJson(payload, EVENT_LIMITS)));
}

function collision(): Error {
  return new Error('Library usage runtime event id collided with different payload data.');
}
