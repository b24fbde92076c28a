// An adapter over an engine that does only what the test makes it do, for orders of events that a real one rarely shows.
import { EventEmitter, on } from 'node:events';
import { setImmediate } from 'node:timers/promises';
import { onTestFinished } from 'vitest';
import type { PersistentApprovalGrant } from '../../contracts/agents/approval-requests.ts';
import { HarnessSessionBindingSchema, type HarnessSessionBinding } from '../../contracts/harness/bindings.ts';
import type { HarnessEvent } from '../../contracts/harness/events.ts';
import { OpenCodeTransportError } from '../../contracts/harness/failures.ts';
import { OpenCodeHarnessAdapter } from '../adapter.ts';
import type {
  OpenCodeTransport,
  TransportMessage,
  TransportPrompt,
  TransportQuestion,
  TransportRunState,
  TransportSession,
  TransportStreamEvent,
} from '../engine-transport.ts';
import type { OpenCodeHarnessAdapterOptions } from '../ports.ts';
import { CHAT, memoryState, MODEL, ORGANIZATION, unused } from './memory-state.ts';

const START_MS = Date.UTC(2026, 0, 1);

/**
 * A test builds one of these inside a running test, changes its fields to decide what the
 * transport answers, and passes events to `emit`. The adapter's output collects in `events`,
 * `failures`, `bindings` and `grants`. The field initializers run from top to bottom, and several
 * of them read fields above them, so their order matters.
 */
export class ScriptedChat {
  readonly events: HarnessEvent[] = [];
  readonly failures: string[] = [];
  readonly bindings = new Map<string, HarnessSessionBinding>();
  readonly messages = new Map<string, TransportMessage>();
  readonly prompts: TransportPrompt[] = [];
  readonly grants: PersistentApprovalGrant[] = [];
  /**
   * Private methods exist before field initializers run, so this call works here. The functions it
   * returns look up `runState`, `questions` and `#stream` at the time of each call, which is why a
   * test can change those fields later.
   */
  readonly transport: OpenCodeTransport = this.#transport();
  /**
   * Needs `bindings`, `grants` and `transport` to be set already, because `#options` reads them at
   * once.
   */
  readonly options = this.#options();
  adapter = new OpenCodeHarnessAdapter(this.options);
  runState: TransportRunState = 'idle';
  questions: TransportQuestion[] = [];
  /**
   * One counter serves the clock, the message times and the generated session ids. Each use adds a
   * millisecond first, so two readings of the clock do not tie and sorting by time stays
   * predictable.
   */
  nowMs = START_MS;
  readonly #stream = new EventEmitter();
  /**
   * Stands below `#stream` so that a subscription which opens the transport's events straight away
   * finds the emitter.
   */
  #unsubscribe = this.adapter.subscribe((event) => this.events.push(event));

  constructor() {
    this.bind(CHAT.sessionId);
    // The arrow function looks up `#unsubscribe` when the test ends, so after a `restart` it is
    // the newest adapter that gets released.
    onTestFinished(() => this.#unsubscribe());
  }

  get binding(): HarnessSessionBinding {
    // The constructor binds this session, which is what the non-null assertion relies on.
    return this.bindings.get(CHAT.sessionId)!;
  }

  bind(sessionId: string, fields: object = {}): void {
    const createdAt = new Date(START_MS).toISOString();
    const empty = { taskId: null, workspaceHandleId: null, parentSessionId: null, revertedMessageId: null };
    const times = { createdAt, updatedAt: createdAt, lastUsedAt: null, archivedAt: null };
    const resting = { title: 'Chat', state: 'idle', lifecycle: 'active', hasMessages: false };
    const binding = { sessionId, organizationId: ORGANIZATION, ...empty, ...times, ...resting, ...fields };
    // `fields` is spread last, so it can replace any default, and the schema then throws on a
    // binding that would not be valid. For example, `{ hasMessages: true }` changes that field and
    // leaves the rest at rest.
    this.bindings.set(sessionId, HarnessSessionBindingSchema.parse(binding));
  }

  /** The next engine generation: it has the stored state and messages, and no memory of runs or questions. */
  async restart(): Promise<void> {
    // The old adapter is released first. Otherwise both would hear the next event and push their
    // results into the same `events` array.
    this.#unsubscribe();
    this.runState = 'idle';
    this.questions = [];
    this.events.length = 0;
    // The same options object is passed on, so the new adapter shares the transport, the clock and
    // the stored records with the old one.
    this.adapter = new OpenCodeHarnessAdapter(this.options);
    this.#unsubscribe = this.adapter.subscribe((event) => this.events.push(event));
    await this.emit({ type: 'stream.connected', reconnected: false });
  }

  /** Resolves when the adapter has done all that they cause, its flush included. */
  async emit(...events: readonly TransportStreamEvent[]): Promise<void> {
    for (const event of events) this.#stream.emit('event', event);
    // This immediate is queued before the adapter has handled the events, so it can fire ahead of
    // the flush that they schedule. The second one belongs to the next turn of the event loop, by
    // which time that flush has run.
    await setImmediate();
    await setImmediate();
  }

  /** Stores a message, or a change of it, and returns the event that says so. */
  message(id: string, fields: Partial<TransportMessage> = {}): TransportStreamEvent {
    const parentMessageId = fields.parentMessageId ?? null;
    // Defaults come first, then the stored message, then `fields`. An answer created with a parent
    // gets the role `assistant` and the finish reason `stop`, and a later change that leaves the
    // parent out keeps both, because the stored values cover the defaults.
    const message: TransportMessage = {
      id,
      sessionId: CHAT.sessionId,
      parentMessageId,
      role: parentMessageId ? 'assistant' : 'user',
      parts: [],
      state: 'complete',
      agentName: 'build',
      providerId: 'gateway',
      modelId: MODEL,
      createdAtMs: ++this.nowMs,
      completedAtMs: this.nowMs,
      finishReason: parentMessageId && 'stop',
      tokens: null,
      error: null,
      summary: false,
      ...this.messages.get(id),
      ...fields,
    };
    // Storing under a known id keeps its place in the map, so `listMessages` goes by first
    // appearance, not by last change.
    this.messages.set(id, message);
    return { type: 'message.upserted', message };
  }

  state(state: TransportRunState): TransportStreamEvent {
    // The transport reports the new state from here on, even if the test emits the returned event
    // later or not at all.
    this.runState = state;
    return { type: 'session.state', sessionId: CHAT.sessionId, state };
  }

  session(fields: Partial<TransportSession> = {}): TransportSession {
    const times = { createdAtMs: START_MS, updatedAtMs: this.nowMs, archivedAtMs: null };
    return {
      id: CHAT.sessionId,
      parentId: null,
      title: 'Chat',
      revertedMessageId: null,
      ...times,
      ...fields,
    };
  }

  of<Kind extends HarnessEvent['kind']>(kind: Kind) {
    return this.events.filter((event): event is Extract<HarnessEvent, { kind: Kind }> => event.kind === kind);
  }

  /** Each announced end as "status prompt". */
  get ends(): string[] {
    return this.of('execution.finished').map(
      ({ status, promptMessageId = '-' }) => `${status} ${promptMessageId}`,
    );
  }

  #transport(): OpenCodeTransport {
    const stored = (id: string) => {
      const message = this.messages.get(id);
      return message ? Promise.resolve(message) : Promise.reject(new OpenCodeTransportError('not_found'));
    };
    const read = async function* (stream: EventEmitter, signal: AbortSignal) {
      // `on` queues the events that arrive while the reader is busy and yields each one as an
      // array of arguments. Listening starts with the first read, so an event emitted before that
      // is lost.
      for await (const [event] of on(stream, 'event', { signal })) yield event as TransportStreamEvent;
    };
    return {
      events: (signal) => read(this.#stream, signal),
      sessionState: async () => this.runState,
      listQuestions: async () => this.questions,
      listMessages: async ({ limit }) => [...this.messages.values()].slice(-limit),
      getMessage: ({ messageId }) => stored(messageId),
      modelUsageFacts: async () => [],
      sendPrompt: (prompt) => {
        // The count is taken before the push, so a first prompt without an id becomes `msg_1`.
        const id = prompt.messageId ?? `msg_${this.prompts.length + 1}`;
        const times = { startedAtMs: null, completedAtMs: null };
        this.prompts.push(prompt);
        // The event that `message` returns is dropped here. A test that wants the adapter to hear
        // of the prompt has to emit one.
        this.message(id, {
          parts: [
            { type: 'text', id: 'prt_1', text: prompt.text, synthetic: false, ignored: false, ...times },
          ],
        });
        return stored(id);
      },
      createSession: async ({ sessionId = `ses_${++this.nowMs}`, title }) =>
        this.session({ id: sessionId, title: title ?? 'New session - 2026-01-01T00:00:00.000Z' }),
      readSession: async (id) => this.session({ id }),
      interrupt: async () => undefined,
      deleteSession: async () => undefined,
      compactSession: async () => undefined,
      rejectQuestion: async () => undefined,
      // Tells whether the question is listed, and leaves it in the list.
      replyToQuestion: async ({ questionId }) => this.questions.some(({ id }) => id === questionId),
      replyToApproval: unused,
      health: unused,
      modelOptions: unused,
      renameSession: unused,
      setSessionLifecycle: unused,
      forkSession: unused,
      revertSession: unused,
      unrevertSession: unused,
      getTodos: unused,
    };
  }

  #options(): OpenCodeHarnessAdapterOptions {
    return {
      ...memoryState(this.bindings, this.grants),
      transport: this.transport,
      clock: { now: () => new Date(++this.nowMs).toISOString() },
      eventScheduler: {
        schedule: (flush) => {
          // The global function is used because it returns a handle that `clearImmediate` can
          // cancel. The imported one returns a promise.
          const timer = globalThis.setImmediate(flush);
          return () => clearImmediate(timer);
        },
      },
      onFailure: (operation) => this.failures.push(operation),
    };
  }
}
