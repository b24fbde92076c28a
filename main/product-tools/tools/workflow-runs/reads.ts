/*
 * Gives agents three ways to read workflow runs: a paged search, the event history of one run, and
 * one run in full with its board and tasks. Each tool calls a port, checks that the answer fits
 * the request, and only then maps it to snake_case output. The full read takes the most steps: it
 * may first resolve a task to its run, then loads the run with its tasks, then adds the board
 * context where there is one. Next actions tell the agent how to go on when a result is empty or
 * cut.
 */
import { z } from 'zod';
import { WorkflowRunHistorySchema } from '../../../contracts/boards/build-overview.ts';
import { TaskIdSchema, UuidSchema, WorkflowIdSchema } from '../../../contracts/values/identifiers.ts';
import { nextAction } from '../../envelope.ts';
import { ProductMcpApplicationError, refusal } from '../../errors.ts';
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
import { presentWorkflowRun, ProductMcpWorkflowRunViewSchema, RunStatusSchema } from './view.ts';

/**
 * A run with exactly 200 tasks is listed whole; with 201 the last one is dropped and the answer
 * says so.
 */
const MAX_LISTED_TASKS = 200;

const WORKFLOW_NAVIGATION_GUIDANCE =
  "Find the template with ostrel_templates_search, its runs with workflow_runs.search and template_id, one run with workflow_runs.get, and its tasks with tasks.search and tasks.get. Copy returned IDs and cursors, never names. Everything covers this chat's project unless you pass project_id.";

const NO_ACTIVE_RUNS = nextAction(
  'agent',
  'workflow_runs.search',
  'No active runs matched. Completed runs are left out unless include_completed is true; search again with include_completed (and include_archived) before concluding the run does not exist.',
);

const textOrNull = z.string().nullable();

const searchRuns = readTool({
  description: [
    'Find workflow runs (the items of a board) as compact rows, newest first: title, template, stage, status, times, the people with open work and the task that needs attention.',
    WORKFLOW_NAVIGATION_GUIDANCE,
    'Completed and archived runs are left out unless include_completed or include_archived is true: search with them before concluding a run does not exist.',
    "query matches the run's title, its field values and its workflow template's name. Pages hold up to limit rows (default 20, at most 50); pass next_cursor back with the same filters until it is null.",
    example({
      template_id: '60000000-0000-4000-8000-000000000002',
      query: 'Test 2',
      include_completed: true,
    }),
  ],
  input: z.strictObject({
    project_id: ProjectChoiceSchema,
    template_id: UuidSchema.describe(
      'Only runs of this workflow template, from ostrel_templates_search.',
    ).exactOptional(),
    stage_id: UuidSchema.describe('Only runs that are now in this stage.').exactOptional(),
    query: z.string().trim().max(240).default(''),
    include_completed: z.boolean().default(false),
    include_archived: z.boolean().default(false),
    ...SearchPageShape,
  }),
  output: z.strictObject({
    workflow_runs: z.array(
      z.strictObject({
        workflow_run_id: UuidSchema,
        title: z.string(),
        template_id: UuidSchema.nullable(),
        template_title: textOrNull,
        stage_name: textOrNull,
        status: RunStatusSchema,
        created_at: z.string(),
        completed_at: textOrNull,
        archived_at: textOrNull,
        people: z.array(z.string()),
        attention: z.strictObject({ task_id: UuidSchema, title: z.string(), status: z.string() }).nullable(),
      }),
    ),
    next_cursor: textOrNull,
  }),
  async execute({ template_id: templateId, stage_id: stageId, query, limit, cursor, ...input }, call) {
    // Absent filters are left out as keys. An empty query is still sent, since the schema defaults
    // it to an empty string.
    const request = {
      ...(templateId && { templateId }),
      ...(stageId && { stageId }),
      ...(cursor && { cursor }),
      query,
      limit,
      includeCompleted: input.include_completed,
      includeArchived: input.include_archived,
    };
    const { runs, nextCursor } = await call.ports.searchWorkflowRuns(request, call.signal, call.scope);
    // More rows than asked for is an error, not something to trim: cut rows would vanish without
    // the agent being told.
    assertWithinBounds(runs.length <= limit);
    // Of the owners only the names go out. A null attention stays null, because the && stops
    // before the mapping.
    const rows = runs.map(({ attention, ...run }) => ({
      workflow_run_id: run.workflowRunId,
      title: run.title,
      template_id: run.templateId,
      template_title: run.templateTitle,
      stage_name: run.stageName,
      status: run.status,
      created_at: run.createdAt,
      completed_at: run.completedAt,
      archived_at: run.archivedAt,
      people: run.owners.map(({ name }) => name),
      attention: attention && { task_id: attention.taskId, title: attention.title, status: attention.status },
    }));
    // The hint is for searches that left completed runs out. With include_completed set, an empty
    // result stands without advice.
    return {
      data: { workflow_runs: rows, next_cursor: nextCursor },
      next_action: runs.length === 0 && !input.include_completed ? NO_ACTIVE_RUNS : undefined,
    };
  },
});

const runHistory = readTool({
  description: [
    'Read what happened to one workflow run, newest first: its creation, moves (by hand or automatic) and field changes (field names only), with who made each and from which task or chat.',
    'Returns up to limit events (default 50, at most 100); older events are left out.',
    example({ workflow_run_id: EXAMPLE_RECORD_ID }),
  ],
  input: z.strictObject({
    workflow_run_id: WorkflowIdSchema,
    limit: z.int().min(1).max(100).default(50).describe('Most recent events to return.'),
  }),
  output: z.strictObject({
    workflow_run_id: UuidSchema,
    title: z.string(),
    events: z.array(
      WorkflowRunHistorySchema.shape.events.element
        .pick({ at: true, kind: true, fields: true, tasks: true })
        .extend({
          by: textOrNull,
          task: z.strictObject({ task_id: UuidSchema, title: z.string() }).nullable(),
          chat_id: textOrNull,
          from_stage: textOrNull,
          to_stage: textOrNull,
        }),
    ),
  }),
  async execute({ workflow_run_id: runId, limit }, { ports, signal }) {
    const history = await ports.workflowRunHistory(runId, limit, signal);
    // The answer's id is compared with the lower-case form of the requested one, so an id typed in
    // capitals still matches.
    assertInScope(history.workflowId === runId.toLowerCase());
    assertWithinBounds(history.events.length <= limit);
    // The five destructured values are renamed or reshaped; whatever else an event holds passes
    // through under its own name.
    const events = history.events.map(({ actor, originTask, originChat, fromStage, toStage, ...event }) => ({
      ...event,
      by: actor,
      task: originTask && { task_id: originTask.id, title: originTask.title },
      chat_id: originChat,
      from_stage: fromStage,
      to_stage: toStage,
    }));
    return { data: { workflow_run_id: history.workflowId, title: history.title, events } };
  },
});

/**
 * The refine works as an exclusive or: giving both ids makes the two sides equal, as does giving
 * neither, and both cases are refused.
 */
const getRun = readTool({
  description: [
    "Read one workflow run: its status, revision, stage, editable and can_manage; its live field values; its board in the shape the template read returns (states in order, nodes with each task's decision outputs, edges with from, to and outputId); and its tasks with node_id, status, step and yours.",
    WORKFLOW_NAVIGATION_GUIDANCE,
    'Supply workflow_run_id, or task_id to read the run a workflow task belongs to. Completed and archived runs are read-only: they cannot move or change fields. Field values are the live ones; read access alone does not grant edit authority.',
    example({ workflow_run_id: EXAMPLE_RECORD_ID }),
  ],
  input: z
    .strictObject({
      workflow_run_id: WorkflowIdSchema.exactOptional(),
      task_id: TaskIdSchema.describe(
        'Instead of workflow_run_id: read the run this workflow task belongs to.',
      ).exactOptional(),
    })
    .refine(
      (input) => (input.workflow_run_id === undefined) !== (input.task_id === undefined),
      'Supply exactly one of workflow_run_id or task_id.',
    ),
  output: ProductMcpWorkflowRunViewSchema,
  async execute(input, call) {
    // When workflow_run_id is missing, the refine has already ensured a task_id, so found mainly
    // narrows the type here.
    const runId = input.workflow_run_id ?? (await runOfTask(found(input.task_id), call));
    const { workflow, tasks } = found(await call.ports.queries.loadWorkflowAggregate(runId, call.signal));
    // Covers the run and all its tasks, including those beyond the listing limit, before anything
    // is presented. A single record of another organization fails the whole read.
    assertInScope([workflow, ...tasks].every(({ organizationId }) => organizationId === call.organizationId));
    // Without sourceLineage no board request is made, and the run is presented without a board
    // context.
    const context = workflow.sourceLineage && (await boardContext(workflow.id, call));
    // The slice affects only what is presented; the code below compares the full tasks.length to
    // tell whether anything was left out.
    const data = presentWorkflowRun(context, workflow, tasks.slice(0, MAX_LISTED_TASKS), call.actorUserId);
    const check = 'Check status, editable and can_manage before acting.';
    if (tasks.length <= MAX_LISTED_TASKS) {
      const message = `${check} Completed and archived runs cannot move or change fields. Use tasks.get for a task's instructions, results and comments.`;
      return { data, next_action: nextAction('none', 'none', message) };
    }
    const message = `This run has ${tasks.length} tasks; only the first ${MAX_LISTED_TASKS} are listed. Use tasks.search with this workflow_run_id (and stage_id or status) to page the rest. ${check}`;
    // tasks_truncated is added only on this path, so a complete list has no such key rather than a
    // false one.
    return {
      data: { ...data, tasks_truncated: true as const },
      next_action: nextAction('agent', 'tasks.search', message),
    };
  },
});

/**
 * Finds the run behind a task. The organization is checked before workflowId is looked at, so a
 * task from elsewhere gives the boundary error and does not reveal whether it is standalone.
 */
async function runOfTask(taskId: string, call: ToolCall): Promise<string> {
  const task = found(await call.ports.queries.loadTask(taskId, call.signal));
  assertInScope(task.organizationId === call.organizationId);
  if (task.workflowId === null) throw refusal('failed_precondition', 'standalone_task_has_no_workflow_run');
  return task.workflowId;
}

/**
 * Reads the board context of a run, or gives null when the run has no board, so that getRun can
 * still show its status and tasks.
 */
async function boardContext(workflowId: string, { ports, signal, scope }: ToolCall) {
  try {
    const { context } = await ports.workflowBoard(
      { action: 'context', workflowId, taskId: null },
      null,
      signal,
      scope,
    );
    // A null context is accepted, but one for another run is not. The error thrown here also
    // passes through the catch below, which throws it on.
    assertInScope(context === null || context.workflowId === workflowId);
    return context;
  } catch (error) {
    // Only this one reason means "no board". Other application errors, and failures such as an
    // aborted call, are rethrown so that they do not look like a run without a board.
    const hasNoBoard =
      error instanceof ProductMcpApplicationError &&
      error.details['reason'] === 'workflow_not_a_board_instance';
    if (hasNoBoard) return null;
    throw error;
  }
}

/**
 * The guidance texts and next actions send agents to these names, so keys and texts must change
 * together.
 */
export const workflowRunReadTools = {
  'workflow_runs.search': searchRuns,
  'workflow_runs.history': runHistory,
  'workflow_runs.get': getRun,
};
