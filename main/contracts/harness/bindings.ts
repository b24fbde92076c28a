import { z } from 'zod';
import { ProjectIdSchema, UuidSchema } from '../values/identifiers.ts';
import { rendererBoundarySchema } from './boundary.ts';
import { HarnessMessageIdSchema, HarnessSessionIdSchema } from './identifiers.ts';
import { listSessionsFields, sessionRecord, sessionScopeFits } from './sessions.ts';

/** A folder that the runtime owns, for chats without a workspace. */
export const GeneralChatWorkspaceSchema = z.strictObject({
  kind: z.enum(['chat', 'workflow', 'memory', 'learning']),
  id: UuidSchema.toLowerCase(),
});
export type GeneralChatWorkspace = z.infer<typeof GeneralChatWorkspaceSchema>;

const projectId = ProjectIdSchema.toLowerCase();

/** This device's record of one chat: what it belongs to, and where it stands. */
export const HarnessSessionBindingSchema = rendererBoundarySchema(
  sessionRecord.omit({ schemaVersion: true, id: true, nativePresence: true }).extend({
    sessionId: HarnessSessionIdSchema,
    /** Absent or null: never filed. Null is accepted but not stored. */
    projectId: projectId.nullable().exactOptional(),
    generalWorkspace: GeneralChatWorkspaceSchema.exactOptional(),
    /** The chat is reserved, and the engine has not created it yet. */
    creationPending: z.boolean().exactOptional(),
    /** The prompt whose run the member stopped. */
    cancelledMessageId: HarnessMessageIdSchema.exactOptional(),
  }),
);
export type HarnessSessionBinding = z.infer<typeof HarnessSessionBindingSchema>;

const { schemaVersion: _, ...filterFields } = listSessionsFields;

export const HarnessBindingFilterSchema = z
  .strictObject({ ...filterFields, projectId: projectId.exactOptional() })
  .refine(sessionScopeFits);
export type HarnessBindingFilter = z.infer<typeof HarnessBindingFilterSchema>;
