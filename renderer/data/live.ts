import type { ProductOperationName } from '../../main/ipc/product-contract/operations/index.ts';
import type { CacheChangeSummary } from '../../main/ipc/product-contract/system/cache-changes.ts';

/** The collections of the local copy from which each reading is made. One that is not named here is never stale. */
const SOURCES: Partial<Readonly<Record<ProductOperationName, readonly string[]>>> = {
  'home.calendar': [],
  'tasks.list': ['tasks', 'workflows', 'projects'],
  'tasks.load': ['tasks', 'workflows'],
  'tasks.comments': ['task_comments'],
  'tasks.retryRemaining': ['tasks'],
  'tasks.eligibleMembers': ['project_members', 'workflow_members'],
};

/** Whether a change of the local copy may show in a reading. When in doubt it may. */
export function mayShow(
  changes: CacheChangeSummary,
  operation: ProductOperationName,
  payload: unknown,
): boolean {
  const taskId = (payload as { readonly taskId?: unknown }).taskId;
  return (SOURCES[operation] ?? []).some((name) => {
    const change = Object.hasOwn(changes.collections, name) ? changes.collections[name] : undefined;
    if (!change) return false;
    if (!change.complete || typeof taskId !== 'string' || name === 'workflows') return true;
    return change.records.some((record) => record.id === taskId || record.taskId === taskId);
  });
}
