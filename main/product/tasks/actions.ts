/*
 * Works out the set of actions to offer a member on one task. Permission comes from
 * `canPerformTaskAction`, and conditions on the task's state are laid over it. Archived,
 * superseded and offered tasks leave early with a small set, so the order of those returns decides
 * which rule wins. Other tasks run through a series of offers, each adding an action only if it is
 * allowed.
 */
import { currentTaskReview } from '../../contracts/work-items/graph.ts';
import { planManualTaskCompletion, planTaskCancellation } from '../../contracts/work-items/lifecycle.ts';
import { canPerformTaskAction, type TaskAction } from '../../contracts/work-items/permissions.ts';
import type { Actor } from '../../contracts/work-items/records.ts';
import type { TaskAction as ShownAction } from '../../contracts/product-api/primitives/index.ts';
import type { TaskRecord, WorkflowRecord } from '../../repositories/records.ts';

interface ActionFacts {
  readonly workflow: WorkflowRecord | null;
  /** A board runs its tasks again by itself. */
  readonly isBoard: boolean;
  readonly dependenciesSatisfied: boolean;
  readonly canDirectReopen: boolean;
  readonly canCascadeReopen: boolean;
}

/** What the member may do with a task now. The backend checks each command again. */
export function allowedActions(task: TaskRecord, facts: ActionFacts, actor: Actor): Set<ShownAction> {
  const may = (action: TaskAction) => canPerformTaskAction(task, facts.workflow, actor, action);
  const isOwner = task.ownerId === actor.actorUserId;
  const isPending = task.assignmentStatus === 'pending';
  const commenting: readonly ShownAction[] = may('comment') ? ['comment', 'upload_attachment'] : [];
  // Holds one action at most: the owner may archive or restore a task that is outside any workflow
  // and has no share pending.
  const storing: readonly ShownAction[] =
    task.workflowId !== null || !isOwner || isPending
      ? []
      : [task.archivedAt === null ? 'archive' : 'restore'];
  // Comes first, so an archived task loses even its comments. In a workflow, or for anyone but the
  // owner, the set is empty.
  if (task.archivedAt !== null) return new Set(storing);
  if (task.supersededByTaskId !== null) return new Set([...commenting, ...storing]);
  if (isPending && task.sharingRecipientId === actor.actorUserId) {
    return new Set(['accept_share', 'decline_share', ...commenting]);
  }
  const actions = new Set([...commenting, ...storing]);
  const offer = (action: ShownAction, allowed: boolean) => {
    if (allowed) actions.add(action);
  };
  offer('reset', may('reset'));
  offer('edit', may('edit'));
  offer('edit_due_date', may('edit_due_date'));
  // A blocked task can still change who executes it, while a template needs one that is
  // `not_started`.
  offer('change_execution', may('edit') && isOwner && isWaitingToStart(task));
  offer('apply_template', may('edit') && task.status === 'not_started');
  // Until the share is answered, nothing below is offered, neither starting nor completing nor
  // reassigning.
  if (isPending) {
    offer('cancel_share', may('cancel_share'));
    return actions;
  }
  offer('reassign', may('reassign'));
  offer('cancel', may('cancel') && planTaskCancellation(task).ok);
  offer(
    'complete',
    (may('complete') && planManualTaskCompletion(task).ok) || endsAgentTurn(task, isOwner, may),
  );
  offer('start', may('start') && task.status === 'not_started' && facts.dependenciesSatisfied);
  const review = currentTaskReview(task);
  // A review refers to an output hash, so a task without one gets no offer. In `needs_review`,
  // with no review yet and no feedback required, the offer is `complete`. Once a review exists, it
  // is `review` in any status.
  if (may(review ? 'replace_review' : 'submit_review') && task.outputHash !== null) {
    const asksForScore = task.feedbackRequired || review !== null;
    offer(asksForScore ? 'review' : 'complete', review !== null || task.status === 'needs_review');
  }
  if (!facts.isBoard) {
    offer('reopen_direct', facts.canDirectReopen && may('direct_reopen'));
    offer('reopen_cascade', facts.canCascadeReopen && may('cascade_reopen'));
  }
  return actions;
}

/** The agent waits for its owner, who may as well be content with what it did. */
function endsAgentTurn(task: TaskRecord, isOwner: boolean, may: (action: TaskAction) => boolean): boolean {
  // This route to `complete` asks for the `start` permission, and only for an agent's run that
  // exists and waits for input.
  return (
    isOwner &&
    task.executionType !== 'user' &&
    task.status === 'needs_input' &&
    task.runStatus === 'waiting_for_input' &&
    task.runId !== null &&
    may('start')
  );
}

function isWaitingToStart({ status }: TaskRecord): boolean {
  return status === 'not_started' || status === 'blocked';
}
