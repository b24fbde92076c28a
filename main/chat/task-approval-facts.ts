/*
 * Loads the task that a skip request names, then its workflow and, if an output was chosen, the
 * workflow's board, and reduces them to three names. The task comes first because it holds the
 * workflow's id. Null means another tool, unreadable arguments or no such task, while a workflow
 * or output that is not found only leaves its own name null. A load that rejects makes the whole
 * call reject.
 */
import { z } from 'zod';
import type { TaskApprovalFacts } from '../contracts/agents/approval-card.ts';
import { PRODUCT_TOOLS } from '../contracts/agents/product-tools.ts';
import type { LocalDataScope } from '../contracts/cloud/local-data.ts';
import type { CloudProductMcpRepository } from '../repositories/product-tools.ts';

/**
 * Lower case also matters for the output, whose id is compared exactly with those on the board.
 */
const id = z.guid().toLowerCase();
const SkipSchema = z.object({ task_id: id, output_id: id.nullish() });

/** The names behind the ids of a call that skips a task, for its approval card. */
export async function taskApprovalFacts(
  cloud: Pick<CloudProductMcpRepository, 'loadTask' | 'loadWorkflowAggregate' | 'workflowBoard'>,
  { organizationId, accountId }: LocalDataScope,
  request: { readonly tool: string; readonly arguments?: unknown },
  signal: AbortSignal,
): Promise<TaskApprovalFacts | null> {
  if (request.tool !== PRODUCT_TOOLS['tasks.skip'].runtimeName) return null;
  const skip = SkipSchema.safeParse(request.arguments).data;
  const task = skip && (await cloud.loadTask(organizationId, skip.task_id, signal));
  if (!task) return null;
  const { title, workflowId } = task;
  // A task outside a workflow has no board on which to look up an output, so a given `output_id`
  // is ignored.
  if (!workflowId) return { title, item: null, output: null };
  const read = { action: 'context', workflowId, taskId: null } as const;
  const [run, board] = await Promise.all([
    cloud.loadWorkflowAggregate(organizationId, workflowId, signal),
    skip.output_id ? cloud.workflowBoard(organizationId, accountId, read, null, signal) : null,
  ]);
  // Only nodes of kind `task` are searched, and a node without outputs adds nothing.
  const outputs = board?.context?.definition.nodes.flatMap((node) =>
    node.kind === 'task' ? (node.outputs ?? []) : [],
  );
  const output = outputs?.find((way) => way.id === skip.output_id)?.name ?? null;
  return { title, item: run?.workflow.title ?? null, output };
}
