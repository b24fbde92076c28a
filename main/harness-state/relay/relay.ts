/*
 * Admits harness requests, hands them to the dispatcher, and passes the engine's events on to
 * either the windows or the runtime's own listeners. The client holds the current connection, the
 * factory builds a facade for each engine, the ledger follows runs, and one set of pending
 * operations tells a shutdown what is still going on. Nothing is served before start. Shutdown has
 * two steps: beginShutdown refuses new work and waits, then dispose aborts whoever still waits and
 * clears the listeners. After dispose the relay cannot be started again.
 */
import {
  ToolApprovalProtocolRequestSchema,
  ToolApprovalWaitRequestSchema,
  type ToolApprovalWaitRequest,
} from '../../contracts/agents/approval-requests.ts';
import type { HarnessEvent } from '../../contracts/harness/events.ts';
import { HarnessSessionIdSchema } from '../../contracts/harness/identifiers.ts';
import { ipcFailure } from '../../contracts/ipc/envelope.ts';
import type { ProductHarnessRelayOperation } from '../../contracts/ipc/harness-relay-operations.ts';
import {
  productHarnessRelayResponse,
  ProductHarnessRelayRequestSchema,
  type ProductHarnessRelayResponse,
} from '../../contracts/ipc/harness-relay.ts';
import type { ProviderId } from '../../contracts/ipc/model-providers.ts';
import { ListenerSet, type Listener } from '../../contracts/values/listeners.ts';
import type { OpenCodeHarnessAdapter as Adapter } from '../../harness/adapter.ts';
import { PendingOperations } from '../../support/pending-operations.ts';
import { emitOperationDiagnostic } from '../../support/request-diagnostics.ts';
import { anySignal, raceSignal } from '../../support/wait.ts';
import { isSameId } from '../active-access.ts';
import { MainHarnessClient, type HarnessConnection } from '../client/client.ts';
import { harnessEventSessionId } from '../client/events.ts';
import { ProviderAccounts } from '../client/provider-accounts.ts';
import { dispatchProductHarnessRequest, isLocal, RETRIED_OPERATIONS } from './dispatch.ts';
import { FacadeFactory, type FacadeSources } from './facade-factory.ts';
import { ProductWindowHarnessRelayError } from './failures.ts';
import type { SessionCreation, UsageQuotas } from './operations.ts';
import { RunLedger } from './run-ledger.ts';

/**
 * Counts callers that still wait for an answer: with 32 waiting, the next is refused as
 * rate-limited.
 */
const MAX_REQUESTS_IN_FLIGHT = 32;

type Operations = ReadonlySet<ProductHarnessRelayOperation>;
/**
 * Operations that can set a run going or let one continue. They are started through the ledger, so
 * it knows of the request before the engine reports anything.
 */
const EXECUTING: Operations = new Set([
  'messages.send',
  'sessions.compact',
  'questions.respond',
  'questions.reject',
]);
/**
 * Refused once a shutdown has begun. Answers to questions are absent here though they execute, so
 * a run that waits for one can still come to its end while the shutdown waits for it.
 */
const CREATING: Operations = new Set([
  'messages.send',
  'sessions.create',
  'sessions.fork',
  'sessions.compact',
]);

interface RelayOptions extends FacadeSources {
  readonly quotas: UsageQuotas;
  readonly bringBackEngine: () => void;
  readonly openAuthorizationUrl: (providerId: ProviderId, address: string) => Promise<void>;
}

/**
 * The first argument of an adapter method. The never in the constraint lets methods with any input
 * type match.
 */
type Input<Method extends (input: never, signal: AbortSignal) => unknown> = Parameters<Method>[0];

const notReady = () => new ProductWindowHarnessRelayError('not-ready');

/** Every harness operation of this process passes here, whichever engine generation runs. */
export class ProductWindowHarnessRelay {
  readonly #options: RelayOptions;
  /**
   * Aborted once, by dispose, with not-ready as its reason. Waits joined to it through #whileAlive
   * then end with that error.
   */
  readonly #lifetime = new AbortController();
  /** Requests, calls to local state and runs: all that a shutdown waits for. */
  readonly #work = new PendingOperations();
  /**
   * Fields are set up from top to bottom, so this must stay below #work, which the ledger shares.
   */
  readonly #ledger = new RunLedger(this.#work);
  /**
   * Holds an id from admission until the caller has its answer or gives up. Its size is the count
   * behind the limit, and membership bars a second request with the same id.
   */
  readonly #requestIds = new Set<string>();
  readonly #listeners = new ListenerSet<HarnessEvent>();
  readonly #internalListeners = new ListenerSet<HarnessEvent>();
  readonly #factory: FacadeFactory;
  readonly #client: MainHarnessClient;
  readonly #providers: ProviderAccounts;
  /** The runtime's own chats that are in use. They outlive the engine that made them. */
  readonly #internalSessions = new Set<string>();
  /** Knows such a chat from its first event on, before its creation has returned. */
  #internalFacade: Adapter | null = null;
  #isStarted = false;
  #isClosing = false;

  constructor(options: RelayOptions) {
    this.#options = options;
    // The options double as the factory's sources. The closing flag goes in as a function because
    // it changes after this point, and failure records must show its value at the time.
    this.#factory = new FacadeFactory(options, this.#work, () => this.#isClosing);
    this.#client = new MainHarnessClient({
      runtime: options.runtime,
      bringBackEngine: options.bringBackEngine,
      createFacade: (bootstrap) => this.#factory.facade(bootstrap),
      onEvent: (event, connection) => this.#handleEvent(event, connection),
      // No more events come from an engine that is lost, so its runs are dropped from the ledger
      // here instead of waiting for their end.
      onEngineLost: () => this.#ledger.clear(),
    });
    this.#providers = new ProviderAccounts({
      client: this.#client,
      createAuthClient: (bootstrap) => this.#factory.providerAuthClient(bootstrap),
      openAuthorizationUrl: options.openAuthorizationUrl,
    });
  }

  start(): void {
    // The lifetime cannot be renewed, so a start after dispose does nothing.
    if (this.#lifetime.signal.aborted) return;
    this.#isStarted = true;
    this.#client.start();
  }

  /** A caller that gives up gets its signal's reason; the operation itself goes on. */
  async invoke(
    value: unknown,
    signal?: AbortSignal,
    creation?: SessionCreation,
  ): Promise<ProductHarnessRelayResponse> {
    if (!this.#isStarted) throw notReady();
    const request = ProductHarnessRelayRequestSchema.parse(value);
    const { operation, requestId } = request;
    // A changed policy restarts the engine, often just as the member begins a chat to try what is new.
    if (operation === 'sessions.create' && !this.#client.current) {
      // Waiting stands before the shutdown check below, so a shutdown that began in the meantime
      // is still noticed.
      await raceSignal(this.#client.whileEngineReturns(), signal);
    }
    if (this.#isClosing && CREATING.has(operation)) {
      return productHarnessRelayResponse(
        request,
        ipcFailure('harness-unavailable', 'The desktop is shutting down.'),
      );
    }
    // No await lies between this check and the add below, so two requests with the same id cannot
    // both get through.
    if (this.#requestIds.size >= MAX_REQUESTS_IN_FLIGHT || this.#requestIds.has(requestId)) {
      throw new ProductWindowHarnessRelayError('rate-limited');
    }
    // A caller that gave up during the wait above starts nothing.
    signal?.throwIfAborted();
    const { runtime, application, quotas } = this.#options;
    // Taken before the dispatch, to be compared with the runtime's value when the answer is in.
    const { generation } = runtime;
    const context = { application, quotas, providers: this.#providers, creation };
    const dispatch = () => dispatchProductHarnessRequest(this.#client, context, request);
    this.#requestIds.add(requestId);
    try {
      // The work itself is tracked, not the caller's wait. If the race below ends early, the
      // operation goes on and a shutdown still waits for it.
      const running = this.#work.track(EXECUTING.has(operation) ? this.#ledger.during(dispatch) : dispatch());
      const result = await raceSignal(running, this.#whileAlive(signal));
      // An answer from a replaced engine is withheld even if it succeeded. If the generation goes
      // from 4 to 5 during sessions.list, the caller gets runtime-rotated. The retried operations
      // already deal with a change in the dispatcher, and the local ones do not depend on an
      // engine, so these keep their result.
      const isRotated =
        runtime.generation !== generation && !RETRIED_OPERATIONS.has(operation) && !isLocal(operation);
      return productHarnessRelayResponse(
        request,
        isRotated ? ipcFailure('runtime-rotated', 'The governed runtime changed.') : result,
      );
    } finally {
      // Runs on success, on failure and when the caller gives up, so an id cannot stay taken.
      this.#requestIds.delete(requestId);
    }
  }

  subscribe(listener: Listener<HarnessEvent>): () => void {
    return this.#listeners.add(listener);
  }

  /** The events of the runtime's own chats, which no window ever sees. */
  subscribeInternal(listener: Listener<HarnessEvent>): () => void {
    return this.#internalListeners.add(listener);
  }

  subscribeIdle(listener: () => void): () => void {
    return this.#ledger.idle.add(listener);
  }

  hasActiveWork(admittingPrompt = false): boolean {
    return this.#ledger.hasActiveWork(admittingPrompt);
  }

  hasRunningWork(): boolean {
    return this.#ledger.hasRunningWork();
  }

  async createInternalSession(input: Input<Adapter['createInternalSession']>) {
    // #internal notes the facade before the call begins. Events that arrive before the id is
    // returned are therefore already recognised as internal.
    const sessionId = await this.#internal(input.organizationId).createInternalSession(input);
    this.#internalSessions.add(sessionId);
    return sessionId;
  }

  /** False for one that an earlier process left behind. */
  isInternalSessionInUse(sessionId: string): boolean {
    // The set covers chats whose creation has returned, also after an engine change. The maker
    // covers those still being created, and is asked only while it is the current facade. With no
    // maker yet the comparison fails, even when there is no connection.
    const maker = this.#internalFacade;
    return (
      this.#internalSessions.has(sessionId) ||
      (maker === this.#client.current?.facade && Boolean(maker?.isInternalSession(sessionId)))
    );
  }

  async deleteInternalSession(organizationId: string, sessionId: string): Promise<void> {
    try {
      // The id is dropped even if the engine is gone or refuses, since the chat is no longer in
      // use either way. The error still reaches the caller.
      await this.#internal(organizationId).deleteInternalSession(HarnessSessionIdSchema.parse(sessionId));
    } finally {
      this.#internalSessions.delete(sessionId);
    }
  }

  async observeLocalSearchProgress(
    organizationId: string,
    input: Input<Adapter['observeLocalSearchProgress']>,
    signal: AbortSignal,
  ): Promise<void> {
    await this.#facade(organizationId, signal).observeLocalSearchProgress(input, this.#whileAlive(signal));
  }

  async observeSubagentChat(
    organizationId: string,
    input: Input<Adapter['observeSubagentChat']>,
    signal: AbortSignal,
  ): Promise<void> {
    await this.#facade(organizationId, signal).observeSubagentChat(input, this.#whileAlive(signal));
  }

  async browserRunContext(organizationId: string, sessionId: string, signal: AbortSignal) {
    const facade = this.#facade(organizationId, signal);
    const run = await facade.browserRunContext(sessionId, this.#whileAlive(signal));
    // The engine may have been replaced during the wait. A context from the old facade would
    // describe a run the current engine does not have.
    if (this.#client.current?.facade !== facade) throw notReady();
    return run;
  }

  /** A step of the approval protocol only watches: its card outlives the caller's signal. A plain wait does not. */
  async askToolApproval(organizationId: string, input: unknown, signal: AbortSignal) {
    // A failed parse leaves step undefined, and the input is then read as a plain wait. Input that
    // fits neither form is rejected by the second parse.
    const { data: step } = ToolApprovalProtocolRequestSchema.safeParse(input);
    if (step)
      return this.#facade(organizationId, signal).observeToolApproval(step, signal, this.#lifetime.signal);
    return this.awaitToolApproval(organizationId, ToolApprovalWaitRequestSchema.parse(input), signal);
  }

  async awaitToolApproval(organizationId: string, wait: ToolApprovalWaitRequest, signal: AbortSignal) {
    return this.#facade(organizationId, signal).requestToolApproval(wait, this.#whileAlive(signal));
  }

  forgetRememberedApprovals(): void {
    // Without a connection there is nothing to call, and none is made for this.
    this.#client.current?.facade.forgetRememberedApprovals();
  }

  /** After sleep a stream may be dead without anybody having been told. */
  reconnectEvents(): void {
    // Before start and during a shutdown the streams are left as they are.
    if (this.#isStarted && !this.#isClosing) this.#factory.reconnects.notify();
  }

  /** Takes no new work, and returns whether what runs has ended before the signal. */
  async beginShutdown(signal: AbortSignal): Promise<boolean> {
    // Must be set before the wait. Otherwise new chats and prompts could still be admitted and
    // keep the work from running out.
    this.#isClosing = true;
    this.#ledger.close();
    // False from the drain means the signal came first. What is still pending is then recorded,
    // but not stopped: ending it is left to dispose.
    if (await this.#work.drain(signal)) return true;
    const { runtime, record } = this.#options;
    emitOperationDiagnostic(record, {
      level: 'warning',
      component: 'harness-relay',
      code: 'shutdown-drain-expired',
      attributes: {
        generation: runtime.generation,
        phase: runtime.snapshot.phase,
        pendingOperations: this.#work.count,
        pendingRequests: this.#requestIds.size,
        pendingExecutions: this.#ledger.runCount,
        pendingExecutionRequests: this.#ledger.requestCount,
      },
    });
    return false;
  }

  dispose(): void {
    this.#isStarted = false;
    // Idle listeners go before the ledger is emptied, so that emptying it cannot tell them that
    // the work is done.
    this.#ledger.idle.clear();
    this.#ledger.clear();
    // Comes before the client is disposed, so callers still waiting get not-ready and not an error
    // caused by the teardown.
    this.#lifetime.abort(notReady());
    this.#client.dispose();
    for (const listeners of [this.#listeners, this.#internalListeners, this.#factory.reconnects])
      listeners.clear();
  }

  /**
   * The generation comes from the connection that delivered the event, not from the runtime, which
   * may already have moved on.
   */
  #handleEvent(event: HarnessEvent, { bootstrap: { generation } }: HarnessConnection): void {
    if (event.kind === 'execution.finished') {
      // The report is not awaited and its failure is dropped, so listeners get the event without
      // delay in either case.
      this.#factory
        .ports(generation)
        .reportExecutionFinished(event, generation)
        .catch(() => undefined);
    }
    // The ledger comes first, so a listener that asks about active work while handling this event
    // gets an answer that already counts it.
    this.#ledger.observe(event);
    // Each event goes to exactly one of the two listener sets, and this decides which.
    const isInternal = this.isInternalSessionInUse(harnessEventSessionId(event));
    const { snapshot: quotaSnapshot } = this.#options.quotas;
    // The snapshot goes into a copy, and the received event stays as it was. Without a snapshot a
    // context event passes unchanged.
    (isInternal ? this.#internalListeners : this.#listeners).notify(
      event.kind === 'context.updated' && quotaSnapshot
        ? { ...event, usage: { ...event.usage, quotaSnapshot } }
        : event,
    );
  }

  /**
   * Gives the facade of the current connection or throws. An aborted signal is checked first, so a
   * caller that gave up gets its own reason and no connection is sought.
   */
  #facade(organizationId: string, signal?: AbortSignal): Adapter {
    signal?.throwIfAborted();
    if (!this.#isStarted) throw notReady();
    const { bootstrap, facade } = this.#client.connect();
    // An engine serves one organization. A caller that names another gets the same not-ready as if
    // there were no engine.
    if (!isSameId(bootstrap.organizationId, organizationId)) throw notReady();
    return facade;
  }

  #internal(organizationId: string): Adapter {
    // Internal chats do not pass through invoke, so they need their own check against a shutdown.
    // Deleting one goes this way too and is refused then.
    if (this.#isClosing) throw notReady();
    this.#internalFacade = this.#facade(organizationId);
    return this.#internalFacade;
  }

  /**
   * Joins the caller's signal with the relay's lifetime, so a wait ends at whichever aborts first.
   * Without a caller's signal only dispose ends it.
   */
  #whileAlive(signal: AbortSignal | undefined): AbortSignal {
    return signal ? anySignal(signal, this.#lifetime.signal) : this.#lifetime.signal;
  }
}
