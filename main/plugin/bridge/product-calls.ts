/*
 * Rewrites the arguments of a product tool call just before it runs, with values that the main
 * process issues. The hook looks the tool up and hands the engine's own argument object on;
 * nothing is returned, so the changes have to be made in place. The order is fixed: identity,
 * removal of supplied contexts, preparation, and then the issued contexts. A failure at any step
 * rejects the hook.
 */
import { z } from 'zod';
import { ToolCallIdSchema } from '../../contracts/agents/approval-requests.ts';
import { CapabilityFailure } from '../../contracts/agents/failures.ts';
import {
  PRODUCT_CALL_CONTEXT_FIELD,
  PRODUCT_TOOLS_BY_RUNTIME_NAME,
  TASK_COMPLETION_CONTEXT_FIELD,
  TaskCompletionArgumentsSchema,
  type ProductToolPresentation,
} from '../../contracts/agents/product-tools.ts';
import { TaskCompletionContextResponseSchema } from '../../contracts/agents/task-completion.ts';
import { flexibleToolInput } from '../../contracts/agents/tool-input.ts';
import type { Hooks } from '../../contracts/engine/plugin.ts';
import { ChatIdSchema } from '../../contracts/values/text-forms.ts';
import { invocationKey } from '../../support/invocation-key.ts';
import type { PluginContext } from '../entry/context.ts';
import { parseToolArguments } from '../tools/adapt.ts';
import type { RequestCapability } from './client.ts';

const PreparedSchema = z.object({ ready: z.literal(true), context: z.string().optional() });

interface CallIdentity {
  readonly sessionId: string;
  readonly callId: string;
}

export function createProductCallHooks({ request }: PluginContext): Hooks {
  return {
    async 'tool.execute.before'({ tool, sessionID: sessionId, callID: callId }, { args }) {
      // Tools that are not in the product table keep their arguments untouched.
      const product = PRODUCT_TOOLS_BY_RUNTIME_NAME.get(tool);
      if (product) await addTrustedArguments(product, { sessionId, callId }, args, request);
    },
  };
}

/** Adds to a product tool call what its server must be able to trust, and the model must not choose. */
export async function addTrustedArguments(
  { name, runtimeName, mutates }: ProductToolPresentation,
  { sessionId, callId }: CallIdentity,
  args: Record<string, unknown>,
  request: RequestCapability,
): Promise<void> {
  if (mutates) {
    if (!ChatIdSchema.safeParse(sessionId).success || !ToolCallIdSchema.safeParse(callId).success) {
      throw new Error('The runtime did not provide trusted tool-call identity.');
    }
    // Overwrites a key that the model may have supplied.
    args['idempotency_key'] = invocationKey(sessionId, callId, runtimeName);
  }
  // Removed before the arguments are sent for preparation, and for every product tool, so a
  // supplied value cannot survive when no context is issued.
  delete args[PRODUCT_CALL_CONTEXT_FIELD];
  delete args[TASK_COMPLETION_CONTEXT_FIELD];

  const reply = await request({ action: 'product.prepare', sessionId, toolName: name, arguments: args });
  const prepared = PreparedSchema.safeParse(reply).data;
  // Any reply without `ready: true` counts as an expired session.
  if (!prepared) throw new CapabilityFailure('session_expired');
  if (name === 'tasks.finish') {
    args[TASK_COMPLETION_CONTEXT_FIELD] = await completionContext(
      runtimeName,
      { sessionId, callId },
      args,
      request,
    );
  }
  // Set last, so that the completion request above sees the arguments without it.
  if (prepared.context !== undefined) args[PRODUCT_CALL_CONTEXT_FIELD] = prepared.context;
}

async function completionContext(
  tool: string,
  call: CallIdentity,
  args: unknown,
  request: RequestCapability,
): Promise<string> {
  // Only the normalized and parsed form goes to the main process; the result is not written back
  // to the call.
  const normalized = flexibleToolInput(TaskCompletionArgumentsSchema).normalize(args);
  const reply = await request({
    action: 'task.completion.context',
    ...call,
    arguments: parseToolArguments(tool, TaskCompletionArgumentsSchema, normalized),
  });
  const issued = TaskCompletionContextResponseSchema.safeParse(reply).data;
  if (!issued) throw new Error('Task completion context is unavailable.');
  return issued.context;
}
