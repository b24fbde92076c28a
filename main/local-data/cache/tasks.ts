/*
 * Answers questions about cached tasks by putting SQL together from small conditions, each
 * carrying its own named parameters. A general list checks its query, picks the payload expression
 * and an index that fits it, and then reads one page, in several turns where that is worthwhile.
 * The list for today is a single statement. Order and cursor come from one place, so that paging,
 * turns and sorting agree. `prepareTaskQueries` has to run on a connection first, since the
 * statements name indexes and call a text function that it sets up.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import {
  assertCanonicalTimestamp,
  assertOpaqueId,
  assertUuid,
  type LocalDataScope,
} from '../../contracts/cloud/local-data.ts';
import { foldCase } from '../../contracts/values/text.ts';
import { isRealDate } from '../../contracts/values/times.ts';
import type { SqliteConnection, SqliteParameters } from '../sqlite/connection.ts';
import { expectNullableSqliteString, expectSqliteString } from '../sqlite/row-readers.ts';
import {
  currentTaskPredicate,
  indexedBy,
  notRetriesUsedUpPredicate,
  openWorkflowTaskPredicate,
  payloadField,
  productRecordColumns,
  productRecordJoin,
} from './fragments.ts';
import { STORED_PAYLOAD, openTask, taskPayload } from './open-tasks.ts';
import {
  dueOrder,
  NO_DUE_DATE,
  OPEN_TASKS_INDEX,
  prepareTaskIndexes,
  REVIEWER_INDEX,
  SET_ASIDE_INDEX,
  SET_ASIDE_STATUSES,
  setAsideTask,
  STATUS_INDEX,
} from './task-indexes.ts';
import { assertProductPage, productRows } from './reads.ts';
import type { CacheRecordView } from './records.ts';
import { activeStorage, type CacheStore } from './store.ts';
import { FOLD_CASE, foldFunction } from './text-search.ts';

/** The last task of a page: its due date in the "due" order, its time of change in the "updated" order. */
export interface TaskCursor {
  readonly id: string;
  /**
   * Null stands for a task without a due date, and is compared as `NO_DUE_DATE`. In the "updated"
   * order a canonical timestamp is needed.
   */
  readonly value: string | null;
}

/**
 * The fields narrow the list together, and an optional one that is left out adds no condition.
 * Only `orArchived` widens it, and then only past `archived` and `statuses`: owner, project,
 * search and the rest still apply to the archived tasks that it brings in.
 */
export interface TaskQuery {
  readonly scope: LocalDataScope;
  readonly actorId: string;
  readonly ownerId?: string;
  /** Owner or reviewer. */
  readonly involvedId?: string;
  readonly projectId?: string;
  readonly archived: boolean;
  /** Takes archived tasks of every status besides those that the other two fields ask for. */
  readonly orArchived?: boolean;
  readonly openWorkflowsOnly?: boolean;
  readonly withoutWorkflow?: boolean;
  /** Only tasks with a time to start. */
  readonly scheduledOnly?: boolean;
  readonly sourceTemplateFamilyIds?: readonly string[];
  /**
   * Left out, it admits every status. An empty list admits none.
   */
  readonly statuses?: readonly string[];
  readonly priority?: string;
  /**
   * The kind "any" adds no condition, just as if the field were left out.
   */
  readonly due?: { readonly kind: 'any' | 'none' } | { readonly kind: 'on'; readonly date: string };
  readonly search: string;
  readonly workflowSearch: string;
  readonly excludedIds: readonly string[];
  readonly order: 'due' | 'updated';
  readonly after: TaskCursor | null;
  readonly limit: number;
}

export interface TaskRecordPage {
  readonly records: readonly CacheRecordView[];
  readonly hasMore: boolean;
}

export interface TodayTaskQuery {
  readonly scope: LocalDataScope;
  readonly actorId: string;
  /**
   * The day itself is included. Tasks without a due date are never listed, since a comparison with
   * NULL does not hold.
   */
  readonly dueThrough: string;
  readonly projectId?: string;
}

export const TODAY_LIMIT = 5;
/**
 * These are finished SQL literals that go into the statement as they stand, so only fixed text may
 * be put here.
 */
const TODAY_STATUSES = `'not_started', 'in_progress', 'needs_review', 'needs_input', 'error', 'waiting', 'sharing'`;

const OWNER_INDEX = 'cache_tasks_owner_workflow';
/**
 * SQLite itself gives this name to the index behind a key of the table. The number follows the
 * order of the table's constraints, so a unique constraint declared ahead of the key would shift
 * it.
 */
const PRIMARY_KEY_INDEX = 'sqlite_autoindex_cache_records_1';

/** Prepares a database for the queries below. */
export function prepareTaskQueries(connection: SqliteConnection): void {
  // A function belongs to the connection and is gone when that closes, while the indexes stay in
  // the database file. So this is needed at every opening.
  connection.defineTextFunction(FOLD_CASE, foldCase);
  prepareTaskIndexes(connection);
}

/** The tasks that the member owns or reviews, found without reading anybody else's. */
function involvedTaskIds(): string {
  const field = (name: string) => payloadField('payload_json', name);
  const from = (index: string) =>
    `SELECT record_id FROM cache_records INDEXED BY ${index} WHERE generation_id = @generationId AND collection = 'tasks'`;
  return `${from(OWNER_INDEX)} AND ${field('deleted_at')} IS NULL AND ${field('owner_id')} = @involvedId
    UNION ${from(REVIEWER_INDEX)} AND ${field('reviewer_id')} = @involvedId`;
}

/** A search may have to look through every task, so others get their turn in between. */
export async function listTaskRecords(store: CacheStore, query: TaskQuery): Promise<TaskRecordPage> {
  checkTaskQuery(store, query);
  const payload = taskPayload(store, query.scope);
  // The indexes are built over the stored payload. When the payload has to be read through another
  // expression, they do not match it, and the query goes without a named index.
  const index = payload === STORED_PAYLOAD ? taskIndex(query) : undefined;
  const inIndex = indexFilter(payload, index);
  const filters = [
    searchFilter(store, payload, query),
    ...taskFilters(payload, query),
    inIndex,
    index === PRIMARY_KEY_INDEX ? { sql: `r.record_id IN (${involvedTaskIds()})` } : null,
    workflowSearchFilter(payload, query),
  ];
  const order = taskOrder(payload, query);
  // To tell where a turn ends is nearly free by the time of change. Elsewhere only a search is worth it.
  const isSearch = `${query.search}${query.workflowSearch}`.trim() !== '';
  // Lists by owner or by involved member are always read in one statement: they have an index, but
  // no condition of it to repeat. A list that reads the open or set-aside index takes turns only
  // for a search.
  const takesTurns = inIndex === null ? index === undefined && query.order === 'updated' : isSearch;
  const candidates = [
    { sql: `r.generation_id = @generationId AND r.collection = 'tasks'` },
    ...(inIndex === null ? [] : [inIndex, lifecycleFilter(payload, query)]),
  ];
  // Each turn asks only for what the page still lacks, plus one record that shows whether more
  // follow. With a limit of 50 the first turn asks for 51, and if it finds 20, the next asks for
  // 31.
  const records: CacheRecordView[] = [];
  for (let { after } = query; ;) {
    const start = order.after(after);
    // The turn is measured over the candidates, before the costly filters, so a search that finds
    // nothing still stops after a bounded number of tasks. For candidates a to e and turns of two,
    // the turns are a to b, c to d, and then everything after d, because no second candidate is
    // left.
    const last = takesTurns ? lastOfTurn(store, query, index, order, [...candidates, start]) : null;
    // The lower bound leaves out the cursor's task and the upper one includes it, so neighbouring
    // turns neither overlap nor leave a gap.
    const { sql, parameters } = allOf([...filters, start, order.through(last)]);
    const found = productRows(
      store,
      query.scope,
      'tasks',
      `SELECT ${productRecordColumns} FROM ${productRecordJoin(index)} WHERE ${sql} ORDER BY ${order.sql} LIMIT @limit`,
      { ...parameters, limit: query.limit + 1 - records.length },
    );
    records.push(...found);
    const hasMore = records.length > query.limit;
    // Without an end to the turn, the statement has read all that was left, so even a short page
    // is complete.
    if (hasMore || last === null) return { records: records.slice(0, query.limit), hasMore };
    after = last;
    await nextTurn();
  }
}

/** Null when all that is left can be looked at in one turn. */
function lastOfTurn(
  store: CacheStore,
  { scope }: TaskQuery,
  index: string | undefined,
  order: TaskOrder,
  candidates: readonly (Filter | null)[],
): TaskCursor | null {
  const { sql, parameters } = allOf(candidates);
  // The offset skips to the last candidate of the turn: with two records to a turn it is 1, which
  // is the second row. A scope without active data binds NULL as its generation, which equals
  // nothing, so no row comes back.
  const row = store.connection.get(
    `SELECT ${order.value} AS value, r.record_id AS id FROM cache_records AS r ${indexedBy(index)}
     WHERE ${sql} ORDER BY ${order.sql} LIMIT 1 OFFSET ${store.limits.recordsPerTurn - 1}`,
    { ...parameters, generationId: activeStorage(store, scope)?.storageId ?? null },
  );
  return row === undefined
    ? null
    : { id: expectSqliteString(row, 'id'), value: expectNullableSqliteString(row, 'value') };
}

/** What the member has to do by a day: their own open tasks, the most urgent five. */
export function listTodayTaskRecords(store: CacheStore, query: TodayTaskQuery): readonly CacheRecordView[] {
  // A missing project becomes null, which the statement tests for, so its text is the same with
  // and without a project.
  const { scope, actorId, dueThrough, projectId = null } = query;
  assertUuid(actorId, 'actorId');
  if (projectId !== null) assertUuid(projectId, 'projectId');
  // The shape alone is not enough: 2025-02-30 is refused as well.
  if (!isRealDate(dueThrough)) throw new TypeError('Today date is invalid.');
  const payload = taskPayload(store, scope);
  const index = payload === STORED_PAYLOAD ? OWNER_INDEX : undefined;
  const field = (name: string) => payloadField(payload, name);
  return productRows(
    store,
    scope,
    'tasks',
    `SELECT ${productRecordColumns} FROM ${productRecordJoin(index)}
     WHERE ${ownTask(payload)} AND ${field('owner_id')} = @actorId AND ${field('archived_at')} IS NULL
       AND ${field('status')} IN (${TODAY_STATUSES}) AND ${notRetriesUsedUpPredicate(payload)}
       AND ${field('due_on')} <= @dueThrough AND (@projectId IS NULL OR ${field('project_id')} = @projectId)
       AND ${openWorkflowTaskPredicate(payload)}
     ORDER BY ${field('due_on')}, r.record_id LIMIT ${TODAY_LIMIT}`,
    {
      organizationId: scope.organizationId,
      actorId,
      dueThrough,
      projectId: projectId?.toLowerCase() ?? null,
    },
  );
}

/**
 * A condition that contains OR has to bring its own parentheses, because `allOf` joins conditions
 * with AND.
 */
interface Filter {
  readonly sql: string;
  readonly parameters?: SqliteParameters;
}

/**
 * Parameters share one set of names, and a later value replaces an earlier one of the same name,
 * so different conditions need different names. At least one condition must be present, or the
 * text after WHERE would be empty.
 */
function allOf(filters: readonly (Filter | null)[]): Required<Filter> {
  const present = filters.filter((filter) => filter !== null);
  return {
    sql: present.map(({ sql }) => sql).join(' AND '),
    parameters: Object.assign({}, ...present.map(({ parameters }) => parameters)) as SqliteParameters,
  };
}

/** Without statistics the database would read every task of the organization. */
function taskIndex(query: TaskQuery): string | undefined {
  if (query.ownerId !== undefined) return OWNER_INDEX;
  // In any order the tasks of everybody would be read until enough of the member's were found.
  if (query.involvedId !== undefined) return PRIMARY_KEY_INDEX;
  const { archived, orArchived = false, statuses } = query;
  if (archived && !orArchived) return SET_ASIDE_INDEX;
  if (query.order === 'updated') {
    // One status outside the index is enough to rule it out: error alone is served by it, error
    // with waiting is not.
    return statuses?.every((status) => SET_ASIDE_STATUSES.includes(status)) ? SET_ASIDE_INDEX : undefined;
  }
  // Without a list of statuses the completed tasks are wanted too, and the indexes of open tasks
  // cannot answer that.
  const closed = statuses?.some((status) => status === 'completed' || status === 'cancelled') ?? true;
  if (archived || orArchived || closed) return undefined;
  // Most open tasks have not been started: those are quicker read in their order than sorted.
  return statuses?.includes('not_started') === true ? OPEN_TASKS_INDEX : STATUS_INDEX;
}

/** What an index holds, which a query has to repeat to be served by it. */
function indexFilter(payload: string, index: string | undefined): Filter | null {
  // SQLite uses a partial index only when the query's own conditions imply that of the index.
  // Taking both from the same function keeps their texts alike.
  if (index === SET_ASIDE_INDEX) return { sql: setAsideTask(payload) };
  return index === OPEN_TASKS_INDEX || index === STATUS_INDEX ? { sql: openTask(payload) } : null;
}

/** A task of the organization that is neither deleted nor replaced by a later one. */
function ownTask(payload: string): string {
  return `r.generation_id = @generationId AND r.collection = 'tasks' AND r.organization_id = @organizationId
    AND ${payloadField(payload, 'organization_id')} = @organizationId
    AND ${payloadField(payload, 'deleted_at')} IS NULL AND ${currentTaskPredicate(payload)}`;
}

function taskFilters(payload: string, query: TaskQuery): readonly (Filter | null)[] {
  const field = (name: string) => payloadField(payload, name);
  const { ownerId, involvedId, projectId, priority, due } = query;
  return [
    { sql: ownTask(payload), parameters: { organizationId: query.scope.organizationId } },
    lifecycleFilter(payload, query),
    ownerId === undefined ? null : { sql: `${field('owner_id')} = @ownerId`, parameters: { ownerId } },
    involvedId === undefined
      ? null
      : {
          sql: `@involvedId IN (${field('owner_id')}, ${field('reviewer_id')})`,
          parameters: { involvedId: involvedId.toLowerCase() },
        },
    projectId === undefined
      ? null
      : { sql: `${field('project_id')} = @projectId`, parameters: { projectId: projectId.toLowerCase() } },
    query.openWorkflowsOnly === true ? { sql: openWorkflowTaskPredicate(payload) } : null,
    query.withoutWorkflow === true ? { sql: `${field('workflow_id')} IS NULL` } : null,
    query.scheduledOnly === true
      ? { sql: `COALESCE(${field('scheduled_for')}, ${field('intended_launch_at')}) IS NOT NULL` }
      : null,
    query.sourceTemplateFamilyIds === undefined
      ? null
      : {
          sql: `${field('source_lineage_root_id')} IN (SELECT value FROM json_each(@families))`,
          parameters: {
            families: JSON.stringify(query.sourceTemplateFamilyIds.map((id) => id.toLowerCase())),
          },
        },
    priority === undefined ? null : { sql: `${field('priority')} = @priority`, parameters: { priority } },
    due?.kind === 'none' ? { sql: `${field('due_on')} IS NULL` } : null,
    due?.kind === 'on' ? { sql: `${field('due_on')} = @dueOn`, parameters: { dueOn: due.date } } : null,
    query.excludedIds.length === 0
      ? null
      : {
          sql: 'r.record_id NOT IN (SELECT value FROM json_each(@excluded))',
          parameters: { excluded: JSON.stringify(query.excludedIds) },
        },
  ];
}

function lifecycleFilter(payload: string, { archived, orArchived, statuses }: TaskQuery): Filter {
  const isArchived = `${payloadField(payload, 'archived_at')} IS NOT NULL`;
  const asked = `(${isArchived}) = ${archived ? 1 : 0}`;
  // Only of a single one does the index keep the order.
  const isSingle = statuses?.length === 1;
  // The status index is sorted by status and then by due date. A single equality leaves the rows
  // in due order, while several statuses would each bring a sorted run of their own.
  const wanted = isSingle ? '= @status' : 'IN (SELECT value FROM json_each(@statuses))';
  const sql = statuses === undefined ? asked : `${asked} AND ${payloadField(payload, 'status')} ${wanted}`;
  const parameters = isSingle ? { status: statuses[0] ?? null } : { statuses: JSON.stringify(statuses) };
  // With waiting as the only status and `orArchived` set, this takes the waiting tasks that are
  // not archived and every archived one, even if completed. Unneeded parameters are left out
  // altogether.
  return {
    sql: orArchived === true ? `(${isArchived} OR (${sql}))` : sql,
    ...(statuses === undefined ? {} : { parameters }),
  };
}

/** The search stands in the texts of the task, or in the name of its workflow or project, which its row shows as well. */
function searchFilter(
  store: CacheStore,
  payload: string,
  { scope, search: typed }: TaskQuery,
): Filter | null {
  const search = foldCase(typed.trim());
  if (search === '') return null;
  const plainText = plainPart(search);
  // The first test looks for a plain piece of the search in the raw JSON, which spares most
  // records the reading of fields and the folding. It can let too much through, so the exact test
  // still decides.
  const holds = (record: string, text: string) => {
    const exactly = `instr(${foldFunction(search)}(${text}), @search) > 0`;
    return plainText === undefined ? exactly : `instr(lower(${record}), @plainText) > 0 AND ${exactly}`;
  };
  // The line break between the fields keeps a search from matching across the end of one and the
  // start of the next. An absent field becomes an empty text, since joining NULL would make the
  // whole text NULL.
  const text = ['title', 'description', 'instructions']
    .map((name) => `COALESCE(${payloadField(payload, name)}, '')`)
    .join(' || char(10) || ');
  const parameters = { search, ...(plainText !== undefined && { plainText }) };
  // Asked once and not for each task, and nearly always without a result.
  const name = ['title', 'name'].map((field) => payloadField('payload_json', field)).join(', ');
  const places = store.connection
    .all(
      `SELECT record_id FROM cache_records WHERE generation_id = @storageId
       AND collection IN ('workflows', 'projects') AND ${holds('payload_json', `COALESCE(${name}, '')`)}`,
      { ...parameters, storageId: activeStorage(store, scope)?.storageId ?? null },
    )
    .map((row) => expectSqliteString(row, 'record_id'));
  // When no workflow or project matches, the condition on their ids is left out and only the
  // task's own texts are searched.
  if (places.length === 0) return { sql: holds(payload, text), parameters };
  const isThere = ['workflow_id', 'project_id'].map(
    (field) => `${payloadField(payload, field)} IN (SELECT value FROM json_each(@places))`,
  );
  return {
    sql: `(${[holds(payload, text), ...isThere].join(' OR ')})`,
    parameters: { ...parameters, places: JSON.stringify(places) },
  };
}

/**
 * What a record that is searched for must hold somewhere in its JSON, so that most need no look into it. Only the
 * longest part that JSON and both ways to lower case leave alone can be looked for so.
 */
function plainPart(foldedSearch: string): string | undefined {
  const parts = foldedSearch.match(/[ !#-&(-[\]-hjl-~]+/g) ?? [];
  return parts.toSorted((left, right) => right.length - left.length)[0];
}

function workflowSearchFilter(payload: string, query: TaskQuery): Filter | null {
  const workflowSearch = foldCase(query.workflowSearch.trim());
  const workflowId = payloadField(payload, 'workflow_id');
  return workflowSearch === ''
    ? null
    : {
        sql: `CASE WHEN ${workflowId} IS NULL THEN instr('no workflow', @workflowSearch) > 0 ELSE EXISTS (
            SELECT 1 FROM cache_records AS named
            WHERE named.generation_id = r.generation_id AND named.collection = 'workflows'
              AND named.record_id = ${workflowId} AND named.organization_id = @organizationId
              AND instr(${foldFunction(workflowSearch)}(
                COALESCE(${payloadField('named.payload_json', 'title')}, '')), @workflowSearch) > 0
          ) END`,
        parameters: { workflowSearch },
      };
}

type TaskOrder = ReturnType<typeof taskOrder>;

function taskOrder(payload: string, { order }: TaskQuery) {
  const isByDue = order === 'due';
  // By due date the place is one text, such as "2026-01-01 waiting", and ascends. By change it is
  // a pair of time and id, and descends, which is why the signs below are swapped.
  const place = isByDue ? dueOrder(payload, 'r.record_id') : '(r.updated_at, r.record_id)';
  const [later, earlier] = isByDue ? ['>', '<'] : ['<', '>'];
  // A cursor with the date 2026-01-01 and the id "a" becomes "2026-01-01 a", so `waiting` on that
  // day still follows. The name goes into the parameters, which lets both bounds stand in one
  // statement. Without a cursor there is no bound.
  const compared = (cursor: TaskCursor | null, name: string, sign: string): Filter | null =>
    cursor && {
      sql: `${place} ${sign} ${isByDue ? `@${name}Value || ' ' || @${name}Id` : `(@${name}Value, @${name}Id)`}`,
      parameters: { [`${name}Value`]: cursor.value ?? NO_DUE_DATE, [`${name}Id`]: cursor.id },
    };
  return {
    value: isByDue ? payloadField(payload, 'due_on') : 'r.updated_at',
    sql: isByDue ? place : 'r.updated_at DESC, r.record_id DESC',
    after: (cursor: TaskCursor | null) => compared(cursor, 'after', later),
    through: (cursor: TaskCursor | null) => compared(cursor, 'last', `${earlier}=`),
  };
}

function checkTaskQuery(store: CacheStore, query: TaskQuery): void {
  assertUuid(query.actorId, 'actorId');
  for (const label of ['ownerId', 'involvedId', 'projectId'] as const) {
    if (query[label] !== undefined) assertUuid(query[label], label);
  }
  for (const id of query.sourceTemplateFamilyIds ?? []) assertUuid(id, 'sourceTemplateFamilyIds');
  assertProductPage(store, query.limit, null);
  const { after } = query;
  // The first page has no cursor to check.
  if (after === null) return;
  assertOpaqueId(after.id, 'after.id');
  if (query.order !== 'due') assertCanonicalTimestamp(after.value, 'after.value');
  else if (after.value !== null && !/^\d{4}-\d{2}-\d{2}$/.test(after.value)) {
    throw new TypeError('Task due cursor is invalid.');
  }
}
