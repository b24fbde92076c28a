import { z } from 'zod';

export const MAX_CHAT_TASK_INSTRUCTIONS = 131_072;

/** What a task that is made of a chat takes from it. */
export const ChatTaskSourceSchema = z.object({
  instructions: z.string().max(MAX_CHAT_TASK_INSTRUCTIONS),
  workspace: z
    .object({ id: z.string(), label: z.string(), owner_id: z.string(), device_id: z.string() })
    .nullable(),
  modelId: z.string().nullable(),
});
export type ChatTaskSource = z.infer<typeof ChatTaskSourceSchema>;
