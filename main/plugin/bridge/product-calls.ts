import { z } from 'zod';
import { ToolCallIdSchema } from '../../contracts/agents/approval-requests.ts';
import { CapabilityFailure } from '../../contracts/agents/failures.ts';
import {
  PRODUCT_CALL_CONTEXT_FIELD,
  PRODUCT_TOOLS_BY_RUNTIME_NAME,
  TASK_COMPLETION_CONTEXT_FIELD,
  TaskCompletionArgumentsSchema,
} from '../../contracts/agents/product-tools.ts';
import { TaskCompletionContextResponseSchema } from '../../contracts/agents/task-completion.ts';
import { flexibleToolInput } from '../../contracts/agents/tool-input.ts';
import type { Hooks, ToolCallInput } from '../../contracts/engine/plugin.ts';
import { ChatIdSchema } from '../../contracts/values/text-forms.ts';
import { invocationKey } from '../../support/invocation-key.ts';
import type { PluginContext } from '../entry/context.ts';
import { parseToolArguments } from '../tools/adapt.ts';
import type { RequestCapability } from './client.ts';

const PreparedSchema = z.object({ ready: z.literal(true), context: z.string().optional() });

/** Adds to a product tool call what its server must be able to trust, and the model must not choose. */
export function createProductCallHooks({ request }: PluginContext): Hooks {
  return {
    async 'tool.execute.before'(call, { args }) {
      const { tool, sessionID: sessionId, callID: callId } = call;
      const product = PRODUCT_TOOLS_BY_RUNTIME_NAME.get(tool);
      if (!product) return;
      if (product.mutates) {
        if (!ChatIdSchema.safeParse(sessionId).success || !ToolCallIdSchema.safeParse(callId).success) {
          throw new Error('The runtime did not provide trusted tool-call identity.');
        }
        args['idempotency_key'] = invocationKey(sessionId, callId, tool);
      }
      delete args[PRODUCT_CALL_CONTEXT_FIELD];
      delete args[TASK_COMPLETION_CONTEXT_FIELD];

      const reply = await request({
        action: 'product.prepare',
        sessionId,
        toolName: product.name,
        arguments: args,
      });
      const prepared = PreparedSchema.safeParse(reply).data;
      if (!prepared) throw new CapabilityFailure('session_expired');
      if (product.name === 'tasks.finish') {
        args[TASK_COMPLETION_CONTEXT_FIELD] = await completionContext(call, args, request);
      }
      if (prepared.context !== undefined) args[PRODUCT_CALL_CONTEXT_FIELD] = prepared.context;
    },
  };
}

async function completionContext(
  call: ToolCallInput,
  args: unknown,
  request: RequestCapability,
): Promise<string> {
  const normalized = flexibleToolInput(TaskCompletionArgumentsSchema).normalize(args);
  const reply = await request({
    action: 'task.completion.context',
    sessionId: call.sessionID,
    callId: call.callID,
    arguments: parseToolArguments(call.tool, TaskCompletionArgumentsSchema, normalized),
  });
  const issued = TaskCompletionContextResponseSchema.safeParse(reply).data;
  if (!issued) throw new Error('Task completion context is unavailable.');
  return issued.context;
}
