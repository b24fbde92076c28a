/*
 * Plays the backend for the managed catalogue in tests, with one organization, one member and one
 * mail server. `TestPolicy` holds the answers as plain fields, and `catalogue` builds the real
 * catalogue class on top of calls that read those fields each time they are made. A change to a
 * field therefore shows in the next answer, without a new catalogue. Each call passes through
 * `#answering`, which can hold it back or leave it without an answer. The helpers at the end make
 * skills and quota snapshots that fit the same organization.
 */
import { localConnectorToolset } from '../../connectors/local.ts';
import type { UsageQuotaSnapshot } from '../../contracts/usage/quota.ts';
import {
  ManagedDesktopHarnessCatalog,
  type ManagedLocalMcpResolver,
  type ResolvedHarnessCatalog,
  type ResolvedSkill,
} from '../../governance/catalogue.ts';
import type { CatalogueOptions } from '../../governance/catalogue/types.ts';
import { parseRuntimeCatalog } from '../../repositories/managed-policy/runtime-catalogue.ts';
import { uuid } from '../../support/testing/uuid.ts';
import { raceSignal } from '../../support/wait.ts';
import { scope } from './device.ts';

export const [MODEL, SMALL_MODEL, MAIL, READ_MAIL, SEND_MAIL] = [
  uuid(10),
  uuid(11),
  uuid(20),
  uuid(21),
  uuid(22),
];
/**
 * The configuration, the runtime catalogue and the quota snapshots all spread this, so they name
 * the same organization and user.
 */
const member = { organizationId: scope.organizationId, userId: scope.accountId };

/** An organization's policy as the backend tells it. A test changes the fields, and raises the revision or an epoch. */
export class TestPolicy {
  revision = 1;
  sourcePolicyEpoch = 1;
  userCapabilityRevocationEpoch = 0;
  /**
   * This list decides both which models are permitted and which ones the runtime catalogue
   * contains.
   */
  modelIds = [MODEL, SMALL_MODEL];
  /**
   * Only the permissions follow this list and the next. The runtime catalogue contains the mail
   * server and its two tools regardless, so clearing a list tests a server or tool that exists but
   * isn't permitted.
   */
  mcpServerIds = [MAIL];
  mcpToolIds = [READ_MAIL, SEND_MAIL];
  /**
   * With "custom" the models carry a base URL; with another kind it is null.
   */
  providerKind = 'custom';
  /**
   * While this is undefined, the effective configuration has no weekly rule either.
   */
  quota: UsageQuotaSnapshot | undefined;
  /** Makes the revision check fail. */
  failure: Error | undefined;
  revisionChecks = 0;
  /** The call to the backend that gets no answer. */
  silent: string | undefined;
  /** Passes before each answer. */
  slowness: () => Promise<void> = async () => undefined;
  /** Entries of the runtime catalogue that no desktop can read. */
  readonly unreadable = new Set<string>();

  catalogue(localMcp?: ManagedLocalMcpResolver): ManagedDesktopHarnessCatalog {
    // The method names here and under `library` are the values that `silent` can take.
    const managedPolicy = {
      checkEffectiveConfigurationRevision: async () => this.#checkRevision(),
      loadEffectiveConfiguration: async () => ({ ...this.#version(), effectiveConfig: this.#effective() }),
      loadRuntimeCatalog: async () => this.#runtimeCatalogue(),
      readUsageQuotas: async () => this.quota,
    };
    // The cast below hides missing options from the type checker, so an option that the catalogue
    // newly needs has to be added here by hand.
    return new ManagedDesktopHarnessCatalog({
      cloud: {
        managedPolicy: this.#answering(managedPolicy),
        library: this.#answering({ loadGovernedSkills: async () => [] }),
      },
      localMcp,
      skills: {
        // No governed skills are offered, so an attempt to acquire one rejects loudly instead of
        // passing unnoticed.
        acquire: () => Promise.reject(new Error('No skill is permitted here.')),
        retain: () => () => undefined,
        isDirectoryInvalid: () => false,
      },
      localConnectors: { toolset: localConnectorToolset, onResolved: () => undefined },
      catalogueWebOrigin: null,
      faviconService: 'https://icons.example',
    } as unknown as CatalogueOptions);
  }

  async resolve(skills: readonly ResolvedSkill[] = []): Promise<ResolvedHarnessCatalog> {
    const catalog = await this.catalogue().loadResolvedCatalog(scope);
    const { effectiveConfiguration: effective } = catalog;
    // The given skills are put in after loading, and their ids are permitted as well, so that the
    // list and the permissions agree.
    const permissions = { ...effective.permissions, libraryBranchIds: skills.map(({ id }) => id) };
    return { ...catalog, skills, effectiveConfiguration: { ...effective, permissions } };
  }

  #answering(calls: Readonly<Record<string, (...input: unknown[]) => Promise<unknown>>>) {
    const answering = Object.entries(calls).map(([name, call]) => [
      name,
      async (...input: unknown[]) => {
        // The signal is found by type because its position differs between calls; a call without
        // one can't be cut short.
        const signal = input.find((value) => value instanceof AbortSignal);
        // Checked on each call and before the delay, so a test can silence a call at any time and
        // `slowness` isn't run for it.
        if (this.silent === name) return unanswered(signal);
        // The delay is raced against the signal, so an abort can end a slow call before its answer
        // is made.
        await raceSignal(this.slowness(), signal);
        return call(...input);
      },
    ]);
    return Object.fromEntries(answering) as typeof calls;
  }

  #version() {
    return { ...member, revision: this.revision, sourcePolicyEpoch: this.sourcePolicyEpoch };
  }

  #checkRevision() {
    // Counted before the failure is thrown, so failed checks are included in the number.
    this.revisionChecks += 1;
    if (this.failure) throw this.failure;
    const { userCapabilityRevocationEpoch } = this;
    return {
      ...this.#version(),
      searchAvailable: true,
      organizationCapabilityRevocationEpoch: 0,
      userCapabilityRevocationEpoch,
    };
  }

  #effective() {
    const { modelIds, mcpServerIds, mcpToolIds } = this;
    // The allowance is the same "5" that `quotaSnapshot` gives its meter, so rule and usage fit
    // together.
    const rule = { scope: 'member', modelId: null, providerId: null, allowanceUsd: '5' };
    return {
      ...this.#version(),
      sourcePolicyGroupIds: [],
      modelDefaults: { defaultModelId: MODEL, smallModelId: SMALL_MODEL },
      permissions: { modelIds, mcpServerIds, mcpToolIds, libraryBranchIds: [] },
      weeklyQuotas: this.quota ? [rule] : [],
    };
  }

  #runtimeCatalogue() {
    const tools = [
      { id: READ_MAIL, name: 'read', description: 'Reads mail', risk: 'low' },
      { id: SEND_MAIL, name: 'send', description: 'Sends mail', risk: 'high' },
    ];
    // The entries go through the real parser, so tests see its treatment of bad ones. An id in
    // `unreadable` gives a model a null context limit, or the mail server "no address" as its icon
    // base.
    return parseRuntimeCatalog({
      schemaVersion: 5,
      ...member,
      managedConfigurationRevision: this.revision,
      sourcePolicyEpoch: this.sourcePolicyEpoch,
      models: this.modelIds.map((id) => ({
        id,
        organizationId: null,
        providerId: uuid(9),
        providerKey: 'provider',
        providerKind: this.providerKind,
        authenticationMode: 'api_key',
        baseUrl: this.providerKind === 'custom' ? 'https://models.example/v1' : null,
        upstreamModelId: `upstream-${id}`,
        displayName: 'A model',
        inputModalities: ['text'],
        outputModalities: ['text'],
        contextTokenLimit: this.unreadable.has(id) ? null : 100_000,
        outputTokenLimit: null,
        supportsTools: true,
      })),
      mcpServers: [
        {
          id: MAIL,
          organizationId: null,
          serverKey: 'mail',
          displayName: 'Mail',
          description: ' ',
          sourceKind: 'remote',
          gatewayRouteId: 'mail:1',
          faviconBaseUrl: this.unreadable.has(MAIL) ? 'no address' : null,
          authenticationStrategies: ['none'],
          activeRevision: 1,
          activeToolManifest: { tools },
          requestTimeoutMs: null,
        },
      ],
      oauthClients: [],
      connectionStates: [
        {
          serverId: MAIL,
          status: 'connected',
          ownerMode: 'none',
          authenticationStrategy: 'none',
          accountLabel: null,
          personalConnectionId: null,
          personalConnectionRevision: null,
          problem: null,
        },
      ],
    });
  }
}

/** A call whose answer never comes, so that only its caller ends it. */
export function unanswered(signal?: AbortSignal): Promise<never> {
  // The inner promise never settles, so without a signal the caller waits for good.
  return raceSignal(new Promise<never>(() => undefined), signal);
}

export function testSkill(number: number, fields: Partial<ResolvedSkill> = {}): ResolvedSkill {
  // The root id is taken from the number, so overriding `id` alone leaves `lineageRootId` at the
  // old value. The content hash is the same for every skill unless a test overrides it.
  const id = uuid(number);
  return {
    id,
    lineageRootId: id,
    organizationId: scope.organizationId,
    name: `skill-${number}`,
    directory: `/skills/${number}`,
    enabled: true,
    revision: 1,
    contentHash: 'a'.repeat(64),
    label: `Skill ${number}`,
    description: '',
    ...fields,
  };
}

export function quotaSnapshot(usedUsd: string, fields: Partial<UsageQuotaSnapshot> = {}): UsageQuotaSnapshot {
  // The meter applies to the member as a whole, since every model and provider field is null.
  const meter = { id: 'member', groupId: uuid(3), groupName: 'Everyone', scope: 'member' } as const;
  const anyModel = { modelId: null, providerId: null, modelName: null, providerName: null };
  // Usage also sets the meter's revision: "1.25" gives 125, so a higher usage has a higher
  // revision. Rounding is needed because 1.15 times 100 falls just short of 115 in floating point.
  // The window lasts one week, and `fields` replaces whole top-level values, so a test that passes
  // `meters` must give complete ones.
  return {
    schemaVersion: 1,
    ...member,
    policyRevision: 1,
    windowStart: '2026-02-23T00:00:00Z',
    resetsAt: '2026-03-02T00:00:00Z',
    meters: [
      {
        ...meter,
        ...anyModel,
        allowanceUsd: '5',
        usedUsd,
        revision: Math.round(Number(usedUsd) * 100),
        unpricedCalls: 0,
      },
    ],
    ...fields,
  };
}
