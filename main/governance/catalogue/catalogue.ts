/*
 * Combines the backend's policy with the skills installed here into one frozen catalogue per
 * member, and derives the chat, notification and integration views. `loadCatalog` is the gate for
 * freshness: it compares the backend's revision and revocation epochs with what is kept, drops
 * what is outdated and then resolves. Other readers of the resolved catalogue take the kept
 * resolution without asking whether policy has moved. They share one path, `#useResolution`, which
 * joins a running load or starts `#resolve`. A resolution owns leases on skill folders, so
 * dropping it from the cache is also what gives them back.
 */
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { UsageQuotaSnapshot } from '../../contracts/usage/quota.ts';
import type {
  EffectiveConfigurationRevision,
  GovernedRuntimeCatalogue,
} from '../../repositories/managed-policy.ts';
import { raceSignal } from '../../support/wait.ts';
import type { EffectiveUserConfiguration } from '../records/effective-configuration.ts';
import { CachedLoads } from './cached-loads.ts';
import { resolveConnectors } from './connectors.ts';
import { CatalogueDiagnostics } from './diagnostics.ts';
import { catalogStage, fail } from './errors.ts';
import { executionConfiguration } from './execution-configuration.ts';
import { resolveModels } from './models.ts';
import {
  isOfMember,
  isSameVersion,
  matchingRuntimeCatalogue,
  PolicySource,
  scopeKey,
  versionOf,
} from './policy-source.ts';
import { GovernedSkills, type InstalledSkills, type SkillVersion } from './skills.ts';
import type {
  CatalogueFreshness,
  CatalogueOptions,
  PlanModelAvailability,
  PlanModelEntry,
  ResolvedHarnessCatalog,
} from './types.ts';
import {
  chatCatalogue,
  notificationCatalogue,
  roleHolder,
  type ChatCatalog,
  type NotificationCatalog,
} from './views/chat.ts';
import { integrationCatalog, type IntegrationCatalogEntry } from './views/integrations.ts';

/** Together with the engine's readiness, a message gets its answer in ten seconds. */
const CHOSEN_SKILL_PATIENCE_MS = 5000;

/**
 * Ties a catalogue to the leases its skill folders rest on. Once the cache disposes of the pair,
 * the folders are no longer held for the catalogue, unless a caller retained them.
 */
interface Resolution {
  readonly catalog: ResolvedHarnessCatalog;
  readonly installed: InstalledSkills;
}

/**
 * The caller owns `release`. The hold is taken apart from the cached resolution, so dropping that
 * resolution does not end it.
 */
export interface RetainedCatalogue {
  readonly catalog: ResolvedHarnessCatalog;
  /** Lets the catalogue's skill folders be pruned again. */
  readonly release: () => void;
}

/** Decides which models, connectors, tools and skills a member's agents may use. */
export class ManagedDesktopHarnessCatalog {
  readonly #options: CatalogueOptions;
  readonly #policy: PolicySource;
  readonly #diagnostics: CatalogueDiagnostics;
  readonly #skills: GovernedSkills;
  /**
   * Disposal waits until an entry is dropped and its last user has finished, so leases are not
   * released under a caller that is still taking its result.
   */
  readonly #resolved = new CachedLoads<Resolution>(({ installed }) => installed.release());
  /**
   * The authority each member's resolution was last accepted under. Only `loadCatalog` writes it,
   * and a missing entry counts as changed.
   */
  readonly #acceptedAuthority = new Map<string, EffectiveConfigurationRevision>();
  /**
   * `outdated` is the joined list of skill ids from the last resolution. Invalidation leaves this
   * map alone, so a revision already handed out does not fall back to 0.
   */
  readonly #skillAvailability = new Map<string, { readonly outdated: string; readonly revision: number }>();
  /**
   * Written by each finished resolution and cleared only when all members are invalidated. After
   * invalidating one member, `planModelsFor` still answers with that member's last known models.
   */
  readonly #planModels = new Map<string, readonly PlanModelEntry[]>();
  /**
   * A single slot for the member whose `loadCatalog` finished last. The key keeps it from being
   * shown to another member.
   */
  #modelDisplay: { readonly key: string; readonly models: ChatCatalog['models'] } | null = null;
  #planAvailability: PlanModelAvailability | null = null;

  constructor(options: CatalogueOptions) {
    this.#options = options;
    this.#policy = new PolicySource(options.cloud.managedPolicy);
    this.#diagnostics = new CatalogueDiagnostics(options.onDiagnostic);
    this.#skills = new GovernedSkills(options, this.#policy, this.#diagnostics);
  }

  /** Asks the backend every time. */
  checkEffectiveConfigurationRevision(
    scope: LocalDataScope,
    signal?: AbortSignal,
  ): Promise<EffectiveConfigurationRevision> {
    return this.#policy.checkRevision(scope, signal);
  }

  loadEffectiveConfiguration(
    scope: LocalDataScope,
    signal?: AbortSignal,
  ): Promise<EffectiveUserConfiguration> {
    return this.#policy.effective(scope, signal);
  }

  async loadAllowedMcpToolIds(scope: LocalDataScope, signal?: AbortSignal): Promise<ReadonlySet<string>> {
    return new Set((await this.#policy.effective(scope, signal)).permissions.mcpToolIds);
  }

  /**
   * Goes straight to the backend and keeps nothing, so invalidation has no effect on quotas.
   */
  loadUsageQuotas({ organizationId, accountId }: LocalDataScope): Promise<UsageQuotaSnapshot> {
    return this.#options.cloud.managedPolicy.readUsageQuotas(organizationId, accountId);
  }

  /**
   * Does not check the revision. A kept resolution is returned as it is unless its skills are
   * degraded.
   */
  loadResolvedCatalog(scope: LocalDataScope, signal?: AbortSignal): Promise<ResolvedHarnessCatalog> {
    return this.#useResolution(scope, signal, ({ catalog }) => catalog);
  }

  /** Resolves and holds the skill folders in one step, so that no other reader can drop them in between. */
  loadRetainedCatalog(scope: LocalDataScope, signal?: AbortSignal): Promise<RetainedCatalogue> {
    // The callback runs while this caller still counts as a user of the entry. Even if the entry
    // was dropped during the load, its leases are released only after `retain` has run.
    return this.#useResolution(scope, signal, ({ catalog }) => ({
      catalog,
      release: this.#skills.retain(catalog.skills),
    }));
  }

  /** Forgets what the backend said of one member, or of all. */
  invalidate(scope?: LocalDataScope): void {
    this.#policy.forget(scope && scopeKey(scope));
    this.invalidateResolved(scope);
    if (scope) return;
    this.#modelDisplay = null;
    this.#planModels.clear();
  }

  /** Keeps the effective configuration. */
  invalidateResolved(scope?: LocalDataScope): void {
    // Without a scope the key is undefined, which `drop` takes to mean every member.
    const key = scope && scopeKey(scope);
    // The accepted authority goes along with the resolution. The next `loadCatalog` then resolves
    // again, even if another reader has filled the cache in between.
    if (key) this.#acceptedAuthority.delete(key);
    else this.#acceptedAuthority.clear();
    this.#resolved.drop(key);
  }

  /** Tries again to install skills that were rejected, still on their way, or have been damaged since. */
  async refreshSkillAvailability(scope: LocalDataScope, signal?: AbortSignal): Promise<void> {
    const key = scopeKey(scope);
    // An entry without a value is a load in flight. It is awaited first so that the decision below
    // rests on its outcome, and its failure is ignored here.
    if (this.#resolved.has(key) && !this.#resolved.peek(key)) {
      await this.loadResolvedCatalog(scope, signal).catch(() => undefined);
    }
    // The catch above also swallows the caller's own abort, so it is raised again here.
    signal?.throwIfAborted();
    const cached = this.#resolved.peek(key);
    // With nothing outdated and no degraded installation this does no work. Otherwise the load
    // drops a degraded resolution and tries its skills again.
    if (this.#skillAvailability.get(key)?.outdated || (cached && this.#skills.isDegraded(cached.installed))) {
      await this.loadResolvedCatalog(scope, signal);
    }
  }

  /** Grows whenever the set of skills changes that are not here as the Library has them. */
  skillAvailabilityRevision(scope: LocalDataScope): number {
    return this.#skillAvailability.get(scopeKey(scope))?.revision ?? 0;
  }

  /** Gives the download of these skills some time, and answers whether any of them is still on its way. */
  async awaitsSkill(scope: LocalDataScope, ids: readonly string[]): Promise<boolean> {
    const isAwaited = async () =>
      (await this.loadResolvedCatalog(scope)).awaitedSkills.some(({ id }) => ids.includes(id));
    if (!(await isAwaited())) return false;
    // Waits at most the given patience. A download that takes longer goes on being reported as
    // awaited.
    await this.#skills.settleDownloads(ids, CHOSEN_SKILL_PATIENCE_MS);
    // The kept resolution was made before the downloads settled and would repeat its old list.
    // Only the resolution is dropped: policy and accepted authority stay, so the next
    // `loadCatalog` has no need to resolve again for this.
    this.#resolved.drop(scopeKey(scope));
    return isAwaited();
  }

  /** Unlike the whole catalogue, these are known while no engine runs. */
  async loadPlanModels(scope: LocalDataScope, signal: AbortSignal): Promise<readonly PlanModelEntry[]> {
    // Uses a finished resolution if there is one. Otherwise it reads policy and models only,
    // without touching connectors or skills and without storing a resolution.
    const resolved = this.#resolved.peek(scopeKey(scope))?.catalog;
    return (resolved ?? (await this.#readModels(scope, signal)).models).planModels;
  }

  planModelsFor(scope: LocalDataScope): readonly PlanModelEntry[] {
    return this.#planModels.get(scopeKey(scope)) ?? [];
  }

  setPlanModelAvailability(availability: PlanModelAvailability): void {
    this.#planAvailability = availability;
  }

  async loadCatalog(
    scope: LocalDataScope,
    signal?: AbortSignal,
    freshness: CatalogueFreshness = 'cached',
  ): Promise<ChatCatalog> {
    const key = scopeKey(scope);
    if (freshness === 'refresh') this.invalidate(scope);
    // Revocation epochs can move while the version stands still. With the revision unchanged and
    // the user epoch going from 0 to 1, the effective configuration is kept and only the
    // resolution is renewed. A changed version drops both.
    const authority = await this.#policy.checkRevision(scope, signal);
    if (!isSameVersion(await this.#policy.effective(scope, signal), authority)) this.invalidate(scope);
    else if (!isSameAuthority(this.#acceptedAuthority.get(key), authority)) this.invalidateResolved(scope);
    const catalog = await this.loadResolvedCatalog(scope, signal);
    // Stored only after the resolution succeeded, so a failure leads to another attempt. It is the
    // authority read before resolving, so a change that arrives meanwhile is noticed by the next
    // call.
    this.#acceptedAuthority.set(key, authority);

    const providers = new Set(catalog.planModels.map(({ providerKey }) => providerKey));
    // The async wrapper turns a synchronous throw of `read` into a rejection. Several models of
    // one provider cause a single reading.
    const reads = [...providers].map(async (provider) => this.#planAvailability?.read(provider));
    // A failed reading does not fail the catalogue, and the signal lets the caller stop waiting
    // for a slow one. The plan models are listed below, after the readings have settled.
    await raceSignal(Promise.allSettled(reads), signal);
    const view = chatCatalogue(
      catalog,
      await this.#policy.effective(scope, signal),
      this.#listedPlanModels(catalog),
    );
    this.#modelDisplay = { key, models: view.models };
    return view;
  }

  cachedModelDisplay(scope: LocalDataScope): ChatCatalog['models'] {
    return this.#modelDisplay?.key === scopeKey(scope) ? this.#modelDisplay.models : [];
  }

  /** From the caches: call `loadCatalog` first. */
  async loadDefaultModelId(scope: LocalDataScope): Promise<string | null> {
    const catalog = await this.loadResolvedCatalog(scope);
    return roleHolder(
      'default',
      catalog,
      await this.#policy.effective(scope),
      this.#listedPlanModels(catalog),
    );
  }

  async loadSkillVersions(
    scope: LocalDataScope,
    signal?: AbortSignal,
    freshness: CatalogueFreshness = 'cached',
  ): Promise<readonly SkillVersion[]> {
    // Called for its checks and renewal, not for its view. The next line then reads the resolution
    // it left in the cache.
    await this.loadCatalog(scope, signal, freshness);
    const { skills, awaitedSkills } = await this.loadResolvedCatalog(scope, signal);
    // Awaited skills are included, so a version that is still downloading is listed too.
    return this.#skills.versions(scope.organizationId, [...skills, ...awaitedSkills], signal);
  }

  async loadNotificationCatalog(
    scope: LocalDataScope,
    signal?: AbortSignal,
    freshness: CatalogueFreshness = 'cached',
  ): Promise<NotificationCatalog> {
    // Gets by without a full resolution: neither connectors nor skills are prepared, so their
    // failures cannot block this view.
    const authority = await this.#policy.checkRevision(scope, signal);
    if (freshness === 'refresh' || !isSameVersion(await this.#policy.effective(scope, signal), authority)) {
      this.invalidate(scope);
    }
    // Read again because the branch above may have forgotten it. Without that, the runtime
    // catalogue would be matched against an outdated version.
    const effective = await this.#policy.effective(scope, signal);
    const runtime = matchingRuntimeCatalogue(effective, await this.#policy.runtimeCatalogue(scope, signal));
    return notificationCatalogue(runtime, effective, this.#options);
  }

  async loadIntegrationCatalog(
    scope: LocalDataScope,
    signal?: AbortSignal,
    freshness: CatalogueFreshness = 'cached',
  ): Promise<readonly IntegrationCatalogEntry[]> {
    if (freshness === 'refresh') this.invalidate(scope);
    const cached = await this.#policy.effective(scope, signal);
    const read = await this.#policy.runtimeCatalogue(scope, signal);
    // If the runtime catalogue is at revision 2 and the kept configuration at 1, the caches are
    // dropped and the configuration below is loaded anew to match `read`. An answer for a
    // different member must not clear this member's caches.
    if (read && isOfMember(scope, read) && !isSameVersion(versionOf(read), cached)) this.invalidate(scope);
    const effective = await this.#policy.effective(scope, signal);
    const runtime = matchingRuntimeCatalogue(effective, read);
    return integrationCatalog(
      runtime,
      effective.permissions.mcpServerIds,
      this.#options,
      this.#diagnostics,
      signal,
    );
  }

  /** Whether the organization has any model that can write. */
  async loadAiSetupReady(scope: LocalDataScope, signal?: AbortSignal): Promise<boolean> {
    const runtime = await this.#policy.runtimeCatalogue(scope, signal);
    if (!runtime) return false;
    if (!isOfMember(scope, runtime)) fail('policy_scope_mismatch');
    // Looks at the organization's whole list. Neither the member's permissions nor the
    // availability of a plan provider is considered.
    return (
      runtime.planModels.length > 0 || runtime.models.some((model) => model.outputModalities.includes('text'))
    );
  }

  async #useResolution<Result>(
    scope: LocalDataScope,
    signal: AbortSignal | undefined,
    take: (resolution: Resolution) => Result,
  ): Promise<Result> {
    const key = scopeKey(scope);
    const cached = this.#resolved.peek(key);
    // A degraded catalogue serves only those who waited for it; the next reader tries the skills again.
    if (cached && this.#skills.isDegraded(cached.installed)) this.#resolved.drop(key);
    // The load runs on its own signal, not the caller's, so one caller leaving does not cancel it
    // for those who still wait.
    return this.#resolved.use(key, (own) => this.#resolve(scope, own), signal, take);
  }

  /**
   * Shared by `#resolve` and `loadPlanModels`. The effective configuration comes first because the
   * runtime catalogue is matched against it and its model ids limit the result.
   */
  async #readModels(scope: LocalDataScope, signal: AbortSignal) {
    const effective = await this.#policy.effective(scope, signal);
    const runtime = matchingRuntimeCatalogue(
      effective,
      await catalogStage('runtime_catalog_unavailable', signal, () =>
        this.#policy.runtimeCatalogue(scope, signal),
      ),
    );
    const models = await resolveModels(runtime, effective.permissions.modelIds, this.#diagnostics, signal);
    return { effective, runtime, models };
  }

  async #resolve(scope: LocalDataScope, signal: AbortSignal): Promise<Resolution> {
    const { effective, runtime, models } = await this.#readModels(scope, signal);
    const { mcpServerIds } = effective.permissions;
    this.#reportLocalConnectors(scope, runtime, mcpServerIds);
    const connectors = await resolveConnectors(
      runtime,
      mcpServerIds,
      this.#options,
      this.#diagnostics,
      signal,
    );
    // Comes last because it takes leases: when models or connectors fail, there are none to give
    // back.
    const installed = await this.#skills.install(scope, effective, signal);

    const key = scopeKey(scope);
    const outdated = installed.outdatedIds.join();
    // A first resolution is compared with itself, so it starts at revision 0 even if skills are
    // missing. Later, going from one outdated id to none makes it 1, and the same ids again leave
    // it unchanged.
    const before = this.#skillAvailability.get(key) ?? { outdated, revision: 0 };
    this.#skillAvailability.set(key, {
      outdated,
      revision: before.revision + Number(before.outdated !== outdated),
    });
    this.#planModels.set(key, models.planModels);

    const { policyPermissions } = runtime;
    const usable = { ...models, ...connectors, skills: installed.skills, awaitedSkills: installed.awaited };
    // One object is shared by all callers of a resolution, so its top level is frozen. Its
    // configuration is derived from what proved usable, not from all that the policy permits.
    const catalog = Object.freeze({
      ...usable,
      ...(policyPermissions && { policyPermissions }),
      effectiveConfiguration: executionConfiguration(effective, usable, installed.absentIds),
    });
    return { catalog, installed };
  }

  #reportLocalConnectors(
    scope: LocalDataScope,
    runtime: GovernedRuntimeCatalogue,
    permittedIds: readonly string[],
  ) {
    // An older backend lists no local connectors at all, which must not read as "none is permitted".
    if (runtime.schemaVersion < 6) return;
    const permitted = runtime.localMcpServers.filter(({ id }) => permittedIds.includes(id));
    // Both collections are limited to permitted servers. The map holds only servers with a shared
    // login, so a permitted server without one can be in the set and still have no version.
    this.#options.localConnectors.onResolved(
      scope,
      new Set(runtime.namedLocalServerIds.filter((id) => permittedIds.includes(id))),
      new Map(permitted.flatMap(({ id, sharedLogin }) => (sharedLogin ? [[id, sharedLogin.version]] : []))),
    );
  }

  /**
   * Lists nothing until `setPlanModelAvailability` has been called, so a plan model cannot become
   * the default before then.
   */
  #listedPlanModels({ planModels }: ResolvedHarnessCatalog): readonly PlanModelEntry[] {
    return planModels.filter(({ providerKey }) => this.#planAvailability?.isAvailable(providerKey));
  }
}

/**
 * An unknown authority never matches, which makes the first `loadCatalog` of a member resolve. The
 * epochs are compared for equality, so a change in either direction counts.
 */
function isSameAuthority(
  known: EffectiveConfigurationRevision | undefined,
  now: EffectiveConfigurationRevision,
) {
  return (
    known !== undefined &&
    isSameVersion(known, now) &&
    known.organizationCapabilityRevocationEpoch === now.organizationCapabilityRevocationEpoch &&
    known.userCapabilityRevocationEpoch === now.userCapabilityRevocationEpoch
  );
}
