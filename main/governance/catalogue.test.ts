/*
 * Runs the governed catalogue against an in-memory backend and checks what it leaves out, shares,
 * keeps and releases. `world` builds the fakes and returns their mutable state beside the
 * catalogue, so a test can move the policy, hold a backend answer, fail a skill or delay its
 * download between two reads. Leases, retain calls, diagnostics and backend loads are recorded in
 * the same state, and the assertions compare them with what the catalogue answers. Backend answers
 * go through the real catalogue parser, so the fixtures have to satisfy its schema.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { localConnectorToolset } from '../connectors/local.ts';
import type { DiagnosticRequest } from '../contracts/diagnostics/events.ts';
import type { GovernedSkill } from '../repositories/library.ts';
import { parseRuntimeCatalog } from '../repositories/managed-policy.ts';
import { uuid } from '../support/testing/uuid.ts';
import {
  connectorNames,
  ManagedDesktopHarnessCatalog,
  type CatalogueOptions,
  type SkillRequest,
} from './catalogue.ts';
import { compileGovernedOpenCodeConfiguration } from './configuration.ts';
import { compileRequest, effective, model, scope } from './testing/resources.ts';

const member = { organizationId: scope.organizationId, userId: scope.accountId };

/**
 * Takes `enabled` off the shared fixture and lays `changes` over the rest, so a test names just
 * the fields it wants to differ.
 */
function runtimeModel(number: number, changes: object = {}) {
  const { enabled: _enabled, ...fields } = model(number);
  return { ...fields, ...changes };
}

const planModel = runtimeModel(15, {
  organizationId: scope.organizationId,
  providerKey: 'claude-plan',
  providerKind: 'anthropic',
  authenticationMode: 'subscription',
});

/**
 * The tool id is the server number plus 100, so server 20 offers tool 120 and servers 20 to 23
 * never share one. `changes` is spread last and can replace any default, including the whole
 * manifest.
 */
function server(number: number, displayName: string, changes: object = {}) {
  return {
    id: uuid(number),
    organizationId: null,
    serverKey: `server-${number}`,
    displayName,
    description: '',
    sourceKind: 'remote',
    gatewayRouteId: 'route',
    faviconBaseUrl: 'https://mcp.Example.com/x',
    authenticationStrategies: ['none'],
    activeRevision: 1,
    activeToolManifest: { tools: [{ id: uuid(number + 100), name: 'find', risk: 'low' }] },
    requestTimeoutMs: null,
    ...changes,
  };
}

/**
 * `family` falls back to the skill's own number, which makes it a lineage of its own. `skill(31,
 * 30)` shares the lineage root of `skill(30)` and so counts as another version of it.
 */
const skill = (number: number, family = number) =>
  ({
    libraryBranchId: uuid(number),
    lineageRootId: uuid(family),
    organizationId: null,
    slug: `skill-${number}`,
    revision: 1,
  }) as GovernedSkill;

/**
 * Permits everything it is given, so whatever is missing from a result was left out by the
 * catalogue and not by the member's permissions.
 */
function world(given: {
  models?: { id: string }[];
  servers?: { id: string }[];
  skills?: GovernedSkill[];
  plan?: true;
}) {
  const { models = [runtimeModel(10)], servers = [], skills = [] } = given;
  const planModels = given.plan ? [planModel] : [];
  const backend = { revision: 1, revocationEpoch: 0, resolutions: 0, gate: Promise.resolve() };
  // Read at call time, so raising `backend.revision` shows at once in the revision check, the
  // effective configuration and the runtime catalogue.
  const version = () => ({ revision: backend.revision, sourcePolicyEpoch: 1 });
  // Plan models come first, and the first id becomes the policy's default model. With `plan: true`
  // that is model 15, otherwise the first organization model.
  const permissions = {
    modelIds: [...planModels, ...models].map(({ id }) => id),
    mcpServerIds: servers.map(({ id }) => id),
    libraryBranchIds: skills.map(({ libraryBranchId }) => libraryBranchId),
  };
  const connection = {
    status: 'connected',
    ownerMode: null,
    authenticationStrategy: null,
    accountLabel: null,
  };
  const personal = { personalConnectionId: null, personalConnectionRevision: null, problem: null };
  const managedPolicy = {
    // Of the three policy answers only this one reads `revocationEpoch`, so a test can move
    // authority while the policy version stays the same.
    checkEffectiveConfigurationRevision: async () => ({
      ...member,
      ...version(),
      userCapabilityRevocationEpoch: backend.revocationEpoch,
    }),
    loadEffectiveConfiguration: async () => ({
      ...version(),
      effectiveConfig: {
        ...effective(permissions, { defaultModelId: permissions.modelIds[0] ?? null }),
        ...version(),
      },
    }),
    async loadRuntimeCatalog() {
      // Counted before the gate is awaited, so a test can see that a load has begun while its
      // answer is still held back.
      backend.resolutions += 1;
      await backend.gate;
      return parseRuntimeCatalog({
        schemaVersion: 8,
        ...member,
        managedConfigurationRevision: backend.revision,
        sourcePolicyEpoch: 1,
        models,
        planModels,
        mcpServers: servers,
        localMcpServers: [],
        oauthClients: [],
        connectionStates: servers.map(({ id }) => ({ serverId: id, ...connection, ...personal })),
      });
    },
  };
  const library = {
    loadGovernedSkills: async () => skills,
    // List order decides age: the first skill is created on 2026-01-01 and the second on
    // 2026-01-02. The single padded digit holds for up to nine skills.
    loadBranchCreationTimes: async () =>
      skills.map(({ libraryBranchId: id }, index) => ({
        id,
        createdAt: `2026-01-0${index + 1}`,
        branchKind: 'standard',
      })),
  };
  // Holds the leases not yet released. Its size shows whether dropped resolutions gave their skill
  // folders back.
  const leased = new Set<object>();
  const failures = new Map<string, Error>();
  const downloads = new Map<string, Promise<void>>();
  const retained: number[] = [];
  const events: DiagnosticRequest[] = [];
  const catalog = new ManagedDesktopHarnessCatalog({
    cloud: { managedPolicy, library } as unknown as CatalogueOptions['cloud'],
    localMcp: { resolve: () => Promise.reject(new Error('No generation runs.')) },
    localConnectors: { toolset: localConnectorToolset, onResolved: () => undefined },
    catalogueWebOrigin: null,
    faviconService: 'https://icons.example/faviconV2',
    onDiagnostic: (event) => void events.push(event),
    skills: {
      async acquire({ libraryBranchId, slug, onDownload }: SkillRequest) {
        // A skill listed in `downloads` reports a download even when its promise has already
        // resolved. A skill that is not listed counts as present at once.
        if (downloads.has(libraryBranchId)) onDownload();
        await downloads.get(libraryBranchId);
        // Looked up after the download, so a skill can report that it is downloading and then
        // fail. A failed skill never adds a lease.
        const failure = failures.get(libraryBranchId);
        if (failure) throw failure;
        const lease = { directory: `/skills/${slug}`, release: () => void leased.delete(lease) };
        leased.add(lease);
        return lease;
      },
      retain() {
        // Records how many leases are alive at the moment of retaining. A resolution disposed of
        // too early would show as 0.
        retained.push(leased.size);
        return () => undefined;
      },
      isDirectoryInvalid: () => false,
    },
  });
  return { catalog, backend, leased, failures, downloads, retained, events };
}

/**
 * `resourceLocal` marks the failure as belonging to this one skill, so the resolution goes on
 * without it. The plain error in the "offline" test fails the whole resolution instead.
 */
const damaged = Object.assign(new Error('damaged'), {
  code: 'package_invalid',
  context: { resourceLocal: true },
});

test('an unusable model or connector is left out alone, and what remains compiles', async () => {
  const { catalog, events } = world({
    models: [runtimeModel(10, { supportsTools: null }), runtimeModel(11)],
    servers: [
      server(20, 'No route', { gatewayRouteId: null }),
      server(21, 'Bad manifest', { activeToolManifest: { tools: [{ id: 'x' }] } }),
      server(22, 'Plain icon', { faviconBaseUrl: 'http://example.com' }),
      server(23, 'Café CRM'),
    ],
  });
  const { models, mcpServers, effectiveConfiguration } = await catalog.loadResolvedCatalog(scope);
  // Models are resolved before connectors, so model 10 is reported ahead of servers 20 and 21.
  // Server 22 loses only its icon and is not reported.
  expect(events.map(({ attributes }) => attributes?.['resourceId'])).toEqual([uuid(10), uuid(20), uuid(21)]);
  const { config } = compileGovernedOpenCodeConfiguration(
    compileRequest({ models, mcpServers, effectiveConfiguration }),
  );
  expect(Object.keys(config.mcp)).toEqual(['plain-icon', 'cafe-crm']);

  const { connectors, defaultModelId } = await catalog.loadCatalog(scope);
  expect(connectors.map(({ faviconUrl }) => faviconUrl)).toEqual([
    null,
    expect.stringContaining('%2F%2Fexample.com&'),
  ]);
  // The policy's default was model 10, which was left out. Model 11 is usable but does not take
  // its place.
  expect(defaultModelId).toBeNull();
  expect((await catalog.loadIntegrationCatalog(scope)).map(({ name }) => name)).toContain('Plain icon');
});

test.each([
  ['policy_scope_mismatch', { models: [runtimeModel(10, { organizationId: uuid(3) })] }],
  ['local_mcp_unavailable', { servers: [server(20, 'Ostrel', { sourceKind: 'ostrel_product' })] }],
])('fails as a whole with %s, and does not keep the failure', async (code, given) => {
  const { catalog, backend } = world(given);
  await expect(catalog.loadResolvedCatalog(scope)).rejects.toMatchObject({ code });
  await expect(catalog.loadResolvedCatalog(scope)).rejects.toMatchObject({ code });
  // One backend load for each call shows that the second one resolved again instead of meeting a
  // remembered failure.
  expect(backend.resolutions).toBe(2);
});

test('the plan models are known while the product tools are not ready', async () => {
  const { catalog } = world({
    plan: true,
    servers: [server(20, 'Ostrel', { sourceKind: 'ostrel_product' })],
  });
  // Nothing is resolved yet, so just the models are read. Connector resolution, which fails for
  // this server in the test above, is never reached.
  const models = await catalog.loadPlanModels(scope, new AbortController().signal);
  expect(models.map(({ id }) => id)).toEqual([planModel.id]);
});

test('callers share one resolution, which is renewed when policy or authority move', async () => {
  const { catalog, backend } = world({});
  const leaver = new AbortController();
  const calls = [catalog.loadResolvedCatalog(scope, leaver.signal), catalog.loadResolvedCatalog(scope)];
  // Leaves while the shared load is running. Only this caller is rejected, and the load goes on
  // for the other.
  leaver.abort();
  expect((await Promise.allSettled(calls)).map(({ status }) => status)).toEqual(['rejected', 'fulfilled']);
  expect(backend.resolutions).toBe(1);

  // Sets the baseline: the first `loadCatalog` knows no accepted authority and resolves again.
  // Without it the unchanged case below would report true.
  await catalog.loadCatalog(scope);
  const resolvesAgain = async (change: () => unknown) => {
    const before = backend.resolutions;
    change();
    await catalog.loadCatalog(scope);
    return backend.resolutions > before;
  };
  expect(await resolvesAgain(() => undefined)).toBe(false);
  expect(await resolvesAgain(() => (backend.revocationEpoch += 1))).toBe(true);
  expect(await resolvesAgain(() => (backend.revision += 1))).toBe(true);
});

test('a plan model is the default only while its provider can be used', async () => {
  const { catalog } = world({ plan: true });
  expect(await catalog.loadCatalog(scope)).toMatchObject({
    defaultModelId: uuid(10),
    models: [{ roles: ['default'] }],
  });
  // `read` rejects on purpose: a failed reading must not hide a plan model that `isAvailable`
  // accepts.
  catalog.setPlanModelAvailability({
    isAvailable: () => true,
    read: () => Promise.reject(new Error('slow')),
  });
  expect(await catalog.loadCatalog(scope)).toMatchObject({
    defaultModelId: uuid(15),
    models: [{ roles: [] }, { roles: ['default'] }],
  });
  // The plan model is the default in the view, yet the configuration handed to an engine permits
  // only the organization's model.
  expect((await catalog.loadResolvedCatalog(scope)).effectiveConfiguration.permissions.modelIds).toEqual([
    uuid(10),
  ]);
});

test('a damaged skill is tried again by the next reader, but cannot take the leases from an engine start', async () => {
  const { catalog, backend, failures, retained, leased } = world({ skills: [skill(30), skill(31)] });
  failures.set(uuid(31), damaged);
  const gate = Promise.withResolvers<void>();
  backend.gate = gate.promise;
  const reader = catalog.loadResolvedCatalog(scope).then(() => catalog.loadResolvedCatalog(scope));
  const start = catalog.loadRetainedCatalog(scope);
  // Waits until the shared load is held at the gate, so that `invalidate` drops an entry which
  // both callers are still waiting for.
  await expect.poll(() => backend.resolutions).toBe(1);
  catalog.invalidate(scope);
  gate.resolve();

  expect((await start).catalog.effectiveConfiguration.permissions.libraryBranchIds).toEqual([uuid(30)]);
  expect(retained).toEqual([1]);
  await reader;
  // The second read installed again and holds skill 30 alone. The same skill is missing as before,
  // so the availability revision stays at 0.
  expect([leased.size, catalog.skillAvailabilityRevision(scope)]).toEqual([1, 0]);

  failures.clear();
  await catalog.refreshSkillAvailability(scope);
  // Skill 31 installs now. The missing set goes from one id to none, which raises the revision
  // from 0 to 1.
  expect([leased.size, catalog.skillAvailabilityRevision(scope)]).toEqual([2, 1]);
  catalog.invalidate();
  expect(leased.size).toBe(0);
});

test('agents go on with the skills that are here while others are downloaded', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const skills = [skill(30), skill(31)];
  const { catalog, failures, downloads } = world({ skills });
  const idsOf = (found: readonly { id?: string; libraryBranchId?: string; revision?: number }[]) =>
    found.map(({ id, libraryBranchId, revision }) => [id ?? libraryBranchId, revision]);
  const resolve = async () => {
    const resolved = catalog.loadResolvedCatalog(scope);
    // Only `setTimeout` is faked, so promises still settle by themselves. The two seconds must
    // cover the time a resolution gives to downloads.
    await vi.advanceTimersByTimeAsync(2000);
    return resolved;
  };
  const first = Promise.withResolvers<void>();
  downloads.set(uuid(31), first.promise);
  const { effectiveConfiguration, ...started } = await resolve();
  expect([idsOf(started.skills), effectiveConfiguration.permissions.libraryBranchIds]).toEqual([
    [[uuid(30), 1]],
    [uuid(30)],
  ]);
  // The picker also lists the skill on its way, while the resolution above serves only the one
  // that is here.
  expect(idsOf((await catalog.loadCatalog(scope)).skills)).toHaveLength(2);
  const chosen = catalog.awaitsSkill(scope, [uuid(31)]);
  first.resolve();
  expect(await chosen).toBe(false);

  // A changed one serves as it was, and one that does not come is tried again.
  downloads.set(uuid(31), new Promise(() => undefined));
  // The backend returns this same array, so replacing an element publishes revision 2. Its
  // download never ends, and revision 1 must go on serving.
  skills[1] = { ...skills[1]!, revision: 2 };
  catalog.invalidate(scope);
  expect(idsOf((await resolve()).skills)).toEqual([
    [uuid(30), 1],
    [uuid(31), 1],
  ]);
  downloads.set(uuid(30), Promise.resolve());
  // `mayPass` marks a failure that may go away, so the resolution keeps both skills instead of
  // failing.
  failures.set(uuid(30), Object.assign(new Error('500'), { context: { mayPass: true } }));
  skills[0] = { ...skills[0]!, revision: 2 };
  catalog.invalidate(scope);
  expect(idsOf((await resolve()).skills)).toHaveLength(2);
});

test('any other failure of a skill fails the resolution and releases every lease', async () => {
  const { catalog, failures, leased } = world({ skills: [skill(30), skill(31)] });
  failures.set(uuid(30), new Error('offline'));
  await expect(catalog.loadResolvedCatalog(scope)).rejects.toThrow('offline');
  // Skill 31 had no failure of its own, so a lease it obtained must be released as well.
  expect(leased.size).toBe(0);
});

test('the picker offers only the newest version of a skill; saved tasks still find the others', async () => {
  // Both skills belong to lineage 30, and 31 is the later one by creation date.
  const { catalog } = world({ skills: [skill(30), skill(31, 30)] });
  expect((await catalog.loadCatalog(scope)).skills.map(({ libraryBranchId }) => libraryBranchId)).toEqual([
    uuid(31),
  ]);
  expect(await catalog.loadSkillVersions(scope)).toMatchObject([{ standard: true }, { standard: true }]);
});

test('an organization with 300 models can choose among them all', async () => {
  const { catalog } = world({ models: Array.from({ length: 300 }, (_, index) => runtimeModel(100 + index)) });
  expect((await catalog.loadCatalog(scope)).models).toHaveLength(300);
});

test('no connector gets the name of another one, or one that begins built-in tools', () => {
  // "Mail" and "mail!" reduce to the same word, so both need a suffix. "Chat" gets one although no
  // other connector has its name, and the last name leaves no usable characters and falls back to
  // `connector`.
  const named = connectorNames(
    ['Mail', 'mail!', 'Chat', '邮件'].map((displayName, id) => ({ id: uuid(id), displayName })),
  );
  const [first, second, chat, foreign] = named.map(({ serverName }) => serverName);
  expect(first).not.toBe(second);
  expect([first, chat, foreign]).toEqual([
    expect.stringMatching(/^mail--/),
    expect.stringMatching(/^chat--/),
    'connector',
  ]);
});
