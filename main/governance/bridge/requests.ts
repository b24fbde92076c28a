/*
 * Defines each request that the engine plugin can send to the main process, and how both ends
 * treat it in transit. The schemas from the neighbouring modules and those built here join in one
 * union, where the action selects the schema that checks the rest. The request types are derived
 * from that union, and the traits table is keyed by its actions, so schema, types and traits stay
 * in step. A new request needs an entry in the union and a row in the table.
 */
import { z } from 'zod';
import {
  ToolApprovalProtocolRequestSchema,
  ToolApprovalWaitRequestSchema,
  ToolCallIdSchema,
} from '../../contracts/agents/approval-requests.ts';
import { BrowserOperationSchema } from '../../contracts/agents/browser.ts';
import { CapabilityDiagnosticLookupSchema } from '../../contracts/agents/operation-diagnostics.ts';
import { LocalSearchObservationSchema } from '../../contracts/agents/search-progress.ts';
import { LibrarySkillIdSchema } from '../../contracts/agents/skill-ids.ts';
import { SubagentWorkSchema } from '../../contracts/agents/subagent-work.ts';
import { TaskCompletionContextRequestSchema } from '../../contracts/agents/task-completion.ts';
import { ProductCapabilityIdSchema } from '../../contracts/agents/toolsets.ts';
import { UuidSchema } from '../../contracts/values/identifiers.ts';
import { ChatIdSchema } from '../../contracts/values/text-forms.ts';
import { absolutePath, onOrAbsent, text } from '../records/fields.ts';
import { ADVISOR_MESSAGE_MAX_LENGTH, AdvisorTypeSchema, DecisionAskRequestSchema } from './decisions.ts';
import { PROJECT_FILES_FETCH_MAX, ProjectFilePathSchema } from './files.ts';
import { ScriptRunRequestSchema } from './scripts.ts';
import { SearchCheckpointRequestSchema } from './search.ts';
import { SkillAuthoringRequestSchema } from './skills.ts';

export const MAX_CHAT_MESSAGE_LENGTH = 50_000;

/**
 * Counts bytes, while the text limits in the schemas count characters: an advisor message of
 * 400,000 characters at three UTF-8 bytes each already takes 1,200,000.
 */
export const MAX_CAPABILITY_REQUEST_BYTES = 2_100_000;

const callId = ToolCallIdSchema;
/**
 * Spread into each connector request that acts on one connector within one tool call.
 */
const connectorCall = { connectorId: UuidSchema, callId };
/**
 * An empty list is refused, and so is one of more than 64.
 */
const connectorIds = z.array(UuidSchema).min(1).max(64);
const anyRecord = z.record(z.string(), z.unknown());
const moment = z.number().min(0);

/**
 * For requests that belong to no chat. The object is strict, so a sessionId sent along is refused.
 */
function ofDevice<const Action extends string>(action: Action) {
  return z.strictObject({ action: z.literal(action) });
}

/**
 * Keeps the action as a literal type, by which the union tells its members apart and
 * CapabilityRequestOf finds one of them.
 */
function ofChat<const Action extends string, Fields extends z.ZodRawShape>(action: Action, fields: Fields) {
  return z.strictObject({ action: z.literal(action), sessionId: ChatIdSchema, ...fields });
}

/** Everything that the engine plugin may ask of the main process. */
export const CapabilityRequestSchema = z.discriminatedUnion('action', [
  ofChat('browser.execute', { callId, operation: BrowserOperationSchema }),
  SkillAuthoringRequestSchema,
  SearchCheckpointRequestSchema,
  LocalSearchObservationSchema,
  CapabilityDiagnosticLookupSchema,
  ofChat('session.files', {}),
  ofDevice('python.prepare'),
  ofDevice('computer.start'),
  ofDevice('computer.access'),
  ofChat('chat.sessions', {}),
  ofChat('chat.history', {}),
  ofChat('advisor.ask', {
    type: AdvisorTypeSchema,
    message: z.string().trim().min(1).max(ADVISOR_MESSAGE_MAX_LENGTH),
  }),
  ofChat('chat.message', { targetSessionId: ChatIdSchema, text: text(MAX_CHAT_MESSAGE_LENGTH) }),
  ofChat('project_files.list', {}),
  ofChat('project_files.fetch', {
    callId: callId.exactOptional(),
    paths: z.array(ProjectFilePathSchema).min(1).max(PROJECT_FILES_FETCH_MAX),
  }),
  ofChat('product.prepare', {
    toolName: z.string().max(128).exactOptional(),
    arguments: anyRecord.exactOptional(),
  }),
  ofChat('connector.materialize', { ...connectorCall, toolName: text(512), result: anyRecord }),
  ofChat('connector.execute', { ...connectorCall, toolName: text(160), arguments: anyRecord }),
  ScriptRunRequestSchema,
  DecisionAskRequestSchema,
  ToolApprovalWaitRequestSchema,
  ...ToolApprovalProtocolRequestSchema.options,
  TaskCompletionContextRequestSchema,
  /** Opens a load. `writtenAt` is the time of the member's last message in this chat. */
  ofChat('resolve_connectors', { ids: connectorIds, writtenAt: moment.exactOptional() }),
  ofChat('connector.authenticate', connectorCall),
  ofChat('subagent.work', { work: SubagentWorkSchema }),
  ofChat('subagent.register', {
    child: z.strictObject({
      id: ChatIdSchema,
      parentID: ChatIdSchema,
      title: z.string().trim().min(1).max(240),
      time: z.strictObject({ created: moment, updated: moment, archived: moment.exactOptional() }),
    }),
    /** The child starts with the project brief and memory that its parent last received. */
    inheritPromptContext: onOrAbsent,
    toolCall: z.strictObject({ messageId: ChatIdSchema, callId }).exactOptional(),
  }),
  ofChat('load_capabilities', { ids: z.array(ProductCapabilityIdSchema).min(1).max(5) }),
  /** `epoch` names the chat's latest compaction. */
  ofChat('context', { epoch: z.string().max(256).exactOptional() }),
  ofChat('search', { query: z.string().max(256), offset: z.int().min(0).max(101_000).default(0) }),
  ofChat('load_connectors', { ids: connectorIds }),
  ofChat('skill', { id: LibrarySkillIdSchema, callId, phase: z.enum(['before', 'after']) }),
  ofChat('skill.read', { callId, path: absolutePath() }),
]);
/**
 * The shape after parsing, with defaults filled in: a search sent without an offset arrives here
 * with offset 0, whereas the input type leaves it optional.
 */
export type CapabilityRequest = z.output<typeof CapabilityRequestSchema>;
/** A request as its sender writes it. */
export type CapabilityRequestInput = z.input<typeof CapabilityRequestSchema>;
export type CapabilityAction = CapabilityRequest['action'];
/**
 * Picks one member by its action: CapabilityRequestOf<'skill.read'> is the request with sessionId,
 * callId and path.
 */
export type CapabilityRequestOf<Action extends CapabilityAction> = Extract<
  CapabilityRequest,
  { action: Action }
>;

interface RequestTraits {
  /** It changes nothing, so the plugin may send it again after a lost connection. */
  readonly repeatable: boolean;
  /** It waits for a person or for real work: only its sender ends it, and the relay sends signs of life meanwhile. */
  readonly long: boolean;
}

/**
 * The four combinations of the two traits. BRIEF is also the answer for unknown actions, because
 * it promises the least: no second sending and no long wait.
 */
const BRIEF: RequestTraits = { repeatable: false, long: false };
const BRIEF_READ: RequestTraits = { repeatable: true, long: false };
const LONG: RequestTraits = { repeatable: false, long: true };
const LONG_READ: RequestTraits = { repeatable: true, long: true };

/**
 * The Record type makes this table complete: an action added to the union does not compile until
 * it has a row. Mark a request as a read only if running it twice does no harm, since the plugin
 * may resend it when the first one did arrive but its answer was lost.
 */
const REQUEST_TRAITS: Readonly<Record<CapabilityAction, RequestTraits>> = {
  'browser.execute': LONG,
  'skills.author': LONG,
  'local_search.checkpoint': BRIEF,
  'local_search.progress': BRIEF,
  'operation.diagnostics': BRIEF_READ,
  'session.files': BRIEF_READ,
  'python.prepare': LONG,
  'computer.start': LONG,
  'computer.access': BRIEF,
  'chat.sessions': BRIEF,
  'chat.history': BRIEF,
  'advisor.ask': LONG,
  'chat.message': BRIEF,
  'project_files.list': LONG_READ,
  'project_files.fetch': LONG,
  'product.prepare': BRIEF,
  'connector.materialize': LONG,
  'connector.execute': LONG,
  'script.run': LONG,
  'decision.ask': LONG,
  'approval.wait': LONG,
  'approval.ensure': BRIEF,
  'approval.observe': BRIEF,
  'approval.release': BRIEF,
  'approval.cancel': BRIEF,
  'task.completion.context': BRIEF,
  resolve_connectors: BRIEF,
  'connector.authenticate': LONG,
  'subagent.work': BRIEF,
  'subagent.register': BRIEF,
  load_capabilities: BRIEF,
  context: BRIEF_READ,
  search: BRIEF_READ,
  load_connectors: BRIEF,
  skill: BRIEF,
  'skill.read': BRIEF,
};

/** How both ends treat a request. The relay asks before it has checked the action. */
export function requestTraits(action: string | undefined): RequestTraits {
  // Object.hasOwn ignores inherited names, so an action such as "toString" counts as unknown and
  // gets BRIEF; a plain lookup would return a function instead of traits. The check does not
  // narrow the string's type, hence the cast below.
  const isKnown = action !== undefined && Object.hasOwn(REQUEST_TRAITS, action);
  return isKnown ? REQUEST_TRAITS[action as CapabilityAction] : BRIEF;
}
