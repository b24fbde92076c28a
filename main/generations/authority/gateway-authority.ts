import { awaitDesktopSessionValidation } from '../../cloud/session.ts';
import { CapabilityFailure } from '../../contracts/agents/failures.ts';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { ResolvedHarnessCatalog } from '../../governance/catalogue.ts';
import { deadlineSignal } from '../../support/deadline.ts';
import { operationFailure } from '../../support/operation-failure.ts';
import { emitOperationDiagnostic } from '../../support/request-diagnostics.ts';
import { shareInFlight } from '../../support/serial-queue.ts';
import { raceSignal } from '../../support/wait.ts';
import { isAuthenticated } from '../coordinator/member.ts';
import type { GenerationServices } from '../coordinator/options.ts';
import { cloudUnreachable, GatewayAuthorityChangedError } from '../errors.ts';
import type { GatewayAudience, GatewayCapabilityPair } from '../gateway/capability-client.ts';
import { retryAuthorityRace, sameAuthority, type Revision } from './revisions.ts';
import { runningCatalog, sameRuntimeCatalog } from './running-catalogue.ts';

const AUTHORITY_REUSE_MS = 30_000;
const VALIDATION_DEADLINE_MS = 10_000;
const CONTEXT_AUTHORITY_LIVE_BUDGET_MS = 3000;

interface AuthorityOptions {
  readonly scope: LocalDataScope;
  readonly pinned: ResolvedHarnessCatalog;
  readonly revision: Revision;
  /** Whether this authority's generation is the published one. */
  readonly isActive: () => boolean;
  readonly onCapabilitiesOutdated: () => void;
}

/** The latest catalogue, the revision that vouches for it, and what it leaves of the pinned one. */
interface Grant {
  readonly catalog: ResolvedHarnessCatalog;
  readonly running: ResolvedHarnessCatalog;
  readonly revision: Revision;
  readonly releaseSkills: () => void;
}

/** Whether, and how far, the organization still grants what one generation was configured with. */
export class GatewayAuthority {
  /** The catalogue that the engine was configured with. */
  readonly pinned: ResolvedHarnessCatalog;
  readonly #services: GenerationServices;
  readonly #options: AuthorityOptions;
  readonly #sharedValidation = shareInFlight(() => this.#runValidation());
  #configured: Revision;
  #grant: Grant;
  /** The revision under which the relay's cached capabilities were issued. */
  #capabilitiesRevision: Revision;
  #confirmed: { readonly revision: Revision; readonly at: number } | undefined;

  constructor(services: GenerationServices, options: AuthorityOptions) {
    const { pinned } = options;
    const { revision, sourcePolicyEpoch } = pinned.effectiveConfiguration;
    this.pinned = pinned;
    this.#services = services;
    this.#options = options;
    // The catalogue's own numbers: had the policy changed between the two reads, the first check notices.
    this.#configured = { ...options.revision, revision, sourcePolicyEpoch };
    this.#capabilitiesRevision = options.revision;
    const running = runningCatalog(pinned, pinned);
    this.#grant = { catalog: pinned, running, revision: this.#configured, releaseSkills: () => undefined };
  }

  /** The latest revision that the running engine is known to match. */
  get configured(): Revision {
    return this.#configured;
  }

  /** The running catalogue as of the last check, however old. */
  get lastRunningCatalogue(): ResolvedHarnessCatalog {
    return this.#grant.running;
  }

  /** A generation that is not yet published, was replaced or lost its member refuses everything. */
  assertCurrent(signal: AbortSignal): void {
    signal.throwIfAborted();
    this.#services.lifetime.throwIfAborted();
    if (!isAuthenticated(this.#services, this.#options.scope) || !this.#options.isActive()) {
      throw new CapabilityFailure('session_expired');
    }
  }

  /** Asks the backend. Concurrent callers share one validation, and each can leave it. */
  async validate(signal: AbortSignal): Promise<Revision> {
    this.assertCurrent(signal);
    const revision = await raceSignal(this.#sharedValidation(), signal);
    this.assertCurrent(signal);
    return revision;
  }

  /** Asks the backend only when its last word is no longer recent. */
  async recent(signal: AbortSignal): Promise<Revision> {
    this.assertCurrent(signal);
    return this.#confirmed && this.#confirmationAge() < AUTHORITY_REUSE_MS
      ? this.#confirmed.revision
      : this.validate(signal);
  }

  async latestCatalogue(signal: AbortSignal): Promise<ResolvedHarnessCatalog> {
    await this.recent(signal);
    return this.#grant.catalog;
  }

  async executionCatalog(signal: AbortSignal): Promise<ResolvedHarnessCatalog> {
    await this.recent(signal);
    return this.#grant.running;
  }

  /** For a request that only shapes a prompt: while the cloud is away, the previous check will do. */
  async contextCatalog(signal: AbortSignal): Promise<ResolvedHarnessCatalog> {
    const ageMs = this.#confirmationAge();
    if (!this.#confirmed || ageMs < AUTHORITY_REUSE_MS) return this.executionCatalog(signal);
    const { scheduler, record } = this.#services;
    try {
      return await this.executionCatalog(
        deadlineSignal(CONTEXT_AUTHORITY_LIVE_BUDGET_MS, [signal], scheduler),
      );
    } catch (error) {
      if (signal.aborted || !this.#confirmed || !cloudUnreachable(error)) throw error;
      this.assertCurrent(signal);
      emitOperationDiagnostic(record, {
        component: 'gateway-authority',
        code: 'context.previous-check-used',
        level: 'warning',
        attributes: { ageMs: Math.round(ageMs), ...operationFailure(error) },
      });
      return this.#grant.running;
    }
  }

  /** The coordinator's own look at the revision. Anything new in it voids the last confirmation. */
  async readRevision(signal: AbortSignal): Promise<Revision> {
    const revision = await this.#distrustingOnFailure(this.#checkRevision(signal));
    if (!sameAuthority(revision, this.#configured)) this.#confirmed = undefined;
    return revision;
  }

  /** Returns false when the engine would be configured differently now, and so must be replaced. */
  async reconcile(signal: AbortSignal): Promise<boolean> {
    const latest = await this.validate(signal);
    if (!sameAuthority(latest, this.#capabilitiesRevision)) this.#renewCapabilities(latest);
    if (!sameRuntimeCatalog(this.pinned, this.#grant.catalog)) return false;
    const { revision, searchAvailable } = this.#configured;
    this.#configured = { ...latest, revision, searchAvailable };
    return true;
  }

  /** A connector's sign-in changes connection states and revokes the member's capabilities. */
  async reconcileAfterConnectorCall(
    check: 'reload' | 'validate' | 'recent',
    signal: AbortSignal,
  ): Promise<void> {
    const read =
      check === 'reload' ? retryAuthorityRace(() => this.#reloadCatalogue(signal)) : this[check](signal);
    const latest = await this.#distrustingOnFailure(read);
    if (check !== 'reload' && sameAuthority(latest, this.#capabilitiesRevision)) return;
    this.#renewCapabilities(latest);
    // The policy epoch stays, so that the next prompt checks whether the engine has to change.
    const { organizationCapabilityRevocationEpoch, userCapabilityRevocationEpoch } = latest;
    this.#configured = {
      ...this.#configured,
      organizationCapabilityRevocationEpoch,
      userCapabilityRevocationEpoch,
    };
  }

  /** Issues capabilities between two reads of the revision, so that none is used that a change has overtaken. */
  issueCapabilities(signal: AbortSignal, audience: GatewayAudience): Promise<GatewayCapabilityPair> {
    const { organizationId } = this.#options.scope;
    const issued = retryAuthorityRace(async () => {
      const before = await this.validate(signal);
      const includeMcp = audience === 'mcp';
      const pair = await this.#services.gatewayClient.issuePair(organizationId, signal, { includeMcp });
      this.assertCurrent(signal);
      const after = await this.#checkRevision(signal);
      this.assertCurrent(signal);
      if (!sameAuthority(before, after)) throw new GatewayAuthorityChangedError('authority-raced');
      this.#capabilitiesRevision = after;
      return pair;
    });
    return this.#distrustingOnFailure(issued);
  }

  async authorizeModel(modelId: string | null, signal: AbortSignal): Promise<void> {
    const { models } = await this.executionCatalog(signal);
    const model = models.find(({ id }) => id === modelId);
    if (!model) throw new GatewayAuthorityChangedError('catalog-changed');
    this.#services.quotas.assertInferenceAllowed(model.id);
  }

  configureUsageQuotas(): void {
    const { catalog, quotas, lifetime } = this.#services;
    const { scope } = this.#options;
    const { effectiveConfiguration, planModels } = this.#grant.catalog;
    const load = async () => {
      this.assertCurrent(lifetime);
      return catalog.loadUsageQuotas(scope);
    };
    quotas.configure({
      scope,
      load,
      hasAllowances: Boolean(effectiveConfiguration.weeklyQuotas?.length),
      policyRevision: effectiveConfiguration.revision,
      unmeteredModelIds: planModels.map(({ id }) => id),
    });
  }

  /** Releases the skill folders of the latest catalogue; those of the pinned one belong to the generation. */
  releaseSkills(): void {
    this.#grant.releaseSkills();
  }

  #confirmationAge(): number {
    return this.#confirmed ? this.#services.monotonic() - this.#confirmed.at : Infinity;
  }

  #checkRevision(signal: AbortSignal): Promise<Revision> {
    return this.#services.catalog.checkEffectiveConfigurationRevision(this.#options.scope, signal);
  }

  #renewCapabilities(revision: Revision): void {
    this.#capabilitiesRevision = revision;
    this.#options.onCapabilitiesOutdated();
  }

  async #distrustingOnFailure<Value>(work: Promise<Value>): Promise<Value> {
    try {
      return await work;
    } catch (error) {
      if (!cloudUnreachable(error)) this.#confirmed = undefined;
      throw error;
    }
  }

  #runValidation(): Promise<Revision> {
    const { session, lifetime, scheduler, monotonic } = this.#services;
    const run = async () => {
      const signal = deadlineSignal(VALIDATION_DEADLINE_MS, [lifetime], scheduler);
      await awaitDesktopSessionValidation(session, signal);
      const revision = await retryAuthorityRace(() => this.#readAuthority(signal));
      this.#confirmed = { revision, at: monotonic() };
      return revision;
    };
    return this.#distrustingOnFailure(run());
  }

  async #readAuthority(signal: AbortSignal): Promise<Revision> {
    this.assertCurrent(signal);
    const latest = await this.#checkRevision(signal);
    this.assertCurrent(signal);
    if (sameAuthority(latest, this.#grant.revision)) return latest;
    this.#confirmed = undefined;
    if (latest.revision < this.#grant.revision.revision)
      throw new GatewayAuthorityChangedError('authority-raced');
    return this.#reloadCatalogue(signal, latest);
  }

  /** Loads the catalogue afresh and adopts it, provided that the revision read after it vouches for it. */
  async #reloadCatalogue(signal: AbortSignal, expected?: Revision): Promise<Revision> {
    const { catalog: source } = this.#services;
    source.invalidate(this.#options.scope);
    const { catalog, release: releaseSkills } = await source.loadRetainedCatalog(this.#options.scope, signal);
    try {
      const revision = await this.#checkRevision(signal);
      this.assertCurrent(signal);
      const loaded = catalog.effectiveConfiguration;
      const matches =
        loaded.revision === revision.revision && loaded.sourcePolicyEpoch === revision.sourcePolicyEpoch;
      if (!matches || !sameAuthority(revision, expected ?? revision)) {
        throw new GatewayAuthorityChangedError('authority-raced');
      }
      const running = runningCatalog(this.pinned, catalog);
      this.#grant.releaseSkills();
      this.#grant = { catalog, running, revision, releaseSkills };
      this.configureUsageQuotas();
      return revision;
    } catch (error) {
      releaseSkills();
      throw error;
    }
  }
}
