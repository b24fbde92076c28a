import { assertLocalDataScope, type LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { SqliteConnection, SqliteRow } from '../sqlite/connection.ts';
import { expectSqliteNumber, expectSqliteString } from '../sqlite/row-readers.ts';

const ROWS_PER_READ = 100;
/** An event that has failed this often may be what fails the others with it. */
const ATTEMPTS_IN_COMPANY = 3;

interface BatchLimits {
  readonly events: number;
  /** Of the payloads' JSON with a comma between two; by default there is no bound. */
  readonly bytes?: number;
}

export interface QueuedBatch<Event> {
  readonly events: readonly Event[];
  readonly runtimeEventIds: readonly string[];
}

type Table = 'library_usage_outbox' | 'plan_usage_outbox';

const OF_SCOPE = 'lower(account_id) = lower(@accountId) AND lower(organization_id) = lower(@organizationId)';

/** Events in the order they are to be sent, in a table that outlives the process. */
export class EventQueue<Event> {
  readonly #connection: SqliteConnection;
  readonly #table: Table;
  readonly #read: (payload: string, runtimeEventId: string, scope: LocalDataScope) => Event;

  constructor(
    connection: SqliteConnection,
    table: Table,
    read: (payload: string, runtimeEventId: string, scope: LocalDataScope) => Event,
  ) {
    this.#connection = connection;
    this.#table = table;
    this.#read = read;
  }

  /**
   * What has failed least goes first, and alone once it has failed too often, so that one event that the backend
   * refuses holds up no other. A row that does not read back stays where it is and is passed over.
   */
  nextBatch(scope: LocalDataScope, limits: BatchLimits): QueuedBatch<Event> | null {
    assertLocalDataScope(scope);
    const events: Event[] = [];
    const runtimeEventIds: string[] = [];
    let bytes = 0;
    for (const row of this.#rows(scope)) {
      const attempts = expectSqliteNumber(row, 'attempt_count');
      if (events.length > 0 && attempts >= ATTEMPTS_IN_COMPANY) break;
      const payload = expectSqliteString(row, 'payload_json');
      const id = expectSqliteString(row, 'runtime_event_id');
      const event = this.#readable(payload, id, scope);
      if (event === null) continue;
      bytes += Buffer.byteLength(payload) + (events.length > 0 ? 1 : 0);
      if (events.length > 0 && bytes > (limits.bytes ?? Infinity)) break;
      events.push(event);
      runtimeEventIds.push(id);
      if (events.length === limits.events || attempts >= ATTEMPTS_IN_COMPANY) break;
    }
    return events.length === 0 ? null : { events, runtimeEventIds };
  }

  /** Returns how many of these events are there still. */
  markAttempt(scope: LocalDataScope, ids: readonly string[], attemptedAt: string): number {
    return this.#connection.run(
      `UPDATE ${this.#table} SET attempt_count = attempt_count + 1, last_attempt_at = @attemptedAt
       WHERE ${OF_SCOPE} AND runtime_event_id IN (SELECT value FROM json_each(@ids))`,
      { ...scope, ids: JSON.stringify(ids), attemptedAt },
    ).changes;
  }

  /** For an attempt that never reached the backend's judgement. */
  withdrawAttempt(scope: LocalDataScope, ids: readonly string[]): void {
    this.#connection.run(
      `UPDATE ${this.#table} SET attempt_count = attempt_count - 1
       WHERE ${OF_SCOPE} AND attempt_count > 0 AND runtime_event_id IN (SELECT value FROM json_each(@ids))`,
      { ...scope, ids: JSON.stringify(ids) },
    );
  }

  /** Whatever the case of the letters in which the backend names them. */
  remove(scope: LocalDataScope, ids: readonly string[]): number {
    return this.#connection.run(
      `DELETE FROM ${this.#table}
       WHERE ${OF_SCOPE} AND lower(runtime_event_id) IN (SELECT lower(value) FROM json_each(@ids))`,
      { ...scope, ids: JSON.stringify(ids) },
    ).changes;
  }

  /** The stored payload of an event, whoever queued it. */
  payloadOf(runtimeEventId: string): string | null {
    const row = this.#connection.get(
      `SELECT payload_json FROM ${this.#table} WHERE runtime_event_id = @runtimeEventId`,
      { runtimeEventId },
    );
    return row === undefined ? null : expectSqliteString(row, 'payload_json');
  }

  pendingCount(scope: LocalDataScope): number {
    const row = this.#connection.get(`SELECT count(*) AS pending FROM ${this.#table} WHERE ${OF_SCOPE}`, {
      ...scope,
    });
    return row === undefined ? 0 : expectSqliteNumber(row, 'pending');
  }

  *#rows(scope: LocalDataScope): Generator<SqliteRow> {
    let last = { attempts: -1, enqueuedAt: '', id: '' };
    for (;;) {
      const rows = this.#connection.all(
        `SELECT runtime_event_id, payload_json, attempt_count, enqueued_at FROM ${this.#table}
         WHERE ${OF_SCOPE} AND (attempt_count, enqueued_at, runtime_event_id) > (@attempts, @enqueuedAt, @id)
         ORDER BY attempt_count, enqueued_at, runtime_event_id LIMIT ${ROWS_PER_READ}`,
        { ...scope, ...last },
      );
      yield* rows;
      const final = rows.at(-1);
      if (final === undefined || rows.length < ROWS_PER_READ) return;
      last = {
        attempts: expectSqliteNumber(final, 'attempt_count'),
        enqueuedAt: expectSqliteString(final, 'enqueued_at'),
        id: expectSqliteString(final, 'runtime_event_id'),
      };
    }
  }

  #readable(payload: string, id: string, scope: LocalDataScope): Event | null {
    try {
      return this.#read(payload, id, scope);
    } catch {
      return null;
    }
  }
}
