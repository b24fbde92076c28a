/*
 * Reads a member's policy from the backend and refuses answers that belong to someone else or to
 * another version. Every read of the effective configuration or its revision is compared with the
 * requested scope, and a configuration also with the version of the record around it. Only
 * effective goes through a cache, keyed by scopeKey; matchingRuntimeCatalogue then ties such a
 * configuration to a separately read runtime catalogue.
 */
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { isUuid } from '../../contracts/values/identifiers.ts';
import type {
  EffectiveConfigurationRevision,
  GovernedRuntimeCatalogue,
} from '../../repositories/managed-policy.ts';
import {
  EffectiveUserConfigurationSchema,
  type EffectiveUserConfiguration,
} from '../records/effective-configuration.ts';
import { CachedLoads } from './cached-loads.ts';
import { fail } from './errors.ts';
import type { CatalogueOptions } from './types.ts';

interface PolicyVersion {
  readonly revision: number;
  readonly sourcePolicyEpoch: number;
}

/**
 * Fails unless both ids are UUIDs. Lower case makes two spellings of the same ids share one key.
 */
export function scopeKey({ accountId, organizationId }: LocalDataScope): string {
  if (!isUuid(accountId) || !isUuid(organizationId)) fail('policy_scope_mismatch');
  return `${accountId}/${organizationId}`.toLowerCase();
}

/**
 * The scope's accountId is compared with the record's userId; both name the member.
 */
export function isOfMember(
  scope: LocalDataScope,
  { organizationId, userId }: { readonly organizationId: string; readonly userId: string },
): boolean {
  return scopeKey(scope) === `${userId}/${organizationId}`.toLowerCase();
}

/**
 * Both numbers must agree; an equal revision under another epoch is a different policy.
 */
export function isSameVersion(left: PolicyVersion, right: PolicyVersion): boolean {
  return left.revision === right.revision && left.sourcePolicyEpoch === right.sourcePolicyEpoch;
}

export function versionOf(runtime: GovernedRuntimeCatalogue): PolicyVersion {
  return { revision: runtime.managedConfigurationRevision, sourcePolicyEpoch: runtime.sourcePolicyEpoch };
}

/** The ids of one read and the records of the other mean something together only under the same policy. */
export function matchingRuntimeCatalogue(
  effective: EffectiveUserConfiguration,
  runtime: GovernedRuntimeCatalogue | null,
): GovernedRuntimeCatalogue {
  // With a null runtime the first comparison is already false, so a missing catalogue fails like a
  // mismatched one.
  const matches =
    runtime?.organizationId === effective.organizationId &&
    runtime.userId === effective.userId &&
    isSameVersion(versionOf(runtime), effective);
  return matches ? runtime : fail('policy_scope_mismatch');
}

/** The backend's word on one member's policy. */
export class PolicySource {
  readonly #repository: CatalogueOptions['cloud']['managedPolicy'];
  readonly #effective = new CachedLoads<EffectiveUserConfiguration>();

  constructor(repository: CatalogueOptions['cloud']['managedPolicy']) {
    this.#repository = repository;
  }

  /** Never cached. */
  async checkRevision(scope: LocalDataScope, signal?: AbortSignal): Promise<EffectiveConfigurationRevision> {
    signal?.throwIfAborted();
    // Called only for its check, so that a malformed scope fails before a request is made.
    scopeKey(scope);
    const { organizationId, accountId } = scope;
    const record = await this.#repository.checkEffectiveConfigurationRevision(
      organizationId,
      accountId,
      signal,
    );
    if (!record) fail('effective_configuration_unavailable');
    return isOfMember(scope, record) ? record : fail('policy_scope_mismatch');
  }

  async effective(scope: LocalDataScope, signal?: AbortSignal): Promise<EffectiveUserConfiguration> {
    // The load runs under the signal it is handed, not the caller's, which is passed to the cache
    // separately.
    const load = (own: AbortSignal) => this.#readEffective(scope, own);
    return this.#effective.use(scopeKey(scope), load, signal, (configuration) => configuration);
  }

  /** Never cached. */
  runtimeCatalogue(scope: LocalDataScope, signal?: AbortSignal): Promise<GovernedRuntimeCatalogue | null> {
    return this.#repository.loadRuntimeCatalog(scope.organizationId, signal);
  }

  forget(key?: string): void {
    this.#effective.drop(key);
  }

  async #readEffective(scope: LocalDataScope, signal: AbortSignal): Promise<EffectiveUserConfiguration> {
    const record = await this.#repository.loadEffectiveConfiguration(
      scope.organizationId,
      scope.accountId,
      signal,
    );
    if (!record) fail('effective_configuration_unavailable');
    // The stored configuration is validated before its fields are used; the validation error is
    // kept as the cause.
    const { data, error } = EffectiveUserConfigurationSchema.safeParse(record.effectiveConfig);
    if (!data) fail('catalog_resource_invalid', error);
    // The configuration repeats its version, which must equal that of its record: revision 4
    // inside a record of revision 5 is refused.
    return isOfMember(scope, data) && isSameVersion(data, record) ? data : fail('policy_scope_mismatch');
  }
}
