/*
 * Keeps the catalogue of automations, with a checkpoint for each, and an outbox of runs made on
 * this device. A run enters through create, which moves the checkpoint too, and is later
 * acknowledged, retired, withdrawn or failed; a failed one waits until resolve dismisses it or
 * clears it for another attempt. Reads are served from parsed rows held per scope, so a write that
 * changes those rows has to drop the matching entry.
 */
import type {
  AutomationAdmissionFailure,
  FailedAutomationRun,
  ResolveAutomationFailure,
} from '../../contracts/automations/admission-failures.ts';
import type { TaskRecurrence } from '../../contracts/automations/recurrence.ts';
import type { LocalDataScope as Scope } from '../../contracts/cloud/local-data.ts';
import type { CacheRecordView } from '../cache/records.ts';
import type { SqliteConnection } from '../sqlite/connection.ts';
import { parseDefinitions, parseOccurrences, type Occurrence, type StoredRows } from './rows.ts';

/**
 * Cut after sorting, so the oldest failures are the ones listed.
 */
const MAX_LISTED_FAILURES = 200;

export const AUTOMATION_TABLES = ['template_automation_definitions', 'template_automation_outbox'] as const;

const TABLES = `
  CREATE TABLE IF NOT EXISTS template_automation_definitions (
    scope TEXT NOT NULL, id TEXT NOT NULL, value TEXT NOT NULL, checkpoint TEXT,
    PRIMARY KEY (scope, id)
  ) STRICT;
  CREATE TABLE IF NOT EXISTS template_automation_outbox (
    scope TEXT NOT NULL, id TEXT NOT NULL, nominal TEXT NOT NULL, value TEXT NOT NULL,
    synced INTEGER NOT NULL DEFAULT 0,
    PRIMARY KEY (scope, id, nominal)
  ) STRICT;`;
const DEFINITION_ROW = 'scope = @scope AND id = @id';
const OUTBOX_ROW = `${DEFINITION_ROW} AND nominal = @nominal`;

export function createAutomationTables(connection: SqliteConnection): void {
  connection.exec(TABLES);
}

export class AutomationResolutionConflict extends Error {
  override readonly name = 'AutomationResolutionConflict';
}

/**
 * Serves as the scope column and as the key of both maps, so a write drops exactly the entry that
 * its rows were read into.
 */
const keyOf = ({ accountId, organizationId }: Scope) => `${accountId}:${organizationId}`;
const rowOf = (scope: Scope, { definition, nominalAt }: Occurrence) => ({
  scope: keyOf(scope),
  id: definition.id,
  nominal: nominalAt,
});

/** The last catalogue of automations, how far each was handled here, and the runs that the cloud has yet to admit. */
export class AutomationStore {
  readonly #connection: SqliteConnection;
  // Every product read asks for these, and a row can hold megabytes: they stay parsed until the next write.
  readonly #definitions = new Map<string, StoredRows<TaskRecurrence>>();
  readonly #occurrences = new Map<string, StoredRows<Occurrence>>();

  constructor(connection: SqliteConnection) {
    this.#connection = connection;
    createAutomationTables(connection);
  }

  /**
   * Rows are parsed on the first read of a scope and then shared between callers, malformed ones
   * included. Moving a checkpoint doesn't drop them, because the checkpoint isn't part of what is
   * parsed.
   */
  readDefinitions(scope: Scope): StoredRows<TaskRecurrence> {
    const key = keyOf(scope);
    const rows = this.#definitions.get(key) ?? parseDefinitions(this.#definitionRows(key));
    this.#definitions.set(key, rows);
    return rows;
  }

  list(scope: Scope): readonly TaskRecurrence[] {
    return this.readDefinitions(scope).items;
  }

  /**
   * An automation that stays keeps its checkpoint, also while it cannot be read: without one, a run would be made again.
   * Returns whether anything differed.
   */
  replace(
    scope: Scope,
    definitions: readonly TaskRecurrence[],
    unreadable: readonly { readonly id: string }[] = [],
  ): boolean {
    const key = keyOf(scope);
    let differs = false;
    // Called only for a difference, so an unchanged catalogue keeps its parsed rows and replace
    // returns false.
    const write = (sql: string, row: Record<string, string>) => {
      differs = true;
      this.#definitions.delete(key);
      this.#connection.run(sql, { scope: key, ...row });
    };
    this.#connection.transaction(() => {
      // The raw text is compared, so rows that can't be parsed take part as well. An entry goes
      // once its id is seen; an id given twice is therefore written again and its last value
      // stands.
      const stored = new Map(this.#definitionRows(key).map(({ id, value }) => [String(id), value]));
      for (const definition of [...definitions, ...unreadable]) {
        const row = { id: definition.id, value: JSON.stringify(definition) };
        if (stored.get(row.id) !== row.value) {
          // The update names only value, which is how an existing row keeps its checkpoint.
          write(
            `INSERT INTO template_automation_definitions (scope, id, value) VALUES (@scope, @id, @value)
             ON CONFLICT DO UPDATE SET value = excluded.value`,
            row,
          );
        }
        stored.delete(row.id);
      }
      // Ids still here are gone from the catalogue, and their checkpoints go with the rows. With a
      // and b stored and b and c given, c is inserted and a is deleted.
      for (const id of stored.keys()) {
        write(`DELETE FROM template_automation_definitions WHERE ${DEFINITION_ROW}`, { id });
      }
    });
    return differs;
  }

  /** The time of the latest run that this device handled; 0 without one. */
  checkpoint(scope: Scope, id: string): number {
    const sql = `SELECT checkpoint FROM template_automation_definitions WHERE ${DEFINITION_ROW}`;
    const checkpoint = this.#connection.get(sql, { scope: keyOf(scope), id })?.['checkpoint'];
    // No row and a NULL checkpoint both give 0, so after a withdrawal the automation looks as if
    // nothing was handled.
    return typeof checkpoint === 'string' ? Date.parse(checkpoint) : 0;
  }

  /** Also moves it back: a checkpoint from a clock that was ahead must not stand. */
  setCheckpoint(scope: Scope, id: string, nominalAt: string): void {
    const sql = `UPDATE template_automation_definitions SET checkpoint = @nominalAt WHERE ${DEFINITION_ROW}`;
    this.#connection.run(sql, { scope: keyOf(scope), id, nominalAt });
  }

  /** Stores the run together with its checkpoint. A run that is stored already stays as it is. */
  create(scope: Scope, occurrence: Occurrence): void {
    // One transaction, because a checkpoint without its row would lose the run, and a row without
    // its checkpoint would leave the run looking unhandled.
    this.#connection.transaction(() => {
      this.#writeOutbox(
        `INSERT INTO template_automation_outbox (scope, id, nominal, value) VALUES (@scope, @id, @nominal, @value)
         ON CONFLICT DO NOTHING`,
        { ...rowOf(scope, occurrence), value: JSON.stringify(occurrence) },
      );
      this.setCheckpoint(scope, occurrence.definition.id, occurrence.nominalAt);
    });
  }

  /** Oldest first. */
  readInstances(scope: Scope): StoredRows<Occurrence> {
    const key = keyOf(scope);
    const sql = 'SELECT * FROM template_automation_outbox WHERE scope = @key ORDER BY nominal, id';
    const rows =
      this.#occurrences.get(key) ??
      parseOccurrences(this.#connection.all(sql, { key }), scope.organizationId);
    this.#occurrences.set(key, rows);
    return rows;
  }

  acknowledge(scope: Scope, occurrence: Occurrence): void {
    // Only the column changes. From then on #writeOccurrence no longer matches the row, and
    // resolve treats the run as changed.
    const sql = `UPDATE template_automation_outbox SET synced = 1 WHERE ${OUTBOX_ROW}`;
    this.#writeOutbox(sql, rowOf(scope, occurrence));
  }

  /**
   * Removes the row but leaves the checkpoint, so the run still counts as handled.
   */
  retire(scope: Scope, occurrence: Occurrence): void {
    this.#writeOutbox(`DELETE FROM template_automation_outbox WHERE ${OUTBOX_ROW}`, rowOf(scope, occurrence));
  }

  /** Forgets a run that should not have been made yet. With its checkpoint, all runs until then would count as handled. */
  withdraw(scope: Scope, occurrence: Occurrence): void {
    // The condition on the checkpoint leaves a later one alone; it is cleared only while it still
    // names this very run.
    const sql = `UPDATE template_automation_definitions SET checkpoint = NULL
      WHERE ${DEFINITION_ROW} AND checkpoint = @nominal`;
    this.#connection.transaction(() => {
      this.#connection.run(sql, rowOf(scope, occurrence));
      this.retire(scope, occurrence);
    });
  }

  fail(scope: Scope, occurrence: Occurrence, failure: AutomationAdmissionFailure): void {
    // The first failure gets 1. After a retry of 1 the run carries resolutionRevision 1, so its
    // next failure gets 2 and an answer to the old one is refused.
    const revision = (occurrence.resolutionRevision ?? 0) + 1;
    this.#writeOccurrence(scope, { ...occurrence, admission: { status: 'failed', revision, failure } });
  }

  failures(scope: Scope): readonly FailedAutomationRun[] {
    return this.readInstances(scope)
      .items.flatMap(({ admission, definition, instanceId, nominalAt }) => {
        if (admission?.status !== 'failed') return [];
        const { id: automationId, title, projectId } = definition;
        const { status, revision, failure } = admission;
        const project = projectId === undefined ? {} : { projectId };
        const run = { instanceId, automationId, title, nominalAt, status, revision };
        return [{ ...run, ...project, ...failure, canDismiss: true }];
      })
      .slice(0, MAX_LISTED_FAILURES);
  }

  resolve(scope: Scope, { instanceId, expectedRevision, action }: ResolveAutomationFailure): void {
    const found = this.readInstances(scope).items.find((stored) => stored.instanceId === instanceId);
    // A missing run, one whose failure was already retried and one that the cloud admitted fail
    // this test, as does an answer to an older failure.
    const isExpected = found?.admission?.revision === expectedRevision && !found.synced;
    // Dismissing again with the same revision changes nothing, so a repeated request isn't
    // reported as a conflict.
    if (isExpected && action === 'dismiss' && found.admission.status === 'dismissed') return;
    if (!isExpected || found.admission.status !== 'failed') {
      throw new AutomationResolutionConflict('Automation occurrence changed. Refresh and try again.');
    }
    // Without admission the run leaves the list of failures, and its records show up again in
    // records.
    const { admission: _failed, ...occurrence } = found;
    if (action === 'dismiss') {
      // The row stays for good so that the run is never made again, but without its bulk.
      const definition = { ...found.definition, templateSnapshot: null };
      // The revision is kept so that a repeated dismissal is recognized above.
      const admission = { ...found.admission, status: 'dismissed' } as const;
      this.#writeOccurrence(scope, { ...occurrence, definition, records: [], admission });
    } else if (found.admission.failure.canRetry) {
      this.#writeOccurrence(scope, { ...occurrence, resolutionRevision: expectedRevision });
    } else {
      throw new AutomationResolutionConflict('This occurrence cannot be retried.');
    }
  }

  /** What the runs that have not failed create in one collection. */
  records(scope: Scope, collection: string): readonly CacheRecordView[] {
    return this.readInstances(scope).items.flatMap(({ admission, records }) =>
      admission ? [] : records.filter((record) => record.collection === collection),
    );
  }

  #definitionRows(key: string) {
    const sql = 'SELECT id, value FROM template_automation_definitions WHERE scope = @key ORDER BY id';
    return this.#connection.all(sql, { key });
  }

  /** Never undoes an admission. */
  #writeOccurrence(scope: Scope, occurrence: Occurrence): void {
    // If the cloud admitted the run since it was read, no row matches and the stored value is left
    // as it was.
    const sql = `UPDATE template_automation_outbox SET value = @value WHERE ${OUTBOX_ROW} AND synced = 0`;
    this.#writeOutbox(sql, { ...rowOf(scope, occurrence), value: JSON.stringify(occurrence) });
  }

  #writeOutbox(sql: string, row: ReturnType<typeof rowOf> & { readonly value?: string }): void {
    // Outbox changes in this class come through here, so none of them leaves stale runs in the
    // map. row.scope is already the result of keyOf.
    this.#occurrences.delete(row.scope);
    this.#connection.run(sql, row);
  }
}
