/*
 * Turns sign-in changes, local data changes, engine exits and callers' requests into decisions
 * that run one after another on a single queue. What happens to the engine is settled by the
 * decisions object, which acts on the active generation; the code here settles when it is asked,
 * how long it may wait for the cloud and where a failure goes. Shutdown is final: a later start
 * throws. Code that already runs inside a queued decision must call the decisions object directly,
 * since waiting there for another queued decision would never end.
 */
import { awaitDesktopSessionValidation } from '../../cloud/session.ts';
import { scopesEqual, type LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { CatalogueFreshness, ChatCatalog, ResolvedHarnessCatalog } from '../../governance/catalogue.ts';
import { monotonicClock, systemClock } from '../../support/clock.ts';
import { systemScheduler } from '../../support/deadline.ts';
import { operationFailure } from '../../support/operation-failure.ts';
import { emitOperationDiagnostic } from '../../support/request-diagnostics.ts';
import { anySignal } from '../../support/wait.ts';
import { DesktopGovernedHarnessCoordinatorError, diagnosticFailureCode } from '../errors.ts';
import { ActiveGeneration } from './active-generation.ts';
import { DecisionQueue, RECONCILIATION, SPARE_ATTEMPT, type Background } from './decision-queue.ts';
import { DisplayCatalogue } from './display-catalogue.ts';
import { GenerationDecisions, type Readiness, type ReadinessRequest } from './decisions.ts';
import { assertAuthenticated, authenticatedScope } from './member.ts';
import type { CoordinatorOptions, GenerationServices } from './options.ts';

type Unsubscribe = () => void;

/** Keeps at most one governed engine generation in line with the member, the policy and the local data. */
export class DesktopGovernedHarnessCoordinator {
  readonly #closed = new AbortController();
  /** No two decisions ever interleave. */
  readonly #queue: DecisionQueue;
  readonly #services: GenerationServices;
  readonly #active: ActiveGeneration;
  readonly #decisions: GenerationDecisions;
  readonly #display: DisplayCatalogue;
  #subscriptions: Unsubscribe[] = [];
  #unsubscribeIdle: Unsubscribe | undefined;
  /**
   * True from the queueing of a background reconciliation until it begins, not until it ends.
   */
  #reconciliationWaits = false;

  constructor(options: CoordinatorOptions) {
    const defaults = { now: systemClock, monotonic: monotonicClock, scheduler: systemScheduler };
    // Options override the default clocks and scheduler, while lifetime comes last so that it is
    // always the signal that shutdown aborts.
    this.#services = { ...defaults, ...options, lifetime: this.#closed.signal };
    this.#queue = new DecisionQueue(this.#services);
    this.#active = new ActiveGeneration(this.#services, () => this.reconcile());
    this.#decisions = new GenerationDecisions(this.#services, this.#active);
    // The display asks for a reload from inside a queued decision, so the request is only queued
    // here and not awaited.
    this.#display = new DisplayCatalogue(this.#services, ({ organizationId }) =>
      this.#ensureReadyInBackground({ organizationId, reload: true }),
    );
  }

  start(): void {
    const { session, localData, runtime, quotas, lifetime } = this.#services;
    lifetime.throwIfAborted();
    if (this.#subscriptions.length > 0) return;
    this.#subscriptions = [
      runtime.subscribeStatus(({ phase, reasonCode }) => {
        // Status changes that decisions cause by starting the engine must not queue further
        // decisions, so only an exited sidecar counts.
        if (phase === 'degraded' && reasonCode === 'sidecar-exited') this.#scheduleReconciliation();
      }),
      session.subscribe(() => {
        const scope = authenticatedScope(this.#services);
        if (!scope || !quotas.matches(scope)) quotas.clear();
        this.#scheduleReconciliation();
      }),
      localData.subscribe(() => this.#scheduleReconciliation()),
    ];
    // Covers what the session and the local data already held before the subscriptions existed.
    this.#scheduleReconciliation();
  }

  reconcile(): Promise<void> {
    return this.#queue.run((patience) => this.#reporting(this.#decisions.reconcile(patience)));
  }

  /** Makes sure that an engine runs under the organization's policy as it is now. Asked before every prompt. */
  ensureReady(request: ReadinessRequest): Promise<Readiness> {
    return this.#makeReady(request);
  }

  async restart(): Promise<{ readonly generation: number }> {
    const { number } = await this.#queue.run((patience) =>
      this.#reporting(this.#decisions.restart(patience)),
    );
    return { generation: number };
  }

  /** Has the next model call ask for new gateway capabilities. The call that failed is never replayed. */
  recoverAfterGatewayRejection(rejected: {
    readonly organizationId: string;
    readonly generation: number;
  }): Promise<void> {
    return this.#queue.run(() => {
      const active = this.#active.current;
      // False without an active generation. The number is compared as well, so a late rejection
      // from generation 4 leaves the relay of generation 5 alone.
      const ours = active?.scope.organizationId === rejected.organizationId.toLowerCase();
      if (ours && active.number === rejected.generation) active.relay.invalidate();
    });
  }

  /** The models, connectors and skills to choose from in a chat. Queued, so that it never sees half a replacement. */
  loadChatCatalog(
    scope: LocalDataScope,
    signal?: AbortSignal,
    freshness?: CatalogueFreshness,
  ): Promise<ChatCatalog> {
    const { session } = this.#services;
    const check = () => {
      signal?.throwIfAborted();
      assertAuthenticated(this.#services, scope);
    };
    return this.#queue.run(async (patience) => {
      // Runs inside the decision under way, so it calls the decisions object and not this class's
      // reconcile, which would wait behind itself.
      const renewLease = async () => {
        if (this.#active.current?.isExpiring) await this.#decisions.reconcile(patience);
        check();
      };
      const cloud = anySignal(signal, patience.signal);
      await awaitDesktopSessionValidation(session, cloud);
      check();
      await renewLease();
      const catalog = await this.#display.load(scope, cloud, freshness);
      // Loading may have taken long enough for the lease to come due. This can also replace the
      // generation, which is why the active one is looked up only afterwards.
      await renewLease();
      const marked = await this.#display.markPendingConnectors(catalog, this.#activeFor(scope), cloud);
      check();
      return marked;
    });
  }

  /** Returns false while the organization has given the member no model; otherwise brings an engine up. */
  async prepareAiOnboarding(scope: LocalDataScope, signal?: AbortSignal): Promise<boolean> {
    // Checked again after each wait, because the member may sign out or change while the cloud or
    // the engine is awaited.
    assertAuthenticated(this.#services, scope);
    if (!(await this.#services.catalog.loadAiSetupReady(scope, signal))) return false;
    signal?.throwIfAborted();
    assertAuthenticated(this.#services, scope);
    await this.ensureReady({ organizationId: scope.organizationId });
    assertAuthenticated(this.#services, scope);
    return true;
  }

  /** What of its configuration the running engine may still use. */
  async loadExecutionCatalog(
    scope: LocalDataScope,
    signal: AbortSignal = this.#services.lifetime,
  ): Promise<ResolvedHarnessCatalog> {
    const active = this.#activeFor(scope);
    if (!active) throw new DesktopGovernedHarnessCoordinatorError('not_ready');
    return active.authority.executionCatalog(signal);
  }

  /** Tells the coordinator of running work, so that a replacement waits for its end. */
  setRuntimeActivity(
    hasActiveWork: (admittingPrompt: boolean) => boolean,
    subscribeIdle?: (listener: () => void) => Unsubscribe,
  ): void {
    this.#decisions.hasActiveWork = hasActiveWork;
    this.#unsubscribeIdle?.();
    this.#unsubscribeIdle = subscribeIdle?.(() => {
      // Idleness matters only when a replacement was put off; without one, or without a desired
      // scope, nothing is queued.
      const scope = this.#decisions.replacementDeferred && this.#decisions.desiredScope();
      if (scope) this.#ensureReadyInBackground({ organizationId: scope.organizationId });
    });
  }

  shutdown(): Promise<void> {
    if (this.#closed.signal.aborted) return this.#queue.idle();
    // Aborting first cuts short the cloud waits of decisions ahead in the queue, so the
    // deactivation queued behind them gets its turn sooner.
    this.#closed.abort(new DesktopGovernedHarnessCoordinatorError('closed'));
    this.#unsubscribeIdle?.();
    for (const unsubscribe of this.#subscriptions.splice(0)) unsubscribe();
    return this.#queue.run(() => this.#active.deactivate());
  }

  #activeFor(scope: LocalDataScope) {
    const active = this.#active.current;
    return scopesEqual(active?.scope ?? null, scope) ? active : undefined;
  }

  /**
   * Takes a decision that has already begun, puts its failure in the engine's status and throws it
   * on. After shutdown the status is left alone.
   */
  async #reporting<Value>(decision: Promise<Value>): Promise<Value> {
    try {
      return await decision;
    } catch (error) {
      if (!this.#closed.signal.aborted) await this.#decisions.reportFailure(error);
      throw error;
    }
  }

  /** A reconciliation that has not begun will see every change until then, so one is enough. */
  #scheduleReconciliation(): void {
    if (this.#reconciliationWaits) return;
    this.#reconciliationWaits = true;
    // May wait 90 seconds for the cloud, but only 9 once somebody queues behind it: if it has
    // waited 3 by then, 6 remain; if 20, its wait ends at once.
    const reconciled = this.#queue.run((patience) => {
      // Cleared at the start, so a change that arrives during this pass queues another.
      this.#reconciliationWaits = false;
      return this.#reporting(this.#decisions.reconcile(patience));
    }, RECONCILIATION);
    reconciled.catch((error: unknown) => {
      if (this.#closed.signal.aborted) return;
      emitOperationDiagnostic(this.#services.record, {
        component: 'harness',
        code: 'reconcile-failed',
        level: 'warning',
        attributes: { failureCode: diagnosticFailureCode(error) },
      });
    });
  }

  /**
   * Failures are recorded as diagnostics and not put in the engine's status. An awaited request
   * that ran out of time leaves one background attempt behind; a background attempt never starts
   * another, so a dead line causes no endless chain.
   */
  #makeReady(request: ReadinessRequest, background?: Background): Promise<Readiness> {
    return this.#queue.run(async (patience) => {
      try {
        return await this.#decisions.ensureReady(request, patience);
      } catch (error) {
        emitOperationDiagnostic(this.#services.record, {
          component: 'harness-admission',
          code: 'readiness.failed',
          level: 'error',
          attributes: {
            stage: 'runtime-readiness',
            failureCode: diagnosticFailureCode(error),
            ...operationFailure(error),
          },
        });
        // Over a slow line this brings the engine up for the next prompt.
        if (patience.isOver && !background) this.#ensureReadyInBackground(request);
        throw error;
      }
    }, background);
  }

  /**
   * Leaves out admittingPrompt: when this runs, a prompt admitted meanwhile counts as work like
   * any other and may put a replacement off.
   */
  #ensureReadyInBackground({ organizationId, reload = false }: ReadinessRequest): void {
    if (this.#closed.signal.aborted) return;
    // Its failure is recorded, and the next prompt asks again.
    this.#makeReady({ organizationId, reload }, SPARE_ATTEMPT).catch(() => undefined);
  }
}
