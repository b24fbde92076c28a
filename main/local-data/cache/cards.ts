/*
 * Lists and counts the cards of one workflow board from the device's cache. Both entry points
 * check the query first, look up the active storage, and build their SQL from the same fragments:
 * a fixed board condition plus a clause for each filter that was given. Values from the query are
 * bound as parameters or pick a key of a fixed table. Listing walks the unfinished cards and then
 * the finished ones by record id, and its cursor names the part and the id to go on after.
 */
import {
  assertOpaqueId,
  assertUuid,
  isOpaqueId,
  type LocalDataScope,
} from '../../contracts/cloud/local-data.ts';
import { areDistinct } from '../../contracts/values/distinct.ts';
import { isPlainRecord, isWholeNumberWithin } from '../../contracts/values/records.ts';
import type { SqliteParameters } from '../sqlite/connection.ts';
import { expectSqliteNumber, expectSqliteString } from '../sqlite/row-readers.ts';
import { currentTaskPredicate, payloadField, productRecordColumns, productRecordJoin } from './fragments.ts';
import { MAXIMUM_CARD_COUNT_CAP, MAXIMUM_CARD_QUERY_LENGTH, MAXIMUM_CARD_STATES } from './limits.ts';
import { recordView } from './reads.ts';
import type { CacheRecordView } from './records.ts';
import { activeStorage, type CacheStore } from './store.ts';
import { FOLD_CASE } from './text-search.ts';

/** Which cards of a board a query takes; what is left out does not matter. */
interface CardFilter {
  readonly scope: LocalDataScope;
  /** The Library branch of the board's template. */
  readonly branchId: string;
  /** Found in the title or the values of the item; the empty text finds all. */
  readonly query: string;
  readonly projectId?: string | undefined;
  readonly ownerId?: string | undefined;
  /** Cards with an open task that this member owns or reviews. */
  readonly mineOf?: string | undefined;
}

/** A place in the order of the cards: unfinished ones first, then by workflow. */
export interface WorkflowCardCursor {
  readonly completed: boolean;
  readonly workflowId: string;
}

export interface WorkflowCardQuery extends CardFilter {
  readonly lifecycle: 'active' | 'archived';
  /**
   * Left out, it takes the cards of all columns; an empty list takes none.
   */
  readonly stateIds?: readonly string[] | undefined;
  readonly limit: number;
  readonly after: WorkflowCardCursor | null;
}

export interface WorkflowCardPage {
  readonly records: readonly CacheRecordView[];
  readonly hasMore: boolean;
  /**
   * Set only when hasMore is true, and then names the last card of this page.
   */
  readonly nextCursor: WorkflowCardCursor | null;
}

export interface WorkflowCardCountQuery extends CardFilter {
  /**
   * Here active leaves out finished cards, whereas the active of WorkflowCardQuery lists them
   * after the unfinished ones.
   */
  readonly lifecycle: keyof typeof LIFECYCLES;
  readonly attention?: keyof typeof ATTENTION | undefined;
  readonly stateIds: readonly string[];
  /** Counting stops here. */
  readonly cap: number;
}

const MAX_CARDS = 50;

const cardField = (name: string) => payloadField('r.payload_json', name);
// Written as the indexes have them.
const ARCHIVED = `(${cardField('archived_at')} IS NOT NULL)`;
/**
 * IS NOT NULL gives 0 or 1, which lets the listing bind each flag as a number.
 */
const COMPLETED = `(${cardField('completed_at')} IS NOT NULL)`;

const LIFECYCLES = {
  all: `${ARCHIVED} = 0`,
  active: `${ARCHIVED} = 0 AND ${COMPLETED} = 0`,
  completed: `${ARCHIVED} = 0 AND ${COMPLETED} = 1`,
  archived: `${ARCHIVED} = 1`,
};

const attentionStatus = payloadField('r.payload_json', 'attention.status');
const ATTENTION = {
  any: 'TRUE',
  needs_someone: `${attentionStatus} IN ('needs_input', 'needs_review')`,
  failed: `${attentionStatus} = 'error'`,
};

const BOARD = `r.generation_id = @storageId AND r.collection = 'workflow_cards'
  AND ${cardField('organization_id')} = @organizationId AND ${cardField('branch_id')} = @branchId`;

const taskField = (name: string) => payloadField('t.payload_json', name);

/**
 * Each key is also the name of the parameter that its clause uses, so cardFilter can add clause
 * and value from one entry. The text search uses instr rather than LIKE, so that 50% looks for a
 * percent sign instead of a pattern. For mineOf, a task that is completed, cancelled, blocked,
 * archived or deleted doesn't count.
 */
const FILTERS = {
  query: `(instr(${FOLD_CASE}(COALESCE(${cardField('title')}, '')), ${FOLD_CASE}(@query)) > 0
    OR instr(${FOLD_CASE}(COALESCE(r.payload_json -> '$.entity_data', '')), ${FOLD_CASE}(@query)) > 0)`,
  projectId: `EXISTS (
    SELECT 1 FROM cache_records AS w WHERE w.generation_id = r.generation_id AND w.collection = 'workflows'
      AND w.record_id = ${cardField('workflow_id')}
      AND ${payloadField('w.payload_json', 'project_id')} = @projectId)`,
  ownerId: `@ownerId IN (SELECT value FROM json_each(r.payload_json, '$.owner_ids'))`,
  mineOf: `EXISTS (
    SELECT 1 FROM cache_records AS t INDEXED BY cache_tasks_workflow
    WHERE t.generation_id = r.generation_id AND t.collection = 'tasks'
      AND ${taskField('workflow_id')} = ${cardField('workflow_id')}
      AND ${taskField('deleted_at')} IS NULL AND ${taskField('archived_at')} IS NULL
      AND ${currentTaskPredicate('t.payload_json')}
      AND ${taskField('status')} NOT IN ('completed', 'cancelled', 'blocked')
      AND @mineOf IN (${taskField('owner_id')}, ${taskField('reviewer_id')}))`,
};

export function listWorkflowCards(store: CacheStore, query: WorkflowCardQuery): WorkflowCardPage {
  checkCardPage(query);
  const { scope, lifecycle, stateIds, limit, after } = query;
  const active = activeStorage(store, scope);
  // Without active storage the board reads as empty, not as an error.
  if (active === null) return { records: [], hasMore: false, nextCursor: null };
  const filter = cardFilter(query);
  // One column has an index of its own. It keeps the order of the cards, so that no page reads the other columns.
  const isColumn = stateIds?.length === 1;
  const index = isColumn ? 'cache_workflow_cards_state' : 'cache_workflow_cards_page';
  // No list gives no clause. An empty list becomes IN over an empty JSON array, which matches no
  // card.
  const state = isColumn
    ? `AND ${cardField('state_id')} = @stateId`
    : stateIds && `AND ${cardField('state_id')} IN (SELECT value FROM json_each(@stateIds))`;
  const records: CacheRecordView[] = [];
  // The index can begin at a card only within the unfinished or within the finished ones.
  for (const completed of after?.completed === true ? [1] : [0, 1]) {
    // The cursor's id applies only to the part it lies in; the other part is read from its
    // beginning. After unfinished d with limit 1, the first pass asks for 2 unfinished cards above
    // d; if it finds none, the second pass begins at the first finished card. In total one row
    // beyond the limit is asked for, to learn whether more follow.
    const rows = store.connection.all(
      `SELECT ${productRecordColumns} FROM ${productRecordJoin(index)}
       WHERE ${BOARD} AND ${ARCHIVED} = @archived AND ${COMPLETED} = @completed AND r.record_id > @after
         ${state ?? ''} ${filter.sql}
       ORDER BY r.record_id LIMIT @limit`,
      {
        ...filter.parameters,
        ...(isColumn ? { stateId: stateIds[0] ?? '' } : stateIds && { stateIds: JSON.stringify(stateIds) }),
        storageId: active.storageId,
        archived: Number(lifecycle === 'archived'),
        completed,
        after: Number(after?.completed) === completed ? (after?.workflowId ?? '') : '',
        limit: limit + 1 - records.length,
      },
    );
    records.push(...rows.map((row) => recordView(store, row, 'workflow_cards')));
    // The extra row is already there, so the finished cards needn't be read. With exactly limit
    // records the loop goes on and asks for one more.
    if (records.length > limit) break;
  }
  const page = records.slice(0, limit);
  // The extra row is cut off before the cursor is taken; otherwise the next page would skip that
  // card.
  const last = page.at(-1);
  const hasMore = records.length > limit;
  return {
    records: page,
    hasMore,
    nextCursor: hasMore && last ? { completed: cardCompleted(last.payload), workflowId: last.id } : null,
  };
}

/** The number of cards in each column, as far as the cap. */
export function countWorkflowCards(
  store: CacheStore,
  query: WorkflowCardCountQuery,
): Readonly<Record<string, number>> {
  const { scope, lifecycle, attention = 'any', stateIds, cap } = query;
  checkCardFilter(query);
  // The name picks SQL text, so it is checked before the statement is built. hasOwn also refuses
  // inherited names such as toString.
  if (!Object.hasOwn(LIFECYCLES, lifecycle)) throw new TypeError('Workflow card lifecycle is invalid.');
  if (!isWholeNumberWithin(cap, 1, MAXIMUM_CARD_COUNT_CAP)) {
    throw new RangeError('Workflow card count cap is invalid.');
  }
  if (!Object.hasOwn(ATTENTION, attention)) {
    throw new TypeError('Workflow card attention filter is invalid.');
  }
  assertCardStates(stateIds);
  // Gives each requested column a 0, which stands when no storage is active.
  const counts = Object.fromEntries(stateIds.map((id) => [id, 0]));
  const active = stateIds.length === 0 ? null : activeStorage(store, scope);
  if (active === null) return counts;
  const filter = cardFilter(query);
  // The inner LIMIT ends the count per column: with cap 1, a column of three cards reports 1.
  // INDEXED BY makes SQLite fail rather than fall back to a scan if that index can't be used.
  const rows = store.connection.all(
    `SELECT state.value AS state_id, (SELECT COUNT(*) FROM (
       SELECT 1 FROM cache_records AS r INDEXED BY cache_workflow_cards_state
       WHERE ${BOARD} AND ${cardField('state_id')} = state.value
         AND ${LIFECYCLES[lifecycle]} AND ${ATTENTION[attention]} ${filter.sql}
       LIMIT @cap)) AS count
     FROM json_each(@stateIds) AS state`,
    { ...filter.parameters, storageId: active.storageId, cap, stateIds: JSON.stringify(stateIds) },
  );
  for (const row of rows) counts[expectSqliteString(row, 'state_id')] = expectSqliteNumber(row, 'count');
  return counts;
}

function cardFilter(filter: CardFilter): { readonly sql: string; readonly parameters: SqliteParameters } {
  const { scope, branchId, query, projectId, ownerId, mineOf } = filter;
  // Empty search text becomes undefined and so drops its clause. Ids are lower-cased because the
  // SQL compares them as exact text. The names come from this literal, and the values are only
  // bound.
  const given = Object.entries({
    query: query || undefined,
    projectId: projectId?.toLowerCase(),
    ownerId: ownerId?.toLowerCase(),
    mineOf: mineOf?.toLowerCase(),
  }).filter((entry): entry is [keyof typeof FILTERS, string] => entry[1] !== undefined);
  return {
    sql: given.map(([name]) => `AND ${FILTERS[name]}`).join(' '),
    parameters: { organizationId: scope.organizationId, branchId, ...Object.fromEntries(given) },
  };
}

/**
 * Has to agree with COMPLETED, since the result decides in which part the next page starts. A
 * missing field and null both mean unfinished.
 */
function cardCompleted(payload: unknown): boolean {
  return isPlainRecord(payload) && (payload['completed_at'] ?? null) !== null;
}

function checkCardPage(query: WorkflowCardQuery): void {
  const { lifecycle, stateIds, limit, after } = query;
  checkCardFilter(query);
  if (lifecycle !== 'active' && lifecycle !== 'archived') {
    throw new TypeError('Workflow card lifecycle is invalid.');
  }
  if (!isWholeNumberWithin(limit, 1, MAX_CARDS)) throw new RangeError('Workflow card page limit is invalid.');
  if (after !== null) {
    if (typeof after.completed !== 'boolean') throw new TypeError('Workflow card cursor is invalid.');
    assertOpaqueId(after.workflowId, 'after.workflowId');
  }
  if (stateIds) assertCardStates(stateIds);
}

/**
 * Shared by listing and counting. The three ids are checked only when given, because a filter left
 * out adds no clause.
 */
function checkCardFilter(filter: CardFilter): void {
  assertOpaqueId(filter.branchId, 'branchId');
  if (typeof filter.query !== 'string' || filter.query.length > MAXIMUM_CARD_QUERY_LENGTH) {
    throw new RangeError('Workflow card search is too long.');
  }
  for (const label of ['projectId', 'ownerId', 'mineOf'] as const) {
    if (filter[label] !== undefined) assertUuid(filter[label], label);
  }
}

/**
 * An empty list passes. Repeated ids don't, since a repeated column would be counted twice for one
 * entry in the result.
 */
function assertCardStates(stateIds: readonly string[]): void {
  const isValid =
    stateIds.length <= MAXIMUM_CARD_STATES && areDistinct(stateIds) && stateIds.every(isOpaqueId);
  if (!isValid) throw new RangeError('Workflow card state set is invalid.');
}
