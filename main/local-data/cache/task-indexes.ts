import { sha256 } from '../../support/digest.ts';
import type { SqliteConnection } from '../sqlite/connection.ts';
import { expectSqliteString } from '../sqlite/row-readers.ts';
import { payloadField } from './fragments.ts';
import { openTask } from './open-tasks.ts';

/** Sorts after every date. */
export const NO_DUE_DATE = '~';

/**
 * Tasks without a due date come last. It is a single text with the id, since an index of two would start at the
 * date only, and very many tasks can share that.
 */
export function dueOrder(payload: string, recordId: string): string {
  return `COALESCE(${payloadField(payload, 'due_on')}, '${NO_DUE_DATE}') || ' ' || ${recordId}`;
}

/** The tasks in error that were given up are listed with the cancelled ones. */
export const SET_ASIDE_STATUSES: readonly string[] = ['cancelled', 'error'];

/** Looked for rarely, and then among everything that there ever was. */
export function setAsideTask(payload: string): string {
  const statuses = SET_ASIDE_STATUSES.map((status) => `'${status}'`).join(', ');
  return `(${payloadField(payload, 'archived_at')} IS NOT NULL OR ${payloadField(payload, 'status')} IN (${statuses}))`;
}

const PREFIX = 'cache_tasks_by_';
/** From before their names followed their text. */
const OLD_NAMES = ['cache_tasks_open_due', 'cache_tasks_archived', 'cache_tasks_reviewer'];

const definitions = new Map<string, string>();

/** The name follows the text: an index that was made for another one would be used for what it does not hold. */
function taskIndex(name: string, columns: string, condition: string): string {
  const text = `cache_records(generation_id, ${columns}) WHERE collection = 'tasks' AND ${condition}`;
  const fullName = `${PREFIX}${name}_${sha256(text).slice(0, 8)}`;
  definitions.set(fullName, text);
  return fullName;
}

const reviewer = payloadField('payload_json', 'reviewer_id');
/** By due date. A query may use it only on stored payloads, and has to repeat the condition; so with the others. */
export const OPEN_TASKS_INDEX = taskIndex(
  'due',
  dueOrder('payload_json', 'record_id'),
  openTask('payload_json'),
);
/** For the few that wait or failed, whose lists would else look through all that are open. */
export const STATUS_INDEX = taskIndex(
  'status',
  `${payloadField('payload_json', 'status')}, ${dueOrder('payload_json', 'record_id')}`,
  openTask('payload_json'),
);
export const SET_ASIDE_INDEX = taskIndex('aside', 'updated_at, record_id', setAsideTask('payload_json'));
export const REVIEWER_INDEX = taskIndex('reviewer', reviewer, `${reviewer} IS NOT NULL`);

function presentIndexes(connection: SqliteConnection): readonly string[] {
  return connection
    .all(`SELECT name FROM sqlite_schema WHERE type = 'index' AND tbl_name = 'cache_records'`)
    .map((row) => expectSqliteString(row, 'name'))
    .filter((name) => name.startsWith(PREFIX) || OLD_NAMES.includes(name));
}

export function hasTaskIndexes(connection: SqliteConnection): boolean {
  const present = presentIndexes(connection);
  return [...definitions.keys()].every((name) => present.includes(name));
}

/** Over many tasks this takes seconds; it finds its work done when the database was open before. */
export function prepareTaskIndexes(connection: SqliteConnection): void {
  for (const name of presentIndexes(connection)) {
    if (!definitions.has(name)) connection.exec(`DROP INDEX ${name}`);
  }
  for (const [name, text] of definitions) connection.exec(`CREATE INDEX IF NOT EXISTS ${name} ON ${text}`);
}
