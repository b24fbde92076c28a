// The engine-neutral records of the transport. Times are milliseconds since the epoch.
import type { MemoryFactCard } from '../../contracts/agents/memory-facts.ts';
import type { LocalSearchProgress } from '../../contracts/agents/search-progress.ts';
import type { ToolStageTimings } from '../../contracts/agents/stage-timings.ts';
import type { ShellExitOutcome, ToolOutcomeIssue } from '../../contracts/agents/tool-outcome.ts';
import type {
  AutomationNavigationCard,
  InlineUiPart,
  TaskNavigationCard,
  WorkflowRunNavigationCard,
} from '../../contracts/chat/cards.ts';
import type {
  HarnessMessageError,
  HarnessResolvedQuestion,
  HarnessTokenUsage,
  HarnessWebSource,
} from '../../contracts/harness/messages.ts';
import type { HarnessTodo } from '../../contracts/harness/todos.ts';
import type { TemplateNavigationCard } from '../../contracts/templates/results.ts';

export interface TransportSession {
  readonly id: string;
  /** Null for a fork too: only the harness knows a fork's lineage. */
  readonly parentId: string | null;
  readonly title: string;
  readonly createdAtMs: number;
  readonly updatedAtMs: number;
  /**
   * Null while the session is not archived.
   */
  readonly archivedAtMs: number | null;
  readonly revertedMessageId: string | null;
}

/**
 * A message with all its parts. Fields that may have no value are null and not left out, so a
 * reader tests for null, not for a missing key.
 */
export interface TransportMessage {
  readonly id: string;
  readonly sessionId: string;
  readonly parentMessageId: string | null;
  readonly role: 'assistant' | 'system' | 'user';
  readonly parts: readonly TransportPart[];
  readonly state: 'cancelled' | 'complete' | 'failed' | 'interrupted' | 'streaming';
  readonly agentName: string | null;
  readonly providerId: string | null;
  readonly modelId: string | null;
  readonly createdAtMs: number;
  readonly completedAtMs: number | null;
  readonly finishReason: string | null;
  readonly tokens: HarnessTokenUsage | null;
  /**
   * The same shape that publicError returns, with fixed words in place of a provider's text.
   */
  readonly error: HarnessMessageError | null;
  /** True for a compaction summary. */
  readonly summary: boolean;
}

export type AttachmentDirection = 'input' | 'output';

/**
 * Comes from a file part of the engine, but also from a text part whose metadata names a file. A
 * tool's attachments use the same record.
 */
export interface TransportFilePart {
  readonly type: 'file';
  readonly id: string;
  readonly uri: string;
  readonly mimeType: string;
  readonly displayName: string;
}

/**
 * The form for a tool call that is neither a subagent nor a settled question. A question that is
 * still open appears in this form too.
 */
export interface TransportToolPart {
  readonly type: 'tool';
  readonly id: string;
  readonly callId: string;
  readonly toolName: string;
  readonly state: TransportToolState;
}

export interface TransportSubagentPart {
  readonly type: 'subagent';
  readonly id: string;
  /**
   * Null for a subtask part, which belongs to no tool call.
   */
  readonly callId: string | null;
  readonly agentName: string;
  readonly description: string;
  /**
   * Null when no child session is named yet, or when the id named does not pass its schema.
   */
  readonly childSessionId: string | null;
  readonly background: boolean;
  /**
   * Can be running although the engine has completed the call, because a subagent may work on
   * after it.
   */
  readonly state: TransportToolState['status'];
}

/**
 * Exists only once a question is answered or dismissed; the open request is a TransportQuestion.
 * When it was dismissed, the prompts are kept and their answer lists are empty.
 */
export interface TransportQuestionPart {
  readonly type: 'question';
  readonly id: string;
  readonly callId: string;
  readonly resolution: 'answered' | 'rejected';
  readonly questions: readonly HarnessResolvedQuestion[];
}

/**
 * The type field tells the members apart, and every member has an id by which the events for one
 * part can name it. An unknown part keeps the engine's type, so that it can still be recognised.
 */
export type TransportPart =
  | TransportFilePart
  | TransportToolPart
  | TransportSubagentPart
  | TransportQuestionPart
  | { readonly type: 'source'; readonly id: string; readonly url: string; readonly title: string | null }
  | {
      readonly type: 'text';
      readonly id: string;
      readonly text: string;
      /**
       * Both flags are false when the engine leaves them out, so a reader need not handle a
       * missing value.
       */
      readonly synthetic: boolean;
      readonly ignored: boolean;
      /**
       * Null when the engine gives the text no time; reasoning, in contrast, has a start in every
       * case.
       */
      readonly startedAtMs: number | null;
      readonly completedAtMs: number | null;
    }
  | {
      readonly type: 'reasoning';
      readonly id: string;
      readonly text: string;
      readonly startedAtMs: number;
      readonly completedAtMs: number | null;
    }
  | { readonly type: 'agent'; readonly id: string; readonly agentName: string }
  | { readonly type: 'compaction'; readonly id: string; readonly automatic: boolean }
  | {
      readonly type: 'retry';
      readonly id: string;
      readonly attempt: number;
      readonly message: string;
      /**
       * projectOpenCodePart sets this to null, so a reader cannot count on a time to wait for.
       */
      readonly nextAttemptAtMs: number | null;
      readonly failure: HarnessMessageError | null;
    }
  | { readonly type: 'unknown'; readonly id: string; readonly sourceType: string };

/**
 * One entry for each distinct name: two recorded calls of "a" become name "a" with count 2.
 */
export interface ScriptToolCall {
  readonly name: string;
  /** Null while only the program is known. */
  readonly count: number | null;
}

export interface ToolFile {
  readonly path: string;
  readonly direction: AttachmentDirection;
}

/** All that a chat shows of a tool call, cut to bounds and free of credentials and local paths. */
export interface TransportToolState {
  /**
   * The engine's error is called failed here. A command that the engine reports as completed is
   * failed too when it ended with exit code 2 or timed out.
   */
  readonly status: 'completed' | 'failed' | 'pending' | 'running';
  /**
   * Null when there is no line to show, as for a shell command, whose text stands at the start of
   * shellOutput instead.
   */
  readonly inputSummary: string | null;
  readonly title?: string | null;
  readonly startedAtMs?: number;
  readonly completedAtMs?: number;
  readonly error?: string;
  readonly outputSummary?: string | null;
  readonly searchProgress?: LocalSearchProgress;
  readonly stageTimings?: ToolStageTimings;
  /**
   * Begins with the command when there is one. Long output loses its beginning, not its end, and a
   * notice marks the cut.
   */
  readonly shellOutput?: string;
  readonly shellExitOutcome?: ShellExitOutcome;
  readonly shellExitCode?: number | null;
  readonly scriptToolCalls?: readonly ScriptToolCall[];
  readonly attachments?: readonly TransportFilePart[];
  readonly sources?: readonly HarnessWebSource[];
  readonly templateCards?: readonly TemplateNavigationCard[];
  /**
   * Missing, not empty, when the call failed or the result names another tool.
   */
  readonly taskCards?: readonly TaskNavigationCard[];
  readonly automationCards?: readonly AutomationNavigationCard[];
  readonly workflowRunCards?: readonly WorkflowRunNavigationCard[];
  readonly inlineUi?: InlineUiPart;
  /**
   * A write that saves a memory fact sets this and leaves files out, so the fact is not offered as
   * a file as well.
   */
  readonly memoryFact?: MemoryFactCard;
  readonly capabilitySearchResultCount?: number;
  /**
   * Files written to the agent's own temporary folder do not appear here.
   */
  readonly files?: readonly ToolFile[];
  /**
   * Left out when nothing failed or was skipped; otherwise it holds 1 to 20 entries.
   */
  readonly issues?: readonly ToolOutcomeIssue[];
  /**
   * Present only as true, when more issues were found than fit or when a list was too long to be
   * examined to its end.
   */
  readonly issuesTruncated?: boolean;
}

export interface TransportTodoItem {
  readonly id: string;
  readonly content: string;
  readonly status: HarnessTodo['status'];
  readonly priority: HarnessTodo['priority'];
}

/**
 * A question that waits for its answer. Unlike the settled part, it carries the options with their
 * descriptions, at most 20 for each question.
 */
export interface TransportQuestion {
  readonly id: string;
  readonly sessionId: string;
  readonly messageId: string | null;
  readonly callId: string | null;
  /** When it was observed; the engine keeps no time. */
  readonly createdAtMs: number;
  readonly questions: readonly {
    readonly header: string;
    readonly question: string;
    readonly options: readonly { readonly label: string; readonly description: string }[];
    readonly multiple: boolean;
    readonly custom: boolean;
  }[];
}

/**
 * Asks for a decision. The matching TransportApprovalResolution repeats the session and approval
 * ids, and these are what joins the two events.
 */
export interface TransportApproval {
  readonly type: 'approval.requested';
  readonly sessionId: string;
  readonly approvalId: string;
  readonly messageId: string | null;
  readonly callId: string | null;
  /** The calls that wait behind one shared read card. */
  readonly members?: readonly { readonly sessionId: string; readonly callId: string }[];
  readonly action: string;
  readonly title: string;
  readonly patterns: readonly string[];
  /**
   * Of unknown type, so a reader has to check its shape before using any of it.
   */
  readonly metadata: unknown;
  readonly createdAtMs: number;
}

export interface TransportApprovalResolution {
  readonly type: 'approval.resolved';
  readonly sessionId: string;
  readonly approvalId: string;
  /**
   * Any string is allowed by the type, so a reader must cope with a response that it does not
   * know.
   */
  readonly response: string;
  /** The member chose "Always allow". */
  readonly persistent?: boolean;
}

/**
 * The state of a whole session, sent as session.state; a single message has its own, finer set of
 * states.
 */
export type TransportRunState = 'idle' | 'retrying' | 'running';

/**
 * Builds an event that names its session at the top level. Without a second argument it has just
 * type and sessionId, which is all that session.deleted needs.
 */
type InChat<Type extends string, Fields = unknown> = {
  readonly type: Type;
  readonly sessionId: string;
} & Readonly<Fields>;

/**
 * Carries a piece of text for one part, not the whole of it as message.part.upserted does. It has
 * a name of its own so that code can take deltas alone.
 */
export type TransportDelta = InChat<
  'message.delta',
  { messageId: string; partId: string; channel: 'text' | 'thinking'; delta: string }
>;

/**
 * Not every member has a sessionId at the top. For the first three it must be read from the nested
 * record: session.id, message.sessionId or question.sessionId.
 */
export type TransportEvent =
  | { readonly type: 'session.upserted'; readonly session: TransportSession }
  | { readonly type: 'message.upserted'; readonly message: TransportMessage }
  | { readonly type: 'question.requested'; readonly question: TransportQuestion }
  | TransportApproval
  | TransportApprovalResolution
  | TransportDelta
  | InChat<'session.deleted'>
  | InChat<'session.state', { state: TransportRunState }>
  | InChat<'message.removed', { messageId: string }>
  | InChat<'message.part.upserted', { messageId: string; part: TransportPart }>
  | InChat<'message.part.removed', { messageId: string; partId: string }>
  | InChat<
      'question.resolved',
      { questionId: string; resolution: 'answered' | 'rejected'; answers: readonly (readonly string[])[] }
    >
  | InChat<'todo.updated', { revision: number; updatedAtMs: number; items: readonly TransportTodoItem[] }>
  | InChat<
      'compaction.updated',
      { state: 'completed' | 'failed' | 'running'; automatic: boolean; error: string | null }
    >
  | InChat<'execution.failed', { failureKind: 'cancelled' | 'failed'; errorCode: string | null }>;

/** Precedes the events of every connection. */
interface StreamConnected {
  /**
   * Belongs to the connection and not to a chat, hence no sessionId.
   */
  readonly type: 'stream.connected';
  readonly reconnected: boolean;
}

/**
 * What a reader of the stream must handle. Code that deals only with chats can take TransportEvent
 * and leave the connection notice out.
 */
export type TransportStreamEvent = StreamConnected | TransportEvent;
