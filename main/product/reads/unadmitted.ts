// What automations started on this device shows at once, also before the cloud knows of it.
import { fieldsOf } from '../../contracts/values/records.ts';
import { compareCodeUnits } from '../../contracts/values/text.ts';
import {
  MAXIMUM_WORKFLOW_RECORDS,
  type CacheRecordPage,
  type CacheRecordView,
  type WorkflowQuery,
} from '../../local-data/cache.ts';
import type { LocalDataAccess } from '../context/local-data.ts';

type Position = Pick<CacheRecordView, 'id' | 'updatedAt'>;

/** Those that the cache does not hold yet. */
export function unadmittedRecords(access: LocalDataAccess, collection: string): readonly CacheRecordView[] {
  const { automationStore, cache, scope } = access;
  return automationStore
    .records(scope, collection)
    .filter(({ id }) => !cache.getRecord(scope, collection, id));
}

/**
 * The link to the workflow is read from the payload, so a row that names another workflow, or
 * none, is dropped.
 */
export function unadmittedOfWorkflow(access: LocalDataAccess, collection: string, workflowId: string) {
  return unadmittedRecords(access, collection).filter(
    ({ payload }) => fieldsOf(payload)['workflow_id'] === workflowId,
  );
}

/**
 * The cache answers the query first. Workflows that only the automation store has are then
 * filtered here by lifecycle, project and cursor, and merged into that page.
 */
export function workflowPageWithUnadmitted(
  access: LocalDataAccess,
  query: Omit<WorkflowQuery, 'scope' | 'alsoAssigned'>,
): CacheRecordPage {
  const { actorId, lifecycle, includeUnassigned, projectId, after, limit } = query;
  const { cache, scope } = access;
  const ownTasks = (tasks: readonly CacheRecordView[]) =>
    tasks.map(({ payload }) => fieldsOf(payload)).filter((task) => task['owner_id'] === actorId);
  // The cache may hold a workflow whose task is still missing there. It is told of these
  // workflows, or it could not count them as the actor's.
  const alsoAssigned = ownTasks(unadmittedRecords(access, 'tasks')).map((task) =>
    String(task['workflow_id']),
  );
  const page = cache.listWorkflowRecords({ ...query, scope, alsoAssigned });
  const added = unadmittedRecords(access, 'workflows').filter((workflow) => {
    const known = {
      scope,
      collection: 'tasks',
      workflowId: workflow.id,
      maximumRecords: MAXIMUM_WORKFLOW_RECORDS,
    };
    // The actor's task may be in either place: still only in the store, or cached ahead of its
    // workflow.
    const isAssigned =
      alsoAssigned.includes(workflow.id) || ownTasks(cache.recordsForWorkflow(known)).length > 0;
    // The last condition keeps what sorts strictly behind the cursor, so the record that ended the
    // previous page is not shown twice.
    return (
      (lifecycle === 'viewer' ? !isAssigned : isAssigned || includeUnassigned) &&
      (projectId === undefined || fieldsOf(workflow.payload)['project_id'] === projectId) &&
      (after === null || newestFirst(after, workflow) < 0)
    );
  });
  if (added.length === 0) return page;
  const all = [...page.records, ...added].toSorted(newestFirst);
  const records = all.slice(0, limit);
  // With a limit of 10, ten cached records and one added make eleven. The last is cut off and the
  // cursor names the tenth, so the one cut off sorts behind it and can come with the next page.
  const last = all.length > limit || page.nextCursor ? records.at(-1) : undefined;
  return { records, nextCursor: last ? { id: last.id, updatedAt: last.updatedAt } : null };
}

/**
 * Equal times fall back to the id, also descending, which gives records a fixed order that a
 * cursor can resume from.
 */
function newestFirst(left: Position, right: Position): number {
  return compareCodeUnits(right.updatedAt, left.updatedAt) || compareCodeUnits(right.id, left.id);
}
