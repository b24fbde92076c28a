// Chats as the browser protocol shows them: the harness's own records, less what only the desktop window knows.
import { z } from 'zod';
import { HarnessMessageIdSchema, HarnessSessionIdSchema, schemaVersion } from '../harness/identifiers.ts';
import {
  MAX_MESSAGE_PARTS,
  messageRecord,
  plainPartSchemas,
  retryPartFields,
  scriptCallFields,
  toolPartFields,
} from '../harness/messages.ts';
import { promptContentFields, sendPromptFields } from '../harness/prompts.ts';
import {
  bindingFields,
  listSessionsFields,
  sessionRecord,
  sessionRequests,
  sessionScopeFits,
} from '../harness/sessions.ts';
import {
  HarnessQueuedPromptSchema,
  HarnessSessionUiValueSchema,
  uiStateFields,
  uiStateLoadFields,
  uiStateSaveFields,
} from '../harness/ui-state.ts';
import { opaqueBrand } from '../values/identifiers.ts';

/**
 * Built by leaving fields out, so a field added to sessionRecord also reaches the browser unless
 * it is listed here.
 */
export const RuntimeBridgeSessionSchema = sessionRecord.omit({
  projectId: true,
  originSessionId: true,
  workflowRunId: true,
  nativePresence: true,
});

/**
 * Whether the scope fits depends on the request as a whole, so the check stands on the object and
 * its issue is pinned to "scope".
 */
export const RuntimeBridgeSessionListRequestSchema = z
  .strictObject(listSessionsFields)
  .refine(sessionScopeFits, {
    path: ['scope'],
    message: 'Runtime session scope is invalid.',
  });

/**
 * The parent and the title use the session record's own schemas, so a request cannot ask for a
 * value that the record would refuse.
 */
export const RuntimeBridgeSessionCreateRequestSchema = z.strictObject({
  schemaVersion,
  ...bindingFields,
  parentSessionId: sessionRecord.shape.parentSessionId,
  title: sessionRecord.shape.title,
});

/** Here a revert takes back whole messages. */
export const RuntimeBridgeSessionRevertRequestSchema = sessionRequests.revert.extend({ partId: z.null() });

/** The browser knows tools by any identifier, not only by those of the managed catalogue. */
export const toolIdentity = { mcpToolId: opaqueBrand<'RuntimeBridgeToolId'>(1, 160).nullable() };

/**
 * toolIdentity is spread last, so its mcpToolId stands whatever the fields before it hold. The
 * tool part below relies on the same order.
 */
export const RuntimeBridgeScriptCallSchema = z.strictObject({ ...scriptCallFields, ...toolIdentity });

/**
 * The tool and retry parts are written out here and the plain ones are taken over. scriptCalls may
 * be left out, but a key set to undefined is refused.
 */
export const RuntimeBridgeMessagePartSchema = z.discriminatedUnion('kind', [
  ...plainPartSchemas,
  z.strictObject({
    ...toolPartFields,
    ...toolIdentity,
    scriptCalls: z.array(RuntimeBridgeScriptCallSchema).max(20).exactOptional(),
  }),
  z.strictObject(retryPartFields),
]);

export const RuntimeBridgeMessageSchema = messageRecord.extend({
  parts: z.array(RuntimeBridgeMessagePartSchema).max(MAX_MESSAGE_PARTS),
});

/** The browser always uses the default agent and variant. */
const defaults = { selectedAgent: z.null(), modelVariant: z.null() };

/**
 * Both defaults must be present as null; a prompt that leaves one out is refused. They are spread
 * last so that they replace fields of the same name.
 */
export const RuntimeBridgePersistedPromptSchema = z.strictObject({ ...promptContentFields, ...defaults });

export const RuntimeBridgePromptSnapshotSchema = RuntimeBridgePersistedPromptSchema.extend({
  schemaVersion,
  sessionId: HarnessSessionIdSchema,
  messageId: HarnessMessageIdSchema,
});

export const RuntimeBridgeSendRequestSchema = z.strictObject({ ...sendPromptFields, ...defaults });

/**
 * Replaces the prompt alone; the rest of a queued entry follows the harness's record.
 */
export const RuntimeBridgeQueuedPromptSchema = HarnessQueuedPromptSchema.extend({
  prompt: RuntimeBridgePersistedPromptSchema,
});

/**
 * Gathers the prompts of each chat from its draft, history, follow-ups and, if there is one, its
 * ordinary send, which holds three. One set agent or variant refuses the whole state, and the
 * issue names no path. A state without chats passes. A new place that holds prompts must be added
 * to this list, or its agent goes unchecked. The refinement leaves the inferred type as the
 * harness has it.
 */
export const RuntimeBridgeSessionUiValueSchema = HarnessSessionUiValueSchema.refine(
  ({ sessions }) =>
    sessions
      .flatMap(({ draft, history, followUps, ordinarySend: send }) => [
        draft,
        ...history,
        ...followUps.map(({ prompt }) => prompt),
        ...(send ? [send.prompt, send.draft, send.clearedDraft] : []),
      ])
      .every(({ selectedAgent, modelVariant }) => selectedAgent === null && modelVariant === null),
  'Prompts from a browser use the default agent and variant.',
);

/**
 * Shared by the stored state and the save request, so what may be saved is also what may be
 * loaded. It is spread last to take the place of any earlier "value".
 */
const value = { value: RuntimeBridgeSessionUiValueSchema };
export const RuntimeBridgeUiStateSchema = z.strictObject({ ...uiStateFields, ...value });
export const RuntimeBridgeUiStateLoadRequestSchema = z.strictObject(uiStateLoadFields);
export const RuntimeBridgeUiStateSaveRequestSchema = z.strictObject({ ...uiStateSaveFields, ...value });
