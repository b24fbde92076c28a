import { z } from 'zod';
import { LiveTaskEditValuesSchema, type LiveTaskEditValues } from '../../../contracts/templates/live-task.ts';
import { RevisionSchema, TaskIdSchema, UuidSchema } from '../../../contracts/values/identifiers.ts';
import { PaginationCursorSchema } from '../../../contracts/values/text-forms.ts';
import { DateOnlySchema } from '../../../contracts/values/times.ts';
import { cutWhole } from '../../../contracts/values/text.ts';
import type { AttributedComment } from '../../../repositories/product-tools.ts';
import type { TaskRecord } from '../../../repositories/records.ts';
import { NextActionSchema } from '../../envelope.ts';
import { ProductMcpApplicationError, refusal } from '../../errors.ts';
import { recovery } from '../../remedies.ts';
import { ProjectChoiceSchema, SearchPageShape } from '../input-fields.ts';
import {
  assertInScope,
  assertWithinBounds,
  example,
  EXAMPLE_RECORD_ID,
  found,
  readTool,
  type ToolCall,
} from '../tool.ts';
import { taskData, TaskDataSchema } from './frame.ts';
import { presentTaskStatus, ProductMcpTaskStatusSchema, TaskTextFieldSchema } from './view.ts';

const CHUNK_LENGTH = 8192;
const MAX_EDIT_TEXT_LENGTH = 4096;

const TaskGetInputSchema = z.strictObject({
  task_id: TaskIdSchema,
  comments: z
    .enum(['required', 'optional', 'omit'])
    .default('required')
    .describe('optional explicitly allows task data when comments cannot be read; omit skips comments.'),
  content: z
    .strictObject({
      field: TaskTextFieldSchema,
      offset: z.int().min(0).max(10_000_000).default(0),
      expected_revision: RevisionSchema,
    })
    .describe('Read a full-text field in bounded chunks, tied to the revision from tasks.get.')
    .exactOptional(),
  comments_cursor: PaginationCursorSchema.nullable()
    .describe('Pass comments.next_cursor from a previous tasks.get response to read older comments.')
    .exactOptional(),
});
type TaskGetInput = z.infer<typeof TaskGetInputSchema>;

const CommentsSchema = z.strictObject({
  items: z
    .array(
      z.strictObject({
        comment_id: UuidSchema,
        task_id: UuidSchema,
        body: z.string(),
        author: z.strictObject({ display_name: z.string().nullable() }),
        kind: z.enum(['user', 'automated']),
        automated_kind: z.string().nullable(),
        session_name: z.string().nullable(),
        created_at: z.string(),
        attachments: z.array(
          z.strictObject({ file_name: z.string(), mime_type: z.string(), byte_size: z.int() }),
        ),
      }),
    )
    .max(10),
  next_cursor: PaginationCursorSchema.nullable(),
  status: z.enum(['available', 'unavailable', 'omitted']),
  next_action: NextActionSchema.optional(),
});
type Comments = z.input<typeof CommentsSchema>;

const OwnerNameSchema = z.string().nullable();

const getTask = readTool({
  description: [
    'Read a current task and up to 10 newest comments with authors (use comments_cursor for older comments). content reads a long text in chunks bound to a revision; comments may be optional or omitted.',
    'attempt_status=queued only means a pending scheduled attempt and is still editable/cancellable when status=not_started.',
    'Follow input_connections.from_task_id with tasks.get to read the results and comments of dependencies.',
  ],
  input: TaskGetInputSchema,
  output: TaskDataSchema.extend({
    owner_name: OwnerNameSchema,
    edit_values: LiveTaskEditValuesSchema.omit({ workspace: true }).partial().optional(),
    content: z
      .strictObject({
        field: TaskTextFieldSchema,
        text: z.string().max(CHUNK_LENGTH),
        offset: z.int(),
        next_offset: z.int().nullable(),
        revision: RevisionSchema,
      })
      .optional(),
    comments: CommentsSchema,
  }),
  async execute(input, call) {
    const { ports, signal, scope, allowedTools } = call;
    const task = found(await ports.queries.loadTask(input.task_id, signal));
    assertInScope(task.organizationId === call.organizationId);
    if (input.content && input.content.expected_revision !== task.revision) {
      throw new ProductMcpApplicationError('stale_revision', { currentTask: task });
    }
    const [{ state, attention }, observed, comments, ownerName] = await Promise.all([
      ports.resolveTaskExecution(task.id, scope.sessionId, signal),
      ports.queries.taskToolContext(task.id, signal).catch(() => undefined),
      readComments(task, input, call),
      ports.queries.memberName(task.ownerId, signal).catch(() => null),
    ]);
    // Guidance never mixes two revisions.
    const observation = observed?.revision === task.revision ? observed : undefined;
    const execution = { state, attention: observation?.attention ?? attention };
    return {
      data: {
        ...taskData(task, call, { execution, observation, allowedTools }),
        owner_name: ownerName,
        ...(observation?.edit_values && { edit_values: shortEditValues(observation.edit_values) }),
        ...(input.content && { content: textChunk(task, input.content) }),
        comments,
      },
    };
  },
});

async function readComments(
  task: TaskRecord,
  input: TaskGetInput,
  { ports, signal }: ToolCall,
): Promise<Comments> {
  const none = { items: [], next_cursor: null };
  if (input.comments === 'omit') return { ...none, status: 'omitted' };
  const page = await ports.queries
    .listTaskComments(task.id, input.comments_cursor ?? null, signal)
    .catch((error: unknown) => {
      if (input.comments === 'required') throw error;
    });
  if (!page) return { ...none, status: 'unavailable', next_action: recovery('unavailable') };
  assertInScope(
    page.items.every(
      ({ organizationId, taskId }) => organizationId === task.organizationId && taskId === task.id,
    ),
  );
  return { items: page.items.map(presentComment), next_cursor: page.nextCursor, status: 'available' };
}

function presentComment(comment: AttributedComment): Comments['items'][number] {
  const { kind, sessionName } = comment;
  return {
    comment_id: comment.id,
    task_id: comment.taskId,
    body: comment.body,
    author: { display_name: kind === 'automated' ? (sessionName ?? 'Ostrel') : comment.authorDisplayName },
    kind,
    automated_kind: comment.automatedKind,
    session_name: sessionName,
    created_at: comment.createdAt,
    attachments: comment.attachments.map(({ fileName, mimeType, byteSize }) => ({
      file_name: fileName,
      mime_type: mimeType,
      byte_size: byteSize,
    })),
  };
}

/** Long texts are changed with find and replace, so they need no before value. */
function shortEditValues({ workspace: _folder, description, instructions, ...values }: LiveTaskEditValues) {
  return {
    ...values,
    ...(description.length <= MAX_EDIT_TEXT_LENGTH && { description }),
    ...(instructions.length <= MAX_EDIT_TEXT_LENGTH && { instructions }),
  };
}

function textChunk(task: TaskRecord, { field, offset }: NonNullable<TaskGetInput['content']>) {
  const { description, instructions, resultText, reviewComment, revision } = task;
  const text =
    { description, instructions, result_text: resultText, 'review.comment': reviewComment }[field] ?? '';
  // Models refuse half a surrogate pair, and with it every later request of the chat.
  const chunk = cutWhole(text.slice(offset), CHUNK_LENGTH);
  const end = offset + chunk.length;
  return {
    field,
    text: chunk.toWellFormed(),
    offset,
    next_offset: end < text.length ? end : null,
    revision,
  };
}

const searchTasks = readTool({
  description: [
    'Find tasks as compact rows (task_id, title, status, workflow_run_id, revision, updated_at, due_on, owner_name), last changed first. Filters combine. include_archived=true returns archived tasks only.',
    'Pages hold up to limit rows (default 20, at most 50); pass next_cursor back with the same filters until it is null.',
    'An empty page means no task matched these filters, not that the project has no tasks. Read tasks.get before editing or acting on a task.',
    example({ workflow_run_id: EXAMPLE_RECORD_ID, status: ['needs_attention', 'error'] }),
  ],
  input: z.strictObject({
    project_id: ProjectChoiceSchema,
    workflow_run_id: UuidSchema.describe('Only tasks of this workflow run.').exactOptional(),
    stage_id: UuidSchema.describe(
      'Only tasks in this stage of the run; needs workflow_run_id.',
    ).exactOptional(),
    status: z
      .array(ProductMcpTaskStatusSchema)
      .min(1)
      .max(8)
      .describe('Only tasks with one of these statuses.')
      .exactOptional(),
    query: z.string().trim().max(240).default('').describe('Text in the task title.'),
    template_id: UuidSchema.describe(
      'Only tasks made from this task template (template_id from ostrel_templates_search). For a workflow template, use workflow_runs.search instead.',
    ).exactOptional(),
    due_until: DateOnlySchema.describe(
      'Only tasks due on this day or before, overdue and finished ones included; use status to leave finished ones out.',
    ).exactOptional(),
    include_archived: z
      .boolean()
      .default(false)
      .describe('false returns unarchived tasks; true returns archived tasks only.'),
    ...SearchPageShape,
  }),
  output: z.strictObject({
    tasks: z.array(
      TaskDataSchema.shape.task
        .pick({
          task_id: true,
          title: true,
          status: true,
          workflow_run_id: true,
          revision: true,
          updated_at: true,
          due_on: true,
        })
        .extend({ owner_name: OwnerNameSchema }),
    ),
    next_cursor: PaginationCursorSchema.nullable(),
  }),
  async execute({ workflow_run_id: workflowId, stage_id: stageId, limit, ...input }, call) {
    const filters = {
      workflowId,
      workflowNodeIds: stageId === undefined ? undefined : await stageNodeIds(workflowId, stageId, call),
      statuses: input.status?.flatMap((status) =>
        status === 'needs_attention' ? (['needs_input', 'needs_review'] as const) : [status],
      ),
      query: input.query,
      taskTemplateId: input.template_id,
      dueUntil: input.due_until,
    };
    const search = { after: input.cursor, limit, archived: input.include_archived, filters };
    const { items, nextCursor } = await call.ports.queries.listTasks(search, call.signal, call.scope);
    assertInScope(items.every(({ organizationId }) => organizationId === call.organizationId));
    assertWithinBounds(items.length <= limit);
    const tasks = items.map((task) => ({
      task_id: task.id,
      title: task.title,
      status: presentTaskStatus(task.status),
      workflow_run_id: task.workflowId,
      revision: task.revision,
      updated_at: task.updatedAt,
      due_on: task.dueOn,
      owner_name: task.ownerName,
    }));
    return { data: { tasks, next_cursor: nextCursor } };
  },
});

async function stageNodeIds(
  workflowId: string | undefined,
  stageId: string,
  { ports, signal, scope }: ToolCall,
) {
  if (workflowId === undefined) throw refusal('invalid_argument', 'stage_requires_workflow_run');
  const { context } = await ports.workflowBoard(
    { action: 'context', workflowId, taskId: null },
    null,
    signal,
    scope,
  );
  const { states, nodes } = found(context).definition;
  if (!states.some(({ id }) => id === stageId)) throw refusal('invalid_argument', 'workflow_state_not_found');
  return nodes.filter(({ stateId }) => stateId === stageId).map(({ id }) => id);
}

export const taskReadTools = { 'tasks.get': getTask, 'tasks.search': searchTasks };
