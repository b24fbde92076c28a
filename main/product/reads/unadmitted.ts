// What automations started on this device shows at once, also before the cloud knows of it.
import { fieldsOf } from '../../contracts/values/records.ts';
import { compareCodeUnits } from '../../contracts/values/text.ts';
import type { CacheRecordPage, CacheRecordView, WorkflowQuery } from '../../local-data/cache.ts';
import type { LocalDataAccess } from '../context/local-data.ts';

type Position = Pick<CacheRecordView, 'id' | 'updatedAt'>;

/** Those that the cache does not hold yet. */
export function unadmittedRecords(access: LocalDataAccess, collection: string): readonly CacheRecordView[] {
  const { automationStore, cache, scope } = access;
  return automationStore
    .records(scope, collection)
    .filter(({ id }) => !cache.getRecord(scope, collection, id));
}

export function unadmittedOfWorkflow(access: LocalDataAccess, collection: string, workflowId: string) {
  return unadmittedRecords(access, collection).filter(
    ({ payload }) => fieldsOf(payload)['workflow_id'] === workflowId,
  );
}

export function workflowPageWithUnadmitted(
  access: LocalDataAccess,
  query: Omit<WorkflowQuery, 'scope'>,
  page: CacheRecordPage,
): CacheRecordPage {
  const { actorId, lifecycle, includeUnassigned, projectId, after, limit } = query;
  const added = unadmittedRecords(access, 'workflows').filter((workflow) => {
    const tasks = unadmittedOfWorkflow(access, 'tasks', workflow.id);
    const isAssigned = tasks.some(({ payload }) => fieldsOf(payload)['owner_id'] === actorId);
    return (
      (lifecycle === 'viewer' ? !isAssigned : isAssigned || includeUnassigned) &&
      (projectId === undefined || fieldsOf(workflow.payload)['project_id'] === projectId) &&
      (after === null || newestFirst(after, workflow) < 0)
    );
  });
  if (added.length === 0) return page;
  const all = [...page.records, ...added].toSorted(newestFirst);
  const records = all.slice(0, limit);
  const last = all.length > limit || page.nextCursor ? records.at(-1) : undefined;
  return { records, nextCursor: last ? { id: last.id, updatedAt: last.updatedAt } : null };
}

function newestFirst(left: Position, right: Position): number {
  return compareCodeUnits(right.updatedAt, left.updatedAt) || compareCodeUnits(right.id, left.id);
}
