/*
 * Carries out what agents ask about tasks: finishing a run, sleeping until a wake-up, skipping a
 * workflow step, commenting, and reading where things stand. Whoever speaks for a run passes
 * runTask, which wants the task's owner and the launch that is current. stepOf finds the place on
 * the workflow board, and chosenOutput turns it into the way out that goes to changeTask together
 * with the new status. The writes answer in the form that written gives, and
 * inspect_task_tool_operation later reads that form back from the saved replies.
 */
import { z } from 'zod';
import { workflowOutputPorts } from '../../../main/contracts/boards/board-rules.ts';
import { sha256 } from '../../../main/support/digest.ts';
import { continueWorkflow, definitionOf, rewriteCard, SKIPPED_AHEAD } from '../boards/progress.ts';
import { timestamp, utcTime } from '../clock.ts';
import { refuse } from '../http/errors.ts';
import { type Context, assertMember, procedure, uuid } from '../procedures/procedure.ts';
import { assertMay, assertRevision, findTask, mayWorkOn } from '../procedures/task-access.ts';
import { changeTask } from '../procedures/task-changes.ts';
import { revision } from '../procedures/task-definition.ts';
import { setStatus } from '../procedures/tasks.ts';
import type { TaskRow } from '../store/collections.ts';
import { AGENT_AUTHORING_PROCEDURES, editValues, isEditable } from './agent-authoring.ts';
import { agentCommand, written, type Written } from './agent-reply.ts';
import { runOf, spendWakeUps, wakeUpsLeft } from './runs.ts';

/**
 * Commands built on this carry no expected revision. They add a launch_id, and runTask turns away
 * a launch that is no longer current.
 */
const target = { command_key: uuid, target_organization_id: uuid, target_task_id: uuid };
const revised = { command_key: uuid, expected_revision: revision, target_task_id: uuid };
/**
 * Any JSON is let in as output_id, because chosenOutput compares it by identity: a number or an
 * object matches no output and is refused there, and it does no harm on a task without outputs.
 */
const completion = { ...target, launch_id: uuid, output_id: z.json().exactOptional() };

const handoff = z.strictObject({
  summary: z.string().max(1_500).exactOptional(),
  files: z.array(z.string().max(1_024)).max(10).exactOptional(),
});

interface RunInput {
  readonly target_task_id: string;
  readonly launch_id: string;
}

/**
 * A run that waits for an answer still counts as at work, so it may finish, skip or ask for a
 * wake-up from there.
 */
const AGENT_AT_WORK = new Set<TaskRow['status']>(['in_progress', 'needs_input']);

/** The task of the run that an agent speaks for. */
function runTask(context: Context, input: RunInput): TaskRow {
  const task = findTask(context, input.target_task_id);
  if (task.owner_id !== context.caller.id) throw refuse.notAllowed('task_owner_required');
  // Once a run has been resumed under another launch, the old launch no longer matches, and a late
  // command from it cannot finish the work of its successor.
  const isCurrent = runOf(context.store, task.id)?.launch_id === input.launch_id;
  if (!isCurrent || !AGENT_AT_WORK.has(task.status)) throw refuse.state('task_run_superseded');
  return task;
}

/** Where the task stands on its board, and its ways out when it is a decision. */
function stepOf({ store }: Context, { workflow_id: workflowId, workflow_node_id: node }: TaskRow) {
  const board = workflowId === null ? undefined : store.find('workflow_board_instances', workflowId);
  // A task outside a workflow counts as ready with no outputs, so callers need no special case for
  // it.
  if (!board || node === null) return { state: 'ready', outputs: [] };
  return { state: board.node_states[node], outputs: workflowOutputPorts(definitionOf(board), node) };
}

/** Undefined for a task with one way forward, whatever was sent. The Timeout path cannot be chosen. */
export function chosenOutput(context: Context, task: TaskRow, outputId: unknown): string | undefined {
  const { outputs } = stepOf(context, task);
  if (outputs.length === 0) return undefined;
  // With the outputs yes and no (completed) and late (error), 'yes' is accepted, while 'late' or
  // nothing at all is refused with output_required.
  const chosen = outputs.find(({ id, outcome }) => id === outputId && outcome === 'completed');
  if (!chosen) throw refuse.state('output_required');
  return chosen.id;
}

function finishRun(
  context: Context,
  input: RunInput & { readonly output_id?: unknown },
  { summary, files = [] }: z.output<typeof handoff> = {},
) {
  const { store } = context;
  const task = runTask(context, input);
  // Files are added to the result data beside what is already there. Without files the data stays
  // untouched, so an earlier handoff is kept.
  const result = {
    result_text: summary ?? null,
    // Without a note, the reply that follows is the result. It can be reviewed too, and each run's is another one.
    output_hash: sha256(summary ?? input.launch_id),
    result_data: files.length > 0 ? { ...task.result_data, handoff: { files } } : task.result_data,
    run_status: 'succeeded',
  };
  // Work without a review is completed at once and takes its way out of the board now.
  if (task.execution_type !== 'agent_review') {
    const done = { ...result, status: 'completed', outcome_key: 'completed' } as const;
    return written(changeTask(context, task, done, chosenOutput(context, task, input.output_id)));
  }
  // Work with a review stops at needs_review, and no output is chosen here. The owner stands in
  // when no reviewer is set. The reply names the person, with empty strings where the account or
  // profile is not found.
  const reviewer = task.reviewer_id ?? task.owner_id;
  const submitted = changeTask(context, task, { ...result, status: 'needs_review' });
  const account = store.database.get<{ email: string }>('SELECT email FROM accounts WHERE id = :reviewer', {
    reviewer,
  });
  const name = store.find('profiles', reviewer)?.display_name ?? '';
  return written(submitted, { reviewSubmission: { name, email: account?.email ?? '' } });
}

/** Ends a task that asked for a wake-up when it had none left. Its item goes on along the Timeout path. */
function timeOut(context: Context, task: TaskRow): TaskRow {
  const failed = { status: 'error', run_status: 'failed', execution_error: 'retry_exhausted' } as const;
  const ended = changeTask(context, task, failed);
  // Only the output with the outcome 'error' leads on from here. A task without one simply stays
  // in error.
  const timeout = stepOf(context, task).outputs.find(({ outcome }) => outcome === 'error');
  if (timeout) continueWorkflow(context, ended, timeout.id);
  // Read again, so that the reply shows the task as it is after the workflow has moved on.
  return findTask(context, task.id);
}

/**
 * The launch_id is there when a run skips its own task, and left out when the skip comes from
 * elsewhere. The reason is a bare string here because skipTask refuses a bad one under its own
 * name.
 */
const skip = {
  ...revised,
  reason: z.string(),
  output_id: z.string().exactOptional(),
  launch_id: uuid.exactOptional(),
};

function skipTask(context: Context, input: z.output<z.ZodObject<typeof skip>>): TaskRow {
  const { launch_id: launch, output_id: outputId } = input;
  const task = findTask(context, input.target_task_id);
  const { state, outputs } = stepOf(context, task);
  // The limit of 500 characters counts after trimming, and a reason made of blanks is refused as
  // empty.
  const reason = input.reason.trim();
  if (reason === '' || reason.length > 500) throw refuse.argument('task_skip_reason_required');
  if (task.workflow_id === null) throw refuse.state('task_not_in_workflow');
  if (task.archived_at !== null) throw refuse.state('task_archived');
  if (task.superseded_by_task_id !== null) throw refuse.state('task_superseded');
  if (task.status === 'completed' || task.status === 'cancelled') throw refuse.state('task_is_terminal');
  if (task.assignment_status === 'pending') throw refuse.state('cancel_task_share_before_execution');
  assertMay(context, task, 'cancel');
  assertRevision(task, input.expected_revision);
  // A run may skip only the task that it is at work on. Without a launch, a task on which an agent
  // is at work cannot be skipped, since its run would go on for a step that is over; a task for a
  // human can be.
  if (launch !== undefined) runTask(context, { ...input, launch_id: launch });
  else if (task.execution_type !== 'human' && AGENT_AT_WORK.has(task.status)) {
    throw refuse.state('task_agent_running');
  }
  // 'ready' is a step whose turn has come, and 'pending' one that is still ahead. In any other
  // state there is nothing to skip.
  if (state !== 'ready' && state !== 'pending') throw refuse.state('workflow_task_not_on_active_path');
  if (outputs.length === 0 && outputId !== undefined) throw refuse.argument('task_has_no_switch');
  // A decision cannot be skipped ahead of time, as a way out can be taken only when the step is
  // reached.
  if (outputs.length > 0 && state === 'pending') throw refuse.state('task_skip_choice_needs_active_step');
  // A skipped task counts as completed; skipped_at and skip_reason tell the difference. The run is
  // marked as succeeded only when it did the skipping itself.
  const skipped = {
    status: 'completed',
    outcome_key: 'completed',
    skipped_at: timestamp(context.clock.now()),
    skip_reason: reason,
    ...(launch !== undefined && { run_status: 'succeeded' }),
  } as const;
  // A ready step takes the same path as finished work, so a decision still needs a valid output
  // here.
  if (state === 'ready') return changeTask(context, task, skipped, chosenOutput(context, task, outputId));
  // A step still ahead is only saved with a mark in its result data, which replaces what was
  // there. This path does not go through changeTask, so the card is rewritten explicitly
  // afterwards.
  const ahead = context.store.save('tasks', {
    ...skipped,
    id: task.id,
    result_data: { [SKIPPED_AHEAD]: true },
  });
  rewriteCard(context.store, task.workflow_id);
  return ahead;
}

export const AGENT_TASK_PROCEDURES = {
  ...AGENT_AUTHORING_PROCEDURES,

  retry_task_in: agentCommand(
    {
      ...target,
      launch_id: uuid,
      delay_seconds: z.int().min(300).max(604_800),
      reason: z.string().trim().min(1).max(2_000),
    },
    (context, input) => {
      const { store, clock } = context;
      const task = runTask(context, input);
      // Null means that this task has no wake-ups to ask for, which is refused. Zero means that
      // they are used up: the command then succeeds, but the reply shows a task in error instead
      // of a waiting one.
      const left = wakeUpsLeft(store, task);
      if (left === null) throw refuse.state('task_retry_not_available');
      if (left === 0) return written(timeOut(context, task));
      // The wake-up is booked before the task goes to sleep. A delay of 300 seconds puts retry_at
      // 300,000 ms after now; the longest, 604,800 seconds, is seven days.
      spendWakeUps(store, task.id);
      return written(
        changeTask(context, task, {
          status: 'waiting',
          retry_at: timestamp(clock.now() + input.delay_seconds * 1_000),
          retry_reason: input.reason,
        }),
      );
    },
  ),

  complete_workflow_task_run_v2: agentCommand(completion, (context, input) => finishRun(context, input)),
  complete_workflow_task_run_v3: agentCommand({ ...completion, handoff }, (context, input) =>
    finishRun(context, input, input.handoff),
  ),

  complete_task_run_command_result: agentCommand({ ...revised, launch_id: uuid }, (context, input) => {
    // The launch is checked before the revision, so a superseded run learns that it is superseded
    // and not merely that its revision is old.
    assertRevision(runTask(context, input), input.expected_revision);
    return finishRun(context, input);
  }),

  set_manual_task_status_command_result: agentCommand(
    { ...revised, target_status: z.enum(['in_progress', 'completed', 'cancelled']) },
    (context, input) => {
      const { execution_type: execution, status } = findTask(context, input.target_task_id);
      // A task for an agent can only be cancelled by this command, and only before it starts.
      // Asking for 'completed' gives agent_run_required, and cancelling one in progress is refused
      // by the next check. Tasks for humans go straight on to setStatus.
      if (execution !== 'human' && input.target_status !== 'cancelled')
        throw refuse.state('agent_run_required');
      if (execution !== 'human' && status !== 'not_started') {
        throw refuse.state('agent_task_not_cancellable_before_start');
      }
      return written(setStatus(context, input));
    },
  ),

  skip_workflow_task_command_result: agentCommand(skip, (context, input) =>
    written(skipTask(context, input)),
  ),

  add_task_agent_comment_result: agentCommand(
    {
      attachment_reservation_ids: z.array(uuid).max(0),
      command_key: uuid,
      comment_body: z.string().trim().min(1).max(131_072),
      target_task_id: uuid,
    },
    (context, input) => {
      const task = findTask(context, input.target_task_id);
      assertMay(context, task, 'comment');
      // The key becomes the id of the comment, so saving over an existing one would replace its
      // text and author.
      if (context.store.find('task_comments', input.command_key)) throw refuse.exists('comment_exists');
      context.store.save('task_comments', {
        // By this name the agent asks later whether its comment arrived.
        id: input.command_key,
        organization_id: task.organization_id,
        task_id: task.id,
        author_user_id: context.caller.id,
        body: input.comment_body,
        is_automated: true,
        automated_kind: 'agent',
      });
      return written(task);
    },
  ),

  inspect_task_tool_operation: procedure(
    { target_organization_id: uuid, operation_id: uuid },
    (context, { target_organization_id: organizationId, operation_id: id }) => {
      assertMember(context, organizationId);
      const { store, caller } = context;
      // Only replies made by written carry an auditEventId. The filter keeps other commands of
      // this account under the same key from being read as a task write.
      const saved = store.database.get<{ reply: string }>(
        `SELECT reply FROM commands WHERE account_id = :member AND key = :id
         AND reply ->> '$.auditEventId' IS NOT NULL`,
        { member: caller.id, id },
      );
      const task = saved && (JSON.parse(saved.reply) as Written).value;
      // 'unknown' says only that no such reply was found. The revision and time come from the
      // saved reply, so they show the task as the command left it, not as it is today.
      return {
        operation_id: id,
        commit_state: task ? 'committed' : 'unknown',
        task_id: task?.id ?? null,
        comment_id: store.find('task_comments', id)?.id ?? null,
        authoritative_revision: task?.revision ?? null,
        completed_at: task ? utcTime(Date.parse(task.updated_at)) : null,
      };
    },
  ),

  read_task_tool_context_v2: procedure(
    { target_organization_id: uuid, target_task_id: uuid },
    (context, { target_task_id: id }) => {
      const { store, caller } = context;
      const task = findTask(context, id);
      const workflow = task.workflow_id === null ? undefined : store.find('workflows', task.workflow_id);
      // A required source that cannot be found counts as not completed. A task without connections
      // is satisfied.
      const isSatisfied = task.input_connections.every(
        ({ required, from_task_id: source }) =>
          !required || store.find('tasks', source)?.status === 'completed',
      );
      // The edit values have the same shape that assertNoConflict compares against, so they can
      // serve as base_values of a later update. Anyone but the owner gets the answer without them.
      return {
        ...(task.owner_id === caller.id && isEditable(task) && { edit_values: editValues(task) }),
        attention: runOf(store, id)?.attention ?? null,
        revision: task.revision,
        can_edit: mayWorkOn(context, task),
        dependencies_satisfied: isSatisfied,
        workflow_archived: (workflow?.archived_at ?? null) !== null,
      };
    },
  ),
};
