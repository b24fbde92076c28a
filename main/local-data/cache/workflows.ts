/*
 * Answers questions about workflows from the local cache: a page of open ones, their task counts,
 * their members and the records that belong to them. Each exported function checks its arguments
 * before it reads. The counts and the record reads look up the active generation themselves and
 * answer empty when there is none, while the list and the members shown go through `productRows`.
 * Conditions read payload fields inside SQL under a named index, and SQLite refuses a query that
 * cannot use the index it names, so conditions and indexes have to change together.
 */
import {
  assertOpaqueId,
  assertUuid,
  type CacheCursor,
  type LocalDataScope,
} from '../../contracts/cloud/local-data.ts';
import { isWholeNumberWithin } from '../../contracts/values/records.ts';
import { CacheInvariantError } from '../scope/errors.ts';
import type { SqliteParameters } from '../sqlite/connection.ts';
import { expectSqliteNumber, expectSqliteString } from '../sqlite/row-readers.ts';
import { currentTaskPredicate, payloadField, productRecordColumns, productRecordJoin } from './fragments.ts';
import { CACHE_WORKFLOW_BATCH_MAX_WORKFLOWS, MAXIMUM_WORKFLOW_RECORDS } from './limits.ts';
import { assertProductPage, descendingPage, productRows, recordView, recordViewAt } from './reads.ts';
import type { CacheRecordPage, CacheRecordView } from './records.ts';
import { activeStorage, type CacheStore } from './store.ts';

export interface WorkflowQuery {
  readonly scope: LocalDataScope;
  readonly actorId: string;
  /** Open workflows in which the member owns a task, or those in which they own none. */
  readonly lifecycle: 'active' | 'viewer';
  /** Makes "active" list every open workflow. */
  readonly includeUnassigned?: boolean;
  /** Workflows in which the member owns a task that the cache does not hold yet. */
  readonly alsoAssigned?: readonly string[];
  readonly projectId?: string | undefined;
  /**
   * Null starts with the workflow changed last; otherwise this is the `nextCursor` of the page
   * before. Its `updatedAt` and `id` become SQL parameters under these very names.
   */
  readonly after: CacheCursor | null;
  readonly limit: number;
}

export interface WorkflowTaskCounts {
  readonly totalTaskCount: number;
  /**
   * Tasks with the status "completed" or "cancelled"; they are part of the total as well.
   */
  readonly finalTaskCount: number;
}

export interface WorkflowRecordsQuery {
  /**
   * Decides which records survive the bound, not just their order: the oldest are kept unless this
   * is true.
   */
  readonly newestFirst?: boolean;
  readonly scope: LocalDataScope;
  readonly workflowId: string;
  /**
   * A key of `INDEXES`, or "workflow_cards"; any other name throws.
   */
  readonly collection: string;
  /** One more is answered when the workflow has more. */
  readonly maximumRecords: number;
}

export interface WorkflowBatchQuery {
  readonly scope: LocalDataScope;
  readonly collection: string;
  readonly workflowIds: readonly string[];
  /**
   * Holds for each workflow by itself, and here too one more is answered when there are more.
   */
  readonly maximumRecordsPerWorkflow: number;
}

export interface WorkflowPeopleQuery {
  readonly scope: LocalDataScope;
  readonly workflowId: string;
  readonly shown: number;
}

export interface WorkflowPeople {
  /**
   * Counts all members, however few of them are in `records`.
   */
  readonly count: number;
  /** Those with the most rights. */
  readonly records: readonly CacheRecordView[];
}

/**
 * Applies to the ids as passed in, before duplicates are dropped.
 */
const MAX_COUNTED_WORKFLOWS = 100;

/**
 * Serves as the list of permitted collections as well as the choice of index. `workflowRows`
 * writes the collection name into its SQL, so names have to pass through these maps first.
 */
const BATCH_INDEXES = new Map([
  ['tasks', 'cache_tasks_workflow'],
  ['workflow_members', 'cache_members_workflow'],
]);
const INDEXES = new Map([...BATCH_INDEXES, ['workflow_board_instances', 'cache_board_instances_workflow']]);

/**
 * The aliases keep two rows apart: `r` is the record being listed and `t` a task. `ASSIGNED` needs
 * both, since it compares a field of the task with the id of the workflow around it.
 */
const workflowField = (name: string) => payloadField('r.payload_json', name);
const taskField = (name: string) => payloadField('t.payload_json', name);

/** The member has something to do here: a task of their own that is neither deleted nor replaced. */
const ASSIGNED = `EXISTS (
  SELECT 1 FROM cache_records AS t INDEXED BY cache_tasks_owner_workflow
  WHERE t.generation_id = r.generation_id AND t.collection = 'tasks' AND ${taskField('deleted_at')} IS NULL
    AND ${taskField('owner_id')} = @actorId AND ${taskField('workflow_id')} = r.record_id
    AND ${taskField('organization_id')} = @organizationId AND ${currentTaskPredicate('t.payload_json')}
)`;

export function listWorkflowRecords(store: CacheStore, query: WorkflowQuery): CacheRecordPage {
  const { scope, actorId, lifecycle, alsoAssigned = [], projectId, after, limit } = query;
  assertUuid(actorId, 'actorId');
  if (lifecycle !== 'active' && lifecycle !== 'viewer') throw new TypeError('Workflow lifecycle is invalid.');
  if (projectId !== undefined) assertUuid(projectId, 'projectId');
  assertProductPage(store, limit, after);
  // Three cases follow: "active" alone asks for own tasks, "viewer" asks for none, and "active"
  // with `includeUnassigned` sets no condition on tasks. For "viewer" that flag changes nothing.
  const isAssignedOnly = lifecycle === 'active' && query.includeUnassigned !== true;
  const isViewer = lifecycle === 'viewer';
  const hasUncached = alsoAssigned.length > 0;
  // The brackets matter for "viewer", which puts NOT in front: without them it would negate the id
  // list alone and leave the EXISTS part as it is.
  const assigned = hasUncached
    ? `(r.record_id IN (SELECT value FROM json_each(@alsoAssigned)) OR ${ASSIGNED})`
    : ASSIGNED;
  // `alsoAssigned` is bound only when the SQL names it, just as the whole object is passed on only
  // when a condition on tasks is in use.
  const member = {
    actorId,
    organizationId: scope.organizationId,
    ...(hasUncached && { alsoAssigned: JSON.stringify(alsoAssigned) }),
  };
  // With the cursor at hour 12 and "unassigned", the pair comparison still lets "left" at hour 12
  // through, and then everything older. Comparing times alone would either skip "left" or repeat
  // "unassigned".
  const conditions = [
    isAssignedOnly ? assigned : isViewer ? `NOT ${assigned}` : null,
    projectId === undefined ? null : `${workflowField('project_id')} = @projectId`,
    // The first comparison says nothing new, but only it can start the index at the right place.
    after && 'r.updated_at <= @updatedAt AND (r.updated_at, r.record_id) < (@updatedAt, @id)',
  ].filter((condition) => condition !== null);
  // One row beyond the page is read, so that `descendingPage` can tell whether another page
  // follows. The project id is put in lower case because SQL compares the text case by case.
  const records = productRows(
    store,
    scope,
    'workflows',
    `SELECT ${productRecordColumns} FROM ${productRecordJoin('cache_workflows_lifecycle_page')}
     WHERE r.generation_id = @generationId AND r.collection = 'workflows'
       AND ${workflowField('archived_at')} IS NULL AND ${workflowField('completed_at')} IS NULL
       ${conditions.map((condition) => `AND ${condition}`).join(' ')}
     ORDER BY r.updated_at DESC, r.record_id DESC LIMIT @limit`,
    {
      limit: limit + 1,
      ...(isAssignedOnly || isViewer ? member : {}),
      ...(projectId === undefined ? {} : { projectId: projectId.toLowerCase() }),
      ...after,
    },
  );
  return descendingPage(records, limit);
}

/** Workflows without tasks are absent from the answer. */
export function workflowTaskCounts(
  store: CacheStore,
  scope: LocalDataScope,
  workflowIds: readonly string[],
): ReadonlyMap<string, WorkflowTaskCounts> {
  if (workflowIds.length > MAX_COUNTED_WORKFLOWS) {
    throw new RangeError('Workflow summary page is too large.');
  }
  for (const id of workflowIds) assertOpaqueId(id, 'workflowId');
  // An empty list is answered without looking up storage.
  const active = workflowIds.length === 0 ? null : activeStorage(store, scope);
  if (active === null) return new Map();
  // A comparison gives 0 or 1 in SQLite, so SUM counts the rows for which it holds: three tasks
  // with one completed give a total of 3 and a final of 1. IS NOT also counts a task that lacks an
  // organization, where <> would give NULL and pass over it.
  const rows = store.connection.all(
    `SELECT ${taskField('workflow_id')} AS workflow_id, COUNT(*) AS total,
       SUM(${taskField('status')} IN ('completed', 'cancelled')) AS final,
       SUM(${taskField('organization_id')} IS NOT @organizationId) AS foreign_tasks
     FROM cache_records AS t INDEXED BY cache_tasks_workflow
     WHERE t.generation_id = @storageId AND t.collection = 'tasks'
       AND ${taskField('workflow_id')} IN (SELECT value FROM json_each(@ids))
       AND ${currentTaskPredicate('t.payload_json')}
     GROUP BY ${taskField('workflow_id')}`,
    {
      storageId: active.storageId,
      organizationId: scope.organizationId,
      ids: JSON.stringify([...new Set(workflowIds)]),
    },
  );
  // One task of another organization fails the whole answer instead of being left out, as a
  // smaller count would look like a correct one.
  if (rows.some((row) => expectSqliteNumber(row, 'foreign_tasks') > 0)) {
    throw new CacheInvariantError('record_scope');
  }
  return new Map(
    rows.map((row) => [
      expectSqliteString(row, 'workflow_id'),
      {
        totalTaskCount: expectSqliteNumber(row, 'total'),
        finalTaskCount: expectSqliteNumber(row, 'final'),
      },
    ]),
  );
}

/** How many people are in a workflow, and the few that a row shows. */
export function workflowPeople(
  store: CacheStore,
  { scope, workflowId, shown }: WorkflowPeopleQuery,
): WorkflowPeople {
  assertOpaqueId(workflowId, 'workflowId');
  assertRecordBound(shown);
  const inWorkflow = `r.generation_id = @generationId AND r.collection = 'workflow_members'
    AND ${workflowField('workflow_id')} = @workflowId`;
  // A comparison with NULL matches no row, so the count is 0 when no generation is active.
  const generationId = activeStorage(store, scope)?.storageId ?? null;
  const row = store.connection.get(
    `SELECT COUNT(*) AS people FROM cache_records AS r INDEXED BY cache_members_workflow WHERE ${inWorkflow}`,
    { generationId, workflowId },
  );
  // Unknown and missing roles sort last, and the record id settles ties, so the same people are
  // shown each time. No extra row is needed, since `count` already tells whether there are more.
  const records = productRows(
    store,
    scope,
    'workflow_members',
    `SELECT ${productRecordColumns} FROM ${productRecordJoin('cache_members_workflow')} WHERE ${inWorkflow}
     ORDER BY CASE ${workflowField('role')}
       WHEN 'manager' THEN 0 WHEN 'editor' THEN 1 WHEN 'collaborator' THEN 2 ELSE 3 END, r.record_id
     LIMIT @shown`,
    { workflowId, shown },
  );
  return { count: row === undefined ? 0 : expectSqliteNumber(row, 'people'), records };
}

export function recordsForWorkflow(
  store: CacheStore,
  { scope, workflowId, collection, maximumRecords, newestFirst }: WorkflowRecordsQuery,
): readonly CacheRecordView[] {
  assertOpaqueId(workflowId, 'workflowId');
  const index = INDEXES.get(collection);
  // Cards have no index here because they are found by record id, which is the id of their
  // workflow.
  if (index === undefined && collection !== 'workflow_cards') {
    throw new TypeError('Workflow collection is invalid.');
  }
  assertRecordBound(maximumRecords);
  const active = activeStorage(store, scope);
  if (active === null) return [];
  if (index !== undefined) {
    return workflowRows(store, active.storageId, collection, index, workflowId, maximumRecords, newestFirst);
  }
  const card = recordViewAt(store, active.storageId, collection, workflowId);
  const payload = card?.payload as Readonly<Record<string, unknown>> | null | undefined;
  // A card without a payload, or one that names another workflow, counts as no card. With at most
  // one record to give, the bound plays no part.
  return card && payload?.['workflow_id'] === workflowId ? [card] : [];
}

/** Every workflow asked for is in the answer, all read from one generation. */
export function recordsForWorkflows(
  store: CacheStore,
  { scope, collection, workflowIds, maximumRecordsPerWorkflow }: WorkflowBatchQuery,
): ReadonlyMap<string, readonly CacheRecordView[]> {
  // Narrower than `recordsForWorkflow`: boards and cards cannot be read in a batch.
  const index = BATCH_INDEXES.get(collection);
  if (index === undefined) throw new TypeError('Workflow collection is invalid.');
  if (workflowIds.length > CACHE_WORKFLOW_BATCH_MAX_WORKFLOWS) {
    throw new RangeError('Workflow batch is too large.');
  }
  for (const id of workflowIds) assertOpaqueId(id, 'workflowId');
  assertRecordBound(maximumRecordsPerWorkflow);
  const active = workflowIds.length === 0 ? null : activeStorage(store, scope);
  // The set drops repeated ids and keeps the order in which they first came. Without an active
  // generation each id still gets an empty list.
  return new Map(
    [...new Set(workflowIds)].map((id) => [
      id,
      active === null
        ? []
        : workflowRows(store, active.storageId, collection, index, id, maximumRecordsPerWorkflow),
    ]),
  );
}

/**
 * Reads one workflow's records by time and then id. The caller must have taken `collection` and
 * `index` from the same map entry and checked the bound. With a bound of 1 and records from hours
 * 11, 12 and 13, newest first answers 13 and 12; the second tells the caller that the bound was
 * passed.
 */
function workflowRows(
  store: CacheStore,
  storageId: string,
  collection: string,
  index: string,
  workflowId: string,
  maximumRecords: number,
  newestFirst = false,
): readonly CacheRecordView[] {
  const order = newestFirst ? 'DESC' : 'ASC';
  const parameters: SqliteParameters = { storageId, workflowId, limit: maximumRecords + 1 };
  // Only with the collection in its text can the query run through a partial index.
  const rows = store.connection.all(
    `SELECT ${productRecordColumns} FROM ${productRecordJoin(index)}
     WHERE r.generation_id = @storageId AND r.collection = '${collection}'
       AND ${workflowField('workflow_id')} = @workflowId
     ORDER BY r.updated_at ${order}, r.record_id ${order} LIMIT @limit`,
    parameters,
  );
  return rows.map((row) => recordView(store, row, collection));
}

function assertRecordBound(maximum: number): void {
  // Zero is refused along with fractions and anything above the maximum, so an answer longer than
  // the bound can only mean that there is more.
  if (!isWholeNumberWithin(maximum, 1, MAXIMUM_WORKFLOW_RECORDS)) {
    throw new RangeError('Workflow record bound is invalid.');
  }
}
