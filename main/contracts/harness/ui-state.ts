import { z } from 'zod';
import { areDistinct } from '../values/distinct.ts';
import { opaqueBrand, OrganizationIdSchema, RevisionSchema } from '../values/identifiers.ts';
import { SHA256_HEX_PATTERN } from '../values/text-forms.ts';
import { onceFieldsPass, rendererBoundarySchema } from './boundary.ts';
import {
  HarnessMessageIdSchema,
  HarnessSessionIdSchema,
  OpaqueWorkspaceHandleIdSchema,
  schemaVersion,
  timestamp,
  timestampOrNull,
} from './identifiers.ts';
import { promptContentFields } from './prompts.ts';

/** The longest JSON text of one value, in characters. */
export const MAX_UI_STATE_JSON_CHARS = 4_194_304;
export const MAX_PINNED_HARNESS_SESSIONS = 5;

const flag = z.boolean();
const sessionIds = z.array(HarnessSessionIdSchema).max(100);

/** A prompt as the message box holds it. */
export const HarnessPersistedPromptSchema = z.strictObject(promptContentFields);
export type HarnessPersistedPrompt = z.infer<typeof HarnessPersistedPromptSchema>;

/** A follow-up that waits until the chat can take it. */
export const HarnessQueuedPromptSchema = z.strictObject({
  id: opaqueBrand<'HarnessQueuedPromptId'>(1, 160),
  prompt: HarnessPersistedPromptSchema,
  messageId: HarnessMessageIdSchema.exactOptional(),
  /** "unknown": nobody can tell whether the send arrived. */
  deliveryState: z.enum(['queued', 'pending', 'accepted', 'failed', 'unknown']).exactOptional(),
  awaitingExecution: flag.exactOptional(),
});
export type HarnessQueuedPrompt = z.infer<typeof HarnessQueuedPromptSchema>;

export const HarnessSessionUiEntrySchema = z.strictObject({
  sessionId: HarnessSessionIdSchema,
  unread: flag,
  /** The latest activity that the member has seen; older messages read again are not new. */
  readThroughAt: timestamp.exactOptional(),
  acknowledgedFailureActivityAt: timestamp.exactOptional(),
  draft: HarnessPersistedPromptSchema,
  /** Sent prompts, to be recalled. */
  history: z.array(HarnessPersistedPromptSchema).max(50),
  followUps: z.array(HarnessQueuedPromptSchema).max(20),
  /** A send under way, with the drafts before and after it, so that a restart can settle or undo it. */
  ordinarySend: z
    .strictObject({
      messageId: HarnessMessageIdSchema,
      prompt: HarnessPersistedPromptSchema,
      draft: HarnessPersistedPromptSchema,
      clearedDraft: HarnessPersistedPromptSchema,
      createdAt: timestamp,
      deliveryState: z.enum(['pending', 'unknown']),
    })
    .exactOptional(),
  queuePaused: flag.exactOptional(),
  todoExpanded: flag,
});
export type HarnessSessionUiEntry = z.infer<typeof HarnessSessionUiEntrySchema>;

export const HarnessWorkspaceUiEntrySchema = z.strictObject({
  workspaceHandleId: OpaqueWorkspaceHandleIdSchema,
  expanded: flag,
  lastSessionId: HarnessSessionIdSchema.nullable(),
});

/** What the member's chat window looks like on this device. */
export const HarnessSessionUiValueSchema = z
  .strictObject({
    /** The group of chats without a workspace is open. */
    generalExpanded: flag,
    selectedSessionId: HarnessSessionIdSchema.nullable(),
    selectedWorkspaceHandleId: OpaqueWorkspaceHandleIdSchema.nullable().default(null),
    pinnedSessionIds: z.array(HarnessSessionIdSchema).max(MAX_PINNED_HARNESS_SESSIONS).default([]),
    navigationHistory: sessionIds,
    /** -1: nowhere in the history. */
    navigationIndex: z.int().min(-1).max(99),
    workspaces: z.array(HarnessWorkspaceUiEntrySchema).max(100),
    sessions: z.array(HarnessSessionUiEntrySchema).max(100),
  })
  .superRefine((value, context) => {
    const rule = (holds: boolean, message: string, ...path: string[]) => {
      if (!holds) context.addIssue({ code: 'custom', message, path });
    };
    const { workspaces, sessions, pinnedSessionIds, navigationIndex, navigationHistory } = value;
    const handles = workspaces.map(({ workspaceHandleId }) => workspaceHandleId);
    rule(areDistinct(handles), 'Workspace UI entries must be unique.', 'workspaces');
    const chats = sessions.map(({ sessionId }) => sessionId);
    rule(areDistinct(chats), 'Session UI entries must be unique.', 'sessions');
    rule(areDistinct(pinnedSessionIds), 'Pinned session identifiers must be unique.', 'pinnedSessionIds');
    const inHistory = navigationIndex < navigationHistory.length;
    rule(inHistory, 'Navigation index is outside its history.', 'navigationIndex');
    const size = JSON.stringify(value).length;
    rule(size <= MAX_UI_STATE_JSON_CHARS, 'Session UI state exceeds its aggregate bound.');
  }, onceFieldsPass);
export type HarnessSessionUiValue = z.infer<typeof HarnessSessionUiValueSchema>;

export const EMPTY_UI_VALUE: HarnessSessionUiValue = {
  generalExpanded: true,
  selectedSessionId: null,
  selectedWorkspaceHandleId: null,
  pinnedSessionIds: [],
  navigationHistory: [],
  navigationIndex: -1,
  workspaces: [],
  sessions: [],
};

const organization = { schemaVersion, organizationId: OrganizationIdSchema };
const queueCursor = z.string().regex(SHA256_HEX_PATTERN).nullable().exactOptional();
/** Null: the record of the navigation; a chat: its own record; absent: the one record of the older layout. */
const sessionId = HarnessSessionIdSchema.nullable().exactOptional();

export const uiStateFields = {
  ...organization,
  /** Null for a record that was never saved. */
  revision: RevisionSchema.nullable(),
  /** One page of the chats with queued follow-ups or a send under way. */
  queuedSessionIds: sessionIds.exactOptional(),
  /** Where the next page begins; null after the last. */
  queueCursor,
  updatedAt: timestampOrNull,
};
export const uiStateLoadFields = { ...organization, queueCursor, sessionId };
export const uiStateSaveFields = {
  ...organization,
  sessionId,
  /** The revision that the caller last loaded. */
  expectedRevision: RevisionSchema.nullable(),
};

const value = { value: HarnessSessionUiValueSchema };

export const HarnessSessionUiStateSchema = rendererBoundarySchema(
  z.strictObject({ ...uiStateFields, ...value }),
);
export type HarnessSessionUiState = z.infer<typeof HarnessSessionUiStateSchema>;

export const LoadHarnessSessionUiStateRequestSchema = rendererBoundarySchema(
  z.strictObject(uiStateLoadFields),
);
export type LoadHarnessSessionUiStateRequest = z.infer<typeof LoadHarnessSessionUiStateRequestSchema>;

export const SaveHarnessSessionUiStateRequestSchema = rendererBoundarySchema(
  z.strictObject({ ...uiStateSaveFields, ...value }),
);
export type SaveHarnessSessionUiStateRequest = z.infer<typeof SaveHarnessSessionUiStateRequestSchema>;
