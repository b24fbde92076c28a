import type { CommitReceipt } from '../main/contracts/product/result.ts';
import type { DesktopProductRequest } from '../main/contracts/product-api/requests.ts';

interface FollowUpRead {
  readonly operation: string;
  readonly payload: unknown;
  /** Reduces the answer of the read to what the command itself answers. */
  readonly reduce?: (value: unknown) => unknown;
}

/** What is left of a workflow when only its life has changed. */
function lifecycleOnly(value: unknown): unknown {
  const { id, revision, completedAt, archivedAt } = value as Readonly<Record<string, unknown>>;
  return { id, revision, completedAt, archivedAt };
}

/**
 * How to learn what a command that was saved has made of its item. Null when there is nothing to read: the receipt is
 * then all that can be told.
 */
export function committedRead(
  { operation, payload }: Pick<DesktopProductRequest, 'payload'> & { readonly operation: string },
  { resource, id }: CommitReceipt,
): FollowUpRead | null {
  const kind = (payload as { readonly command?: { readonly kind?: string } } | undefined)?.command?.kind;
  switch (operation) {
    case 'tasks.execute':
      return { operation: 'tasks.load', payload: { taskId: id } };
    case 'workflows.create':
    case 'workflows.execute':
      return { operation: 'workflows.load', payload: { workflowId: id } };
    case 'workflows.archive':
    case 'workflows.complete':
    case 'workflows.restore':
      return { operation: 'workflows.load', payload: { workflowId: id }, reduce: lifecycleOnly };
    case 'workflows.saveTemplate':
      return { operation: 'workflows.loadTemplateDraft', payload: { workflowId: id } };
    case 'library.taskTemplate.save':
      return { operation: 'library.taskTemplate.load', payload: { branchId: id } };
    case 'library.workflowTemplate.save':
      return { operation: 'library.workflowTemplate.load', payload: { branchId: id } };
    case 'library.importSkill':
      return { operation: 'library.load', payload: { branchId: id } };
    case 'library.execute':
      if (resource !== 'library') return null;
      return kind === 'update_skill_file'
        ? {
            operation: 'library.execute',
            payload: { command: { kind: 'load_skill_package', branchId: id } },
          }
        : { operation: 'library.load', payload: { branchId: id } };
    case 'projects.execute':
      if (resource !== 'project' || kind === 'leave' || kind === 'archive') return null;
      return { operation: 'projects.load', payload: { projectId: id } };
    default:
      return null;
  }
}
