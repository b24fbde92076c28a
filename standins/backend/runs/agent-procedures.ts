import { isDeepStrictEqual } from 'node:util';
import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import {
  LiveTaskDefinitionSchema,
  LiveTaskFieldsSchema,
} from '../../../main/contracts/templates/live-task.ts';
import { timestamp } from '../clock.ts';
import { refuse } from '../http/errors.ts';
import { type Context, assertMember, command, procedure, uuid } from '../procedures/procedure.ts';
import { assertMay, assertRevision, findTask, may } from '../procedures/task-access.ts';
import { changeTask, resultOf } from '../procedures/task-changes.ts';
import { createTask, editTask, revision } from '../procedures/task-definition.ts';
import { setStatus } from '../procedures/tasks.ts';
import type { TaskRow } from '../store/collections.ts';
import { runOf, spendWakeUps, wakeUpsLeft } from './runs.ts';

const LiveTaskPatchSchema = LiveTaskFieldsSchema.extend({
  title: LiveTaskFieldsSchema.shape.title.exactOptional(),
});
type LiveTaskPatch = z.output<typeof LiveTaskPatchSchema>;

const target = { command_key: uuid, target_organization_id: uuid, target_task_id: uuid };

/** What agents' writes answer. */
const written = (task: TaskRow, more: object = {}) => ({
  auditEventId: randomUUID(),
  replayed: false,
  revision: task.revision,
  value: task,
  ...more,
});
const again = (reply: ReturnType<typeof written>) => ({ ...reply, replayed: true });

/** A task as agents edit it. */
const editValues = (task: TaskRow) => ({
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

function patchOf({ execution_type, scheduled_for, due_on, ...patch }: LiveTaskPatch) {
  const { guide_source_template_id: _guide, ...texts } = patch;
  return {
    ...texts,
    ...(execution_type !== undefined && { execution: execution_type }),
    ...(scheduled_for !== undefined && { scheduledFor: scheduled_for }),
    ...(due_on !== undefined && { dueOn: due_on }),
  };
}

function withGuide({ store }: Context, task: TaskRow, guide: string | null | undefined): TaskRow {
  if (guide === undefined) return task;
  const reference = guide === null ? null : { template_id: guide };
  return store.save('tasks', { id: task.id, guide_storage_reference: reference });
}

const creation = {
  target_organization_id: uuid,
  definition: LiveTaskDefinitionSchema,
  resolved_workspace: z.null(),
  command_key: uuid,
};

function create(context: Context, input: z.output<z.ZodObject<typeof creation>>, projectId?: string) {
  const { target_organization_id, command_key, definition } = input;
  const place = { target_organization_id, command_key, target_task_id: null, expected_revision: null };
  const task = createTask(context, { ...place, patch: patchOf(definition) }, projectId);
  return written(withGuide(context, task, definition.guide_source_template_id));
}

/** Refuses an edit that would undo what somebody else has changed since the agent looked. */
function assertNoConflict(
  task: TaskRow,
  base: Readonly<Record<string, unknown>>,
  patch: LiveTaskPatch,
): void {
  const current: Readonly<Record<string, unknown>> = editValues(task);
  const conflicts = Object.entries(patch).flatMap(([field, after]) => {
    const isFree = [base[field], after].some((value) => isDeepStrictEqual(value, current[field]));
    return isFree ? [] : [{ field, before: base[field] ?? null, current: current[field] ?? null, after }];
  });
  if (conflicts.length === 0) return;
  const fields = conflicts.map(({ field }) => field).join(',');
  throw refuse.conflict(`task_field_conflict:${fields}`, JSON.stringify(conflicts));
}

const completion = { ...target, launch_id: uuid, output_id: z.string().exactOptional() };

interface Completion {
  readonly target_task_id: string;
  readonly launch_id: string;
  readonly output_id?: string;
}

const handoff = z.strictObject({
  summary: z.string().max(1_500).exactOptional(),
  files: z.array(z.string().max(1_024)).max(10).exactOptional(),
});

function finishRun(
  context: Context,
  input: Completion,
  { summary, files = [] }: z.output<typeof handoff> = {},
) {
  const { store } = context;
  const task = runTask(context, input);
  const result = {
    ...resultOf(summary ?? task.result_text),
    result_data: files.length > 0 ? { ...task.result_data, handoff: { files } } : task.result_data,
    run_status: 'succeeded',
  };
  if (task.execution_type !== 'agent_review') {
    const done = { ...result, status: 'completed', outcome_key: 'completed' } as const;
    return written(changeTask(context, task, done, input.output_id));
  }
  const reviewer = task.reviewer_id ?? task.owner_id;
  const submitted = changeTask(context, task, { ...result, status: 'needs_review' });
  const account = store.database.get<{ email: string }>('SELECT email FROM accounts WHERE id = :reviewer', {
    reviewer,
  });
  const name = store.find('profiles', reviewer)?.display_name ?? '';
  return written(submitted, { reviewSubmission: { name, email: account?.email ?? '' } });
}

/** The task of the run that an agent speaks for. */
function runTask(
  context: Context,
  input: { readonly target_task_id: string; readonly launch_id: string },
): TaskRow {
  const task = findTask(context, input.target_task_id);
  const isOwn = task.owner_id === context.caller.id;
  if (!isOwn || runOf(context.store, task.id)?.launch_id !== input.launch_id) {
    throw refuse.state('task_run_not_current');
  }
  return task;
}

export const AGENT_TASK_PROCEDURES = {
  create_agent_task: command('command_key', creation, (context, input) => create(context, input), again),
  create_agent_task_in_project: command(
    'command_key',
    { ...creation, target_project_id: uuid },
    (context, { target_project_id: projectId, ...input }) => create(context, input, projectId),
    again,
  ),

  update_agent_task_v2: command(
    'command_key',
    {
      ...target,
      base_values: z.record(z.string(), z.json()),
      patch: LiveTaskPatchSchema,
      resolved_workspace: z.null(),
    },
    (context, { base_values: base, patch, ...input }) => {
      const task = findTask(context, input.target_task_id);
      if (task.status !== 'not_started') throw refuse.state('task_not_editable');
      assertNoConflict(task, base, patch);
      const place = { ...input, expected_revision: task.revision, patch: patchOf(patch) };
      const edited = editTask(context, place, task.id);
      return written(withGuide(context, edited, patch.guide_source_template_id));
    },
    again,
  ),

  retry_task_in: command(
    'command_key',
    {
      ...target,
      launch_id: uuid,
      delay_seconds: z.int().min(300).max(604_800),
      reason: z.string().trim().min(1).max(2_000),
    },
    (context, input) => {
      const { store, clock } = context;
      const task = runTask(context, input);
      if (!wakeUpsLeft(store, task)) throw refuse.state('task_retry_not_available');
      spendWakeUps(store, task.id);
      return written(
        changeTask(context, task, {
          status: 'waiting',
          retry_at: timestamp(clock.now() + input.delay_seconds * 1_000),
          retry_reason: input.reason,
        }),
      );
    },
    again,
  ),

  complete_workflow_task_run_v2: command(
    'command_key',
    completion,
    (context, input) => finishRun(context, input),
    again,
  ),
  complete_workflow_task_run_v3: command(
    'command_key',
    { ...completion, handoff },
    (context, { handoff: left, ...input }) => finishRun(context, input, left),
    again,
  ),

  complete_task_run_command_result: command(
    'command_key',
    { command_key: uuid, expected_revision: revision, launch_id: uuid, target_task_id: uuid },
    (context, input) => {
      assertRevision(runTask(context, input), input.expected_revision);
      return finishRun(context, input);
    },
    again,
  ),

  set_manual_task_status_command_result: command(
    'command_key',
    {
      command_key: uuid,
      expected_revision: revision,
      target_status: z.enum(['in_progress', 'completed', 'cancelled']),
      target_task_id: uuid,
    },
    (context, input) => written(setStatus(context, input)),
    again,
  ),

  skip_workflow_task_command_result: command(
    'command_key',
    {
      target_task_id: uuid,
      expected_revision: revision,
      command_key: uuid,
      reason: z.string().trim().min(1).max(500),
      output_id: z.string().exactOptional(),
      launch_id: uuid.exactOptional(),
    },
    (context, { launch_id: launch, ...input }) => {
      const task = findTask(context, input.target_task_id);
      if (task.workflow_id === null) throw refuse.state('workflow_task_required');
      if (launch !== undefined) runTask(context, { ...input, launch_id: launch });
      assertMay(context, task, 'cancel');
      assertRevision(task, input.expected_revision);
      const skipped = {
        status: 'completed',
        outcome_key: 'completed',
        skipped_at: timestamp(context.clock.now()),
        skip_reason: input.reason,
        ...(launch !== undefined && { run_status: 'succeeded' }),
      } as const;
      return written(changeTask(context, task, skipped, input.output_id));
    },
    again,
  ),

  add_task_agent_comment_result: command(
    'command_key',
    {
      attachment_reservation_ids: z.array(uuid).max(0),
      command_key: uuid,
      comment_body: z.string().trim().min(1).max(131_072),
      target_task_id: uuid,
    },
    (context, input) => {
      const task = findTask(context, input.target_task_id);
      assertMay(context, task, 'comment');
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
    again,
  ),

  inspect_task_tool_operation: procedure(
    { target_organization_id: uuid, operation_id: uuid },
    (context, { target_organization_id: organizationId, operation_id: id }) => {
      assertMember(context, organizationId);
      const { store, caller } = context;
      const saved = store.database.get<{ reply: string }>(
        `SELECT reply FROM commands WHERE account_id = :member AND key = :id
         AND reply ->> '$.auditEventId' IS NOT NULL`,
        { member: caller.id, id },
      );
      const task = saved && (JSON.parse(saved.reply) as ReturnType<typeof written>).value;
      return {
        operation_id: id,
        commit_state: task ? 'committed' : 'unknown',
        task_id: task?.id ?? null,
        comment_id: store.find('task_comments', id)?.id ?? null,
        authoritative_revision: task?.revision ?? null,
        completed_at: task?.updated_at ?? null,
      };
    },
  ),

  read_task_tool_context_v2: procedure(
    { target_organization_id: uuid, target_task_id: uuid },
    (context, { target_task_id: id }) => {
      const { store } = context;
      const task = findTask(context, id);
      const workflow = task.workflow_id === null ? undefined : store.find('workflows', task.workflow_id);
      const isSatisfied = task.input_connections.every(
        ({ required, from_task_id: source }) =>
          !required || store.find('tasks', source)?.status === 'completed',
      );
      const canEdit = task.status === 'not_started' && may(context, task, 'edit');
      return {
        ...(canEdit && { edit_values: editValues(task) }),
        attention: runOf(store, id)?.attention ?? null,
        revision: task.revision,
        can_edit: canEdit,
        dependencies_satisfied: isSatisfied,
        workflow_archived: (workflow?.archived_at ?? null) !== null,
      };
    },
  ),
};
