/*
 * Saves a task's definition, creating the task when no task id is given and editing it otherwise.
 * The patch is checked, turned into columns by `columnsOf`, written, and answered with an envelope
 * of the task and its surroundings. Both procedures run through `command`, so a repeated key does
 * not save again: `replay` rebuilds the envelope around the task as it is now.
 */
import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import { EXECUTION_TYPES, TASK_PRIORITIES } from '../../../main/contracts/work-items/records.ts';
import { givenTime } from '../clock.ts';
import { refuse } from '../http/errors.ts';
import { writableProject } from '../projects/rights.ts';
import type { RowOf, TaskRow } from '../store/collections.ts';
import type { NewRow } from '../store/rows.ts';
import { type Context, assertMember, command, uuid } from './procedure.ts';
import { assertMay, assertRevision, findTask } from './task-access.ts';
import { changeTask, resultOf } from './task-changes.ts';
import { waysToReopen } from './task-reopening.ts';

/**
 * Trimming comes before the length check, so a title of spaces alone is refused as empty.
 */
export const titleText = z.string().trim().min(1).max(512);
export const descriptionText = z.string().max(32_768);
export const instructionsText = z.string().max(131_072);
export const priority = z.enum(TASK_PRIORITIES);
export const dueDate = z.iso.date().nullable();
export const moment = z.iso
  .datetime({ offset: true })
  .transform((text) => givenTime(Date.parse(text)))
  .nullable();
export const revision = z.int().min(1);

/**
 * A field may be left out, which keeps its column, but may not be sent as undefined. Null is a
 * value of its own where allowed: it clears the due date, the time, the reviewer or the result.
 */
const patch = z.strictObject({
  title: titleText.exactOptional(),
  description: descriptionText.exactOptional(),
  instructions: instructionsText.exactOptional(),
  execution: z.enum(EXECUTION_TYPES).exactOptional(),
  priority: priority.exactOptional(),
  dueOn: dueDate.exactOptional(),
  scheduledFor: moment.exactOptional(),
  reviewerId: uuid.nullable().exactOptional(),
  result: z.string().max(131_072).nullable().exactOptional(),
});

const definition = {
  target_organization_id: uuid,
  target_task_id: uuid.nullable(),
  expected_revision: revision.nullable(),
  patch,
  command_key: uuid,
};

type Definition = z.output<z.ZodObject<typeof definition>>;

function columnsOf(context: Context, organizationId: string, input: z.output<typeof patch>): NewRow<'tasks'> {
  // The loose comparison skips both a missing reviewer and null, so removing a reviewer needs no
  // membership check.
  if (input.reviewerId != null) assertColleague(context, organizationId, input.reviewerId);
  // What remains in `plain` already bears its column names; the fields taken out need renaming or
  // converting.
  const { execution, dueOn, scheduledFor, reviewerId, result, ...plain } = input;
  // Testing against undefined lets null through: { dueOn: null } becomes { due_on: null }, while
  // an absent field adds no column. A result sets its text and hash together, so the two stay in
  // step.
  return {
    ...plain,
    ...(execution !== undefined && { execution_type: execution === 'user' ? 'human' : execution }),
    ...(dueOn !== undefined && { due_on: dueOn }),
    ...(scheduledFor !== undefined && { scheduled_for: scheduledFor }),
    ...(reviewerId !== undefined && { reviewer_id: reviewerId }),
    ...(result !== undefined && resultOf(result)),
  };
}

export function assertColleague({ store }: Context, organizationId: string, userId: string): void {
  // Somebody without a membership row is refused just like somebody whose membership is not
  // active.
  if (store.find('organization_members', `${organizationId}:${userId}`)?.status !== 'active') {
    throw refuse.argument('not_a_member');
  }
}

export function createTask(context: Context, input: Definition, projectId: string | undefined): TaskRow {
  const { store, caller } = context;
  const organizationId = input.target_organization_id;
  assertMember(context, organizationId);
  // The patch leaves the title optional for the sake of edits, so creation has to insist on it
  // here.
  if (input.patch.title === undefined) throw refuse.argument('title_required');
  return store.save('tasks', {
    ...columnsOf(context, organizationId, input.patch),
    id: randomUUID(),
    organization_id: organizationId,
    project_id: writableProject(context, organizationId, projectId),
    owner_id: caller.id,
    created_by: caller.id,
  });
}

export function editTask(context: Context, input: Definition, taskId: string): TaskRow {
  const task = findTask(context, taskId);
  // Answers as if the task did not exist when it belongs to another organization than the one
  // named.
  if (task.organization_id !== input.target_organization_id) throw refuse.notFound('task_not_found');
  const fields = Object.keys(input.patch);
  // A patch with nothing but `dueOn` is judged as 'edit_due_date', which the owner of a workflow
  // step may do although 'edit' is refused there. With `title` beside it, the whole patch counts
  // as 'edit'.
  assertMay(context, task, fields.length === 1 && fields[0] === 'dueOn' ? 'edit_due_date' : 'edit');
  // A missing revision becomes 0, which matches no task at revision 1 or above, so edits have to
  // say what they were based on.
  assertRevision(task, input.expected_revision ?? 0);
  return changeTask(context, task, columnsOf(context, task.organization_id, input.patch));
}

/** Everything the desktop shows of a saved task, so that it need not read again. */
function envelope(
  context: Context,
  task: TaskRow,
  committedTask: TaskRow,
  auditEventId: string,
  replayed: boolean,
) {
  const { store, caller } = context;
  // Sources that are not found drop out of the list. A required one then still counts as
  // unfinished below, because its id never enters `completed`; an optional one holds nothing up.
  const sources = task.input_connections.flatMap(({ from_task_id: id }) => store.find('tasks', id) ?? []);
  const completed = new Set(sources.filter(({ status }) => status === 'completed').map(({ id }) => id));
  const reopening = waysToReopen(context, task);
  const people = [
    task.owner_id,
    task.reviewer_id,
    task.reviewed_by,
    task.sharing_sender_id,
    task.sharing_recipient_id,
  ].filter((id) => id !== null);
  const inWorkflow = task.workflow_id;
  return {
    version: 2,
    task,
    committedTask,
    workflow: (inWorkflow && store.find('workflows', inWorkflow)) || null,
    membership: (inWorkflow && store.find('workflow_members', `${inWorkflow}:${caller.id}`)) || null,
    dependencies: sources.map(({ id, title, status, outcome_key: outcomeKey }) => ({
      id,
      title,
      status,
      outcomeKey,
    })),
    dependenciesSatisfied: task.input_connections.every(
      ({ required, from_task_id: source }) => !required || completed.has(source),
    ),
    canDirectReopen: reopening.direct,
    canCascadeReopen: reopening.cascade,
    people: [...new Set(people)].flatMap((id) => {
      // People without a profile are left out of the list instead of appearing without a name.
      const profile: RowOf<'profiles'> | undefined = store.find('profiles', id);
      return profile ? [{ id, name: profile.display_name }] : [];
    }),
    auditEventId,
    replayed,
  };
}

/**
 * On the first save both task fields hold the same row. The event id made here is stored with the
 * reply, so repeats carry the same one.
 */
const save = (context: Context, input: Definition, projectId?: string) => {
  const task =
    input.target_task_id === null
      ? createTask(context, input, projectId)
      : editTask(context, input, input.target_task_id);
  return envelope(context, task, task, randomUUID(), false);
};

const replay = (reply: ReturnType<typeof envelope>, context: Context) => {
  // Shows later changes in `task` while `committedTask` keeps what this command saved, and falls
  // back to that when the row is gone.
  const current = context.store.find('tasks', reply.task.id) ?? reply.committedTask;
  return envelope(context, current, reply.committedTask, reply.auditEventId, true);
};

/**
 * The project id is split off before saving and matters only for a new task; an edit ignores it.
 */
export const TASK_DEFINITION_PROCEDURES = {
  save_task_definition_v2: command(
    'command_key',
    definition,
    (context, input) => save(context, input),
    replay,
  ),
  save_task_definition_v2_in_project: command(
    'command_key',
    { ...definition, target_project_id: uuid },
    (context, { target_project_id: projectId, ...input }) => save(context, input, projectId),
    replay,
  ),
};
