import { awaitDesktopSessionValidation, signedInScope } from '../../cloud/session.ts';
import { scopesEqual, type LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { deadlineSignal } from '../../support/deadline.ts';
import { emitOperationDiagnostic } from '../../support/request-diagnostics.ts';
import { sameAuthority, sameEpochs } from '../authority/revisions.ts';
import { DesktopGovernedHarnessCoordinatorError, diagnosticFailureCode, generationStage } from '../errors.ts';
import type { ActiveGeneration } from './active-generation.ts';
import type { Replacement } from './assembly.ts';
import type { CloudPatience } from './decision-queue.ts';
import type { GovernedGeneration } from './generation.ts';
import { authenticatedScope, contextFingerprint, publishedProjection } from './member.ts';
import type { GenerationServices } from './options.ts';

/** A slow cloud must not keep the member from reading chats: after this long the engine starts without it. */
const GOVERNED_LAUNCH_SETUP_DEADLINE_MS = 10_000;
/** Skills that came or changed are not worth more of the time that a prompt has. */
const SKILL_PATIENCE_MS = 3000;

export interface ReadinessRequest {
  readonly organizationId: string;
  /** The prompt that is being admitted does not count as running work. */
  readonly admittingPrompt?: boolean;
  /** The running engine lacks a connector or a model that the member may use. */
  readonly reload?: boolean;
}

export interface Readiness {
  readonly disposition: 'ready' | 'rotated';
  readonly generation: number;
}

/** Decides whether the active generation is kept, renewed or replaced. Every method runs on the coordinator's queue. */
export class GenerationDecisions {
  /** Whether work runs that a change of engine would cut off. */
  hasActiveWork: (admittingPrompt: boolean) => boolean = () => false;
  readonly #services: GenerationServices;
  readonly #active: ActiveGeneration;
  #replacementDeferred = false;
  #reloadPending = false;

  constructor(services: GenerationServices, active: ActiveGeneration) {
    this.#services = services;
    this.#active = active;
  }

  /** A replacement waits for running work to end. */
  get replacementDeferred(): boolean {
    return this.#replacementDeferred;
  }

  /** The scope that a governed generation should run for: that of a member whose data agents can read. */
  desiredScope(): LocalDataScope | null {
    const scope = authenticatedScope(this.#services);
    const { snapshot } = this.#services.localData;
    // A refresh briefly withdraws the projection; that ends no generation.
    const keeps = snapshot.phase === 'refreshing' && scopesEqual(this.#active.current?.scope ?? null, scope);
    return keeps || publishedProjection(snapshot) ? scope : null;
  }

  /** Brings the engine in line with the session and the local data. */
  async reconcile(patience: CloudPatience): Promise<void> {
    const { session, localData, runtime, lifetime } = this.#services;
    if (lifetime.aborted) return;
    const active = this.#active.current;
    if (active && !scopesEqual(active.scope, signedInScope(session.snapshot)))
      await this.#active.deactivate();
    if (session.snapshot.validation !== undefined) return;
    const member = signedInScope(session.snapshot);
    // A member's first engine starts governed at once, which saves starting it twice.
    const launching =
      member !== null && !runtime.isReadyForScope(member) && runtime.snapshot.phase !== 'degraded';
    if (!launching) await runtime.startLocal(member, lifetime);
    lifetime.throwIfAborted();
    const scope = this.desiredScope();
    const { projection, errorCode } = localData.snapshot;
    if (scope && projection) return this.#reconcileGoverned(scope, launching, patience);
    const stillOpening = !projection && errorCode === undefined;
    if (launching && !stillOpening) await runtime.startLocal(member, lifetime);
  }

  async ensureReady(
    { organizationId, admittingPrompt = false, reload }: ReadinessRequest,
    patience: CloudPatience,
  ): Promise<Readiness> {
    const { runtime } = this.#services;
    const scope = await this.#validatedScope(patience);
    if (scope.organizationId !== organizationId.toLowerCase()) {
      throw new DesktopGovernedHarnessCoordinatorError('scope_mismatch');
    }
    if (reload) this.#reloadPending = true;
    await this.#refreshSkills(scope, patience);
    const before = runtime.generation;
    const fingerprint = await contextFingerprint(this.#services);
    const active = this.#active.current;
    const { number } =
      scopesEqual(active?.scope ?? null, scope) && active
        ? await this.#keepOrReplace(active, fingerprint, admittingPrompt, patience)
        : await this.#replace({ scope, fingerprint, refreshPolicy: true, cloud: patience.signal });
    return { disposition: before > 0 && before !== number ? 'rotated' : 'ready', generation: number };
  }

  /** Replaces the generation, whatever runs. */
  async restart(patience: CloudPatience): Promise<GovernedGeneration> {
    const scope = await this.#validatedScope(patience);
    return this.#replace({
      scope,
      fingerprint: await contextFingerprint(this.#services),
      refreshPolicy: true,
      cloud: patience.signal,
    });
  }

  /** Has the engine's status say why no agent can work. A generation whose engine still runs is kept. */
  async reportFailure(error: unknown): Promise<void> {
    const { runtime } = this.#services;
    const { phase, executionPhase } = runtime.snapshot;
    if (phase !== 'ready') await this.#active.withdraw();
    const reportedByEngine =
      phase === 'degraded' &&
      error instanceof DesktopGovernedHarnessCoordinatorError &&
      error.code === 'runtime_activation_failed';
    if (phase === 'ready' ? executionPhase === 'starting' : !reportedByEngine) {
      await runtime.reportCompositionFailure(diagnosticFailureCode(error));
    }
  }

  async #validatedScope({ signal }: CloudPatience): Promise<LocalDataScope> {
    await awaitDesktopSessionValidation(this.#services.session, signal);
    const scope = this.desiredScope();
    if (!scope) throw new DesktopGovernedHarnessCoordinatorError('not_ready');
    return scope;
  }

  /** The running engine goes on with the skills that it has while the others cannot be read. */
  async #refreshSkills(scope: LocalDataScope, { signal }: CloudPatience): Promise<void> {
    const { catalog, scheduler } = this.#services;
    const limit = deadlineSignal(SKILL_PATIENCE_MS, [signal], scheduler);
    await catalog.refreshSkillAvailability(scope, limit).catch((error: unknown) => {
      signal.throwIfAborted();
      if (!limit.aborted) throw error;
    });
  }

  async #reconcileGoverned(
    scope: LocalDataScope,
    launching: boolean,
    patience: CloudPatience,
  ): Promise<void> {
    const { runtime, lifetime, scheduler } = this.#services;
    const { signal } = patience;
    const fingerprint = await contextFingerprint(this.#services);
    const active = this.#active.current;
    if (active?.isRunning && !this.#replacesNow(active.isStale(fingerprint))) {
      if (
        active.isExpiring &&
        !sameAuthority(await active.authority.readRevision(signal), active.authority.configured)
      ) {
        await active.authority.reconcile(signal);
      }
      await this.#maintain(active, patience);
      if (!this.#replacesNow(active.leaseLost)) return;
    }
    try {
      await this.#replace({
        scope,
        fingerprint,
        refreshPolicy: active?.isExpiring ?? true,
        cloud: launching ? deadlineSignal(GOVERNED_LAUNCH_SETUP_DEADLINE_MS, [signal], scheduler) : signal,
      });
    } catch (error) {
      if (launching) await runtime.startLocal(scope, lifetime).catch(() => undefined);
      throw error;
    }
  }

  /** A replacement that is needed while work runs is put off until that has ended. */
  #replacesNow(needed: boolean, admittingPrompt = false): boolean {
    const busy = needed && (this.#active.isHeld || this.hasActiveWork(admittingPrompt));
    if (busy) this.#replacementDeferred = true;
    return needed && !busy;
  }

  async #keepOrReplace(
    active: GovernedGeneration,
    fingerprint: string,
    admittingPrompt: boolean,
    patience: CloudPatience,
  ): Promise<GovernedGeneration> {
    const { scope, authority } = active;
    const { record } = this.#services;
    const { signal } = patience;
    const latest = await generationStage('catalog_unavailable', authority.readRevision(signal));
    const { configured } = authority;
    const policyChanged = latest.revision !== configured.revision;
    const outdated =
      policyChanged ||
      latest.searchAvailable !== configured.searchAvailable ||
      this.#reloadPending ||
      active.isStale(fingerprint) ||
      // New epochs alone often change nothing that the engine was configured with.
      (active.isRunning &&
        !this.#active.isHeld &&
        !sameEpochs(latest, configured) &&
        !(await authority.reconcile(signal)));
    const wasDeferred = this.#replacementDeferred;
    this.#replacementDeferred = false;
    if (active.isRunning && !this.#replacesNow(outdated, admittingPrompt)) {
      if (outdated && !wasDeferred) {
        emitOperationDiagnostic(record, {
          component: 'harness-admission',
          code: 'replacement.deferred',
          level: 'info',
          attributes: { generation: active.number, policyChanged },
        });
      }
      if (outdated) await authority.reconcile(signal);
      await this.#maintain(active, patience);
      if (!this.#replacesNow(active.leaseLost, admittingPrompt)) return active;
    }
    const refreshPolicy = !sameAuthority(latest, configured) || active.isExpiring;
    return this.#replace({ scope, fingerprint, refreshPolicy, cloud: signal });
  }

  async #maintain(active: GovernedGeneration, { signal }: CloudPatience): Promise<void> {
    if (!active.isExpiring) return active.refreshProjection();
    await awaitDesktopSessionValidation(this.#services.session, signal);
    await active.renewLease(signal);
    this.#active.armLeaseTimer();
  }

  async #replace(request: Replacement): Promise<GovernedGeneration> {
    const generation = await this.#active.replace(request);
    this.#replacementDeferred = false;
    this.#reloadPending = false;
    return generation;
  }
}
