interface ResourceContext {
  readonly workflowKnown: boolean;
  readonly workflowId: string | null;
  readonly taskId: string | null;
  /** Of the Library item that is open. */
  readonly branchId: string | null;
}

/** Whether the composer can offer resources of a kind where it stands. */
export function resourceKindAvailable(kind: string, context: ResourceContext): boolean {
  const { workflowKnown, workflowId, taskId, branchId } = context;
  switch (kind) {
    case 'workflow_members':
      return workflowKnown && Boolean(workflowId);
    case 'task_comments':
      return Boolean(taskId);
    case 'task_templates':
    case 'workflow_templates':
    case 'skills':
      return Boolean(branchId);
    case 'workflow_board_instances':
    case 'workflow_cards':
      return Boolean(workflowId ?? branchId);
    default:
      return true;
  }
}
