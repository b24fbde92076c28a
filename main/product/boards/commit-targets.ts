import type { WorkflowBoardRequest } from '../../contracts/boards/requests.ts';
import type { WorkflowBoardResponse } from '../../contracts/boards/responses.ts';
import type { CommitTargets } from '../context/local-data.ts';

/**
 * The workflows and tasks that a change of a board touched; undefined when they cannot be named, so that only a refresh
 * brings them. `branchWorkflows` returns undefined while the local copy cannot list all workflows of a template.
 */
export function workflowBoardCommitTargets(
  request: WorkflowBoardRequest,
  response: Pick<WorkflowBoardResponse, 'context'> | null,
  branchWorkflows: (branchId: string) => readonly string[] | undefined,
): CommitTargets | undefined {
  const workflowIds = new Set<string>();
  if ('workflowId' in request && request.workflowId !== null) workflowIds.add(request.workflowId);
  if (response?.context) workflowIds.add(response.context.workflowId);
  if (request.action === 'member.update' || request.action === 'template.migrate') {
    const ids = branchWorkflows(request.branchId);
    if (!ids) return undefined;
    for (const id of ids) workflowIds.add(id);
  }
  const taskIds = request.action === 'task.complete' ? [request.taskId] : [];
  return workflowIds.size + taskIds.length > 0 ? { taskIds, workflowIds: [...workflowIds] } : undefined;
}
