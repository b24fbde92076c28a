/*
 * Follows the runs of task agents on a device, from the list of due tasks through the claim and
 * the news of the run to its end, pause, resumption or reset. Most calls name a run by task,
 * launch and device, and look it up before anything else; many answer false when it is not found.
 * isLive then decides whether news may still change the task. What a run is doing is kept in two
 * places that must agree: the status and run_status of the task, and the attention stored with the
 * run. Calls may be repeated, so claims, resumptions, replies and ends first check whether they
 * have already happened.
 */
import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import { timestamp } from '../clock.ts';
import { refuse } from '../http/errors.ts';
import { type Context, assertMember, command, procedure, uuid } from '../procedures/procedure.ts';
import { assertMay, assertRevision, findTask } from '../procedures/task-access.ts';
import { changeTask } from '../procedures/task-changes.ts';
import { revision } from '../procedures/task-definition.ts';
import { startAfresh } from '../procedures/task-reopening.ts';
import type { TaskRow } from '../store/collections.ts';
import { type NewRow, read } from '../store/rows.ts';
import { chosenOutput } from './agent-procedures.ts';
import { beginRun, findRun, requireRun, runOf, setAttention, wasHeld } from './runs.ts';
import { holdClosingReply, releaseClosingReply } from './starts.ts';

/**
 * The next page starts after the last id of this one. The first page starts after the empty
 * string, which sorts before every id.
 */
const DUE_PAGE = 20;

const run = { target_task_id: uuid, launch_id: uuid, owner_device_id: uuid };
const revisedRun = { ...run, expected_revision: revision };
const code = z.string().max(96);

/** Tasks for agents that are to start by now, by identity. Those of a workflow that is over never start. */
const DUE = `
SELECT payload FROM records task WHERE collection = 'tasks' AND organization_id = :organizationId
  AND payload ->> '$.owner_id' = :member AND payload ->> '$.execution_type' <> 'human'
  AND payload ->> '$.status' = 'not_started' AND payload ->> '$.archived_at' IS NULL
  AND payload ->> '$.assignment_status' = 'assigned' AND coalesce(payload ->> '$.scheduled_for', payload ->> '$.intended_launch_at') <= :now
  AND coalesce(payload ->> '$.intended_launch_at', '') <= :now
  AND id > :after AND NOT EXISTS (
    SELECT 1 FROM records WHERE collection = 'workflows' AND id = task.workflow_id
    AND coalesce(payload ->> '$.archived_at', payload ->> '$.completed_at') IS NOT NULL)
ORDER BY id LIMIT ${DUE_PAGE}`;

/**
 * Both states clear execution_error, so a task that comes back from 'reconciling' does not keep
 * its 'outcome_unknown'.
 */
const WORKING = { status: 'in_progress', run_status: 'running', execution_error: null } as const;
const ASKING = { status: 'needs_input', run_status: 'waiting_for_input', execution_error: null } as const;

/**
 * Keyed by the terminal_status that the device reports. Only 'failed' makes use of the stage, and
 * falls back to 'run_failed' without one.
 */
const ENDS: Readonly<
  Record<'needs_input' | 'failed' | 'cancelled' | 'reconciling', (stage: string | null) => NewRow<'tasks'>>
> = {
  needs_input: () => ASKING,
  failed: (stage) => ({ status: 'error', run_status: 'failed', execution_error: stage ?? 'run_failed' }),
  // The task waits for its owner as with a question, but run_status 'cancelled' makes isLive
  // false, so later news of this run changes nothing.
  cancelled: () => ({ status: 'needs_input', run_status: 'cancelled', execution_error: null }),
  // The computer lost sight of the chat. It may find out later that the work went on.
  reconciling: () => ({ status: 'error', run_status: 'reconciling', execution_error: 'outcome_unknown' }),
};

/** News of a run that comes after its task was finished, cancelled or paused changes nothing. */
const isLive = ({ status, run_status: runStatus }: TaskRow) =>
  status === 'in_progress' ||
  (status === 'needs_input' && runStatus === 'waiting_for_input') ||
  (status === 'error' && runStatus === 'reconciling');

/** Continues a run under another launch, when it is the one that the desktop takes it for. */
function resume(
  context: Context,
  input: {
    readonly target_task_id: string;
    readonly expected_revision: number;
    readonly previous_launch_id: string;
    readonly resumed_launch_id: string;
    readonly owner_device_id: string;
  },
  from: readonly TaskRow['status'][],
): TaskRow {
  const place = { target_task_id: input.target_task_id, owner_device_id: input.owner_device_id };
  // The first answer may have been lost on its way.
  const known = findRun(context, { ...place, launch_id: input.resumed_launch_id });
  // Answered before the revision is checked: the first call has already changed the task, and its
  // repeat still carries the old revision.
  if (known) return known;
  // The run is looked up under the previous launch, so a device that has missed an earlier
  // resumption cannot take the task over with an outdated one.
  const task = requireRun(context, { ...place, launch_id: input.previous_launch_id });
  assertRevision(task, input.expected_revision);
  if (!from.includes(task.status)) throw refuse.state('task_run_not_resumable');
  // From here on the new launch is the run of the task. The change below clears the outcome and
  // the wake-up as well, because the task may come from 'completed' or 'waiting' and must not keep
  // the traces of either while it is in progress.
  beginRun(context, { ...place, launch_id: input.resumed_launch_id });
  return changeTask(context, task, {
    ...WORKING,
    run_id: input.resumed_launch_id,
    outcome_key: null,
    retry_at: null,
    retry_reason: null,
  });
}

const resumption = {
  target_task_id: uuid,
  expected_revision: revision,
  previous_launch_id: uuid,
  resumed_launch_id: uuid,
  owner_device_id: uuid,
  resume_prompt_id: z.string().min(1).max(160),
};

/**
 * Serves two procedures with the same answer: whether findRun knows this run. It changes nothing.
 */
const isCurrent = procedure(run, (context, input) => findRun(context, input) !== undefined);

export const TASK_RUN_PROCEDURES = {
  list_due_task_agents_page: procedure(
    { target_organization_id: uuid, after_task_id: uuid.exactOptional() },
    (context, { target_organization_id: organizationId, after_task_id: after = '' }) => {
      assertMember(context, organizationId);
      // The query compares times as text, so they must be written in one form to sort correctly. A
      // task with neither a schedule nor an intended launch time is not listed, because a
      // comparison with NULL is not true in SQL. With both set, both must have passed.
      const now = timestamp(context.clock.now());
      return context.store.database
        .all<{ payload: string }>(DUE, { organizationId, member: context.caller.id, now, after })
        .map(({ payload }) => read<'tasks'>(payload));
    },
  ),

  claim_task_agent: procedure({ ...revisedRun, automatic: z.boolean() }, (context, input) => {
    // The first answer may have been lost on its way.
    const known = findRun(context, input);
    // Comes before the revision check for the same reason as in resume: a repeated claim would
    // otherwise fail on the change that it made itself.
    if (known) return { claimed: true, task: known };
    const task = findTask(context, input.target_task_id);
    assertMay(context, task, 'start');
    assertRevision(task, input.expected_revision);
    // Not an error: the device gets the task as it stands and can see why there is nothing to
    // start. A revision that does not match is refused before this.
    if (task.execution_type === 'human' || task.status !== 'not_started') return { claimed: false, task };
    beginRun(context, input);
    // Running at once: the receipt of the launch must not raise the revision, and so can change nothing.
    const claimed = changeTask(context, task, { ...WORKING, run_id: input.launch_id, scheduled_for: null });
    return { claimed: true, task: claimed };
  }),

  task_agent_claim_current: procedure({ target_task_id: uuid, launch_id: uuid }, (context, input) => {
    // Compares launches only. Unlike the checks through findRun, this one takes no device.
    const { id } = findTask(context, input.target_task_id);
    return runOf(context.store, id)?.launch_id === input.launch_id;
  }),

  finish_task_agent_launch: procedure(
    { ...run, error_code: z.enum(['launch_failed', 'launch_interrupted']).exactOptional() },
    (context, { error_code: error, ...input }) => {
      // False means that the run is not known. A known run gives true even when nothing is
      // changed: without an error code this is a mere receipt, and a launch failure reported after
      // the task was finished or paused is ignored.
      const task = findRun(context, input);
      if (!task) return false;
      if (error !== undefined && isLive(task)) changeTask(context, task, ENDS.failed(error));
      return true;
    },
  ),

  observe_task_run: isCurrent,
  task_agent_session_current: isCurrent,
  confirm_task_run_stopped: procedure(run, wasHeld),
  hold_task_agent_closing_reply: procedure(run, (context, input) => {
    const isRun = findRun(context, input) !== undefined;
    if (isRun) holdClosingReply(context.store, input.launch_id);
    return isRun;
  }),
  release_task_agent_closing_reply: procedure(run, (context, input) => {
    // Holding asks findRun, while releasing asks wasHeld. The answer tells the device whether the
    // release was carried out.
    const isOwn = wasHeld(context, input);
    if (isOwn) releaseClosingReply(context.store, input.launch_id);
    return isOwn;
  }),

  recover_task_run_observation: procedure(
    { ...revisedRun, observation_phase: z.enum(['question', 'permission', 'running']) },
    (context, { observation_phase: phase, ...input }) => {
      const task = findRun(context, input);
      // Only a run that was lost from sight can be recovered. The second test is needed because
      // the task may have been completed or cancelled meanwhile, with run_status still at
      // 'reconciling'.
      if (task?.run_status !== 'reconciling' || !isLive(task)) return false;
      assertRevision(task, input.expected_revision);
      // The attention is null while the agent is running and otherwise names what it waits for.
      setAttention(context.store, task.id, phase === 'running' ? null : phase);
      changeTask(context, task, phase === 'running' ? WORKING : ASKING);
      return true;
    },
  ),

  report_task_agent_attention: procedure(
    {
      ...revisedRun,
      attention_phase: z.enum(['running', 'permission', 'question', 'stopped']),
      attention_identity: z.string().max(1_024).nullable(),
    },
    (context, { attention_phase: phase, ...input }) => {
      const task = findRun(context, input);
      // Permission, question and 'stopped' all put the task into needs_input. Only the attention
      // tells them apart.
      const next = phase === 'running' ? WORKING : ASKING;
      // A task in error is live only while it is reconciling, and its way back is
      // recover_task_run_observation, not this report.
      if (!task || !isLive(task) || task.status === 'error') return false;
      setAttention(context.store, task.id, phase === 'running' ? null : phase);
      // A step from 'question' to 'permission' changes the attention but not the task, so it
      // answers false and needs no matching revision. The revision matters only when the task
      // itself is about to change.
      if (task.status === next.status && task.run_status === next.run_status) return false;
      assertRevision(task, input.expected_revision);
      changeTask(context, task, next);
      return true;
    },
  ),

  publish_task_agent_reply: procedure(
    {
      ...revisedRun,
      source_session_id: z.string(),
      source_message_id: z.string(),
      session_name: z.string().max(512),
      reply_body: z.string().min(1).max(131_072),
    },
    (context, input) => {
      const { store, caller } = context;
      const task = findRun(context, input);
      // It is not asked whether the task is live: the closing reply may come after the run has
      // completed its task, and still belongs in the comments.
      if (!task) return false;
      const reply = { taskId: task.id, messageId: input.source_message_id };
      if (
        store.database.run('INSERT OR IGNORE INTO task_replies VALUES (:taskId, :messageId)', reply) === 0
      ) {
        // Nothing was inserted, so this message has already been published for the task. The
        // answer is true all the same, since the reply is there, and no second comment is made.
        return true;
      }
      store.save('task_comments', {
        id: randomUUID(),
        organization_id: task.organization_id,
        task_id: task.id,
        author_user_id: caller.id,
        body: input.reply_body,
        is_automated: true,
        automated_kind: 'agent_reply',
        session_name: input.session_name,
      });
      return true;
    },
  ),

  finalize_task_run: procedure(
    {
      ...revisedRun,
      terminal_status: z.enum(['needs_input', 'failed', 'cancelled', 'reconciling']),
      completion_key: z.string().min(1).max(200),
      failure_stage: code.nullable(),
      sanitized_reason: z.string().max(4_000),
    },
    (context, input) => {
      const task = requireRun(context, input);
      const end = { launch: input.launch_id, key: input.completion_key };
      // The pair of launch and completion key marks an end as reported. A repeat inserts nothing
      // and gets the task as it is now, without a look at the revision, which the first report has
      // made outdated.
      const isNew = context.store.database.run(
        'INSERT OR IGNORE INTO task_run_ends VALUES (:launch, :key)',
        end,
      );
      if (!isNew || !isLive(task)) return task;
      assertRevision(task, input.expected_revision);
      // With 'needs_input' this leaves the task waiting for input with no attention set, which is
      // the state that complete_task_after_agent_turn requires.
      setAttention(context.store, task.id, null);
      return changeTask(context, task, ENDS[input.terminal_status](input.failure_stage));
    },
  ),

  cancel_task_retry: procedure(revisedRun, (context, input) => {
    const task = findRun(context, input);
    // Only a sleeping run has a wake-up to cancel. The task then ends in error with
    // 'retry_cancelled', and the time and reason are cleared so that no planned wake-up is left on
    // it.
    if (task?.status !== 'waiting') return false;
    assertRevision(task, input.expected_revision);
    changeTask(context, task, { ...ENDS.failed('retry_cancelled'), retry_at: null, retry_reason: null });
    return true;
  }),
  resume_task_retry: procedure(resumption, (context, input) => resume(context, input, ['waiting'])),
  resume_task_agent_run: procedure(resumption, (context, input) =>
    resume(context, input, ['in_progress', 'needs_input', 'needs_review', 'error', 'completed', 'waiting']),
  ),

  reset_task_agent: procedure(
    { target_task_id: uuid, expected_revision: revision, owner_device_id: uuid },
    (context, input) => {
      const task = findTask(context, input.target_task_id);
      assertMay(context, task, 'reopen');
      assertRevision(task, input.expected_revision);
      // Tasks that have not begun, are blocked or are completed stay as they are. Others, such as
      // those in progress, in error or under review, can go back to 'not_started', provided that
      // the caller may reopen them.
      if (['not_started', 'blocked', 'completed'].includes(task.status)) {
        throw refuse.state('task_not_resettable');
      }
      return startAfresh(context, task, 'not_started');
    },
  ),

  complete_task_after_agent_turn: command(
    'command_key',
    {
      target_organization_id: uuid,
      target_task_id: uuid,
      launch_id: uuid,
      command_key: uuid,
      output_id: z.string().exactOptional(),
    },
    (context, input) => {
      const task = findTask(context, input.target_task_id);
      const current = runOf(context.store, task.id);
      // Not 'complete': also work with a review may end with the turn, when its owner is content.
      assertMay(context, task, 'start');
      // The turn is over when the run waits for input and nothing is open. A pending question or
      // permission leaves an attention behind, and so does 'stopped', and each keeps the task from
      // being completed.
      const isAtRest = task.run_status === 'waiting_for_input' && current?.attention === null;
      if (current?.launch_id !== input.launch_id || !isAtRest)
        throw refuse.state('task_turn_not_completable');
      // Work with an 'agent_review' is completed here too, without passing through needs_review. A
      // decision on a board still needs its output, or chosenOutput refuses.
      const done = { status: 'completed', outcome_key: 'completed', run_status: 'succeeded' } as const;
      return changeTask(context, task, done, chosenOutput(context, task, input.output_id));
    },
  ),
};
