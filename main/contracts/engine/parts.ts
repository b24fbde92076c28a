// The engine's records: sessions, messages, their parts, and what waits for an answer.
import { z } from 'zod';

export const ENGINE_VERSION = '1.18.23';

const text = z.string();
const milliseconds = z.number();
const metadata = z.record(z.string(), z.unknown());

export const EngineIdSchema = z.string().regex(/^[A-Za-z0-9_-]{1,200}$/);

export const PermissionActionSchema = z.enum(['allow', 'ask', 'deny']);
export type PermissionAction = z.infer<typeof PermissionActionSchema>;

export const PermissionRuleSchema = z.object({
  permission: text,
  pattern: text,
  action: PermissionActionSchema,
});
export type PermissionRule = z.infer<typeof PermissionRuleSchema>;

/** Snapshots of the files around what an agent or a revert did to them, oldest first. */
const fileSteps = z.array(z.object({ before: text, after: text })).optional();

export const EngineSessionSchema = z.object({
  id: text,
  directory: text,
  parentID: text.optional(),
  title: text,
  time: z.object({ created: milliseconds, updated: milliseconds, archived: milliseconds.optional() }),
  /** `snapshot` holds the files as they were before the first revert that stands, `steps` what the reverts did. */
  revert: z
    .object({
      messageID: text,
      partID: text.optional(),
      snapshot: text.optional(),
      steps: fileSteps,
    })
    .optional(),
  permission: z.array(PermissionRuleSchema).optional(),
});
export type EngineSession = z.infer<typeof EngineSessionSchema>;

export const SessionStatusSchema = z.object({
  type: z.enum(['busy', 'retry', 'idle']),
  attempt: z.number().optional(),
  /** When the next attempt starts. */
  next: milliseconds.optional(),
});
export type SessionStatus = z.infer<typeof SessionStatusSchema>;

/**
 * Names: APIError, ContentFilterError, ContextOverflowError, MessageAbortedError, ProviderAuthError, StorageFullError,
 * UnknownError.
 */
const EngineErrorSchema = z.object({
  name: text,
  data: z.object({
    message: text.optional(),
    statusCode: z.number().optional(),
    isRetryable: z.boolean().optional(),
    responseHeaders: z.record(z.string(), text).optional(),
    responseBody: text.optional(),
  }),
});
export type EngineError = z.infer<typeof EngineErrorSchema>;

export const ModelReferenceSchema = z.object({ providerID: text, modelID: text, variant: text.optional() });
export type ModelReference = z.infer<typeof ModelReferenceSchema>;

const TokensSchema = z.object({
  input: z.number(),
  output: z.number(),
  reasoning: z.number(),
  cache: z.object({ read: z.number(), write: z.number() }),
});
export type EngineTokens = z.infer<typeof TokensSchema>;

export const UserMessageSchema = z.object({
  id: text,
  sessionID: text,
  role: z.literal('user'),
  time: z.object({ created: milliseconds }),
  agent: text,
  model: ModelReferenceSchema,
  /** A tool that reads false here is not offered. Plugins may put a proxy in its place: read by name, never list. */
  tools: z.record(z.string(), z.boolean()).optional(),
  system: text.optional(),
  format: metadata.optional(),
  /** The files before the prompt was answered. Only in a Git work tree. */
  snapshot: text.optional(),
  /** What its turns did to the files. Missing where no tool ran, or the end was not seen. */
  steps: fileSteps,
});
export type EngineUserMessage = z.infer<typeof UserMessageSchema>;

const AssistantMessageSchema = z.object({
  id: text,
  sessionID: text,
  role: z.literal('assistant'),
  /** The prompt that it answers. */
  parentID: text,
  time: z.object({ created: milliseconds, completed: milliseconds.optional() }),
  agent: text,
  providerID: text,
  modelID: text,
  /** "stop", "tool-calls", "length", "content-filter" or "other". */
  finish: text.optional(),
  error: EngineErrorSchema.optional(),
  summary: z.boolean().optional(),
  /** The provider answered only without the pictures and documents up to here, which stay left out. */
  filesRefused: z.boolean().optional(),
  cost: z.number(),
  tokens: TokensSchema,
});
export type EngineAssistantMessage = z.infer<typeof AssistantMessageSchema>;

const EngineMessageInfoSchema = z.discriminatedUnion('role', [UserMessageSchema, AssistantMessageSchema]);
export type EngineMessageInfo = z.infer<typeof EngineMessageInfoSchema>;

const partIds = { id: text, sessionID: text, messageID: text };
const span = z.object({ start: milliseconds, end: milliseconds.optional() });

export const TextPartSchema = z.object({
  ...partIds,
  type: z.literal('text'),
  text,
  /** Written by the application, not by the member or the model. */
  synthetic: z.boolean().optional(),
  /** Kept in the chat, but never sent to the model. */
  ignored: z.boolean().optional(),
  metadata: metadata.optional(),
  time: span.optional(),
});
export type EngineTextPart = z.infer<typeof TextPartSchema>;

const ReasoningPartSchema = z.object({
  ...partIds,
  type: z.literal('reasoning'),
  text,
  /** The provider's own data, such as a signature, which it wants back with the next request. */
  metadata: metadata.optional(),
  time: span,
});
export type EngineReasoningPart = z.infer<typeof ReasoningPartSchema>;

export const FilePartSchema = z.object({
  ...partIds,
  type: z.literal('file'),
  mime: text,
  url: text,
  filename: text.optional(),
  source: z
    .object({
      type: z.literal('file'),
      path: text,
      text: z.object({ value: text, start: z.number(), end: z.number() }),
    })
    .optional(),
});
export type EngineFilePart = z.infer<typeof FilePartSchema>;

const ToolStateSchema = z.discriminatedUnion('status', [
  z.object({ status: z.literal('pending'), input: metadata }),
  z.object({
    status: z.literal('running'),
    input: metadata,
    title: text.optional(),
    metadata: metadata.optional(),
    time: z.object({ start: milliseconds }),
  }),
  z.object({
    status: z.literal('completed'),
    input: metadata,
    title: text,
    output: text,
    metadata,
    attachments: z.array(FilePartSchema).optional(),
    time: z.object({ start: milliseconds, end: milliseconds, compacted: milliseconds.optional() }),
  }),
  z.object({
    status: z.literal('error'),
    input: metadata,
    error: text,
    metadata: metadata.optional(),
    time: z.object({ start: milliseconds, end: milliseconds }),
  }),
]);
export type EngineToolState = z.infer<typeof ToolStateSchema>;

const ToolPartSchema = z.object({
  ...partIds,
  type: z.literal('tool'),
  callID: text,
  tool: text,
  state: ToolStateSchema,
  /** The provider's own data about the call. */
  metadata: metadata.optional(),
});
export type EngineToolPart = z.infer<typeof ToolPartSchema>;

export const EnginePartSchema = z.discriminatedUnion('type', [
  TextPartSchema,
  ReasoningPartSchema,
  FilePartSchema,
  ToolPartSchema,
  z.object({ ...partIds, type: z.literal('compaction'), auto: z.boolean() }),
  z.object({ ...partIds, type: z.literal('retry'), attempt: z.number(), error: EngineErrorSchema }),
]);
export type EnginePart = z.infer<typeof EnginePartSchema>;

export const EngineMessageSchema = z.object({
  info: EngineMessageInfoSchema,
  parts: z.array(EnginePartSchema),
});
export type EngineMessage = z.infer<typeof EngineMessageSchema>;

/**
 * By path, when the files that a call could change had last been changed before it. The tools that write leave it in their
 * metadata as `found`, so that going back spares what the member did.
 */
export type FoundFiles = Readonly<Record<string, number>>;

/** What the `bash` tool leaves in its metadata. `exit` is null unless the command ended by itself. */
export type ShellMetadata = {
  readonly output: string;
  readonly exit: number | null;
  readonly outcome: 'succeeded' | 'failed' | 'timed_out' | 'cancelled' | 'unknown';
  /** Later than the call's own start by as long as the member thought about its card. */
  readonly startedAt: number;
  readonly found: FoundFiles;
};

export const EngineTodoSchema = z.object({
  content: z.string().min(1).describe('What is to be done'),
  status: z.enum(['pending', 'in_progress', 'completed', 'cancelled']),
  priority: z.enum(['high', 'medium', 'low']),
});
export type EngineTodo = z.infer<typeof EngineTodoSchema>;

const toolReference = z.object({ messageID: text, callID: text });

/** No blanks either: the window shows no card for them, and the chat would wait for an answer for ever. */
const shownText = z.string().trim().min(1);

export const EngineQuestionSchema = z.object({
  question: shownText.describe('The complete question'),
  header: shownText.describe('A label of a few words'),
  options: z
    .array(z.object({ label: shownText, description: text }))
    .min(1)
    .describe('The choices, the recommended one first'),
  multiple: z.boolean().optional().describe('Allow more than one choice'),
  custom: z.boolean().optional().describe('Allow a typed answer (default: true)'),
});
export type EngineQuestion = z.infer<typeof EngineQuestionSchema>;

export const QuestionRequestSchema = z.object({
  id: text,
  sessionID: text,
  questions: z.array(EngineQuestionSchema),
  tool: toolReference.optional(),
});
export type EngineQuestionRequest = z.infer<typeof QuestionRequestSchema>;

export const PermissionRequestSchema = z.object({
  id: text,
  sessionID: text,
  permission: text,
  patterns: z.array(text),
  /** The patterns that an allowance for the whole session would cover. */
  always: z.array(text),
  metadata,
  tool: toolReference.optional(),
});
export type EnginePermissionRequest = z.infer<typeof PermissionRequestSchema>;

export const PermissionReplySchema = z.enum(['once', 'reject']);
export type PermissionReply = z.infer<typeof PermissionReplySchema>;

/** US dollars per million tokens. */
const prices = {
  input: z.number(),
  output: z.number(),
  cache: z.object({ read: z.number(), write: z.number() }),
};

const EngineModelSchema = z.object({
  id: text,
  providerID: text,
  name: text,
  status: text,
  /** `id` is the name on the wire, `npm` the wire format. */
  api: z.object({ id: text, url: text, npm: text }),
  headers: z.record(z.string(), text),
  options: metadata,
  variants: z.record(z.string(), metadata),
  cost: z.object({
    ...prices,
    tiers: z.array(z.object({ ...prices, contextSize: z.number() })).optional(),
  }),
  limit: z.object({ context: z.number(), input: z.number().optional(), output: z.number() }),
  modalities: z.object({ input: z.array(text), output: z.array(text) }),
  toolCall: z.boolean(),
});
export type EngineModel = z.infer<typeof EngineModelSchema>;

export const EngineProviderSchema = z.object({
  id: text,
  name: text,
  options: metadata,
  models: z.record(z.string(), EngineModelSchema),
});
export type EngineProvider = z.infer<typeof EngineProviderSchema>;

export const EngineAgentSchema = z.object({
  name: text,
  description: text.optional(),
  mode: z.enum(['primary', 'subagent']),
  hidden: z.boolean(),
  model: ModelReferenceSchema.optional(),
});
export type EngineAgent = z.infer<typeof EngineAgentSchema>;

const mcpSettings = { enabled: z.boolean().optional(), timeout: z.number().positive().optional() };

export const McpServerConfigSchema = z.discriminatedUnion('type', [
  z.object({
    type: z.literal('remote'),
    url: z.url(),
    headers: z.record(z.string(), text).optional(),
    oauth: z.literal(false).optional(),
    ...mcpSettings,
  }),
  z.object({
    type: z.literal('local'),
    command: z.array(text).min(1),
    cwd: text.optional(),
    environment: z.record(z.string(), text).optional(),
    ...mcpSettings,
  }),
]);
export type McpServerConfig = z.infer<typeof McpServerConfigSchema>;

export const McpStatusesSchema = z.record(
  z.string(),
  z.object({
    status: z.enum(['connected', 'disabled', 'failed', 'needs_auth', 'needs_client_registration']),
  }),
);
export type McpStatuses = z.infer<typeof McpStatusesSchema>;
