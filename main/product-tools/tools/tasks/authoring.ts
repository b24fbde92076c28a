/*
 * Lets an agent comment on a task, create a standalone task and edit one. The handlers share one
 * path: executeTaskCommand carries out a command with the idempotency key and returns the task and
 * its mutation receipt, from which the answer is built. Creating and editing also check that the
 * returned task is standalone and belongs to the acting user. Creating may then launch the task,
 * which is a separate step after the save.
 */
import { z } from 'zod';
import {
  LiveTaskAgentChangesSchema,
  LiveTaskDefinitionSchema,
} from '../../../contracts/templates/live-task.ts';
import { TaskIdSchema, UuidSchema } from '../../../contracts/values/identifiers.ts';
import { trimmedText } from '../../../contracts/values/trimmed-text.ts';
import { nextAction } from '../../envelope.ts';
import { ProjectChoiceSchema } from '../input-fields.ts';
import { assertInScope, writeTool } from '../tool.ts';
import { executeTaskCommand, taskData, TaskDataSchema } from './frame.ts';
import { isScheduled } from './guidance.ts';
import { presentTaskStatus, ProductMcpTaskViewSchema } from './view.ts';

/**
 * Common output of creating and editing. applied_fields holds the names of the fields that were
 * sent, not their values.
 */
const AuthoredTaskSchema = TaskDataSchema.extend({ applied_fields: z.array(z.string()) });

const addComment = writeTool({
  description: [
    'Append one immutable agent comment to a visible task, attributed to Ostrel. Never post as or claim to speak for the user.',
    "Replies in a task's own chat are already saved on the task as comments, so a task's result belongs in that chat, not in a comment.",
  ],
  input: z.strictObject({ task_id: TaskIdSchema, body: trimmedText(20_000) }),
  output: z.strictObject({
    task: ProductMcpTaskViewSchema.pick({ task_id: true, status: true, revision: true, updated_at: true }),
    comment_accepted: z.literal(true),
    comment_id: UuidSchema.nullable(),
  }),
  async execute({ task_id: taskId, body, idempotency_key: idempotencyKey }, call) {
    // Unlike the other two handlers, this one makes no ownership check on the returned task, since
    // a comment may go on a task that is merely visible.
    const { task, mutation, commentId } = await executeTaskCommand(call, {
      kind: 'task.comment.add',
      taskId,
      body,
      idempotencyKey,
    });
    // Takes just the fields that the output schema picks from the task view. A missing commentId
    // becomes null below, because the schema allows null there but not undefined.
    const { id, status, revision, updatedAt } = task;
    return {
      outcome: 'comment_added',
      data: {
        task: { task_id: id, status: presentTaskStatus(status), revision, updated_at: updatedAt },
        comment_accepted: true as const,
        comment_id: commentId ?? null,
      },
      mutation,
      next_action: nextAction(
        'none',
        'none',
        'The comment was saved with Ostrel attribution. Posting a comment does not complete, approve, or reopen the task.',
      ),
    };
  },
});

/**
 * Replaces the meaning and next_action of the saved task's guidance once a launch has begun.
 * Telling the agent to wait matters because the guidance in saved is built without knowing about
 * the launch.
 */
const LAUNCHING = {
  meaning: 'The agent task is launching in its own task chat.',
  next_action: nextAction(
    'runtime',
    'await_task_run',
    'Ostrel is starting this task now; do not start or run it again. Read tasks.get later for its progress.',
  ),
};

const createTask = writeTool({
  description: [
    "Create one standalone task. Ostrel generates its ID, owner (the current user), reviewer and retry identity, and applies the project (project_id, else this chat's) and its folder; there is no folder to choose. For a colleague's task, ask the user to change Owner in it afterwards. Copy guide references from a readable template.",
    "An explicit future scheduled_for schedules agent work on the owner's desktop. Agent execution requires instructions. Scheduled runs require the owner’s available desktop and expire after 24 hours. Agent and agent_review work without scheduled_for launches right away in its own task chat; set suggestion=true instead to save it for the user to review and run (use it when proposing work the user has not asked you to start).",
    'due_on is only a deadline. Never recreate after an uncertain response; trusted redelivery recovers the original save. No workflow insertion or recurrence.',
  ],
  input: z.strictObject({
    project_id: ProjectChoiceSchema,
    definition: LiveTaskDefinitionSchema,
    suggestion: z
      .boolean()
      .describe(
        'true saves agent work without launching it, so the user can review and run it. Omit to launch unscheduled agent work right away.',
      )
      .exactOptional(),
  }),
  output: AuthoredTaskSchema.extend({
    execution_started: z.boolean(),
    suggestion: z.literal(true).optional(),
  }),
  async execute({ definition, suggestion, idempotency_key: idempotencyKey }, call) {
    const { task, mutation } = await executeTaskCommand(call, {
      kind: 'task.create',
      definition,
      idempotencyKey,
    });
    // Has to stay ahead of the launch: a task that sits in a workflow or has another owner must
    // not be started or shown as the user's own.
    assertInScope(task.workflowId === null && task.ownerId === call.actorUserId);
    // Leaves out tasks that a user carries out, tasks that have already moved on and tasks with a
    // schedule. An agent task without scheduled_for that is still not_started is due.
    const isDue = task.executionType !== 'user' && task.status === 'not_started' && !isScheduled(task);
    // The launch is the last operand, so it happens only if the earlier tests pass. With
    // suggestion=true the task is just saved. A replayed mutation is skipped too, because the
    // first delivery already had its chance to launch and a retry would start the task a second
    // time.
    const started =
      isDue && !suggestion && !mutation.replayed && call.ports.launchCreatedTask(task.id, task.revision);
    const saved = taskData(task, call);
    // Spreading false adds nothing, so the saved guidance stays as it is when no launch began.
    // Otherwise LAUNCHING must come last to override it. The top-level next_action below is read
    // from this merged object, which keeps the two in agreement.
    const guidance = { ...saved.guidance, ...(started && LAUNCHING) };
    return {
      outcome: 'created',
      data: {
        ...saved,
        guidance,
        applied_fields: Object.keys(definition),
        execution_started: started,
        ...(suggestion && { suggestion }),
      },
      mutation,
      next_action: guidance.next_action,
    };
  },
});

const updateTask = writeTool({
  description: [
    'Edit an owned standalone task only while Not started. Read tasks.get first. Each patch field is {before, after}: copy before exactly from edit_values; after is the desired tasks.create field value.',
    "For a long description or instructions send {edits:[{find,replace}]} instead: copy find exactly (from tasks.get content when needed); it must be present once. The guide's before is its whole value in edit_values.",
    'No expected_revision is needed. Omitted fields stay unchanged; null clears guide or dates; empty strings clear optional text. No status, owner, result or workflow edits.',
    'Schedule with scheduled_for (a future timestamp with Z or an offset); null unschedules and also removes an inherited template delay; clear it when switching to user execution. A queued attempt is still editable while status is not_started. Never create a replacement task to change a schedule or work around an unavailable/failed edit.',
    'Edits of different fields merge and identical values succeed. A change of instructions, guide_source_template_id or scheduled_for also needs execution_type; a change of execution_type also needs instructions and scheduled_for (equal before and after keep a value).',
    'A field_conflict identifies overlapping edits: reread and reassess before trying again. A timeout or unavailable error is a connection problem, not a wrong before value.',
  ],
  input: z.strictObject({ task_id: TaskIdSchema, patch: LiveTaskAgentChangesSchema }),
  output: AuthoredTaskSchema,
  // The patch goes on with its before and after pairs untouched. Nothing is compared here, so a
  // field conflict has to surface from executeTaskCommand, and then no answer is built.
  async execute({ task_id: taskId, patch, idempotency_key: idempotencyKey }, call) {
    const { task, mutation } = await executeTaskCommand(call, {
      kind: 'task.update',
      taskId,
      patch,
      idempotencyKey,
    });
    // Checks the task as it came back from the command, so it guards what is returned to the agent
    // and does not prevent the edit itself.
    assertInScope(task.workflowId === null && task.ownerId === call.actorUserId);
    // Only the keys of the patch are read, so a field whose before equals its after is listed as
    // well. For a patch with title and due_on the result is those two names, even if just one
    // value changed.
    const data = { ...taskData(task, call), applied_fields: Object.keys(patch) };
    return { outcome: 'updated', data, mutation, next_action: data.guidance.next_action };
  },
});

export const taskAuthoringTools = {
  'tasks.comments.add': addComment,
  'tasks.create': createTask,
  'tasks.update': updateTask,
};
