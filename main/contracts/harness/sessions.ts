import { z } from 'zod';
import { RuntimeBridgeWorkTimePauseSchema } from '../bridge/work-time-pause.ts';
import {
  OrganizationIdSchema,
  ProjectIdSchema,
  TaskIdSchema,
  WorkflowIdSchema,
} from '../values/identifiers.ts';
import { trimmedText } from '../values/trimmed-text.ts';
import { rendererBoundarySchema } from './boundary.ts';
import {
  HarnessMessageIdSchema,
  HarnessMessagePartIdSchema,
  HarnessSessionIdSchema,
  OpaqueWorkspaceHandleIdSchema,
  schemaVersion,
  timestamp,
  timestampOrNull,
} from './identifiers.ts';

export const HarnessSessionStateSchema = z.enum([
  'awaiting_approval',
  'awaiting_question',
  'failed',
  'idle',
  'retrying',
  'running',
]);
export const HarnessSessionScopeSchema = z.enum(['all', 'general', 'task', 'workspace']);
export const HarnessSessionLifecycleSchema = z.enum(['active', 'archived']);
export type HarnessSessionState = z.infer<typeof HarnessSessionStateSchema>;
export type HarnessSessionScope = z.infer<typeof HarnessSessionScopeSchema>;
export type HarnessSessionLifecycle = z.infer<typeof HarnessSessionLifecycleSchema>;

const title = trimmedText(240);
const flag = z.boolean();
const sessionId = HarnessSessionIdSchema;

/** What a chat belongs to. */
export const bindingFields = {
  organizationId: OrganizationIdSchema,
  taskId: TaskIdSchema.nullable(),
  workspaceHandleId: OpaqueWorkspaceHandleIdSchema.nullable(),
};

const familyFields = {
  /** Null or absent: the member's private project. */
  projectId: ProjectIdSchema.nullable().exactOptional(),
  /** The chat that this one was forked from, or whose subagent it is. */
  parentSessionId: sessionId.nullable(),
  /** The chat whose agent created this chat's task. */
  originSessionId: sessionId.exactOptional(),
  /** The workflow run that the chat is about. */
  workflowRunId: WorkflowIdSchema.exactOptional(),
};

export const sessionRecord = z.strictObject({
  schemaVersion,
  id: sessionId,
  ...bindingFields,
  ...familyFields,
  isSubagent: flag.exactOptional(),
  /** Only in answers to a list request that asked whether the engine still holds this chat. */
  nativePresence: z.enum(['present', 'missing']).exactOptional(),
  /** Until the engine has created the chat, it takes no prompt and no change. */
  creationPending: z.literal(true).exactOptional(),
  title,
  state: HarnessSessionStateSchema,
  lifecycle: HarnessSessionLifecycleSchema,
  /** The message from which on the history is reverted. */
  revertedMessageId: HarnessMessageIdSchema.nullable(),
  createdAt: timestamp,
  updatedAt: timestamp,
  /** When the chat waited for the member, oldest first; only the last one can be open. */
  workTimePauses: z.array(RuntimeBridgeWorkTimePauseSchema).exactOptional(),
  /** The member's last message, or the last time a run stopped; it orders the chat list. */
  lastUsedAt: timestampOrNull,
  hasMessages: flag.exactOptional(),
  archivedAt: timestampOrNull,
});

export const HarnessSessionSchema = rendererBoundarySchema(sessionRecord);
export type HarnessSession = z.infer<typeof HarnessSessionSchema>;

/** Whether a list request names a task or workspace exactly where its scope asks for one. */
export function sessionScopeFits(request: {
  readonly scope: HarnessSessionScope;
  readonly taskId: string | null;
  readonly workspaceHandleId: string | null;
}): boolean {
  return (
    (request.taskId !== null) === (request.scope === 'task') &&
    (request.workspaceHandleId !== null) === (request.scope === 'workspace')
  );
}

export const listSessionsFields = {
  schemaVersion,
  ...bindingFields,
  scope: HarnessSessionScopeSchema,
  lifecycle: HarnessSessionLifecycleSchema,
  /** Found in the title; empty for all. */
  query: z.string().trim().max(240),
  /** The last chat of the page before. */
  beforeSessionId: sessionId.nullable(),
  limit: z.int().min(1).max(100),
};

export const ListHarnessSessionsRequestSchema = rendererBoundarySchema(
  z
    .strictObject({
      ...listSessionsFields,
      projectId: ProjectIdSchema.exactOptional(),
      verifyNativeSessionId: sessionId.exactOptional(),
    })
    .refine(sessionScopeFits, {
      path: ['scope'],
      message: 'Harness session scope does not match its task/workspace binding.',
    }),
);
export type ListHarnessSessionsRequest = z.infer<typeof ListHarnessSessionsRequestSchema>;

export const CreateHarnessSessionRequestSchema = rendererBoundarySchema(
  z.strictObject({ schemaVersion, ...bindingFields, ...familyFields, title }),
);
export type CreateHarnessSessionRequest = z.infer<typeof CreateHarnessSessionRequestSchema>;

const chat = { schemaVersion, sessionId };

/** Without the boundary rule: the browser protocol has the same requests. */
export const sessionRequests = {
  rename: z.strictObject({ ...chat, title }),
  lifecycle: z.strictObject({ ...chat, lifecycle: HarnessSessionLifecycleSchema }),
  delete: z
    .strictObject({
      ...chat,
      /** Deletes the chat only when it has no message. */
      onlyIfEmpty: z.literal(true).exactOptional(),
      /** Deletes the chat only when it is at rest and was not used after this time. */
      unusedSince: timestamp.exactOptional(),
    })
    .refine(
      ({ onlyIfEmpty, unusedSince }) => onlyIfEmpty === undefined || unusedSince === undefined,
      'A chat is deleted either when empty or when unused.',
    ),
  fork: z.strictObject({
    ...chat,
    /** Null copies the whole history. */
    messageId: HarnessMessageIdSchema.nullable(),
    title,
  }),
  revert: z.strictObject({
    ...chat,
    messageId: HarnessMessageIdSchema,
    partId: HarnessMessagePartIdSchema.nullable(),
  }),
  unrevert: z.strictObject(chat),
};

export const RenameHarnessSessionRequestSchema = rendererBoundarySchema(sessionRequests.rename);

export const SetHarnessSessionLifecycleRequestSchema = rendererBoundarySchema(sessionRequests.lifecycle);

export const DeleteHarnessSessionRequestSchema = rendererBoundarySchema(sessionRequests.delete);

export const ForkHarnessSessionRequestSchema = rendererBoundarySchema(sessionRequests.fork);

export const RevertHarnessSessionRequestSchema = rendererBoundarySchema(sessionRequests.revert);

export const UnrevertHarnessSessionRequestSchema = rendererBoundarySchema(sessionRequests.unrevert);

export const ExportHarnessSessionRequestSchema = UnrevertHarnessSessionRequestSchema;

export const sessionExport = z.strictObject({
  ...chat,
  suggestedFileName: trimmedText(255),
  mimeType: z.literal('text/markdown'),
  content: z.string().max(5_000_000),
});

export const HarnessSessionExportSchema = rendererBoundarySchema(sessionExport);
export type HarnessSessionExport = z.infer<typeof HarnessSessionExportSchema>;
