/*
 * Lets agents create tasks and edit those that have not started. The raw values of a command go
 * through readFields, which gives a checked partial set of fields; assertRunnable then judges the
 * task as it would stand, and patchOf renames the fields for createTask or editTask. An edit also
 * passes assertNoConflict, which compares what the agent saw with what is stored now. The guide is
 * not part of that patch: withGuide saves it afterwards, on the task that the first write
 * returned.
 */
import { isDeepStrictEqual } from 'node:util';
import { z } from 'zod';
import { LiveTaskFieldsSchema } from '../../../main/contracts/templates/live-task.ts';
import { Refusal, refuse } from '../http/errors.ts';
import { findTemplate } from '../library/branches.ts';
import { type Context, uuid } from '../procedures/procedure.ts';
import { findTask } from '../procedures/task-access.ts';
import { createTask, editTask } from '../procedures/task-definition.ts';
import { assertMay, findProject } from '../projects/rights.ts';
import type { TaskRow } from '../store/collections.ts';
import { agentCommand, written } from './agent-reply.ts';

/**
 * Every field may be missing, and missing means "leave as it is". Null is a value of its own, and
 * clears a field that allows it.
 */
const LiveTaskPatchSchema = LiveTaskFieldsSchema.partial();
type LiveTaskPatch = z.output<typeof LiveTaskPatchSchema>;
type Values = Readonly<Record<string, unknown>>;

/**
 * Any field name gets past the schema of the command, so that readFields can refuse an unknown one
 * with its exact path.
 */
const values = z.record(z.string(), z.json());

/** A task as agents edit it. */
export const editValues = (task: TaskRow) => ({
  title: task.title,
  description: task.description ?? '',
  instructions: task.instructions ?? '',
  execution_type: task.execution_type === 'human' ? ('user' as const) : task.execution_type,
  priority: task.priority,
  workspace: task.agent_configuration?.['workspace'] ?? null,
  guide_source_template_id: task.guide_storage_reference?.['template_id'] ?? null,
  scheduled_for: task.scheduled_for,
  due_on: task.due_on,
});

/**
 * Besides guarding update_agent_task_v2, this decides whether read_task_tool_context_v2 hands out
 * edit values, so agents are offered an edit under the same conditions that the update demands.
 */
export const isEditable = (task: TaskRow) =>
  task.status === 'not_started' &&
  task.workflow_id === null &&
  task.archived_at === null &&
  task.assignment_status !== 'pending';

function readFields(root: 'definition' | 'patch', sent: Values): LiveTaskPatch {
  const message = 'forbidden_or_unknown_field';
  // Looks at own keys of the shape only, so a field called "toString" counts as unknown. The first
  // unknown field ends the search: "colour" in a patch is reported as /patch/colour.
  const unknown = Object.keys(sent).find((field) => !Object.hasOwn(LiveTaskFieldsSchema.shape, field));
  if (unknown !== undefined) {
    const details = JSON.stringify({ code: message, path: `/${root}/${unknown}` });
    throw new Refusal(400, { code: 'PT400', message, details, hint: null });
  }
  const fields = LiveTaskPatchSchema.safeParse(sent).data;
  if (!fields) throw refuse.argument('invalid_task_definition');
  return fields;
}

/** Checks the task as it would be after the change. */
function assertRunnable({ clock }: Context, fields: LiveTaskPatch, task?: TaskRow): void {
  // What was sent wins over what is stored, and the defaults fill in for a new task. A patch with
  // nothing but execution_type 'agent_review' is therefore refused when the stored instructions
  // are empty.
  const {
    execution_type = 'user',
    instructions = '',
    scheduled_for,
  } = { ...(task && editValues(task)), ...fields };
  if (execution_type !== 'user' && instructions.trim() === '') throw refuse.argument('instructions_required');
  if (!scheduled_for) return;
  if (execution_type === 'user') throw refuse.argument('invalid_task_schedule');
  // A start time that stays the same may lie in the past, or else a task that is overdue could not
  // even get a new title. A new time equal to now is already too late.
  const isNew = !same('scheduled_for', scheduled_for, task?.scheduled_for);
  if (isNew && Date.parse(scheduled_for) <= clock.now())
    throw refuse.argument('task_schedule_must_be_future');
}

/**
 * Start times are compared as instants, so 10:00Z equals 11:00+01:00 on the same day. Other
 * strings ignore blanks at their ends, and everything else is compared by its structure.
 */
function same(field: string, left: unknown, right: unknown): boolean {
  if (typeof left !== 'string' || typeof right !== 'string') return isDeepStrictEqual(left, right);
  return field === 'scheduled_for' ? Date.parse(left) === Date.parse(right) : left.trim() === right.trim();
}

/** Refuses an edit that would undo what somebody else has changed since the agent looked. */
function assertNoConflict(task: TaskRow, base: Values, patch: LiveTaskPatch): void {
  const current: Values = editValues(task);
  const conflicts = Object.entries(patch).flatMap(([field, after]) => {
    // A field is free when nobody has touched it since, or when it already has the wanted value.
    // With base A and current B, a change to C conflicts, but one to B passes. A field that the
    // base leaves out passes only in the second way.
    const isFree = [base[field], after].some((value) => same(field, value, current[field]));
    return isFree ? [] : [{ field, before: base[field] ?? null, current: current[field] ?? null, after }];
  });
  if (conflicts.length === 0) return;
  const fields = conflicts.map(({ field }) => field).join(',');
  throw refuse.conflict(`task_field_conflict:${fields}`, JSON.stringify(conflicts));
}

/** The fields under the names that the window's commands have for them. Whoever asks for a review gives it. */
function patchOf({ caller }: Context, fields: LiveTaskPatch, task?: TaskRow) {
  const {
    title,
    description,
    instructions,
    priority,
    execution_type: execution,
    scheduled_for,
    due_on,
  } = fields;
  // Texts are tested against undefined, not for being empty, so that '' can clear a description. A
  // null start time stays null, and another is rewritten in UTC. The caller becomes reviewer only
  // when the task has none yet.
  return {
    ...(title !== undefined && { title }),
    ...(description !== undefined && { description }),
    ...(instructions !== undefined && { instructions }),
    ...(priority && { priority }),
    ...(execution && { execution }),
    ...(execution === 'agent_review' && !task?.reviewer_id && { reviewerId: caller.id }),
    ...(scheduled_for !== undefined && {
      scheduledFor: scheduled_for && new Date(scheduled_for).toISOString(),
    }),
    ...(due_on !== undefined && { dueOn: due_on }),
  };
}

function withGuide(context: Context, task: TaskRow, templateId: string | null | undefined): TaskRow {
  // Without this, an edit that does not mention the guide would go on to look one up. Null removes
  // the reference.
  if (templateId === undefined || templateId === editValues(task).guide_source_template_id) return task;
  const reference = templateId === null ? null : { ...guideOf(context, templateId), template_id: templateId };
  return context.store.save('tasks', { id: task.id, guide_storage_reference: reference });
}

function guideOf(context: Context, templateId: string): Values {
  try {
    const guide = findTemplate(context, 'task_template', templateId).guide_storage_reference;
    if (guide) return guide;
  } catch (error) {
    // Only refusals are turned into guide_not_available, the same answer as for a template without
    // a guide. Other errors are passed on unchanged.
    if (!(error instanceof Refusal)) throw error;
  }
  throw refuse.argument('guide_not_available');
}

const common = { target_organization_id: uuid, resolved_workspace: z.null(), command_key: uuid };
const creation = { ...common, definition: values };

function create(context: Context, input: z.output<z.ZodObject<typeof creation>>, projectId?: string) {
  if (projectId !== undefined) assertMay(context, findProject(context, projectId), 'add_work');
  const fields = readFields('definition', input.definition);
  assertRunnable(context, fields);
  const place = { ...input, target_task_id: null, expected_revision: null };
  const task = createTask(context, { ...place, patch: patchOf(context, fields) }, projectId);
  return written(withGuide(context, task, fields.guide_source_template_id));
}

export const AGENT_AUTHORING_PROCEDURES = {
  create_agent_task: agentCommand(creation, (context, input) => create(context, input)),
  create_agent_task_in_project: agentCommand({ ...creation, target_project_id: uuid }, (context, input) =>
    create(context, input, input.target_project_id),
  ),

  update_agent_task_v2: agentCommand(
    { ...common, target_task_id: uuid, base_values: values, patch: values },
    (context, input) => {
      const task = findTask(context, input.target_task_id);
      if (task.owner_id !== context.caller.id) throw refuse.notAllowed('task_owner_required');
      if (!isEditable(task)) throw refuse.state('task_not_editable_before_start');
      const fields = readFields('patch', input.patch);
      assertNoConflict(task, input.base_values, fields);
      assertRunnable(context, fields, task);
      // The agent sends no revision. Staleness was judged field by field above, so a change to
      // other fields does not block the edit, and the revision just read is the one to expect.
      const edit = { ...input, expected_revision: task.revision, patch: patchOf(context, fields, task) };
      return written(withGuide(context, editTask(context, edit, task.id), fields.guide_source_template_id));
    },
  ),
};
