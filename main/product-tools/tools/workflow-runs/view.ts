/*
 * Builds the answer that describes one workflow run, and holds the strict schema of that answer.
 * `presentWorkflowRun` joins the stored run, its tasks and the board context, which supplies the
 * fields, the stage and the node of a task. It only maps what it is given, without loading or
 * validating, and its return type ties it to the schema. A run without a board takes the same path
 * and falls back to null, false, an empty list or the record's own value.
 */
import { z } from 'zod';
import { workflowOutputPorts } from '../../../contracts/boards/board-rules.ts';
import {
  WorkflowEntityValueSchema,
  WorkflowFlowNodeSchema,
  type WorkflowBoardDefinition,
} from '../../../contracts/boards/definition.ts';
import {
  WorkflowBoardContextSchema,
  type WorkflowBoardContext,
} from '../../../contracts/boards/responses.ts';
import { ExecutionTypeSchema } from '../../../contracts/templates/task-fields.ts';
import { UuidSchema } from '../../../contracts/values/identifiers.ts';
import { isCurrentTask } from '../../../contracts/work-items/runs.ts';
import type { TaskRecord, WorkflowRecord } from '../../../repositories/records.ts';
import { presentTaskStatus, ProductMcpTaskStatusSchema, taskRole, TaskRoleSchema } from '../tasks/view.ts';

/**
 * `presentWorkflowRun` derives it from the record's two end times.
 */
export const RunStatusSchema = z.enum(['active', 'completed', 'archived']);

const textOrNull = z.string().nullable();

/**
 * Strict objects refuse unknown keys, so a key added in `presentWorkflowRun` has to be added here
 * as well. `tasks_truncated` is either true or absent, and `presentWorkflowRun` does not set it.
 */
export const ProductMcpWorkflowRunViewSchema = z.strictObject({
  workflow_run: z.strictObject({
    workflow_run_id: UuidSchema,
    title: z.string(),
    status: RunStatusSchema,
    revision: z.int().positive(),
    created_at: z.string(),
    completed_at: textOrNull,
    archived_at: textOrNull,
    stage_id: textOrNull,
    stage_name: textOrNull,
    editable: z.boolean(),
    can_manage: z.boolean(),
  }),
  fields: z.array(
    z.strictObject({
      field_id: z.string(),
      name: z.string(),
      type: z.string(),
      required: z.boolean(),
      value: WorkflowEntityValueSchema,
    }),
  ),
  workflow_board: z
    .strictObject({
      version: z.literal([1, 2]),
      states: z.array(z.strictObject({ id: z.string(), name: z.string(), final: z.boolean() })),
      nodes: z.array(WorkflowFlowNodeSchema),
      edges: z.array(z.strictObject({ from: z.string(), to: z.string(), outputId: z.string().optional() })),
    })
    .nullable(),
  tasks: z.array(
    z.strictObject({
      task_id: UuidSchema,
      node_id: textOrNull,
      title: z.string(),
      status: ProductMcpTaskStatusSchema,
      step: WorkflowBoardContextSchema.shape.nodeStates.valueType.nullable(),
      execution_type: ExecutionTypeSchema,
      yours: TaskRoleSchema,
    }),
  ),
  tasks_truncated: z.literal(true).optional(),
});

/**
 * Null when the definition has no state with the id that the context names.
 */
export function stageName({ definition, stateId }: WorkflowBoardContext): string | null {
  return definition.states.find(({ id }) => id === stateId)?.name ?? null;
}

/** `context` is null for a run without a board. */
export function presentWorkflowRun(
  context: WorkflowBoardContext | null,
  workflow: WorkflowRecord,
  tasks: readonly TaskRecord[],
  userId: string,
): z.input<typeof ProductMcpWorkflowRunViewSchema> {
  // The context maps nodes to tasks, and the task list below needs the other direction: `{ n1:
  // 't1' }` becomes t1 → n1.
  const nodeIds = new Map(Object.entries(context?.taskIds ?? {}).map(([nodeId, taskId]) => [taskId, nodeId]));
  // A run that has both end times reads as archived, yet both times are returned. The context's
  // revision goes before the record's.
  return {
    workflow_run: {
      workflow_run_id: workflow.id,
      title: workflow.title,
      status: workflow.archivedAt ? 'archived' : workflow.completedAt ? 'completed' : 'active',
      revision: context?.revision ?? workflow.revision,
      created_at: workflow.createdAt,
      completed_at: workflow.completedAt,
      archived_at: workflow.archivedAt,
      stage_id: context?.stateId ?? null,
      stage_name: context && stageName(context),
      editable: context?.editable ?? false,
      can_manage: context?.manage ?? false,
    },
    fields: (context?.definition.entity.fields ?? []).map(({ id, name, type, required }) => ({
      field_id: id,
      name,
      type,
      required,
      value: context?.data[id] ?? null,
    })),
    workflow_board: context && presentBoard(context.definition),
    tasks: tasks.filter(isCurrentTask).map((task) => {
      // Undefined for a task that stands on no node, which leaves `node_id` and `step` null. A
      // task whose node has no state in the context keeps its `node_id` and loses only the `step`.
      const nodeId = nodeIds.get(task.id);
      return {
        task_id: task.id,
        node_id: nodeId ?? null,
        title: task.title,
        status: presentTaskStatus(task.status),
        step: nodeId === undefined ? null : (context?.nodeStates[nodeId] ?? null),
        execution_type: task.executionType,
        yours: taskRole(task, userId),
      };
    }),
  };
}

/**
 * Keeps to what the strict schema allows: states are cut to three keys, and edges lose their `id`.
 * Decision nodes get computed outputs in place of any saved ones.
 */
function presentBoard(definition: WorkflowBoardDefinition) {
  return {
    version: definition.version,
    states: definition.states.map(({ id, name, final }) => ({ id, name, final })),
    // Older boards saved no outputs, and finishing a decision needs one.
    nodes: definition.nodes.map((node) =>
      node.kind === 'task' && node.decision !== 'none'
        ? { ...node, outputs: workflowOutputPorts(definition, node.id) }
        : node,
    ),
    edges: definition.edges.map(({ id: _id, ...edge }) => edge),
  };
}
