/*
 * Holds the table of what the window may ask of the harness, keyed by operation name. Each entry
 * pairs a reader for the request with a reader for the answer and says whether the call may be
 * repeated. The helpers reads and changes build most entries and differ in that flag alone; listOf
 * caps the number of items, and within puts a size check in front of a reader. The types and the
 * list of names at the end derive from the table, so a new entry extends them too.
 */
import { z } from 'zod';
import { isPlainRecord } from '../values/records.ts';
import { RespondToHarnessApprovalRequestSchema } from '../harness/approvals.ts';
import { HarnessCapabilitiesSchema } from '../harness/capabilities.ts';
import { HarnessSessionIdSchema } from '../harness/identifiers.ts';
import { HarnessMessageSchema } from '../harness/messages.ts';
import {
  CancelHarnessPromptRequestSchema,
  CompactHarnessSessionRequestSchema,
  HarnessPromptSnapshotSchema,
  ListHarnessMessagesRequestSchema,
  ReadHarnessSessionInteractionRequestSchema,
  RestoreHarnessPromptRequestSchema,
  SendHarnessPromptRequestSchema,
} from '../harness/prompts.ts';
import {
  HarnessQuestionRequestSchema,
  MAX_PENDING_INTERACTIONS,
  RejectHarnessQuestionRequestSchema,
  RespondToHarnessQuestionRequestSchema,
} from '../harness/questions.ts';
import {
  HarnessWorkspaceReferenceSchema,
  SearchHarnessWorkspaceReferencesRequestSchema,
} from '../harness/references.ts';
import {
  CreateHarnessSessionRequestSchema,
  DeleteHarnessSessionRequestSchema,
  ExportHarnessSessionRequestSchema,
  ForkHarnessSessionRequestSchema,
  HarnessSessionExportSchema,
  HarnessSessionSchema,
  ListHarnessSessionsRequestSchema,
  RenameHarnessSessionRequestSchema,
  RevertHarnessSessionRequestSchema,
  SetHarnessSessionLifecycleRequestSchema,
  UnrevertHarnessSessionRequestSchema,
} from '../harness/sessions.ts';
import { HarnessTodoSnapshotSchema } from '../harness/todos.ts';
import { HarnessContextUsageSchema } from '../harness/usage.ts';
import {
  HarnessWorkspaceSchema,
  ListHarnessWorkspacesRequestSchema,
  ReorderHarnessWorkspaceRequestSchema,
  SaveHarnessWorkspaceRequestSchema,
  SetHarnessWorkspaceLifecycleRequestSchema,
  SetHarnessWorkspacePinnedRequestSchema,
} from '../harness/workspaces.ts';
import { parsePendingApprovals } from '../product-api/chat/approvals.ts';
import { parseProductResult } from '../product-api/envelopes.ts';
import type { Reader } from '../values/record-reader.ts';
import { assertJsonBound, harnessField, parseNull } from './fields.ts';
import { MAX_HARNESS_MESSAGES_JSON_CHARS, MAX_HARNESS_SESSIONS_JSON_CHARS } from './limits.ts';
import {
  parseHarnessProviderAccount,
  parseHarnessProviderAccountRequest,
  parseHarnessProviderAccounts,
} from './model-providers.ts';

/** One thing that the window asks of the harness: what it takes and what it answers. */
export interface HarnessRelayOperation<Request = unknown, Answer = unknown> {
  readonly request: Reader<Request>;
  readonly answer: Reader<Answer>;
  /** It changes nothing, so it may be sent again when the engine was replaced while it ran. */
  readonly repeatable: boolean;
}

/**
 * The one method needed of a schema; the type of its parsed value becomes the operation's Request
 * type.
 */
interface Schema<Value> {
  parse(value: unknown): Value;
}

/**
 * For operations that leave the harness as it was. Anything with an effect must not be built with
 * this, because a repeated call would then do its work twice.
 */
function reads<Request, Answer>(
  request: Schema<Request>,
  answer: Reader<Answer>,
): HarnessRelayOperation<Request, Answer> {
  return { request: harnessField(request), answer, repeatable: true };
}

/**
 * For operations with an effect. A call cut off when the engine is replaced may already have done
 * its work, so sending 'messages.send' again could put the same prompt in twice.
 */
function changes<Request, Answer>(
  request: Schema<Request>,
  answer: Reader<Answer>,
): HarnessRelayOperation<Request, Answer> {
  return { request: harnessField(request), answer, repeatable: false };
}

/**
 * The limit is inclusive: with 100, a list of 100 items is read and one of 101 is refused as a
 * whole, not cut short. An empty list passes.
 */
function listOf<Item extends z.ZodType>(item: Item, most: number) {
  return harnessField(z.array(item).max(most));
}

/** Measures an answer before anything of it is read. */
function within<Value>(most: number, label: string, read: Reader<Value>): Reader<Value> {
  return (value) => {
    // Must come first: a list can keep to its item count and still be huge, and the schema would
    // otherwise walk all of it before its size is noticed.
    assertJsonBound(value, most, label);
    return read(value);
  };
}

/**
 * Shared by the operations that answer with a single workspace; listing and reordering answer with
 * lists instead.
 */
const workspace = harnessField(HarnessWorkspaceSchema);
const chat = harnessField(HarnessSessionSchema);
/**
 * Connecting and disconnecting take the same request and answer with one account, so both entries
 * share this object. It is written out because its readers are ready-made functions, whereas
 * changes expects a schema to wrap.
 */
const account = {
  request: parseHarnessProviderAccountRequest,
  answer: parseHarnessProviderAccount,
  repeatable: false,
};

/**
 * Using satisfies checks each entry yet keeps its own request and answer types, which a plain
 * annotation would widen to unknown. Some entries stray from the pattern: providers.list ignores
 * its payload and reads null, capabilities.get takes null or a plain object, and approvals.list
 * answers with a whole result envelope, not a bare list.
 */
export const HARNESS_RELAY_OPERATIONS = {
  'providers.list': { request: () => null, answer: parseHarnessProviderAccounts, repeatable: true },
  'providers.connect': account,
  'providers.disconnect': account,
  'approvals.list': reads(z.object({ sessionId: HarnessSessionIdSchema }), (value) =>
    parseProductResult(value, parsePendingApprovals),
  ),
  'capabilities.get': reads(
    // A strict object alone would also take a map or a date for one without keys.
    z
      .custom(isPlainRecord)
      .pipe(z.strictObject({ includeModelOptions: z.boolean().optional() }))
      .nullable(),
    harnessField(HarnessCapabilitiesSchema),
  ),
  'workspaces.list': reads(ListHarnessWorkspacesRequestSchema, listOf(HarnessWorkspaceSchema, 100)),
  'workspaces.save': changes(SaveHarnessWorkspaceRequestSchema, workspace),
  'workspaces.lifecycle': changes(SetHarnessWorkspaceLifecycleRequestSchema, workspace),
  'workspaces.pinned': changes(SetHarnessWorkspacePinnedRequestSchema, workspace),
  'workspaces.reorder': changes(ReorderHarnessWorkspaceRequestSchema, listOf(HarnessWorkspaceSchema, 1000)),
  'sessions.list': reads(
    ListHarnessSessionsRequestSchema,
    within(MAX_HARNESS_SESSIONS_JSON_CHARS, 'Harness sessions response', listOf(HarnessSessionSchema, 100)),
  ),
  'sessions.create': changes(CreateHarnessSessionRequestSchema, chat),
  'sessions.rename': changes(RenameHarnessSessionRequestSchema, chat),
  'sessions.lifecycle': changes(SetHarnessSessionLifecycleRequestSchema, chat),
  'sessions.delete': changes(DeleteHarnessSessionRequestSchema, parseNull),
  'sessions.fork': changes(ForkHarnessSessionRequestSchema, chat),
  'sessions.revert': changes(RevertHarnessSessionRequestSchema, chat),
  'sessions.unrevert': changes(UnrevertHarnessSessionRequestSchema, chat),
  'sessions.export': reads(ExportHarnessSessionRequestSchema, harnessField(HarnessSessionExportSchema)),
  'messages.list': reads(
    ListHarnessMessagesRequestSchema,
    within(MAX_HARNESS_MESSAGES_JSON_CHARS, 'Harness messages response', listOf(HarnessMessageSchema, 200)),
  ),
  'messages.restore': reads(RestoreHarnessPromptRequestSchema, harnessField(HarnessPromptSnapshotSchema)),
  'messages.send': changes(SendHarnessPromptRequestSchema, harnessField(HarnessMessageSchema)),
  'messages.cancel': changes(CancelHarnessPromptRequestSchema, parseNull),
  'sessions.compact': changes(CompactHarnessSessionRequestSchema, parseNull),
  'context.get': reads(ReadHarnessSessionInteractionRequestSchema, harnessField(HarnessContextUsageSchema)),
  'todos.get': reads(ReadHarnessSessionInteractionRequestSchema, harnessField(HarnessTodoSnapshotSchema)),
  'questions.list': reads(
    ReadHarnessSessionInteractionRequestSchema,
    listOf(HarnessQuestionRequestSchema, MAX_PENDING_INTERACTIONS),
  ),
  'questions.respond': changes(RespondToHarnessQuestionRequestSchema, parseNull),
  'questions.reject': changes(RejectHarnessQuestionRequestSchema, parseNull),
  'approvals.respond': changes(RespondToHarnessApprovalRequestSchema, parseNull),
  'workspace-references.search': reads(
    SearchHarnessWorkspaceReferencesRequestSchema,
    listOf(HarnessWorkspaceReferenceSchema, 50),
  ),
} as const satisfies Readonly<Record<string, HarnessRelayOperation>>;

export type HarnessRelayOperations = typeof HARNESS_RELAY_OPERATIONS;
export type ProductHarnessRelayOperation = keyof HarnessRelayOperations;
/**
 * Object.keys is typed as string[], hence the cast. The relay's request schema accepts exactly
 * these names, so a table entry is enough for a new name to be let through.
 */
export const PRODUCT_HARNESS_RELAY_OPERATIONS = Object.keys(
  HARNESS_RELAY_OPERATIONS,
) as readonly ProductHarnessRelayOperation[];
