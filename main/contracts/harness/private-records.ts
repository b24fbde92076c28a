// Records that the harness exchanges with its local state. They hold local paths and never reach a page.
import { z } from 'zod';
import { LIBRARY_SKILL_ID_PATTERN } from '../agents/skill-ids.ts';
import { ToolConnectorBrandingSchema, ToolIconNameSchema } from '../chat/tool-display.ts';
import { McpServerIdSchema, McpToolIdSchema, UuidSchema } from '../values/identifiers.ts';
import { count, HarnessMessageIdSchema, HarnessSessionIdSchema } from './identifiers.ts';
import { MAX_PROMPT_IMAGE_DATA_URL_LENGTH } from './limits.ts';
import { validPromptImageDataUrl } from './prompt-images.ts';
import { sessionRecord } from './sessions.ts';

/** A folder of the app's own in which a chat runs; "memory" and "learning" mark internal chats. */
export const GeneralChatWorkspaceSchema = z.strictObject({
  kind: z.enum(['chat', 'workflow', 'memory', 'learning']),
  id: UuidSchema,
});
export type GeneralChatWorkspace = z.infer<typeof GeneralChatWorkspaceSchema>;

/** Ties an engine session to its organization, task, workspace and lineage, and holds the chat's state. */
export const HarnessSessionBindingSchema = sessionRecord
  .omit({ schemaVersion: true, id: true, nativePresence: true, creationPending: true })
  .extend({
    sessionId: HarnessSessionIdSchema,
    generalWorkspace: GeneralChatWorkspaceSchema.exactOptional(),
    creationPending: z.boolean().exactOptional(),
    /** The prompt whose run the member stopped. */
    cancelledMessageId: HarnessMessageIdSchema.exactOptional(),
  });
export type HarnessSessionBinding = Readonly<z.input<typeof HarnessSessionBindingSchema>>;

export const PrivateLocationSchema = z.strictObject({
  directory: z.string().min(1).max(4096),
  generalWorkspace: GeneralChatWorkspaceSchema.exactOptional(),
  workspaceId: z.string().min(1).max(256).exactOptional(),
});
export type PrivateLocation = z.infer<typeof PrivateLocationSchema>;

/** A file as it goes to the engine. */
export const PrivateAttachmentSchema = z
  .strictObject({
    uri: z.string().min(1).max(16_384),
    dataUrl: z.string().max(MAX_PROMPT_IMAGE_DATA_URL_LENGTH).exactOptional(),
    mimeType: z.string().min(1).max(128),
    displayName: z.string().min(1).max(255),
    byteSize: count,
  })
  .refine(
    ({ dataUrl, mimeType, byteSize }) =>
      dataUrl === undefined || validPromptImageDataUrl(dataUrl, mimeType, byteSize),
    { path: ['dataUrl'], message: 'The inline data does not match its file.' },
  );
export type PrivateAttachment = z.infer<typeof PrivateAttachmentSchema>;

export const PromptAuthorizationSchema = z.strictObject({
  providerId: z.string().regex(/^[A-Za-z\d][\w.-]{0,95}$/),
  modelId: z.string().min(1).max(256),
  skills: z
    .array(
      z.strictObject({
        name: z.string().regex(/^[\w-]{1,160}$/),
        id: z.string().regex(LIBRARY_SKILL_ID_PATTERN),
      }),
    )
    .max(64)
    .exactOptional(),
});
export type PromptAuthorization = z.infer<typeof PromptAuthorizationSchema>;

/** How a chat shows a tool. */
export const ToolDescriptorSchema = z.strictObject({
  icon: ToolIconNameSchema.exactOptional(),
  connectorBranding: ToolConnectorBrandingSchema.exactOptional(),
  source: z.enum(['external_mcp', 'local', 'ostrel_product']),
  mcpServerId: McpServerIdSchema.nullable(),
  mcpToolId: McpToolIdSchema.nullable(),
  displayName: z.string().min(1).max(160),
});
export type ToolDescriptor = Readonly<z.input<typeof ToolDescriptorSchema>>;
