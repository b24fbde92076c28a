/*
 * Answers the engine's chat operations, and a few of its own, for chats that run on a plan. One
 * PlanContext holds the shared state: records for what is stored, work for turns that run or wait,
 * and questions that are open. A prompt goes through admitPrompt and comes back in the form that
 * project gives, as do the messages that are read. Rewinding and deleting go through work.change,
 * so that they do not run beside a turn of the same chat. The end of a turn is told by events and
 * not by the call that started it.
 */
import { HarnessModelOptionsSchema, type HarnessModelOptions } from '../../contracts/harness/capabilities.ts';
import { OpenCodeTransportError } from '../../contracts/harness/failures.ts';
import { isPlanProviderKey, planCliForProvider } from '../../contracts/plans/providers.ts';
import type { Listener } from '../../contracts/values/listeners.ts';
import type {
  OpenCodeTransport,
  TransportEvent,
  TransportPrompt,
  TransportSession,
} from '../../harness/engine-transport.ts';
import { settlesWithin } from '../../support/wait.ts';
import { admitPrompt } from './admission.ts';
import { PlanContext } from './context.ts';
import { fork, revert, unrevert } from './history.ts';
import { project } from './messages.ts';
import type { PlanTransportOptions } from './options.ts';
import type { PlaceholderTitles } from './placeholder-titles.ts';
import { startCompaction } from './side-calls.ts';

/**
 * Bounds how long dispose can be held up by a turn that does not react to its abort.
 */
const DISPOSE_WAIT_MS = 10_000;
/**
 * The keys are what planCliForProvider returns. The values are offered as a model's variants, and
 * a prompt's variant reaches the runner as its effort.
 */
const EFFORTS = { 'claude-code': ['low', 'medium', 'high', 'max'], codex: ['low', 'medium', 'high'] };

/** What a plan chat answers in the engine's place. */
export type ConversationOperations = Pick<
  OpenCodeTransport,
  | 'sessionState'
  | 'modelUsageFacts'
  | 'compactSession'
  | 'listMessages'
  | 'getMessage'
  | 'interrupt'
  | 'getTodos'
  | 'listQuestions'
  | 'replyToQuestion'
  | 'rejectQuestion'
>;
/**
 * Takes the parameter from the engine's own signature, so a change there shows up here as a type
 * error.
 */
type Input<Name extends keyof ConversationOperations> = Parameters<ConversationOperations[Name]>[0];

/** The plan chats of one account and organization. They have the engine's operations and events. */
export class PlanTransport implements ConversationOperations {
  readonly #context: PlanContext;

  constructor(options: PlanTransportOptions) {
    this.#context = new PlanContext(options);
  }

  subscribe(listener: Listener<TransportEvent>): () => void {
    return this.#context.events.add(listener);
  }

  get titles(): PlaceholderTitles {
    return this.#context.titles;
  }

  async owns(sessionId: string): Promise<boolean> {
    return (await this.#context.records.get(sessionId)) !== null;
  }

  /**
   * Null stands for a chat that is not rewound and also for one that has no record here; owns
   * tells the two apart.
   */
  async revertedMessageId(sessionId: string): Promise<string | null> {
    return (await this.#context.records.get(sessionId))?.revertedMessageId ?? null;
  }

  /** Whether the chat's plan can run here. When it cannot, the member is asked to connect it again. */
  async checkAvailable(sessionId: string): Promise<boolean> {
    const { records, options } = this.#context;
    const providerId = (await records.get(sessionId))?.providerId ?? '';
    if (options.planAvailable(providerId)) return true;
    // A recheck is not asked for here, since planAvailable has just answered. A turn that fails
    // for its sign-in or a missing tool asks with true.
    options.onPlanNotReady({ providerId, sessionId, recheck: false });
    return false;
  }

  /** The engine does not know where a plan chat is rewound to. Never rejects. */
  async patchSession(session: TransportSession): Promise<TransportSession> {
    // A failed read counts as no record, and the session then passes through unchanged.
    const record = await this.#context.records.get(session.id).catch(() => null);
    return record ? { ...session, revertedMessageId: record.revertedMessageId } : session;
  }

  async publishSession(unpatched: TransportSession): Promise<TransportSession> {
    // Patching comes first, so the event and the returned session name the same rewind point.
    const session = await this.patchSession(unpatched);
    this.#context.emit({ type: 'session.upserted', session });
    return session;
  }

  async sendPrompt(prompt: TransportPrompt) {
    return project(await admitPrompt(this.#context, prompt));
  }

  async sessionState(sessionId: string) {
    const { work, liveChildren } = this.#context;
    // Either is enough: a turn that work knows for this chat, or an entry in liveChildren.
    return work.turn(sessionId) || liveChildren.has(sessionId) ? 'running' : 'idle';
  }

  /** Does not wait for the turn to end. */
  async interrupt({ sessionId }: Input<'interrupt'>) {
    // Only signals the turn. It still saves what was streamed and then announces its end.
    this.#context.work.abort(sessionId);
  }

  /**
   * Pages backwards, with the oldest message of a page first. With ten messages, a limit of 3 and
   * beforeMessageId at index 5, it returns indexes 2 to 4.
   */
  async listMessages({ sessionId, limit, beforeMessageId }: Input<'listMessages'>) {
    const messages = (await this.#context.records.settled(sessionId))?.messages ?? [];
    const before = messages.findIndex(({ id }) => id === beforeMessageId);
    // An unknown or absent id gives -1 and so the newest page. An id at index 0 gives an empty
    // page, which ends the paging.
    const end = before < 0 ? messages.length : before;
    return messages.slice(Math.max(end - limit, 0), end).map(project);
  }

  async getMessage({ sessionId, messageId }: Input<'getMessage'>) {
    const record = await this.#context.records.settled(sessionId);
    const message = record?.messages.find(({ id }) => id === messageId);
    // The same failure covers a chat without a record and a message that is not in it.
    if (!message) throw new OpenCodeTransportError('not_found');
    return project(message);
  }

  async getTodos({ sessionId }: Input<'getTodos'>) {
    return (await this.#context.records.get(sessionId))?.todos ?? [];
  }

  async listQuestions({ sessionId }: Input<'listQuestions'>) {
    return this.#context.questions.list(sessionId);
  }

  async replyToQuestion({ sessionId, questionId, answers }: Input<'replyToQuestion'>) {
    // The result is passed on: it is false when the question does not belong to the chat that is
    // named.
    return this.#context.questions.settle(sessionId, questionId, answers);
  }

  async rejectQuestion({ sessionId, questionId }: Input<'rejectQuestion'>) {
    // Null in place of the answers marks the rejection.
    this.#context.questions.settle(sessionId, questionId, null);
  }

  modelOptions(): HarnessModelOptions[] {
    // The filter has to come before the mapping, because planCliForProvider and the EFFORTS lookup
    // work on plan providers only.
    return this.#context.options
      .planModels()
      .filter(({ providerKey }) => isPlanProviderKey(providerKey))
      .map(({ id: modelId, providerKey }) => {
        const variants = EFFORTS[planCliForProvider(providerKey)];
        return HarnessModelOptionsSchema.parse({ modelId, providerKey, variants });
      });
  }

  async modelUsageFacts({ sessionId }: Input<'modelUsageFacts'>) {
    const record = await this.#context.records.get(sessionId);
    if (!record) return [];
    const { providerId, contextWindow: contextLimitTokens, messages } = record;
    // Only replies name a model that was really used. The Set below keeps each once, in the order
    // of first use, and they share the one context window that the record holds.
    const modelIds = messages.flatMap(({ role, modelId }) =>
      role === 'assistant' && modelId ? [modelId] : [],
    );
    return Array.from(new Set(modelIds), (modelId) => ({
      providerId,
      modelId,
      contextLimitTokens,
      costs: [],
    }));
  }

  compactSession({ sessionId }: Input<'compactSession'>) {
    return startCompaction(this.#context, sessionId);
  }

  revert(sessionId: string, messageId: string): Promise<void> {
    // A turn that runs is cancelled and a prompt that waits is refused with a conflict, so neither
    // can write onto the messages that the rewind changes.
    return this.#context.work.change(sessionId, () => revert(this.#context, sessionId, messageId));
  }

  unrevert(sessionId: string): Promise<void> {
    return this.#context.work.change(sessionId, () => unrevert(this.#context, sessionId));
  }

  fork(sourceId: string, targetId: string, messageId: string | null): Promise<void> {
    // Unlike the rewinds, this is not wrapped in work.change here.
    return fork(this.#context, sourceId, targetId, messageId);
  }

  deleteChat(sessionId: string): Promise<void> {
    // Goes through work.change so that a running turn does not write its reply to a record that is
    // being deleted.
    return this.#context.work.change(sessionId, () => this.#context.records.delete(sessionId));
  }

  /** Stops all work and drops the prompts that wait. What does not end in time finishes on its own. */
  async dispose(): Promise<void> {
    const { work, options } = this.#context;
    await settlesWithin(work.stopAll(), DISPOSE_WAIT_MS, options.scheduler);
  }
}
