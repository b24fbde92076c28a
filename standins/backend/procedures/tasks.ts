/*
 * Single tasks are created, edited, started, finished, archived, reviewed and reopened here, and
 * their remaining retries are read and lowered. A command on an existing task first loads it, then
 * asks whether the caller may act and whether the expected revision still holds, then checks the
 * task's state, and writes at the end. Changes to existing rows go through changeTask or reopen,
 * while creation saves a new row itself and rewrites the card of its workflow. The order matters
 * for the answer: a caller without the right is told so before learning that the revision is old.
 */
import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import { SHA256_HEX_PATTERN } from '../../../main/contracts/values/text-forms.ts';
import { DATABASE_EXECUTION_TYPES } from '../../../main/contracts/work-items/records.ts';
import { findWorkflow, leads, roleIn } from '../boards/items.ts';
import { rewriteCard } from '../boards/progress.ts';
import { timestamp } from '../clock.ts';
import { refuse } from '../http/errors.ts';
import { writableProject } from '../projects/rights.ts';
import { spendWakeUps, wakeUpsLeft } from '../runs/runs.ts';
import type { TaskRow, TaskStatus } from '../store/collections.ts';
import { type Context, assertMember, command, procedure, uuid } from './procedure.ts';
import { assertMay, assertRevision, findTask } from './task-access.ts';
import { changeTask } from './task-changes.ts';
import {
  assertColleague,
  descriptionText,
  dueDate,
  instructionsText,
  moment,
  priority,
  revision,
  titleText,
} from './task-definition.ts';
import { assertAcknowledged, reopen, stepsToReopen, waysToReopen } from './task-reopening.ts';

/**
 * The fields that commands on an existing task share. The first argument of command names the
 * field that holds the key, which is why submit_task_review can carry its own as review_key.
 */
const target = { command_key: uuid, expected_revision: revision, target_task_id: uuid };

/**
 * The right that each target status calls for; the keys double as the type of the statuses that
 * can be asked for.
 */
const STATUS_ACTIONS = { in_progress: 'start', completed: 'complete', cancelled: 'cancel' } as const;
const STARTABLE = new Set<TaskStatus>(['not_started']);
const OVER = new Set<TaskStatus>(['completed', 'cancelled']);

interface StatusChange {
  readonly target_task_id: string;
  readonly expected_revision: number;
  readonly target_status: keyof typeof STATUS_ACTIONS;
}

/**
 * A blocked task shows the rules together: it cannot be started, as it is not in STARTABLE, it
 * cannot be completed, but it can be cancelled.
 */
export function setStatus(
  context: Context,
  { target_task_id: id, expected_revision: expected, target_status: status }: StatusChange,
): TaskRow {
  const task = findTask(context, id);
  assertMay(context, task, STATUS_ACTIONS[status]);
  assertRevision(task, expected);
  // This stands before the general check, so starting a completed task answers task_not_startable
  // and not task_status_not_changeable.
  if (status === 'in_progress' && !STARTABLE.has(task.status)) throw refuse.state('task_not_startable');
  // A task that is over does not leave that state by this way; reopening has a command of its own,
  // with its own checks.
  if (OVER.has(task.status) || (status === 'completed' && task.status === 'blocked')) {
    throw refuse.state('task_status_not_changeable');
  }
  // The outcome is written with each change of status, so a task that is started or cancelled
  // carries none.
  return changeTask(context, task, { status, outcome_key: status === 'completed' ? 'completed' : null });
}

/**
 * A completed task can be reviewed too, so a review may follow after the work was already closed.
 */
const REVIEWABLE = new Set<TaskStatus>(['needs_review', 'completed']);

const outputHash = z.string().regex(SHA256_HEX_PATTERN);
const jsonObject = z.record(z.string(), z.json()).nullable();
/**
 * An edge from an earlier task to the new one; a field that is not listed here is refused.
 */
const inputConnection = z.strictObject({
  id: z.string().min(1).max(128),
  from_task_id: uuid,
  outcome_key: z.enum(['completed', 'error']),
  required: z.boolean(),
});

export const TASK_PROCEDURES = {
  set_task_execution_status_command: command(
    'command_key',
    { ...target, target_status: z.enum(['in_progress', 'completed', 'cancelled']) },
    setStatus,
  ),

  create_task_command: command(
    'command_key',
    {
      command_key: uuid,
      target_organization_id: uuid,
      target_workflow_id: uuid.nullable(),
      task_canvas_position: z.strictObject({ x: z.number(), y: z.number() }),
      task_description: descriptionText.nullable(),
      task_due_on: dueDate,
      task_execution_type: z.enum(DATABASE_EXECUTION_TYPES),
      task_input_connections: z.array(inputConnection).max(200),
      task_instructions: instructionsText.nullable(),
      task_owner_id: uuid,
      task_priority: priority,
      task_reviewer_id: uuid.nullable(),
      task_scheduled_for: moment,
      task_title: titleText,
    },
    (context, { target_organization_id: organizationId, target_workflow_id: workflowId, ...fields }) => {
      const { store, caller } = context;
      assertMember(context, organizationId);
      // The owner and the reviewer are held to the same rule; having no reviewer is allowed.
      for (const person of [fields.task_owner_id, fields.task_reviewer_id]) {
        if (person !== null) assertColleague(context, organizationId, person);
      }
      // Null and undefined mean different things from here on: null is a task outside any
      // workflow, undefined a workflow that was named but not found.
      const workflow = workflowId === null ? null : findWorkflow(context, organizationId, workflowId);
      if (workflow === undefined) throw refuse.notFound('workflow_not_found');
      if (workflow && !leads(roleIn(context, workflow))) throw refuse.notAllowed('workflow_not_editable');
      // A workflow that runs on a board takes no further steps by this command.
      if (workflow && store.find('workflow_board_instances', workflow.id))
        throw refuse.state('workflow_board_fixed');
      const inputs = fields.task_input_connections;
      // Without a workflow a single connection is enough to refuse the task. With one, each source
      // must lie in the same workflow: of two inputs, one from elsewhere refuses both.
      if (
        inputs.some(({ from_task_id: id }) => !workflow || findTask(context, id).workflow_id !== workflow.id)
      ) {
        throw refuse.argument('invalid_task_connections');
      }
      // One required input that is not completed makes the task wait. With a completed and a
      // running required input it is blocked; with a running optional one, or with no inputs, it
      // can begin at once.
      const waits = inputs.some(
        ({ required, from_task_id: id }) => required && findTask(context, id).status !== 'completed',
      );
      // A step takes the project of its workflow. Where that gives none, writableProject supplies
      // one for the caller.
      const task = store.save('tasks', {
        id: randomUUID(),
        organization_id: organizationId,
        project_id: workflow?.project_id ?? writableProject(context, organizationId),
        workflow_id: workflowId,
        status: waits ? 'blocked' : 'not_started',
        created_by: caller.id,
        canvas_position: fields.task_canvas_position,
        description: fields.task_description,
        due_on: fields.task_due_on,
        execution_type: fields.task_execution_type,
        input_connections: inputs,
        instructions: fields.task_instructions,
        owner_id: fields.task_owner_id,
        priority: fields.task_priority,
        reviewer_id: fields.task_reviewer_id,
        scheduled_for: fields.task_scheduled_for,
        title: fields.task_title,
      });
      // The card follows the save, so that the new step is already stored when the card is
      // rewritten.
      if (workflow) rewriteCard(store, workflow.id);
      return task;
    },
  ),

  update_task_command: command(
    'command_key',
    {
      ...target,
      task_agent_configuration: jsonObject,
      task_description: descriptionText,
      task_due_on: dueDate,
      task_execution_type: z.enum(DATABASE_EXECUTION_TYPES),
      task_instructions: instructionsText,
      task_output_hash: outputHash.nullable(),
      task_priority: priority,
      task_result_data: jsonObject,
      task_result_text: z.string().max(131_072).nullable(),
      task_reviewer_id: uuid.nullable(),
      task_scheduled_for: moment,
      task_title: titleText,
    },
    (context, { command_key: _key, expected_revision: expected, target_task_id: id, ...fields }) => {
      // The fields left in the rest replace the whole definition. The schema asks for each of
      // them, so a client has to send back what it wants to keep, and null empties a field that
      // allows it.
      const task = findTask(context, id);
      assertMay(context, task, 'edit');
      assertRevision(task, expected);
      // The reviewer must be a colleague in the organization of the stored task; the input names
      // no organization of its own.
      if (fields.task_reviewer_id !== null) {
        assertColleague(context, task.organization_id, fields.task_reviewer_id);
      }
      // The result and its hash are stored as the caller sent them; the hash is not computed here.
      // A later review is compared with this hash.
      return changeTask(context, task, {
        agent_configuration: fields.task_agent_configuration,
        description: fields.task_description,
        due_on: fields.task_due_on,
        execution_type: fields.task_execution_type,
        instructions: fields.task_instructions,
        output_hash: fields.task_output_hash,
        priority: fields.task_priority,
        result_data: fields.task_result_data,
        result_text: fields.task_result_text,
        reviewer_id: fields.task_reviewer_id,
        scheduled_for: fields.task_scheduled_for,
        title: fields.task_title,
      });
    },
  ),

  set_task_archived: command('command_key', { ...target, archived: z.boolean() }, (context, input) => {
    const task = findTask(context, input.target_task_id);
    assertMay(context, task, 'archive');
    assertRevision(task, input.expected_revision);
    // One command serves both directions: true stamps the present time, false clears it.
    return changeTask(context, task, {
      archived_at: input.archived ? timestamp(context.clock.now()) : null,
    });
  }),

  submit_task_review: command(
    'review_key',
    {
      expected_revision: revision,
      review_key: uuid,
      reviewed_hash: outputHash,
      score: z.int().min(1).max(5).nullable(),
      target_task_id: uuid,
      written_review: descriptionText,
    },
    (context, input) => {
      const task = findTask(context, input.target_task_id);
      assertMay(context, task, 'review');
      assertRevision(task, input.expected_revision);
      if (!REVIEWABLE.has(task.status)) throw refuse.state('task_not_reviewable');
      // A review counts for the result that the reviewer had in view. If the result was replaced
      // meanwhile, or the task has no hash, the two differ and nothing is stored.
      if (input.reviewed_hash !== task.output_hash) throw refuse.state('task_output_changed');
      // A score may be left out unless the task demands feedback.
      if (input.score === null && task.feedback_required) throw refuse.state('review_score_required');
      // The review also finishes the task. Reviewing a completed task replaces the earlier score,
      // comment and reviewer, and an empty text is stored as no comment.
      return changeTask(context, task, {
        status: 'completed',
        outcome_key: 'completed',
        review_score: input.score,
        review_comment: input.written_review === '' ? null : input.written_review,
        review_idempotency_key: input.review_key,
        reviewed_at: timestamp(context.clock.now()),
        reviewed_by: context.caller.id,
        reviewed_output_hash: input.reviewed_hash,
      });
    },
  ),

  preview_cascade_reopen: procedure(
    { p_organization_id: uuid, p_task_id: uuid },
    (context, { p_organization_id: organizationId, p_task_id: id }) => {
      const task = findTask(context, id);
      // A task in another organization than the one named answers null, while a task that cannot
      // be reopened in this way is an error.
      if (task.organization_id !== organizationId) return null;
      if (!waysToReopen(context, task).cascade) throw refuse.state('cascade_reopen_not_available');
      // The ids listed here are the ones a client confirms later: the reopening command works out
      // the same steps and compares them with the acknowledged ids.
      return {
        root_task_id: id,
        affected_tasks: stepsToReopen(context, task).map((step) => ({
          task_id: step.id,
          title: step.title,
          status: step.status,
          outcome_key: step.outcome_key,
        })),
      };
    },
  ),

  reopen_task_command_result: command(
    'command_key',
    { ...target, cascade: z.boolean(), acknowledged_affected_task_ids: z.array(uuid).max(500) },
    (context, input) => {
      const task = findTask(context, input.target_task_id);
      // Steps placed on a board are turned away first, before rights or revision are looked at.
      if (task.workflow_node_id !== null) throw refuse.state('board_backward_reopen_not_supported');
      assertMay(context, task, 'reopen');
      assertRevision(task, input.expected_revision);
      const ways = waysToReopen(context, task);
      // The flag picks which of the two ways must be open, so a task that can be reopened directly
      // is still refused when a cascade was asked for and is not available.
      if (input.cascade ? !ways.cascade : !ways.direct) throw refuse.state('task_not_reopenable');
      if (input.cascade) {
        // The steps are worked out anew, so the confirmation is held against the workflow as it is
        // now and not as it was at the preview.
        assertAcknowledged(stepsToReopen(context, task), input.acknowledged_affected_task_ids);
      }
      const reopened = reopen(context, task);
      // The first answer says replayed: false; the function after this one turns the flag to true
      // when the same command is answered again.
      return { auditEventId: randomUUID(), replayed: false, revision: reopened.revision, value: reopened };
    },
    (reply) => ({ ...reply, replayed: true }),
  ),

  get_task_retry_remaining: procedure(
    { target_organization_id: uuid, target_task_id: uuid },
    (context, { target_task_id: id }) => wakeUpsLeft(context.store, findTask(context, id)),
  ),

  reduce_task_retries: command(
    'command_key',
    { ...target, target_organization_id: uuid, remaining: z.int().min(0).max(5) },
    (context, input) => {
      const task = findTask(context, input.target_task_id);
      // A task of another organization is answered as if it did not exist.
      if (task.organization_id !== input.target_organization_id) throw refuse.notFound('task_not_found');
      if (task.owner_id !== context.caller.id) throw refuse.notAllowed('task_retries_not_allowed');
      assertRevision(task, input.expected_revision);
      const left = wakeUpsLeft(context.store, task);
      // Retries can be lowered or left as they are, not raised, and a task for which none are
      // counted is refused.
      if (left === null || input.remaining > left) throw refuse.state('task_retries_not_reducible');
      // The input names what should remain, while the store is told what to spend: with 3 left and
      // 1 to remain, 2 are spent.
      spendWakeUps(context.store, task.id, left - input.remaining);
      // The spending is recorded by the call above, so no field is named here; the call provides
      // the task row that the command answers.
      return changeTask(context, task, {});
    },
  ),
};
