import type { ProductOperationName } from '../../main/contracts/product-api/operations/index.ts';
import type { CacheChangeSummary } from '../../main/contracts/product-api/system/cache-changes.ts';

/** The collections of the local copy from which each reading is made. One that is not named here is never stale. */
const SOURCES: Partial<Readonly<Record<ProductOperationName, readonly string[]>>> = {
  'home.calendar': [],
  'tasks.list': ['tasks', 'workflows', 'projects'],
  'tasks.load': ['tasks', 'workflows'],
  'tasks.comments': ['task_comments'],
  'tasks.retryRemaining': ['tasks'],
  'tasks.eligibleMembers': ['project_members', 'workflow_members'],
  'workflows.list': ['workflows', 'workflow_members', 'tasks'],
  'workflows.load': ['workflows', 'workflow_members', 'workflow_board_instances', 'tasks'],
  'workflows.history': ['workflow_board_instances'],
  'library.list': ['library_branches', 'library_shares', 'task_templates', 'workflow_templates', 'skills'],
  'library.load': ['library_branches', 'task_templates', 'workflow_templates', 'skills'],
  'library.sharesPage': ['library_shares'],
  'library.taskTemplate.load': ['library_branches', 'task_templates'],
  'library.workflowTemplate.load': ['library_branches', 'workflow_templates'],
  'projects.list': ['projects', 'project_members', 'tasks', 'workflows'],
  'projects.load': ['projects', 'project_members', 'tasks', 'workflows'],
  'projects.workspaceLinks': ['projects', 'project_members'],
  'projects.automations': ['projects', 'project_members'],
  'projects.build': ['projects', 'workflow_cards', 'workflow_board_instances', 'workflow_templates', 'tasks'],
  'notifications.list': ['projects', 'project_members', 'library_branches', 'library_shares'],
};

/** One operation reads all of a board; what its requests rest on differs. */
const BOARD_SOURCES: Readonly<Record<string, readonly string[]>> = {
  pipeline: ['workflow_cards', 'workflow_templates'],
  'pipeline.page': ['workflow_cards', 'workflow_board_instances', 'tasks'],
  context: ['workflow_board_instances', 'workflow_members', 'tasks'],
  'template.status': ['workflow_templates'],
  access: ['workflow_members'],
  catalogue: ['workflow_templates'],
};

/** Whether a change of the local copy may show in a reading. When in doubt it may. */
export function mayShow(
  changes: CacheChangeSummary,
  operation: ProductOperationName,
  payload: unknown,
): boolean {
  const { taskId, workflowId, action } = payload as Readonly<Record<string, unknown>>;
  const sources = operation === 'workflowBoards.request' ? BOARD_SOURCES[String(action)] : SOURCES[operation];
  return (sources ?? []).some((name) => {
    const change = Object.hasOwn(changes.collections, name) ? changes.collections[name] : undefined;
    if (!change) return false;
    if (!change.complete) return true;
    if (typeof workflowId === 'string') {
      return change.records.some((record) => record.id === workflowId || record.workflowId === workflowId);
    }
    if (typeof taskId !== 'string' || name === 'workflows') return true;
    return change.records.some((record) => record.id === taskId || record.taskId === taskId);
  });
}
