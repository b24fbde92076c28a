// The boundary between the plan transport, which owns a chat, and a runner, which talks to the outside agent.
import type { PlanCliId } from '../../contracts/ipc/plan-providers.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';

export interface PlanTurnRunner {
  readonly cli: PlanCliId;
  /** Rejects only when the agent cannot be started; other failures are in the result. */
  run(input: PlanTurnInput): Promise<PlanTurnResult>;
  /** True when the chat's running turn took the message in. */
  steer(sessionId: string, text: string, messageId: string): Promise<boolean>;
  title(input: PlanTitleInput): Promise<string | null>;
  compact(input: PlanCompactInput): Promise<PlanCompactResult>;
}

export type PlanEnvironment = Readonly<Record<string, string>>;

/** Absolute paths. Where lists share a path, write wins over read, and both over deny. */
export interface PlanFilesystem {
  readonly deny: readonly string[];
  readonly read: readonly string[];
  readonly write: readonly string[];
}

/** The chat's session on the plan tool host. */
export interface PlanTools {
  readonly url: string;
  readonly bearerToken: string;
}

export interface PlanImage {
  readonly mimeType: string;
  readonly dataUrl: string;
}

export interface PlanDocument {
  readonly name: string;
  readonly dataUrl: string;
}

export interface PlanCarriedMessage {
  readonly role: 'user' | 'assistant';
  readonly text: string;
}

export interface PlanCallInput {
  readonly binary: string;
  readonly filesystem: PlanFilesystem;
  readonly environment: PlanEnvironment;
  readonly workingDirectory: string;
}

export interface PlanTurnInput extends PlanCallInput {
  readonly sessionId: string;
  /** The agent's own model id. */
  readonly model: string;
  readonly systemPrompt: string;
  /** The agent's conversation to continue; null starts a new one. */
  readonly resumeSessionId: string | null;
  /** A checkpoint: the turn runs in a copy of the conversation that ends there. */
  readonly resumeAt: string | null;
  /** Earlier exchanges that the conversation lacks. */
  readonly carry?: readonly PlanCarriedMessage[];
  /** The conversation's cost before this turn, in US dollars. */
  readonly costBaseline: number | null;
  readonly effort: string | null;
  readonly text: string;
  readonly images: readonly PlanImage[];
  readonly documents: readonly PlanDocument[];
  readonly tools: PlanTools | null;
  readonly signal: AbortSignal;
  readonly sink: PlanTurnSink;
}

interface PlanSideCallInput extends PlanCallInput {
  readonly model: string | null;
  readonly signal: AbortSignal;
  readonly onUsage: (usage: PlanCallUsage) => void;
}

export interface PlanTitleInput extends PlanSideCallInput {
  readonly text: string;
}

export interface PlanCompactInput extends PlanSideCallInput {
  readonly vendorSessionId: string;
  readonly systemPrompt: string;
}

export interface PlanCompactResult {
  readonly completed: boolean;
  readonly checkpoint?: string | null;
}

export interface PlanUsage {
  readonly inputTokens: number;
  readonly cachedInputReadTokens: number;
  readonly cachedInputWriteTokens: number;
  readonly outputTokens: number;
  readonly reasoningTokens: number;
}

export const EMPTY_USAGE: PlanUsage = Object.freeze({
  inputTokens: 0,
  cachedInputReadTokens: 0,
  cachedInputWriteTokens: 0,
  outputTokens: 0,
  reasoningTokens: 0,
});

export interface PlanCallUsage {
  readonly usage: PlanUsage;
  readonly costUsd: number | null;
  readonly model: string | null;
  readonly turns: number;
}

export type PlanTurnStatus = 'completed' | 'cancelled' | 'failed';

export interface PlanTurnResult extends PlanCallUsage {
  readonly status: PlanTurnStatus;
  readonly failureCode: string | null;
  readonly vendorSessionId: string | null;
  /** The tokens of the last request alone, which the context meter shows. */
  readonly context?: PlanUsage | null;
  /** The conversation's cost after this turn. */
  readonly costTotal?: number | null;
  readonly contextWindow: number | null;
}

/** The whole state of one tool call; a later update replaces an earlier one. */
export interface PlanToolUpdate {
  readonly callId: string;
  /** In the engine's vocabulary. */
  readonly tool: string;
  readonly status: 'running' | 'completed' | 'failed';
  readonly input: PlainRecord;
  readonly output?: string;
  readonly title?: string;
  readonly metadata?: PlainRecord;
  readonly error?: string;
}

export interface PlanTodo {
  readonly content: string;
  readonly status: 'pending' | 'in_progress' | 'completed';
}

export interface PlanSubagentInfo {
  readonly description: string;
  readonly prompt: string;
  readonly agent: string;
}

export interface PlanLimitStatus {
  readonly state: 'near' | 'reached';
  readonly window: 'five-hour' | 'weekly' | 'other';
  readonly usedPercent: number | null;
  readonly resetsAtMs: number | null;
  /** The warning step, such as 75 or 90; 100 when reached. */
  readonly level: number;
}

export interface PlanQuestion {
  readonly header: string;
  readonly question: string;
  readonly options: readonly { readonly label: string; readonly description: string }[];
  readonly multiple: boolean;
  /** A typed answer is allowed. */
  readonly custom: boolean;
}

export interface PlanQuestionRequest {
  readonly callId: string;
  readonly questions: readonly PlanQuestion[];
}

/** The chosen or typed labels of each question, in order. */
export type PlanAnswers = readonly (readonly string[])[];

export interface PlanAuthorizeRequest {
  readonly callId: string;
  readonly tool: string;
  readonly input: PlainRecord;
}

export interface PlanAuthorizeDecision {
  readonly allowed: boolean;
  /** Why not; the agent reads it. */
  readonly message?: string;
  /** The arguments that the call must run with. */
  readonly updatedInput?: PlainRecord;
}

/** What a turn and its subagents both report. */
export interface PlanOutputSink {
  text(blockId: string, text: string): void;
  /** A streamed piece while `done` is false, else the block's whole text. */
  reasoning(blockId: string, text: string, done: boolean): void;
  tool(update: PlanToolUpdate): void;
}

export interface PlanSubagentSink extends PlanOutputSink {
  /** Called exactly once, also when the turn ends first. */
  finish(status: PlanTurnStatus): void;
}

export interface PlanTurnSink extends PlanOutputSink {
  session(vendorSessionId: string, model: string | null): void;
  /** The latest point from which a copy of the conversation can be continued. */
  checkpoint(checkpoint: string): void;
  textDelta(blockId: string, text: string): void;
  todos(todos: readonly PlanTodo[]): void;
  subagent(callId: string, info: PlanSubagentInfo): PlanSubagentSink;
  /** The agent has begun to answer a message that `steer` accepted. */
  steered(messageId: string): void;
  /** The agent compacted its conversation by itself. */
  compacted(): void;
  retrying(): void;
  limit(status: PlanLimitStatus): void;
  /** Null when the member rejects the question or the turn stops. */
  question(request: PlanQuestionRequest, signal: AbortSignal): Promise<PlanAnswers | null>;
  authorize(request: PlanAuthorizeRequest, signal: AbortSignal): Promise<PlanAuthorizeDecision>;
}
