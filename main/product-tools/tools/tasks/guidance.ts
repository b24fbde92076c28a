import { z } from 'zod';
import type { ProductMcpToolName } from '../../../contracts/agents/product-tools.ts';
import { TaskToolContextSchema, type TaskToolContext } from '../../../contracts/templates/live-task.ts';
import type { TaskRecord } from '../../../repositories/records.ts';
import { nextAction, NextActionSchema, type NextAction } from '../../envelope.ts';
import { holdsRun, TASK_EXECUTION_STATES, type TaskExecution } from '../../ports.ts';

const ACTIONS = ['start', 'complete', 'cancel', 'update'] as const;
type Action = (typeof ACTIONS)[number];

const ACTION_TOOLS = {
  start: 'tasks.start',
  complete: 'tasks.finish',
  cancel: 'tasks.cancel',
  update: 'tasks.update',
} as const;

export const TaskGuidanceSchema = z.strictObject({
  meaning: z.string().max(500),
  next_action: NextActionSchema,
  execution_context: z.strictObject({
    state: z.enum(TASK_EXECUTION_STATES),
    attention: TaskToolContextSchema.shape.attention,
  }),
  available_actions: z.array(
    z.strictObject({
      action: z.enum(ACTIONS),
      eligibility: z.enum(['eligible', 'unavailable', 'unknown']),
      reason: z.string().max(96),
    }),
  ),
});
type TaskGuidance = z.infer<typeof TaskGuidanceSchema>;

/** What a read knows beside the task. The answer to a write has none of it. */
export interface TaskCircumstances {
  readonly execution?: Omit<TaskExecution, 'launchId'>;
  /** Must describe the same revision as the task. */
  readonly observation?: TaskToolContext | undefined;
  readonly allowedTools?: readonly ProductMcpToolName[];
}

/** Advice from one read of the task; the backend still decides every command. */
export function taskGuidance(task: TaskRecord, userId: string, known: TaskCircumstances = {}): TaskGuidance {
  const { execution = { state: 'unknown', attention: null }, observation } = known;
  const [meaning, next] = explainStatus(task, execution.attention);
  return {
    meaning,
    next_action: obstacle(task, observation) ?? next,
    execution_context: execution,
    available_actions: ACTIONS.map((action) => {
      const reason =
        blockedForAll(action, task, known) ?? blockedAction(action, task, userId, execution, observation);
      if (reason) return { action, eligibility: reason === 'unknown' ? 'unknown' : 'unavailable', reason };
      return observation
        ? { action, eligibility: 'eligible', reason: 'eligible_at_observed_revision' }
        : { action, eligibility: 'unknown', reason: 'authoritative_checks_required' };
    }),
  };
}

const NOTHING_TO_DO = nextAction('none', 'none', 'No lifecycle action is required.');

const WAITING_FOR = {
  stopped: 'Execution is stopped and requires an explicit continuation.',
  permission: 'Execution is waiting for permission.',
  question: 'Execution is waiting for an answer.',
  unknown: 'Execution needs input or has stopped; the exact waiting reason is not currently known.',
};

function explainStatus(
  task: TaskRecord,
  attention: TaskExecution['attention'],
): readonly [string, NextAction] {
  const { status, executionType, runStatus } = task;
  switch (status) {
    case 'needs_review':
      if (executionType !== 'agent_review') return [status, NOTHING_TO_DO];
      return [
        'Agent work is submitted and awaiting human review; execution success is not review approval.',
        nextAction(
          'reviewer',
          'review_task',
          'The assigned human reviewer must approve the current output. Do not repeat completion merely because review is pending.',
        ),
      ];
    case 'completed':
      return [
        'The task is completed. This confirms task state, not an independent validation of the deliverable.',
        NOTHING_TO_DO,
      ];
    case 'needs_input':
      return [
        WAITING_FOR[attention ?? 'unknown'],
        nextAction(
          'user',
          'continue_task_chat',
          "Use the task's linked chat to resolve the current input or stop. Historical comments do not establish a current question.",
        ),
      ];
    case 'waiting':
      return [
        'The task is suspended until its scheduled continuation. Downstream work remains blocked.',
        nextAction(
          'runtime',
          'await_scheduled_retry',
          'The owning desktop will resume this chat when due. Do not complete or retry again while waiting.',
        ),
      ];
    case 'blocked':
      return [
        'Required dependencies have not completed.',
        nextAction(
          'agent',
          'read_dependencies',
          'Read required input_connections with tasks.get; do not bypass dependency or review requirements.',
        ),
      ];
    case 'error':
      return [
        runStatus === 'reconciling' ? 'The execution outcome is unconfirmed.' : 'The execution failed.',
        nextAction(
          'user',
          'inspect_task_chat',
          'Inspect execution evidence in the task chat before continuing or resetting. External work may already have happened.',
        ),
      ];
    case 'not_started':
      return explainNotStarted(task);
    case 'in_progress':
      return [
        runStatus === 'starting' || runStatus === 'queued'
          ? 'Execution is being prepared.'
          : 'Work is in progress.',
        nextAction(
          'agent',
          'continue_work',
          'Complete only after the intended work is finished and the current execution permits submission.',
        ),
      ];
    case 'cancelled':
      return [
        'The task is cancelled.',
        nextAction(
          'user',
          'inspect_task',
          'Use supported task actions or an eligible owning-chat continuation to resume; do not retry a cancelled operation automatically.',
        ),
      ];
  }
}

function explainNotStarted(task: TaskRecord): readonly [string, NextAction] {
  if (task.executionType === 'user') {
    return [
      'This user-executed task has not started.',
      nextAction(
        'user',
        'start_task',
        'The person doing this task starts it when ready. Call tasks.start only if the user asks you to; it does not launch an agent.',
      ),
    ];
  }
  return [
    isScheduled(task)
      ? "Execution is scheduled; the owner's desktop must be available."
      : 'The task is saved without an automatic launch.',
    nextAction(
      'user',
      'run_agent',
      "Use the task's Run agent action for manual execution, or wait for its saved schedule. A deadline does not launch work.",
    ),
  ];
}

export function isScheduled({ scheduledFor, intendedLaunchAt }: TaskRecord): boolean {
  return Boolean(scheduledFor ?? intendedLaunchAt);
}

function obstacle(task: TaskRecord, observation: TaskToolContext | undefined): NextAction | undefined {
  if (task.archivedAt) {
    const message = 'This task is archived. Use authorized task actions before attempting changes.';
    return nextAction('user', 'inspect_archive', message);
  }
  if (observation?.workflow_archived) {
    const message = 'The workflow is archived. Use authorized workflow actions before changes.';
    return nextAction('user', 'inspect_archive', message);
  }
  if (task.assignmentStatus === 'pending') {
    const message = 'Resolve the pending task assignment in the app before execution.';
    return nextAction('user', 'resolve_assignment', message);
  }
  return undefined;
}

function blockedForAll(action: Action, task: TaskRecord, { observation, allowedTools }: TaskCircumstances) {
  if (allowedTools?.includes(ACTION_TOOLS[action]) === false) return 'tool_not_allowlisted';
  if (observation?.workflow_archived) return 'workflow_archived';
  if (task.archivedAt) return 'task_archived';
  if (task.assignmentStatus === 'pending') return 'assignment_pending';
  if (task.status === 'completed' && action === 'complete') return 'already_completed';
  if (task.status === 'completed' || task.status === 'cancelled') return 'task_is_terminal';
  return observation?.can_edit === false ? 'task_edit_authority_required' : undefined;
}

function blockedAction(
  action: Action,
  { ownerId, workflowId, status, executionType }: TaskRecord,
  userId: string,
  execution: Pick<TaskExecution, 'state'>,
  observation: TaskToolContext | undefined,
): string | undefined {
  const started = status !== 'not_started';
  if (action === 'update') {
    if (ownerId !== userId) return 'owner_required';
    if (workflowId !== null) return 'standalone_task_required';
    return started ? 'task_already_started' : undefined;
  }
  if (executionType === 'user') {
    if (action === 'complete') return 'user_completes_in_app';
    if (action === 'cancel') return undefined;
    if (started) return 'task_not_ready_to_start';
    return observation?.dependencies_satisfied === false ? 'dependencies_incomplete' : undefined;
  }
  if (action === 'cancel' && !started) return undefined;
  if (action !== 'complete') return 'desktop_execution_action_required';
  if (ownerId !== userId) return 'owner_required';
  if (status === 'needs_review') return 'awaiting_human_review';
  if (status !== 'in_progress' && status !== 'needs_input') return 'execution_not_active';
  return holdsRun(execution) ? undefined : execution.state;
}
