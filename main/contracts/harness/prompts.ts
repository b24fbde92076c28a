import { z } from 'zod';
import { PromptNoteSchema } from '../chat/prompt-note.ts';
import {
  LibraryBranchIdSchema,
  McpServerIdSchema,
  ModelIdSchema,
  RevisionSchema,
} from '../values/identifiers.ts';
import { ContentHashSchema } from '../values/text-forms.ts';
import { rendererBoundarySchema } from './boundary.ts';
import {
  HarnessMessageIdSchema,
  HarnessSessionIdSchema,
  OpaqueAttachmentHandleIdSchema,
  OpaqueWorkspaceFileReferenceIdSchema,
  schemaVersion,
} from './identifiers.ts';
import { AgentNameSchema, BoundedPartTextSchema } from './prompt-text.ts';

/** A Library skill that a prompt brings along, at the revision that the member saw. */
export const PinnedSkillSelectionSchema = z.strictObject({
  libraryBranchId: LibraryBranchIdSchema,
  revision: RevisionSchema,
  contentHash: ContentHashSchema,
});

/** What a prompt says and brings along. */
export const promptContentFields = {
  text: BoundedPartTextSchema,
  attachmentHandleIds: z.array(OpaqueAttachmentHandleIdSchema).max(20),
  workspaceReferenceIds: z.array(OpaqueWorkspaceFileReferenceIdSchema).max(64),
  selectedModelId: ModelIdSchema.nullable(),
  /** Null for the default agent. */
  selectedAgent: AgentNameSchema.nullable(),
  /** Such as how long a model thinks; null for none. */
  modelVariant: AgentNameSchema.nullable(),
  skillSelections: z.array(PinnedSkillSelectionSchema).max(64),
  connectorServerIds: z.array(McpServerIdSchema).max(64),
  note: PromptNoteSchema.exactOptional(),
};

/** Takes these fields out of a larger record. */
export const PromptContentSchema = z.object(promptContentFields);

const chat = { schemaVersion, sessionId: HarnessSessionIdSchema };
const chatMessage = { ...chat, messageId: HarnessMessageIdSchema };

/** How a prompt is sent, of which its copy keeps nothing. */
const sendingFields = {
  /** Given, it makes the send repeatable without a second message. */
  messageId: HarnessMessageIdSchema.exactOptional(),
  /**
   * Absent for an ordinary send. "queue": a follow-up that waited its turn; "steer": one that redirects the running
   * answer; "resume": the latest prompt once more, when it never got an answer.
   */
  delivery: z.enum(['queue', 'steer', 'resume']).exactOptional(),
  /** The answer that a usage quota paused, and that this prompt continues. */
  quotaRecoveryMessageId: z.string().min(1).max(160).exactOptional(),
};

type PromptField = keyof typeof chat | keyof typeof promptContentFields | keyof typeof sendingFields;

export const sendPromptFields = {
  ...chat,
  ...promptContentFields,
  ...sendingFields,
  text: BoundedPartTextSchema.min(1),
  selectedModelId: ModelIdSchema,
} satisfies Record<PromptField, z.ZodType>;

export const SendHarnessPromptRequestSchema = rendererBoundarySchema(z.strictObject(sendPromptFields));
export type SendHarnessPromptRequest = z.infer<typeof SendHarnessPromptRequestSchema>;

/** Without the boundary rule: the browser protocol has the same requests. */
export const promptRequests = {
  cancel: z.strictObject(chatMessage),
  listMessages: z.strictObject({
    ...chat,
    limit: z.int().min(1).max(200),
    /** Null for the newest page. */
    beforeMessageId: HarnessMessageIdSchema.nullable(),
  }),
  /** Asks for a chat's approvals, questions, todos or context usage. */
  readInteraction: z.strictObject({ ...chat, refreshQuotas: z.boolean().exactOptional() }),
};

export const CancelHarnessPromptRequestSchema = rendererBoundarySchema(
  z.strictObject({
    ...chatMessage,
    /** For a run that will be continued: its subagents go on. */
    keepsSubagents: z.literal(true).exactOptional(),
  }),
);

export const RestoreHarnessPromptRequestSchema = rendererBoundarySchema(z.strictObject(chatMessage));

export const ListHarnessMessagesRequestSchema = rendererBoundarySchema(promptRequests.listMessages);

/** The copy of a sent prompt, from which the message box is filled again. */
export const HarnessPromptSnapshotSchema = rendererBoundarySchema(
  z.strictObject({ ...chatMessage, ...promptContentFields }),
);
export type HarnessPromptSnapshot = z.infer<typeof HarnessPromptSnapshotSchema>;

export const ReadHarnessSessionInteractionRequestSchema = rendererBoundarySchema(
  promptRequests.readInteraction,
);

export const CompactHarnessSessionRequestSchema = rendererBoundarySchema(z.strictObject(chat));
