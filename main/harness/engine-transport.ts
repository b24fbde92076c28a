/** What the adapter needs of an engine. Failures are `OpenCodeTransportError`s. */
import type { PromptNote } from '../contracts/chat/prompt-note.ts';
import type { HarnessModelOptions } from '../contracts/harness/capabilities.ts';
import type { PrivateAttachment } from '../contracts/harness/private-records.ts';
import type {
  TransportApproval,
  TransportMessage,
  TransportQuestion,
  TransportRunState,
  TransportSession,
  TransportStreamEvent,
  TransportTodoItem,
} from './projection/records.ts';

export type * from './projection/records.ts';

export interface SessionLocation {
  readonly directory: string;
  readonly workspaceID?: string;
}

/** US dollars per million tokens. */
export interface UsageCost {
  /** Null for the base price; a tier's price applies above this context size. */
  readonly contextThresholdTokens: number | null;
  readonly inputPerMillion: number;
  readonly outputPerMillion: number;
  readonly cacheReadPerMillion: number;
  readonly cacheWritePerMillion: number;
}

export interface ModelUsageFact {
  readonly providerId: string;
  readonly modelId: string;
  readonly contextLimitTokens: number | null;
  readonly costs: readonly UsageCost[];
}

export interface TransportPrompt {
  readonly sessionId: string;
  /** Null lets the transport make an id and skip the admission wait. */
  readonly messageId: string | null;
  readonly delivery?: 'queue' | 'resume' | 'steer';
  readonly text: string;
  readonly quotaRecoveryMessageId?: string;
  readonly model: { readonly providerId: string; readonly modelId: string };
  readonly agent: string | null;
  readonly variant: string | null;
  /** The chat's folder, when it may have moved since the last prompt. */
  readonly directory?: string | undefined;
  readonly files: readonly PrivateAttachment[];
  readonly skills?: readonly { readonly name: string; readonly id: string }[];
  readonly note?: PromptNote;
}

export interface RecoverableSessionPage {
  readonly sessions: readonly { readonly session: TransportSession; readonly location: SessionLocation }[];
  readonly next: string | null;
}

type Chat<Fields = unknown> = { readonly sessionId: string } & Readonly<Fields>;

export interface OpenCodeTransport {
  sessionState(sessionId: string): Promise<TransportRunState>;
  modelOptions(): Promise<readonly HarnessModelOptions[]>;
  modelUsageFacts(input: Chat): Promise<readonly ModelUsageFact[]>;
  readSession?(sessionId: string): Promise<TransportSession>;
  health(): Promise<boolean>;
  createSession(input: {
    readonly sessionId?: string;
    readonly location: SessionLocation;
    readonly parentSessionId: string | null;
    readonly title: string | null;
  }): Promise<TransportSession>;
  renameSession(input: Chat<{ title: string }>): Promise<TransportSession>;
  setSessionLifecycle(input: Chat<{ archivedAtMs: number | null }>): Promise<TransportSession>;
  deleteSession(input: Chat<{ releaseLocation?: boolean }>): Promise<void>;
  forkSession(input: Chat<{ messageId: string | null; title: string }>): Promise<TransportSession>;
  revertSession(input: Chat<{ messageId: string; partId: string | null }>): Promise<TransportSession>;
  unrevertSession(input: Chat): Promise<TransportSession>;
  compactSession(input: Chat): Promise<void>;
  /** The newest messages before the given one, oldest first. */
  listMessages(
    input: Chat<{ limit: number; beforeMessageId: string | null }>,
  ): Promise<readonly TransportMessage[]>;
  getMessage(input: Chat<{ messageId: string }>): Promise<TransportMessage>;
  sendPrompt(input: TransportPrompt): Promise<TransportMessage>;
  interrupt(input: Chat<{ messageId: string }>): Promise<void>;
  getTodos(input: Chat): Promise<readonly TransportTodoItem[]>;
  listQuestions(input: Chat): Promise<readonly TransportQuestion[]>;
  /** False when the question no longer waits. */
  replyToQuestion(
    input: Chat<{ questionId: string; answers: readonly (readonly string[])[] }>,
  ): Promise<boolean>;
  rejectQuestion(input: Chat<{ questionId: string }>): Promise<void>;
  replyToApproval(input: Chat<{ approvalId: string; reply: 'always' | 'once' | 'reject' }>): Promise<void>;
  listPendingApprovals?(sessionId: string): Promise<readonly TransportApproval[]>;
  listRecoverableSessions?(cursor: string | null, signal: AbortSignal): Promise<RecoverableSessionPage>;
  events(signal: AbortSignal): AsyncIterable<TransportStreamEvent>;
}
