/*
 * Reads projects, their members and their work counts from the published cache with SQL over JSON
 * payloads. User and project ids are checked and lowered first, because they are compared as text
 * with record names and payload fields. A membership record is named by project id, colon and user
 * id, which lets one project's members be read as a range of names. Lists go through productRows
 * and carry optimistic overlays, while counts query the active storage directly.
 */
import { assertUuid, type LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { expectSqliteNumber, expectSqliteString } from '../sqlite/row-readers.ts';
import {
  notFinishedByRetriesPredicate,
  openWorkflowTaskPredicate,
  payloadField,
  productRecordColumns,
  productRecordJoin,
} from './fragments.ts';
import { MAXIMUM_CACHED_PROJECTS, MAXIMUM_CACHED_PROJECT_MEMBERS } from './limits.ts';
import { STORED_PAYLOAD, openTask, taskPayload } from './open-tasks.ts';
import { OPEN_TASKS_INDEX } from './task-indexes.ts';
import { productRows } from './reads.ts';
import type { CacheRecordView } from './records.ts';
import { activeStorage, type CacheStore } from './store.ts';

export interface ProjectQuery {
  readonly scope: LocalDataScope;
  readonly actorId: string;
}

export interface ProjectListQuery extends ProjectQuery {
  readonly limit?: number;
}

export interface ProjectPeopleQuery extends ProjectQuery {
  readonly projectIds: readonly string[];
  /** So many people of each project are read beside the member. */
  readonly shown: number;
}

export interface ProjectPeople {
  /**
   * Everybody in the project, so it can be larger than the number of records: 51 people may come
   * with 4 records.
   */
  readonly count: number;
  readonly records: readonly CacheRecordView[];
}

export interface ProjectMemberQuery {
  readonly scope: LocalDataScope;
  readonly projectIds: readonly string[];
}

export interface ProjectCounts {
  /** Those that are neither archived nor completed. */
  readonly workflows: number;
  /**
   * Includes the tasks counted in needsMe, so the two must not be added up.
   */
  readonly openTasks: number;
  /** The open tasks that wait for the member. */
  readonly needsMe: number;
}

const field = (name: string) => payloadField('r.payload_json', name);
/**
 * The row's own column and the field inside its payload must both name the organization.
 */
const IN_ORGANIZATION = `r.organization_id = @organizationId AND ${field('organization_id')} = @organizationId`;
const memberField = (name: string) => payloadField('m.payload_json', name);
const OWN_PROJECT = `r.collection = 'projects' AND ${IN_ORGANIZATION} AND EXISTS (
  SELECT 1 FROM cache_records AS m WHERE m.generation_id = r.generation_id
    AND m.collection = 'project_members' AND m.record_id = r.record_id || ':' || @actorId
    AND m.organization_id = @organizationId
    AND ${memberField('project_id')} = r.record_id AND ${memberField('user_id')} = @actorId)`;

/** The member's own projects, as many as a list takes: the Private one first, then the last changed. */
export function listProjectRecords(
  store: CacheStore,
  { scope, actorId, limit = MAXIMUM_CACHED_PROJECTS }: ProjectListQuery,
): readonly CacheRecordView[] {
  assertUuid(actorId, 'actorId');
  // IS NOT 'private' gives 0 for the private project and 1 for the others, even where kind is
  // missing, so the private one sorts first. The julianday call makes times with different offsets
  // comparable, and the record id settles ties. Filter and order read the stored payload, so a
  // pending overlay does not move a project.
  return productRows(
    store,
    scope,
    'projects',
    `SELECT ${productRecordColumns} FROM ${productRecordJoin()}
     WHERE r.generation_id = @generationId AND ${OWN_PROJECT}
     ORDER BY ${field('kind')} IS NOT 'private', julianday(${field('updated_at')}) DESC, r.record_id LIMIT @limit`,
    {
      organizationId: scope.organizationId,
      actorId: actorId.toLowerCase(),
      limit,
    },
  );
}

/** How many there are, however many a list takes. */
export function countProjects(store: CacheStore, { scope, actorId }: ProjectQuery): number {
  assertUuid(actorId, 'actorId');
  // With nothing published the storage id is null, which equals no generation_id, so the count
  // comes out as 0.
  const row = store.connection.get(
    `SELECT COUNT(*) AS projects FROM cache_records AS r WHERE r.generation_id = @storageId AND ${OWN_PROJECT}`,
    {
      storageId: activeStorage(store, scope)?.storageId ?? null,
      organizationId: scope.organizationId,
      actorId: actorId.toLowerCase(),
    },
  );
  return row === undefined ? 0 : expectSqliteNumber(row, 'projects');
}

/** For each project how many people are in it, with the member's own record and those of a few others. */
export function projectPeople(
  store: CacheStore,
  { scope, actorId, projectIds, shown }: ProjectPeopleQuery,
): ReadonlyMap<string, ProjectPeople> {
  assertUuid(actorId, 'actorId');
  const active = activeStorage(store, scope);
  // Here nothing published means an empty map, whereas projectCounts still answers with zeros for
  // each project.
  if (active === null) return new Map();
  const people = new Map<string, ProjectPeople>();
  for (const projectId of checkedIds(projectIds, 'Project people read is too large.')) {
    const own = `${projectId}:${actorId.toLowerCase()}`;
    // A semicolon directly follows the colon in ASCII, so the names from 'P:' up to but not
    // including 'P;' are exactly those that begin with 'P:'.
    const inProject = `r.collection = 'project_members' AND r.record_id >= @projectId || ':'
      AND r.record_id < @projectId || ';' AND r.organization_id = @organizationId`;
    const parameters = { projectId, organizationId: scope.organizationId };
    const count = store.connection.get(
      `SELECT COUNT(*) AS people FROM cache_records AS r WHERE r.generation_id = @storageId AND ${inProject}`,
      { ...parameters, storageId: active.storageId },
    );
    // The member's own record sorts first and the rest follow by name. The one added to shown
    // makes room for it: with shown 3, the member and three others come back. If the member has no
    // record there, up to four others do.
    const records = productRows(
      store,
      scope,
      'project_members',
      `SELECT ${productRecordColumns} FROM ${productRecordJoin()}
       WHERE r.generation_id = @generationId AND ${inProject}
       ORDER BY r.record_id IS NOT @own, r.record_id LIMIT @limit`,
      { ...parameters, own, limit: shown + 1 },
    );
    // The key is the lowered project id, whatever case the caller used.
    people.set(projectId, { count: count === undefined ? 0 : expectSqliteNumber(count, 'people'), records });
  }
  return people;
}

/** Everybody in these projects, by project and then by when they came. */
export function listProjectMemberRecords(
  store: CacheStore,
  { scope, projectIds }: ProjectMemberQuery,
): readonly CacheRecordView[] {
  // Repeated ids must be gone before the query, as the join with json_each would return a
  // project's members once for each repetition. SQLite keeps the order of a CROSS JOIN, so it goes
  // through the ids and looks up each one's range of names.
  const ids = checkedIds(projectIds, 'Project member read is too large.');
  if (ids.length === 0) return [];
  // A member's record is named by its project and a colon, so the members of a project lie side by side.
  const records = productRows(
    store,
    scope,
    'project_members',
    `SELECT ${productRecordColumns} FROM json_each(@ids) AS p CROSS JOIN ${productRecordJoin()}
     WHERE r.generation_id = @generationId AND r.collection = 'project_members'
       AND r.record_id >= p.value || ':' AND r.record_id < p.value || ';'
       AND ${IN_ORGANIZATION} AND ${field('project_id')} = p.value
     ORDER BY p.value, ${field('created_at')}, r.record_id LIMIT @limit`,
    {
      organizationId: scope.organizationId,
      ids: JSON.stringify(ids),
      limit: MAXIMUM_CACHED_PROJECT_MEMBERS + 1,
    },
  );
  // The query asks for one row more than the bound, so its presence shows that members were left
  // out. The read then fails rather than pass off a partial list as everybody.
  if (records.length > MAXIMUM_CACHED_PROJECT_MEMBERS) {
    throw new RangeError('Cached project members exceed their read bound.');
  }
  return records;
}

/**
 * The payload argument is an SQL expression, not a value: the same query runs over stored payloads
 * or over the expression that taskPayload picks.
 */
function openTaskCounts(payload: string): string {
  const task = (name: string) => payloadField(payload, name);
  // Owners are waited for on needs_input, error and needs_review; a reviewer only on needs_review
  // with execution type agent_review. AND binds tighter than OR here, and the caller of this text
  // puts the whole in brackets.
  const needsActor = `${task('owner_id')} = @actorId AND ${task('status')} IN ('needs_input', 'error')
    OR ${task('status')} = 'needs_review' AND (${task('owner_id')} = @actorId
      OR ${task('execution_type')} = 'agent_review' AND ${task('reviewer_id')} = @actorId)`;
  // IS TRUE turns an unknown result, such as one from a missing owner, into 0, so the sum stays a
  // number. The index is named only for the stored payload. Projects without open tasks yield no
  // row.
  return `SELECT ${task('project_id')} AS project_id, COUNT(*) AS open_tasks, SUM((${needsActor}) IS TRUE) AS needs_me
    FROM ${productRecordJoin(payload === STORED_PAYLOAD ? OPEN_TASKS_INDEX : undefined)}
    WHERE r.generation_id = @storageId AND r.collection = 'tasks' AND r.organization_id = @organizationId
      AND ${openTask(payload)} AND ${task('organization_id')} = @organizationId
      AND ${task('project_id')} IN (SELECT value FROM json_each(@ids))
      AND ${notFinishedByRetriesPredicate(payload)} AND ${openWorkflowTaskPredicate(payload)}
    GROUP BY ${task('project_id')}`;
}

/** Every project asked for is in the answer. */
export function projectCounts(
  store: CacheStore,
  { scope, actorId, projectIds }: ProjectQuery & ProjectMemberQuery,
): ReadonlyMap<string, ProjectCounts> {
  assertUuid(actorId, 'actorId');
  const ids = checkedIds(projectIds, 'Project count read is too large.');
  // Zeros go in first because grouped queries return no row for a project with nothing to count.
  const counts = new Map(
    ids.map((id): [string, ProjectCounts] => [id, { workflows: 0, openTasks: 0, needsMe: 0 }]),
  );
  const active = ids.length === 0 ? null : activeStorage(store, scope);
  if (active === null) return counts;
  const parameters = {
    storageId: active.storageId,
    organizationId: scope.organizationId,
    ids: JSON.stringify(ids),
  };
  // Merges into what is there, so the task figures keep the workflow count: workflows 1, then
  // openTasks 5 and needsMe 2, gives all three. A row for a project that was not asked for is
  // ignored.
  const count = (projectId: string, changes: Partial<ProjectCounts>) => {
    const before = counts.get(projectId);
    if (before) counts.set(projectId, { ...before, ...changes });
  };
  // Workflows are judged by their stored payload, so an overlay on one does not change this count;
  // for tasks, taskPayload decides which payload is read.
  const workflows = store.connection.all(
    `SELECT ${field('project_id')} AS project_id, COUNT(*) AS workflows FROM cache_records AS r
     WHERE r.generation_id = @storageId AND r.collection = 'workflows' AND ${IN_ORGANIZATION}
       AND ${field('archived_at')} IS NULL AND ${field('completed_at')} IS NULL
       AND ${field('project_id')} IN (SELECT value FROM json_each(@ids))
     GROUP BY ${field('project_id')}`,
    parameters,
  );
  for (const row of workflows) {
    count(expectSqliteString(row, 'project_id'), { workflows: expectSqliteNumber(row, 'workflows') });
  }
  const tasks = store.connection.all(openTaskCounts(taskPayload(store, scope)), {
    ...parameters,
    actorId: actorId.toLowerCase(),
  });
  for (const row of tasks) {
    const openTasks = expectSqliteNumber(row, 'open_tasks');
    count(expectSqliteString(row, 'project_id'), { openTasks, needsMe: expectSqliteNumber(row, 'needs_me') });
  }
  return counts;
}

function checkedIds(projectIds: readonly string[], tooMany: string): readonly string[] {
  // Applies to the list as given, so repetitions count towards the bound.
  if (projectIds.length > MAXIMUM_CACHED_PROJECTS) throw new RangeError(tooMany);
  for (const id of projectIds) assertUuid(id, 'projectId');
  // Lowering before the Set makes two spellings of one id a single entry.
  return [...new Set(projectIds.map((id) => id.toLowerCase()))];
}
