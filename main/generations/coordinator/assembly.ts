/*
 * Builds one generation step by step: product tools, data session, policy, authority,
 * capabilities, relay, and then the engine. Parts that need closing push a closer onto a shared
 * list, which is worked off in reverse when a later step fails and otherwise passes to the
 * finished generation. Waits for the backend end with the request's cloud signal, while what must
 * live on is opened with the service lifetime. The engine is started after these steps because
 * they can be undone without disturbing the generation that is running.
 */
import { readConnectorPreferences } from '../../connectors/preferences.ts';
import { CapabilityFailure } from '../../contracts/agents/failures.ts';
import { scopesEqual, type LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { ResolvedHarnessCatalog } from '../../governance/catalogue.ts';
import { emitOperationDiagnostic } from '../../support/request-diagnostics.ts';
import { GatewayAuthority } from '../authority/gateway-authority.ts';
import { DesktopGovernedHarnessCoordinatorError, diagnosticFailureCode, generationStage } from '../errors.ts';
import type { OwnedDesktopProductMcpGeneration } from '../product-session.ts';
import { GatewayRequestRelay } from '../relay/server.ts';
import type { GenerationActivity } from '../requests/context.ts';
import { relayOptions } from '../requests/relay-options.ts';
import { activationContext, engineConfiguration, type PreferenceSnapshot } from './activation.ts';
import { GovernedGeneration } from './generation.ts';
import { assertAuthenticated, readyProjection } from './member.ts';
import type { GenerationServices } from './options.ts';

export interface Replacement {
  readonly scope: LocalDataScope;
  readonly fingerprint: string;
  /** Reads the organization's policy again instead of the cached one. */
  readonly refreshPolicy: boolean;
  /** Ends the wait for the backend; the engine's own start takes the time that it needs. */
  readonly cloud: AbortSignal;
}

type Closer = () => Promise<void> | void;

/** Opens all that one generation needs and starts the engine on it. A failure leaves nothing open. */
export class GenerationAssembly {
  readonly #services: GenerationServices;
  readonly #activity: GenerationActivity;
  readonly #request: Replacement;
  readonly #setup: AbortSignal;
  readonly #closers: Closer[] = [];
  /**
   * Set in the middle of #activate. Until then the product tools, which are opened earlier, get
   * session_expired when they ask for the authority.
   */
  #authority: GatewayAuthority | undefined;

  constructor(services: GenerationServices, activity: GenerationActivity, request: Replacement) {
    this.#services = services;
    this.#activity = activity;
    this.#request = request;
    this.#setup = request.cloud;
  }

  async run(): Promise<GovernedGeneration> {
    const { catalog, productTools } = this.#services;
    // Outside the try: a failure here comes before a closer is registered and before the resolver
    // changes, so run has nothing to undo.
    const opened = await this.#openProductTools();
    const previous = productTools.resolver.replace(opened);
    try {
      // The resolved catalogue names the product tool server of the generation that it was resolved for.
      catalog.invalidateResolved(this.#request.scope);
      return await this.#activate(opened);
    } catch (error) {
      // Puts the previous tools back before the resolved catalogue is dropped again, so the next
      // resolution names the server of the generation that goes on.
      productTools.resolver.replace(previous);
      catalog.invalidateResolved(this.#request.scope);
      await this.#close();
      throw error;
    }
  }

  async #openProductTools(): Promise<OwnedDesktopProductMcpGeneration> {
    const { catalog, productTools, lifetime } = this.#services;
    const { scope, refreshPolicy } = this.#request;
    lifetime.throwIfAborted();
    if (refreshPolicy) catalog.invalidate(scope);
    const effectiveConfiguration = await catalog.loadEffectiveConfiguration(scope, this.#setup);
    const { userId: accountId, organizationId, permissions } = effectiveConfiguration;
    if (!scopesEqual({ accountId, organizationId }, scope)) {
      throw new DesktopGovernedHarnessCoordinatorError('scope_mismatch');
    }
    if (permissions.modelIds.length === 0)
      throw new DesktopGovernedHarnessCoordinatorError('model_not_configured');
    const readAuthority = async (signal = lifetime) => {
      if (!this.#authority) throw new CapabilityFailure('session_expired');
      return this.#authority.latestCatalogue(signal);
    };
    // Uses the service lifetime, since these tools serve requests long after the cloud signal may
    // have ended.
    const opened = await productTools.open({ scope, effectiveConfiguration, readAuthority }, lifetime);
    this.#closers.push(() => opened.close());
    return opened;
  }

  async #activate(productTools: OwnedDesktopProductMcpGeneration): Promise<GovernedGeneration> {
    const services = this.#services;
    const { runtime, lifetime } = services;
    const { scope, fingerprint } = this.#request;
    const { session, dataSession } = await this.#openDataSession();
    const { pinned, revision, roots } = await this.#readPolicy();
    const authority = new GatewayAuthority(services, {
      scope,
      pinned,
      revision,
      // Stays false while the engine starts, because ActiveGeneration makes this authority current
      // after run has returned. The callbacks read authority and relay when they are called, so
      // they must not run before both are assigned.
      isActive: () => this.#activity.isActive(authority),
      onCapabilitiesOutdated: () => relay.invalidate(),
    });
    this.#authority = authority;
    this.#closers.push(() => authority.releaseSkills());
    const initialCapabilities = await this.#issueCapabilities(pinned);
    const preferences = this.#readPreferences(pinned);
    const relay: GatewayRequestRelay = new GatewayRequestRelay({
      ...relayOptions({ services, scope, authority, productTools, preferences, activity: this.#activity }),
      initialCapabilities,
    });
    // Registered before start, so a relay whose start fails is closed as well.
    this.#closers.push(() => relay.close());
    const configuration = engineConfiguration(services, pinned, preferences, await relay.start());
    const context = activationContext(services, pinned, roots, session);
    await generationStage(
      'runtime_activation_failed',
      runtime.snapshot.phase === 'unconfigured'
        ? runtime.activate(configuration, context, lifetime)
        : runtime.rotate(configuration, context, lifetime),
    );
    services.browser.activate(scope, lifetime, [
      ...context.approvedLoopbackUrls,
      configuration.gateway.llmBaseUrl,
    ]);
    const number = runtime.generation;
    // Hands the same closer list to the generation, which from then on decides when all of it is
    // closed.
    const close = () => this.#close();
    return new GovernedGeneration(services, {
      scope,
      number,
      fingerprint,
      authority,
      relay,
      productTools,
      dataSession,
      close,
    });
  }

  async #openDataSession() {
    const { agentData, runtime, lifetime: signal } = this.#services;
    const { scope } = this.#request;
    // The number that the coming start will take: with generation 1 running this gives
    // harness-generation-2, so both sessions can be open until the old one closes.
    const id = `harness-generation-${runtime.generation + 1}`;
    const projection = await readyProjection(this.#services, scope, this.#setup);
    const session = await agentData.openSession({ localSessionId: id, scope, projection, signal });
    this.#closers.push(() => agentData.closeSession(id));
    const expiresAt = session.expiresAtEpochMilliseconds;
    return { session, dataSession: { id, projectionId: projection.generationId, expiresAt } };
  }

  async #readPolicy() {
    const { catalog, approvedWorkspaceRoots } = this.#services;
    const { scope } = this.#request;
    const retained = catalog.loadRetainedCatalog(scope, this.#setup);
    // Not awaited: when another read fails first, the rollback must not wait for this one.
    this.#closers.push(
      () =>
        void retained.then(
          ({ release }) => release(),
          () => undefined,
        ),
    );
    // Read side by side; the first failure rejects at once with the code of its own stage and
    // leaves the others running.
    const [{ catalog: pinned }, revision, roots] = await Promise.all([
      generationStage('catalog_unavailable', retained),
      generationStage('catalog_unavailable', catalog.checkEffectiveConfigurationRevision(scope, this.#setup)),
      generationStage('workspace_roots_unavailable', approvedWorkspaceRoots(scope.organizationId)),
    ]);
    // A permitted model may still be unreadable, so the earlier check of the permissions does not
    // cover this. Plan models count too: 0 models and 1 plan model are enough to go on.
    if (pinned.models.length + pinned.planModels.length === 0) {
      throw new DesktopGovernedHarnessCoordinatorError('model_not_configured');
    }
    return { pinned, revision, roots };
  }

  /**
   * Sets includeMcp when at least one server is enabled, remote and permitted. An enabled remote
   * server whose id is not in mcpServerIds does not count.
   */
  #issueCapabilities({ mcpServers, effectiveConfiguration }: ResolvedHarnessCatalog) {
    const permitted = effectiveConfiguration.permissions.mcpServerIds;
    const includeMcp = mcpServers.some(
      ({ id, type, enabled }) => enabled && type === 'remote' && permitted.includes(id),
    );
    return generationStage(
      'gateway_capability_unavailable',
      this.#services.gatewayClient.issuePair(this.#request.scope.organizationId, this.#setup, { includeMcp }),
    );
  }

  /**
   * Checks the member again, because the awaits before it leave time for a change of sign-in, and
   * the preferences are read from the local data that are open now. Local servers get no entry,
   * and withToolPermissions leaves them as they are.
   */
  #readPreferences({ mcpServers }: ResolvedHarnessCatalog): PreferenceSnapshot {
    assertAuthenticated(this.#services, this.#request.scope);
    const { access } = this.#services.localData;
    if (!access) throw new DesktopGovernedHarnessCoordinatorError('not_ready');
    const connectors = mcpServers.filter(({ type }) => type !== 'local');
    return new Map(connectors.map(({ id }) => [id, readConnectorPreferences(access, id)]));
  }

  /** Closes the last opened first. One that fails to close keeps no other open. */
  async #close(): Promise<void> {
    // splice empties the list before the first await, so a second call closes nothing twice. After
    // a full set-up the order is relay, skills, retained catalogue, data session, product tools.
    for (const close of this.#closers.splice(0).toReversed()) {
      try {
        await close();
      } catch (error) {
        emitOperationDiagnostic(this.#services.record, {
          component: 'harness',
          code: 'generation-cleanup-failed',
          level: 'warning',
          attributes: { failureCode: diagnosticFailureCode(error) },
        });
      }
    }
  }
}
