/*
 * Carries out the harness's transport operations on one engine connection, converting engine
 * records to transport records on the way out. Most session operations find a client for the
 * session's folder, do their work there, and have failures reported and converted by a shared
 * wrapper. Answers to questions and approvals, and interrupts, also wait in a queue per session
 * and run under a deadline. Prompts and the event stream are handed to helpers that share the same
 * engine client and failure reports.
 */
import type { EngineSession } from '../../contracts/engine/parts.ts';
import { OpenCodeInterruptCleanupError, type FailureObserver } from '../../contracts/harness/failures.ts';
import { KeyedQueue } from '../../support/serial-queue.ts';
import type { OpenCodeTransport, TransportPrompt, TransportSession } from '../engine-transport.ts';
import {
  projectOpenCodeApproval,
  projectOpenCodeQuestion,
  projectOpenCodeSession,
  projectOpenCodeTodos,
} from '../projection/engine-records.ts';
import {
  EngineClient,
  engineConnectionSchema,
  transportError,
  withEngineDeadline,
  type EngineConnection,
} from './engine-client.ts';
import { streamEngineEvents, type SubscribeEventReconnect } from './event-stream.ts';
import { FailureReports } from './failure-reports.ts';
import {
  answerApproval,
  answerQuestion,
  dismissAllQuestions,
  dismissQuestion,
  pendingOf,
  type Interaction,
} from './interactions.ts';
import { modelOptions, modelUsageFacts } from './models.ts';
import { PromptSender, type PromptObservers } from './prompts.ts';
import {
  createSession,
  cursorBefore,
  forkBoundary,
  messageInfo,
  releaseLocation,
  runState,
} from './sessions.ts';

const RECOVERABLE_PAGE_SIZE = 100;
const SdkTransportOptionsSchema = engineConnectionSchema('[::1]');

export interface SdkTransportOptions extends EngineConnection, PromptObservers {
  readonly onFailure?: FailureObserver | undefined;
  /** The listener drops the event stream's connection and makes a new one. */
  readonly subscribeEventReconnect?: SubscribeEventReconnect | undefined;
}

/**
 * Required makes the optional operations of the contract mandatory, so leaving one out of the
 * class below is a type error.
 */
type Transport = Required<OpenCodeTransport>;
/**
 * Takes an operation's first parameter type from the contract, so the signatures below follow it.
 */
type Input<Operation extends keyof Transport> = Parameters<Transport[Operation]>[0];

/** Throws when the connection is not a loopback engine's. Contacts nothing. */
export function createOpenCodeSdkTransport(options: SdkTransportOptions): Transport {
  return new SdkOpenCodeTransport(options);
}

class SdkOpenCodeTransport implements Transport {
  readonly #engine: EngineClient;
  readonly #reports: FailureReports;
  readonly #prompts: PromptSender;
  readonly #subscribeReconnect: SubscribeEventReconnect | undefined;
  /**
   * Keyed by session id: interactions of one session wait for each other, while different sessions
   * have separate keys.
   */
  readonly #interactions = new KeyedQueue();

  constructor(options: SdkTransportOptions) {
    // The observers are taken out first, leaving only the connection settings for the schema.
    const { onFailure, onPromptFailure, onPromptTiming, monotonic, subscribeEventReconnect, ...connection } =
      options;
    this.#engine = new EngineClient(SdkTransportOptionsSchema.parse(connection));
    this.#reports = new FailureReports(onFailure);
    // The sender gets the same reports object as this class, so prompt failures reach the same
    // observer.
    this.#prompts = new PromptSender(this.#engine, this.#reports, {
      onPromptFailure,
      onPromptTiming,
      monotonic,
    });
    this.#subscribeReconnect = subscribeEventReconnect;
  }

  sessionState(sessionID: string) {
    return this.#inFolder('sessionState', sessionID, (client) => runState(client, sessionID));
  }

  /**
   * Asks the engine client directly, since no session is given; the usage facts below are read in
   * a session's folder instead.
   */
  modelOptions() {
    return this.#observed('modelOptions', async () =>
      modelOptions(await this.#engine.read('provider.list', {})),
    );
  }

  modelUsageFacts({ sessionId }: Input<'modelUsageFacts'>) {
    return this.#inFolder('modelUsageFacts', sessionId, async (client) =>
      modelUsageFacts(await client.read('provider.list', {})),
    );
  }

  readSession(sessionID: string) {
    return this.#observed('readSession', async () =>
      projectOpenCodeSession(await this.#engine.read('session.get', { sessionID })),
    );
  }

  health() {
    return this.#observed('health', async () => {
      const { healthy } = await this.#engine.call('health', {});
      // An unhealthy answer is reported yet still resolves to false. Only a health call that fails
      // rejects.
      if (!healthy)
        this.#reports.report('health', {
          code: 'unhealthy',
          message: 'OpenCode health check reported unhealthy.',
        });
      return healthy;
    });
  }

  createSession(input: Input<'createSession'>) {
    return this.#observed('createSession', async () =>
      projectOpenCodeSession(await createSession(this.#engine, input)),
    );
  }

  renameSession({ sessionId: sessionID, title }: Input<'renameSession'>) {
    return this.#change('renameSession', sessionID, (client) =>
      client.call('session.update', { sessionID, title }),
    );
  }

  setSessionLifecycle({ sessionId: sessionID, archivedAtMs }: Input<'setSessionLifecycle'>) {
    // A null time is sent as undefined, which is how a session that is not archived is expressed
    // here.
    return this.#change('setSessionLifecycle', sessionID, (client) =>
      client.call('session.update', { sessionID, time: { archived: archivedAtMs ?? undefined } }),
    );
  }

  deleteSession({ sessionId: sessionID, releaseLocation: release }: Input<'deleteSession'>) {
    return this.#inFolder('deleteSession', sessionID, async (client) => {
      // Deletion comes first, and its failure stops the release from being tried.
      await client.call('session.delete', { sessionID });
      // The session is gone; a failure here only leaves its folder loaded.
      if (release)
        await releaseLocation(client).catch((error: unknown) =>
          this.#reports.report('releaseLocation', error),
        );
    });
  }

  forkSession({ sessionId: sessionID, messageId, title }: Input<'forkSession'>) {
    return this.#change('forkSession', sessionID, async (client) => {
      // A null message id forks without a boundary. Otherwise the boundary is worked out from the
      // given message, and it is that result which goes to the engine, not the caller's id.
      const messageID = messageId === null ? undefined : await forkBoundary(client, sessionID, messageId);
      const fork = await client.call('session.fork', { sessionID, messageID });
      // The title is set by a second call on the new session's id, and the record returned comes
      // from this update, not from the fork.
      return client.call('session.update', { sessionID: fork.id, title });
    });
  }

  revertSession({ sessionId: sessionID, messageId: messageID, partId }: Input<'revertSession'>) {
    // A null part id is sent as undefined, so the revert then names the message alone.
    return this.#change('revertSession', sessionID, (client) =>
      client.call('session.revert', { sessionID, messageID, partID: partId ?? undefined }),
    );
  }

  unrevertSession({ sessionId: sessionID }: Input<'unrevertSession'>) {
    return this.#change('unrevertSession', sessionID, (client) =>
      client.call('session.unrevert', { sessionID }),
    );
  }

  compactSession({ sessionId: sessionID }: Input<'compactSession'>) {
    // The summary's answer is dropped; the operation resolves without a value.
    return this.#inFolder('compactSession', sessionID, async (client) => {
      await client.call('session.summarize', { sessionID, auto: false });
    });
  }

  listMessages({ sessionId: sessionID, limit, beforeMessageId }: Input<'listMessages'>) {
    return this.#inFolder('listMessages', sessionID, async (client) => {
      // The caller gives a message id but the listing takes a cursor, so that message is read
      // first to build one. If it cannot be read, the listing fails. With null there is no extra
      // call and no cursor.
      const before =
        beforeMessageId === null
          ? undefined
          : cursorBefore(await messageInfo(client, sessionID, beforeMessageId));
      const messages = await client.call('session.messages', { sessionID, limit, before });
      // Each message passes through the failure reports, where an assistant error not yet seen is
      // reported during listing.
      return messages.map((message) => this.#reports.observeAndProject(message));
    });
  }

  getMessage({ sessionId: sessionID, messageId: messageID }: Input<'getMessage'>) {
    return this.#inFolder('getMessage', sessionID, async (client) =>
      this.#reports.observeAndProject(await client.call('session.message', { sessionID, messageID })),
    );
  }

  sendPrompt(input: TransportPrompt) {
    // Not wrapped in the shared failure handling, because the sender reports and converts its own
    // errors; wrapping it would report them twice.
    return this.#prompts.send(input);
  }

  async interrupt({ sessionId: sessionID, messageId: messageID }: Input<'interrupt'>) {
    const cleanup = await this.#interact('interrupt', sessionID, async (interaction) => {
      const { client, signal } = interaction;
      // Reads the message within this session first. If that fails, the abort is not sent.
      await client.call('session.message', { sessionID, messageID }, signal);
      await client.call('session.abort', { sessionID }, signal);
      // Questions are dismissed after the stop. A failure is turned into a value, so it does not
      // count as a failed interrupt in the wrapper; success gives undefined.
      return dismissAllQuestions(interaction).catch((error: unknown) => ({ error }));
    });
    if (!cleanup) return;
    // The run has been aborted by this point, so the leftover failure gets its own operation name
    // and error class, which lets a caller tell it from an interrupt that never happened.
    this.#reports.report('interrupt.cleanup', cleanup.error);
    throw new OpenCodeInterruptCleanupError(transportError(cleanup.error));
  }

  getTodos({ sessionId: sessionID }: Input<'getTodos'>) {
    return this.#inFolder('getTodos', sessionID, async (client) =>
      projectOpenCodeTodos(await client.call('session.todo', { sessionID })),
    );
  }

  listQuestions({ sessionId }: Input<'listQuestions'>) {
    // More than 100 pending questions for this session fail the listing with 'conflict'.
    return this.#inFolder('listQuestions', sessionId, async (client) =>
      pendingOf(await client.read('question.list', {}), sessionId).map((question) =>
        projectOpenCodeQuestion(question, Date.now()),
      ),
    );
  }

  replyToQuestion({ sessionId, questionId, answers }: Input<'replyToQuestion'>) {
    // Resolves to false when the question is gone, whether it was missing from the list or
    // disappeared before the reply.
    return this.#interact('replyToQuestion', sessionId, (interaction) =>
      answerQuestion(interaction, questionId, answers),
    );
  }

  rejectQuestion({ sessionId, questionId }: Input<'rejectQuestion'>) {
    return this.#interact('rejectQuestion', sessionId, (interaction) =>
      dismissQuestion(interaction, questionId),
    );
  }

  replyToApproval({ sessionId, approvalId, reply }: Input<'replyToApproval'>) {
    return this.#interact('replyToApproval', sessionId, (interaction) =>
      answerApproval(interaction, approvalId, reply),
    );
  }

  async listPendingApprovals(sessionId: string) {
    // Works outside the shared wrapper, so a failure is neither reported nor converted by this
    // class.
    const client = await this.#engine.ofSession(sessionId);
    const requests = pendingOf(await client.read('permission.list', {}), sessionId);
    return requests.map((request) => projectOpenCodeApproval(request, Date.now()));
  }

  async listRecoverableSessions(cursor: string | null, signal: AbortSignal) {
    // A null cursor asks for the first page; pages hold up to 100 sessions in ascending order.
    const page = { limit: RECOVERABLE_PAGE_SIZE, order: 'asc', cursor: cursor ?? undefined } as const;
    // The engine call listens to the deadline's own signal, with the caller's signal passed in as
    // an option. As above, failures here skip the shared wrapper.
    const { sessions, next } = await withEngineDeadline(
      (until) => this.#engine.call('session.list', page, until),
      { signal },
    );
    // The null comes after the spread, so it replaces any reverted message id from the projection;
    // swapping the two would let the projected value through.
    return {
      sessions: sessions.map((session) => ({
        session: { ...projectOpenCodeSession(session), revertedMessageId: null },
        location: { directory: session.directory },
      })),
      next,
    };
  }

  events(signal: AbortSignal) {
    return streamEngineEvents(this.#engine, this.#reports, signal, this.#subscribeReconnect);
  }

  /**
   * Reports the original error before converting it, so the observer sees the detail while the
   * caller gets a transport error. The await matters: without it, a rejection would pass by the
   * catch.
   */
  async #observed<Value>(operation: keyof Transport, work: () => Promise<Value>): Promise<Value> {
    try {
      return await work();
    } catch (error) {
      this.#reports.report(operation, error);
      throw transportError(error);
    }
  }

  #inFolder<Value>(
    operation: keyof Transport,
    sessionID: string,
    work: (client: EngineClient) => Promise<Value>,
  ): Promise<Value> {
    // The folder lookup runs inside the wrapper, so an unknown session is reported under the
    // operation's own name.
    return this.#observed(operation, async () => work(await this.#engine.ofSession(sessionID)));
  }

  /**
   * For operations that answer with an engine session. The projection also happens inside the
   * wrapper, so an error in it is handled like a failed call.
   */
  #change(
    operation: keyof Transport,
    sessionID: string,
    work: (client: EngineClient) => Promise<EngineSession>,
  ): Promise<TransportSession> {
    return this.#inFolder(operation, sessionID, async (client) => projectOpenCodeSession(await work(client)));
  }

  /** One after another for each session, so that a second answer finds its request gone. */
  #interact<Value>(
    operation: keyof Transport,
    sessionID: string,
    work: (interaction: Interaction) => Promise<Value>,
  ): Promise<Value> {
    // The deadline starts after the queue wait and the folder lookup, so a slow earlier
    // interaction does not use up the time of the next. One signal then covers all calls of the
    // work together, not each call separately.
    return this.#interactions.run(sessionID, () =>
      this.#inFolder(operation, sessionID, (client) =>
        withEngineDeadline((signal) => work({ client, sessionID, signal })),
      ),
    );
  }
}
