import { z } from 'zod';
import { ChatIdSchema } from '../values/text-forms.ts';
import { ToolCallIdSchema } from './approval-requests.ts';
import { TaskCompletionArgumentsSchema } from './product-tools.ts';

/** Asks for the one-use token with which exactly this call may finish its task. */
export const TaskCompletionContextRequestSchema = z.strictObject({
  action: z.literal('task.completion.context'),
  sessionId: ChatIdSchema,
  callId: ToolCallIdSchema,
  arguments: TaskCompletionArgumentsSchema,
});
export type TaskCompletionContextRequest = z.infer<typeof TaskCompletionContextRequestSchema>;

export const TaskCompletionContextResponseSchema = z.strictObject({
  context: z.string().regex(/^[\w-]{43}$/),
});
