/*
 * Describes a chat message and the parts it is made of, as strict Zod schemas that refuse unknown
 * keys. Small field groups are spread into the part schemas, the parts are joined into one union
 * told apart by `kind`, and `messageRecord` holds a list of them. The groups are exported as plain
 * objects beside the finished schemas, so that another record can spread them too.
 * `HarnessMessageSchema` finally wraps the record in the boundary rule, while records that carry
 * messages take the bare one.
 */
import { z } from 'zod';
import { MemoryFactCardSchema } from '../agents/memory-facts.ts';
import { LocalToolNameSchema } from '../agents/tool-names.ts';
import { ShellExitOutcomeSchema, ToolOutcomeIssueSchema } from '../agents/tool-outcome.ts';
import {
  AutomationNavigationCardSchema,
  InlineUiPartSchema,
  TaskNavigationCardSchema,
  WorkflowRunNavigationCardSchema,
} from '../chat/cards.ts';
import { ToolConnectorBrandingSchema, ToolIconNameSchema } from '../chat/tool-display.ts';
import { TemplateNavigationCardSchema } from '../templates/results.ts';
import { McpServerIdSchema, McpToolIdSchema } from '../values/identifiers.ts';
import { QUESTION_TEXT_MAX_LENGTH, QuestionAnswerTextSchema } from '../chat/question-text.ts';
import { LocalSearchProgressSchema } from '../agents/search-progress.ts';
import { LocalShellOutputSchema, ToolStageTimingsSchema } from '../agents/stage-timings.ts';
import { isLoopbackHost } from '../values/loopback-url.ts';
import { trimmedText } from '../values/trimmed-text.ts';
import { isHarnessWebSourceUrlPath, rendererBoundarySchema } from './boundary.ts';
import {
  count,
  HarnessMessageIdSchema,
  HarnessMessagePartIdSchema,
  HarnessSessionIdSchema,
  HarnessToolCallIdSchema,
  OpaqueAttachmentHandleIdSchema,
  schemaVersion,
  timestamp,
  timestampOrNull,
} from './identifiers.ts';
import { AgentNameSchema, BoundedPartTextSchema } from './prompt-text.ts';

/**
 * These limits reject and do not shorten: a message with 1001 parts fails as a whole, so whoever
 * builds one has to cut the list first.
 */
export const MAX_MESSAGE_PARTS = 1000;
export const MAX_TOOL_ATTACHMENTS = 20;
export const MAX_TOOL_SOURCES = 8;

/**
 * Neither trimmed nor required to hold text, so an empty summary is valid.
 */
export const BoundedSummarySchema = z.string().max(4000);
/**
 * `Cc` covers line breaks and tabs, so a title with a line break inside it is refused.
 */
export const BoundedSourceTitleSchema = trimmedText(240).regex(
  /^\P{Cc}*$/u,
  'Source titles cannot contain control characters',
);

const id = { id: HarnessMessagePartIdSchema };
const failureCode = trimmedText(96);
const failureText = trimmedText(2000);
export const questionText = trimmedText(QUESTION_TEXT_MAX_LENGTH);

function isWebSourceUrl(text: string): boolean {
  // `URL.parse` returns null for malformed text where the constructor would throw, so the
  // refinement can simply answer false.
  const url = URL.parse(text);
  return (
    url !== null &&
    (url.protocol === 'https:' || url.protocol === 'http:') &&
    !url.username &&
    !url.password &&
    !url.hash &&
    !isLoopbackHost(url) &&
    url.href === text
  );
}

/**
 * Shared by the sources of a tool call and the `source` part, so both follow one URL rule. `abort`
 * ends the checks at an overlong text, which is then never parsed as a URL.
 */
const webSourceFields = {
  url: z
    .string()
    .max(4096, { abort: true })
    .refine(isWebSourceUrl, 'Web sources must be canonical credential-free HTTP(S) URLs'),
  title: BoundedSourceTitleSchema.nullable(),
};

/** A web page that the agent cited. */
export const HarnessWebSourceSchema = z.strictObject(webSourceFields);
export type HarnessWebSource = z.infer<typeof HarnessWebSourceSchema>;

/** A file that went into the agent's work, or came out of it. */
export const HarnessAttachmentPartSchema = z.strictObject({
  kind: z.literal('attachment'),
  ...id,
  attachmentHandleId: OpaqueAttachmentHandleIdSchema,
  displayName: trimmedText(255),
  mimeType: trimmedText(128),
  byteSize: count,
  /** "input": given to the model; "output": made by the agent. */
  direction: z.enum(['input', 'output']),
});
export type HarnessAttachmentPart = z.infer<typeof HarnessAttachmentPartSchema>;

/**
 * Tool calls and subagents share these states. A state added here must also be weighed against
 * `PROGRESS_STATES`, which names those whose repeated updates may be merged.
 */
export const HarnessToolStateSchema = z.enum(['cancelled', 'completed', 'failed', 'pending', 'running']);
export type HarnessToolState = z.infer<typeof HarnessToolStateSchema>;

/** Which tool it is, and how a chat shows it. */
export const toolFields = {
  /** A connector's tool, one of the engine or the desktop app, or one of the product's own. */
  source: z.enum(['external_mcp', 'local', 'ostrel_product']),
  mcpServerId: McpServerIdSchema.nullable(),
  mcpToolId: McpToolIdSchema.nullable(),
  nativeTool: LocalToolNameSchema.exactOptional(),
  icon: ToolIconNameSchema.exactOptional(),
  connectorBranding: ToolConnectorBrandingSchema.exactOptional(),
};

/**
 * The key `count` has its own range from 1 to 10,000 and is not the imported `count`, which allows
 * 0.
 */
export const scriptCallFields = {
  ...toolFields,
  displayName: trimmedText(160),
  /** Null while the script runs. */
  count: z.int().min(1).max(10_000).nullable(),
};

/** A tool that a script called, and how often. */
export const HarnessScriptCallSchema = z.strictObject(scriptCallFields);

const flag = z.boolean();
/**
 * For the two summaries of a tool call; the `summary` key of `messageRecord` is a plain flag
 * instead.
 */
const summary = BoundedSummarySchema.nullable();

/**
 * Two kinds of absence are kept apart. A nullable field must be present and may be null, while an
 * `exactOptional` one may be left out but not set to undefined; `shellExitCode` allows both, so it
 * can be missing, null or a number. `sources` alone has a default: input without it parses to an
 * empty list, so readers need no check.
 */
export const toolPartFields = {
  kind: z.literal('tool'),
  ...id,
  toolCallId: HarnessToolCallIdSchema,
  ...toolFields,
  displayName: trimmedText(160),
  title: z.string().trim().max(240).nullable(),
  state: HarnessToolStateSchema,
  inputSummary: summary,
  /** Items of a completed call that failed or were skipped. */
  issues: z.array(ToolOutcomeIssueSchema).max(20).exactOptional(),
  issuesTruncated: flag.exactOptional(),
  outputSummary: summary,
  searchProgress: LocalSearchProgressSchema.exactOptional(),
  stageTimings: ToolStageTimingsSchema.exactOptional(),
  shellOutput: LocalShellOutputSchema.exactOptional(),
  shellExitOutcome: ShellExitOutcomeSchema.exactOptional(),
  shellExitCode: z.int().nullable().exactOptional(),
  capabilitySearchResultCount: z.int().min(0).max(50).exactOptional(),
  scriptCalls: z.array(HarnessScriptCallSchema).max(20).exactOptional(),
  templateCards: z.array(TemplateNavigationCardSchema).max(1).exactOptional(),
  taskCards: z.array(TaskNavigationCardSchema).max(1).exactOptional(),
  automationCards: z.array(AutomationNavigationCardSchema).max(1).exactOptional(),
  workflowRunCards: z.array(WorkflowRunNavigationCardSchema).max(1).exactOptional(),
  inlineUi: InlineUiPartSchema.exactOptional(),
  memoryFact: MemoryFactCardSchema.exactOptional(),
  error: z.string().trim().max(2000).nullable(),
  startedAt: timestampOrNull,
  completedAt: timestampOrNull,
  attachments: z.array(HarnessAttachmentPartSchema).max(MAX_TOOL_ATTACHMENTS),
  sources: z.array(HarnessWebSourceSchema).max(MAX_TOOL_SOURCES).default([]),
};

/** One tool call of the agent. */
export const HarnessToolPartSchema = z.strictObject(toolPartFields);
export type HarnessToolPart = z.infer<typeof HarnessToolPartSchema>;

export const HarnessResolvedQuestionAnswerSchema = z.strictObject({
  /** "custom": the member's own words. */
  kind: z.enum(['custom', 'option']),
  value: QuestionAnswerTextSchema,
});

/**
 * `answers` has no minimum, so a question without an answer is valid with an empty list.
 */
export const HarnessResolvedQuestionSchema = z.strictObject({
  header: questionText,
  question: questionText,
  answers: z.array(HarnessResolvedQuestionAnswerSchema).max(20),
});
export type HarnessResolvedQuestion = z.infer<typeof HarnessResolvedQuestionSchema>;

/**
 * Used by the error part, the failure of a retry and the error of a message, so a change here
 * alters all three.
 */
const failureFields = { code: failureCode, message: failureText, retryable: flag };
const times = { startedAt: timestampOrNull, completedAt: timestampOrNull };

/**
 * Kept apart from its schema because the union below adds `failure`. Attempts count from 1, so 0
 * is refused.
 */
export const retryPartFields = {
  kind: z.literal('retry'),
  ...id,
  attempt: z.int().min(1).max(100),
  message: failureText,
  nextAttemptAt: timestampOrNull,
};

/** The parts that neither name a tool nor a retry. */
export const plainPartSchemas = [
  z.strictObject({
    kind: z.literal('text'),
    ...id,
    text: BoundedPartTextSchema,
    /** Added by the application, not typed. */
    synthetic: flag,
    /** Left out by whoever reads the reply. */
    ignored: flag,
    ...times,
  }),
  z.strictObject({ kind: z.literal('thinking'), ...id, text: BoundedPartTextSchema, ...times }),
  HarnessAttachmentPartSchema,
  z.strictObject({
    kind: z.literal('question'),
    ...id,
    toolCallId: HarnessToolCallIdSchema,
    resolution: z.enum(['answered', 'rejected']),
    questions: z.array(HarnessResolvedQuestionSchema).min(1).max(20),
  }),
  z.strictObject({ kind: z.literal('source'), ...id, ...webSourceFields }),
  z.strictObject({ kind: z.literal('agent'), ...id, agentName: AgentNameSchema }),
  z.strictObject({
    kind: z.literal('subagent'),
    ...id,
    toolCallId: HarnessToolCallIdSchema.nullable(),
    agentName: AgentNameSchema,
    description: trimmedText(1000),
    childSessionId: HarnessSessionIdSchema.nullable(),
    background: flag,
    state: HarnessToolStateSchema,
  }),
  z.strictObject({ kind: z.literal('compaction'), ...id, automatic: flag }),
  z.strictObject({ kind: z.literal('error'), ...id, ...failureFields }),
  /** What the contract cannot show in full; `sourceType` is the engine's name for it. */
  z.strictObject({
    kind: z.literal('unknown'),
    ...id,
    sourceType: trimmedText(96),
    displaySummary: z.string().trim().max(500),
  }),
] as const;

/**
 * Zod picks the schema by `kind` and checks only that one, so each `kind` may occur once among the
 * members. In the retry part, `failure` may be missing, null or a full record.
 */
export const HarnessMessagePartSchema = z.discriminatedUnion('kind', [
  ...plainPartSchemas,
  HarnessToolPartSchema,
  z.strictObject({
    ...retryPartFields,
    failure: z.strictObject(failureFields).nullable().exactOptional(),
  }),
]);
export type HarnessMessagePart = z.infer<typeof HarnessMessagePartSchema>;

/**
 * All five counts are required, with 0 where nothing was used; no sum is checked.
 */
export const HarnessTokenUsageSchema = z.strictObject({
  input: count,
  output: count,
  reasoning: count,
  cacheRead: count,
  cacheWrite: count,
});
export type HarnessTokenUsage = z.infer<typeof HarnessTokenUsageSchema>;

/** The limit of the member's own subscription that stopped a message. */
export const HarnessPlanLimitSchema = z.strictObject({
  plan: z.enum(['claude', 'chatgpt']),
  resetsAt: timestampOrNull,
});

/**
 * Being strict, it refuses a plan limit under any other key; without such a limit the key is left
 * out, not null.
 */
export const HarnessMessageErrorSchema = z.strictObject({
  ...failureFields,
  planLimit: HarnessPlanLimitSchema.exactOptional(),
});
export type HarnessMessageError = z.infer<typeof HarnessMessageErrorSchema>;

/** Without the boundary rule, for records that hold messages and have the rule themselves. */
export const messageRecord = z.strictObject({
  schemaVersion,
  id: HarnessMessageIdSchema,
  sessionId: HarnessSessionIdSchema,
  /** The prompt that an assistant message answers. */
  parentMessageId: HarnessMessageIdSchema.nullable(),
  role: z.enum(['assistant', 'system', 'user']),
  parts: z.array(HarnessMessagePartSchema).max(MAX_MESSAGE_PARTS),
  state: z.enum(['cancelled', 'complete', 'failed', 'interrupted', 'streaming']),
  agentName: AgentNameSchema.nullable(),
  modelId: trimmedText(256).nullable(),
  createdAt: timestamp,
  completedAt: timestampOrNull,
  finishReason: z.string().trim().max(96).nullable(),
  tokenUsage: HarnessTokenUsageSchema.nullable(),
  error: HarnessMessageErrorSchema.nullable(),
  /** True for a summary that stands in for earlier history. */
  summary: flag,
});

/**
 * `HarnessEventSchema` passes the same exemption around the bare record. The two must stay in
 * step, or a message could pass alone and fail inside an event.
 */
export const HarnessMessageSchema = rendererBoundarySchema(messageRecord, {
  allowProhibitedFieldPath: isHarnessWebSourceUrlPath,
});
export type HarnessMessage = z.infer<typeof HarnessMessageSchema>;
