/*
 * Decides whether a task may start, be completed by hand, be cancelled or be reopened, and works
 * out the field changes that follow. The functions change no task themselves: a plan holds the new
 * values or the reasons for refusal, and applying it is up to the caller. Reopening has a
 * yes-or-no check for one task alone and a cascade that resets a completed task with what lies
 * downstream.
 */
import {
  graphViolations,
  isReady,
  requiredDependenciesSatisfied,
  type ClosureTask,
  type GraphTask,
  type GraphViolationCode,
} from './graph.ts';
import { TaskLinks } from './task-links.ts';
import { COMPLETED_OUTCOME_KEY, type TaskRecord, type TaskReviewFields } from './records.ts';
import { ruleFailure, ruleSuccess, type RuleResult } from './result.ts';

type Cleared<Fields> = { readonly [Key in keyof Fields]: null };

/**
 * Because of the mapped type, a required field added to TaskReviewFields must be cleared here too
 * before the code compiles.
 */
const CLEARED_REVIEW: Cleared<TaskReviewFields> = {
  reviewScore: null,
  reviewComment: null,
  reviewedBy: null,
  reviewedAt: null,
  reviewedOutputHash: null,
};

interface TaskReopenPatch extends Cleared<TaskReviewFields> {
  readonly taskId: string;
  readonly status: 'not_started' | 'blocked';
  readonly outcomeKey: null;
}

interface CascadeReopenPlan {
  readonly rootTaskId: string;
  /** The root, then every task downstream of it, the cancelled ones included. */
  readonly affectedTaskIds: readonly string[];
  readonly patches: readonly TaskReopenPatch[];
}

export function planTaskStart(
  task: Pick<TaskRecord, 'status' | 'assignmentStatus' | 'inputConnections'>,
  workflowTasks: readonly ClosureTask[],
): RuleResult<{ readonly status: 'in_progress'; readonly outcomeKey: null }> {
  // An assignment that is still pending is refused with the same code as a wrong status.
  if (task.assignmentStatus === 'pending' || task.status !== 'not_started') {
    return ruleFailure('task_not_startable', 'Only a not-started task can move to in progress.', ['status']);
  }
  if (!requiredDependenciesSatisfied(task, workflowTasks)) {
    return ruleFailure(
      'task_dependencies_unsatisfied',
      'A task cannot start until every required dependency emits completed.',
      ['inputConnections'],
    );
  }
  return ruleSuccess({ status: 'in_progress', outcomeKey: null });
}

export function planManualTaskCompletion(
  task: Pick<TaskRecord, 'status' | 'assignmentStatus' | 'executionType'>,
): RuleResult<{ readonly status: 'completed'; readonly outcomeKey: 'completed' }> {
  // Checked before the status, so a task that is not for a user gets this code whatever its
  // status.
  if (task.executionType !== 'user') {
    return ruleFailure(
      'agent_review_requires_approval',
      'An agent-review task must be completed by an atomic review approval.',
      ['executionType'],
    );
  }
  // The statuses left over, such as needs_review, may be completed; the task need not have been
  // started first.
  const isClosed = ['error', 'blocked', 'cancelled', 'completed'].includes(task.status);
  if (task.assignmentStatus === 'pending' || isClosed) {
    return ruleFailure(
      'task_not_completable',
      'Blocked, cancelled, and already completed tasks cannot be completed.',
      ['status'],
    );
  }
  return ruleSuccess({ status: 'completed', outcomeKey: COMPLETED_OUTCOME_KEY });
}

export function planTaskCancellation(
  task: Pick<TaskRecord, 'status'>,
): RuleResult<{ readonly status: 'cancelled'; readonly outcomeKey: null }> {
  // A failed or blocked task can still be cancelled.
  if (task.status === 'completed' || task.status === 'cancelled') {
    return ruleFailure('task_not_cancellable', 'Completed and already cancelled tasks cannot be cancelled.', [
      'status',
    ]);
  }
  return ruleSuccess({ status: 'cancelled', outcomeKey: null });
}

export function canDirectlyReopenTask(
  task: Pick<TaskRecord, 'id' | 'status'>,
  workflowTasks: readonly Pick<TaskRecord, 'id' | 'status' | 'inputConnections'>[],
): boolean {
  if (task.status === 'cancelled') return true;
  if (task.status !== 'completed') return false;
  const links = new TaskLinks(workflowTasks);
  const root = links.numberOf(task.id);
  // The first entry is the root itself, which is completed and would make the check below fail.
  const downstream = root === undefined ? [] : links.downstream([root]).slice(1);
  // With nothing downstream this is true. A cancelled task downstream is neither blocked nor not
  // started, so it rules out the direct way.
  return downstream.every((number) => {
    const status = links.taskAt(number)?.status;
    return status === 'blocked' || status === 'not_started';
  });
}

export function planCascadeTaskReopen(
  rootTaskId: string,
  workflowTasks: readonly (GraphTask & ClosureTask)[],
): RuleResult<CascadeReopenPlan, GraphViolationCode | 'workflow_task_required' | 'completed_task_required'> {
  const root = workflowTasks.find((task) => task.id === rootTaskId);
  if (root === undefined || root.workflowId === null) {
    return ruleFailure('workflow_task_required', 'Cascade reopen applies only to a task in a workflow.');
  }
  if (root.status !== 'completed') {
    return ruleFailure('completed_task_required', 'Only a completed task can be reopened.');
  }
  const links = new TaskLinks(workflowTasks);
  // The graph is checked before anything is derived from it, so a loop ends here with its
  // violations and no patches.
  const violations = graphViolations({ workflowId: root.workflowId, tasks: workflowTasks }, links);
  if (violations.length > 0) return { ok: false, violations };

  const affected = links.downstream([links.numberOf(rootTaskId) ?? 0]);
  // Readiness is judged on the workflow as it will be: an upstream task that reopens too no longer counts as done.
  const reopens = new Uint8Array(links.size);
  // The flags must be complete before the next loop, which reads those of upstream tasks. A
  // cancelled task keeps its status, so its flag is 0 and it gets no patch.
  for (const number of affected) reopens[number] = links.taskAt(number)?.status === 'cancelled' ? 0 : 1;
  const patches: TaskReopenPatch[] = [];
  for (const number of affected) {
    const task = links.taskAt(number);
    if (task === undefined || reopens[number] !== 1) continue;
    const isStartable = isReady(task, (_, position) => {
      // A reopening upstream task is reported as absent, so a required connection to it is unmet.
      // If next requires root and both reopen, next becomes blocked, while root, whose own
      // completed input stays as it is, becomes not_started.
      const upstream = links.upstreamOf(number, position);
      return reopens[upstream] === 1 ? undefined : links.taskAt(upstream);
    });
    const status = isStartable ? 'not_started' : 'blocked';
    patches.push({ taskId: task.id, status, outcomeKey: null, ...CLEARED_REVIEW });
  }
  return ruleSuccess({ rootTaskId, affectedTaskIds: affected.map((number) => links.idOf(number)), patches });
}
