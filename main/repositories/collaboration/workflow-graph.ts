/*
 * Saves the tasks of a workflow and their connections as one command, and deletes a single task
 * from a workflow. A graph is validated as a whole before anything is sent, then translated node
 * by node into database names. The reply is unwrapped in layers, and its nodes are finally
 * compared with those that were sent, so that the caller can match every client node to its task.
 * Both commands carry the graph revision that the caller last saw.
 */
import { z } from 'zod';
import type { CloudTransport } from '../../cloud/transport.ts';
import { areDistinct } from '../../contracts/values/distinct.ts';
import { UuidSchema } from '../../contracts/values/identifiers.ts';
import { OpaqueIdSchema } from '../../contracts/values/text-forms.ts';
import { DateOnlySchema, isDateOrTime } from '../../contracts/values/times.ts';
import { EXECUTION_TYPES, TASK_PRIORITIES } from '../../contracts/work-items/records.ts';
import { toDatabaseExecutionType } from '../mappers/task.ts';
import type { WorkflowRecord } from '../mappers/workflow.ts';
import { checkedReply, invalidArgument } from '../shared/replies.ts';
import { positiveRevision } from '../shared/row-schemas.ts';
import { asJsonObject, invalidRow } from '../shared/row-values.ts';
import {
  CommandResultSchema,
  mapWorkflowCommandResult,
  mapWorkflowCommandWorkflow,
} from './workflow-results.ts';

/**
 * Applies to the nodes sent and to the nodes in the reply.
 */
const WORKFLOW_GRAPH_BATCH_LIMIT = 200;
/**
 * Needed besides the limit per node: 200 nodes with 256 inputs each would come to 51,200
 * connections.
 */
const MAX_CONNECTIONS = 2_000;
const FARTHEST = 1_000_000;

/**
 * Both ends are allowed, so 1,000,000 passes and 1,000,001 does not.
 */
const coordinate = z.number().min(-FARTHEST).max(FARTHEST);

/**
 * The two refinements tie fields together. A task id and its expected revision are both set for an
 * existing task and both null for a new one; an id with a null revision is refused. A reviewer
 * must be given exactly when the execution type is agent_review, and must be null otherwise.
 */
const GraphNodeSchema = z
  .object({
    clientNodeId: OpaqueIdSchema,
    taskId: UuidSchema.nullable(),
    expectedTaskRevision: positiveRevision.nullable(),
    title: z.string().trim().min(1).max(240),
    description: z.string().max(32_768),
    instructions: z.string().max(131_072),
    executionType: z.enum(EXECUTION_TYPES),
    ownerId: UuidSchema,
    reviewerId: UuidSchema.nullable(),
    priority: z.enum(TASK_PRIORITIES),
    scheduledFor: z.string().refine(isDateOrTime).nullable(),
    dueOn: DateOnlySchema.nullable(),
    position: z.object({ x: coordinate, y: coordinate }),
    inputConnections: z
      .array(
        z.object({
          id: OpaqueIdSchema,
          fromNodeId: z.string(),
          outcomeKey: z.enum(['completed', 'error']),
          required: z.boolean(),
        }),
      )
      .max(256)
      .readonly(),
  })
  .refine((node) => (node.taskId === null) === (node.expectedTaskRevision === null))
  .refine((node) => (node.executionType === 'agent_review') === (node.reviewerId !== null));

const GraphCommandSchema = z
  .object({
    workflowId: z.string(),
    idempotencyKey: z.string(),
    expectedGraphRevision: positiveRevision,
    nodes: z.array(GraphNodeSchema).min(1).max(WORKFLOW_GRAPH_BATCH_LIMIT).readonly(),
  })
  .refine(({ nodes }) => {
    const nodeIds = new Set(nodes.map(({ clientNodeId }) => clientNodeId));
    // Null ids flatten to nothing, so several new nodes do not count as duplicates of each other:
    // A, null, null, B becomes A, B.
    const taskIds = nodes.flatMap(({ taskId }) => taskId ?? []);
    // Each connection is stored on the node it leads into. Adding that node as its target lets the
    // checks below look at all connections together.
    const connections = nodes.flatMap(({ clientNodeId, inputConnections }) =>
      inputConnections.map((connection) => ({ ...connection, to: clientNodeId })),
    );
    // Connection ids must be distinct across the whole graph, not just within a node. The same two
    // nodes may be joined twice if the outcomes differ, once for completed and once for error. A
    // node cannot feed itself, and its sources must be among the nodes sent, so a partial graph
    // that leaves out a source is refused.
    return (
      nodeIds.size === nodes.length &&
      areDistinct(taskIds) &&
      connections.length <= MAX_CONNECTIONS &&
      areDistinct(connections.map(({ id }) => id)) &&
      areDistinct(connections.map(({ fromNodeId, to, outcomeKey }) => `${fromNodeId} ${to} ${outcomeKey}`)) &&
      connections.every(({ fromNodeId, to }) => fromNodeId !== to && nodeIds.has(fromNodeId))
    );
  });

/** The tasks of a workflow and what feeds what. A node without a task becomes a new one. */
export type WorkflowGraphCommand = z.input<typeof GraphCommandSchema>;

/**
 * The nodes and the workflow stay unknown at this level because each is checked on its own later,
 * with its own error message.
 */
const GraphValueSchema = z.strictObject({ nodes: z.array(z.unknown()), workflow: z.unknown() });
const ResultNodeSchema = z.strictObject({
  client_node_id: OpaqueIdSchema,
  revision: positiveRevision,
  task_id: UuidSchema,
});

export interface WorkflowGraphCommandResult {
  readonly auditEventId: string;
  readonly replayed: boolean;
  readonly workflow: WorkflowRecord;
  /** Which task each node is now. */
  readonly nodes: readonly {
    readonly clientNodeId: string;
    readonly taskId: string;
    readonly revision: number;
  }[];
}

export async function updateWorkflowGraph(
  transport: CloudTransport,
  input: WorkflowGraphCommand,
  signal?: AbortSignal,
): Promise<WorkflowGraphCommandResult> {
  // Everything below uses the parsed command, not the input: its title is trimmed, so " Draft " is
  // sent as "Draft", and a title of spaces alone has already failed.
  const { success, data: command, error } = GraphCommandSchema.safeParse(input);
  if (!success) throw invalidArgument('Workflow graph command is invalid.', error);
  // Despite its name, task_connections carries the complete nodes, with their connections nested
  // inside.
  const graph = {
    command_key: command.idempotencyKey,
    expected_revision: command.expectedGraphRevision,
    target_workflow_id: command.workflowId,
    task_connections: command.nodes.map(toDatabaseNode),
  };
  const reply = await transport.rpc('update_workflow_graph_command_result', graph, signal);
  const result = mapWorkflowGraphCommandResult(reply);
  const sent = new Set(command.nodes.map(({ clientNodeId }) => clientNodeId));
  // The mapper has already refused repeated client ids, so an equal count plus membership proves
  // that both sets are the same. If a and b were sent, a reply with a alone fails on the count and
  // one with a and c fails on membership.
  if (
    result.workflow.id !== command.workflowId ||
    result.nodes.length !== sent.size ||
    !result.nodes.every(({ clientNodeId }) => sent.has(clientNodeId))
  ) {
    invalidRow('Workflow graph command mapping is incomplete.');
  }
  return result;
}

function toDatabaseNode(node: z.output<typeof GraphNodeSchema>) {
  return {
    canvas_position: node.position,
    client_node_id: node.clientNodeId,
    description: node.description,
    due_on: node.dueOn,
    execution_type: toDatabaseExecutionType(node.executionType),
    expected_task_revision: node.expectedTaskRevision,
    instructions: node.instructions,
    input_connections: node.inputConnections.map(({ fromNodeId, id, outcomeKey, required }) => ({
      from_node_id: fromNodeId,
      id,
      outcome_key: outcomeKey,
      required,
    })),
    owner_id: node.ownerId,
    priority: node.priority,
    reviewer_id: node.reviewerId,
    scheduled_for: node.scheduledFor,
    task_id: node.taskId,
    title: node.title,
  };
}

export function mapWorkflowGraphCommandResult(reply: unknown): WorkflowGraphCommandResult {
  const label = 'Workflow graph command';
  // Unwraps the envelope first, then the value inside it. The audit id, the replayed flag and the
  // revision come from the outer layer.
  const result = checkedReply(
    CommandResultSchema,
    asJsonObject(reply, `${label} result`),
    `${label} result is malformed.`,
  );
  const value = checkedReply(
    GraphValueSchema,
    asJsonObject(result.value, `${label} value`),
    `${label} value is malformed.`,
  );
  const nodes = value.nodes.map((entry) => {
    const node = asJsonObject(entry, `${label} node`);
    const row = checkedReply(ResultNodeSchema, node, `${label} node is malformed.`);
    return { clientNodeId: row.client_node_id, taskId: row.task_id, revision: row.revision };
  });
  // A repeated client id would make the mapping ambiguous, and a repeated task id would mean that
  // two nodes had become the same task.
  if (
    nodes.length < 1 ||
    nodes.length > WORKFLOW_GRAPH_BATCH_LIMIT ||
    !areDistinct(nodes.map(({ clientNodeId }) => clientNodeId)) ||
    !areDistinct(nodes.map(({ taskId }) => taskId))
  ) {
    invalidRow(`${label} nodes are malformed.`);
  }
  // The revision to go with graph_revision comes from the envelope, not from the nodes, whose
  // revisions are those of their tasks.
  const workflow = mapWorkflowCommandWorkflow(value.workflow, 'graph_revision', result.revision);
  return { auditEventId: result.auditEventId, replayed: result.replayed, workflow, nodes };
}

export interface WorkflowTaskDeletion {
  readonly workflowId: string;
  readonly taskId: string;
  readonly expectedGraphRevision: number;
  readonly expectedTaskRevision: number;
  readonly idempotencyKey: string;
}

export async function deleteWorkflowTask(
  transport: CloudTransport,
  deletion: WorkflowTaskDeletion,
  signal?: AbortSignal,
): Promise<WorkflowRecord> {
  // Here expected_revision is the graph's revision, and the task's has its own key. Mixing them up
  // would still type-check, since both are numbers.
  const input = {
    command_key: deletion.idempotencyKey,
    expected_revision: deletion.expectedGraphRevision,
    expected_task_revision: deletion.expectedTaskRevision,
    target_task_id: deletion.taskId,
    target_workflow_id: deletion.workflowId,
  };
  const reply = await transport.rpc('delete_workflow_task_command_result', input, signal);
  // Passes on the workflow alone; the rest of the command result is dropped.
  return mapWorkflowCommandResult(reply, 'graph_revision').workflow;
}
