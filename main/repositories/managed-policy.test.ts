/*
 * Checks that the repository turns canned replies into typed results, or refuses them with a
 * recognisable error. The small builders make valid catalogue entries and take overrides, so a
 * test spells out just the fields it is about. The entries refer to one another by id, which means
 * that changing one list often calls for a matching change in another. Most catalogue tests pass
 * their reply through load, while the later ones cover the revision check and two row mappers
 * directly.
 */
import { expect, test } from 'vitest';
import { followUnreadableEntries } from '../support/readable-entries.ts';
import { uuid } from '../support/testing/uuid.ts';
import { ManagedPolicyRepository } from './managed-policy.ts';
import { mapManagedPolicyCheck, mapPolicyGroupRow } from './mappers/policy.ts';
import { ORGANIZATION, OWNER } from './testing/rows.ts';
import { TableTransport } from './testing/transports.ts';

/**
 * Spreading changes last lets an override win over the defaults. The context limit is a number
 * because the schema refuses null there, while the output limit and supportsTools may be null.
 */
const model = (changes: object = {}) => ({
  id: uuid(1),
  organizationId: null,
  providerId: uuid(2),
  providerKey: 'anthropic',
  providerKind: 'anthropic',
  authenticationMode: 'api_key',
  baseUrl: null,
  upstreamModelId: 'taster',
  displayName: 'Taster',
  inputModalities: ['text'],
  outputModalities: ['text'],
  contextTokenLimit: 1000,
  outputTokenLimit: null,
  supportsTools: null,
  ...changes,
});
/**
 * Built on model, but with its own id, since models and plan models share one space of identities.
 * It also needs a real organization id, where a plain model may have null.
 */
const planModel = (changes: object = {}) =>
  model({
    id: uuid(3),
    organizationId: ORGANIZATION,
    providerKey: 'chatgpt-plan',
    providerKind: 'openai',
    authenticationMode: 'subscription',
    ...changes,
  });
/**
 * iconAsset is left out on purpose: the schema fills it with null, and the first test looks for
 * that.
 */
const server = (changes: object = {}) => ({
  id: uuid(4),
  organizationId: null,
  serverKey: 'mail',
  displayName: 'Mail',
  description: '',
  sourceKind: 'remote',
  gatewayRouteId: null,
  faviconBaseUrl: null,
  authenticationStrategies: ['none'],
  activeRevision: 1,
  activeToolManifest: {},
  requestTimeoutMs: null,
  ...changes,
});
/**
 * sharedLogin is an explicit null and not simply left out, because a version 8 catalogue must
 * carry the key on each local server.
 */
const localServer = (changes: object = {}) => ({
  id: uuid(5),
  organizationId: ORGANIZATION,
  serverKey: 'scales',
  displayName: 'Scales',
  description: '',
  sourceKind: 'api_connector',
  authenticationStrategies: ['none'],
  activeRevision: 1,
  activeSourceDefinition: {},
  activeToolManifest: {},
  sharedLogin: null,
  ...changes,
});
const state = (serverId: string) => ({
  serverId,
  status: 'available',
  ownerMode: null,
  authenticationStrategy: null,
  accountLabel: null,
  personalConnectionId: null,
  personalConnectionRevision: null,
  problem: null,
});
/**
 * A consistent version 8 catalogue. The OAuth client and the connection state both point at
 * uuid(4), the one remote server; the local server uuid(5) has neither, as those lists may refer
 * to remote servers alone.
 */
const catalog = (changes: object = {}) => ({
  schemaVersion: 8,
  localMcpServers: [localServer()],
  planModels: [planModel()],
  organizationId: ORGANIZATION,
  userId: OWNER,
  managedConfigurationRevision: 1,
  sourcePolicyEpoch: 0,
  models: [model()],
  mcpServers: [server()],
  oauthClients: [{ id: uuid(6), serverId: uuid(4), clientName: 'Desktop' }],
  connectionStates: [state(uuid(4))],
  ...changes,
});
/**
 * The same organization is asked for in each catalogue test, so a reply about another one has to
 * come from the overrides.
 */
const load = (reply: unknown) =>
  new ManagedPolicyRepository(new TableTransport(reply)).loadRuntimeCatalog(ORGANIZATION);

test('a catalogue is answered whole', async () => {
  expect(await load(catalog())).toMatchObject({
    models: [{ id: uuid(1) }],
    mcpServers: [{ iconAsset: null }],
    localMcpServers: [{ sharedLogin: null }],
  });
  // Version 5 has neither list, so both keys are removed altogether. Leaving them in, even empty,
  // would contradict the version; the reader still gets two empty arrays.
  const { localMcpServers: _, planModels: __, ...older } = catalog({ schemaVersion: 5 });
  expect(await load(older)).toMatchObject({ localMcpServers: [], planModels: [] });
  expect(await load(null)).toBeNull();
});

// Each row changes one thing in a valid catalogue and names the code it must produce. The first
// row also empties planModels: otherwise its plan model would belong to a different organization
// than the catalogue, and the consistency check would answer before the scope check is reached.
test.each([
  ['another organization', { organizationId: uuid(9), planModels: [] }, 'runtime_catalog_scope_invalid'],
  ['local servers before their time', { schemaVersion: 5 }, 'runtime_catalog_inconsistent'],
  [
    'one identity for two models',
    { planModels: [planModel({ id: uuid(1) })] },
    'runtime_catalog_inconsistent',
  ],
  [
    'a local server that is a remote one',
    { localMcpServers: [localServer({ id: uuid(4) })] },
    'runtime_catalog_inconsistent',
  ],
  [
    'two ways to one provider',
    { models: [model(), model({ id: uuid(7), baseUrl: 'https://other.example' })] },
    'runtime_catalog_inconsistent',
  ],
  [
    'a plan model of another organization',
    { planModels: [planModel({ organizationId: uuid(9) })] },
    'runtime_catalog_inconsistent',
  ],
  ['an unknown key', { extra: 1 }, 'runtime_catalog_schema_invalid-root-unrecognized_keys'],
])('a catalogue with %s is refused whole, and says why', async (_, changes, code) => {
  // The message is the same for all rows, so only the code tells the cases apart.
  await expect(load(catalog(changes))).rejects.toMatchObject({
    code,
    message: 'Governed runtime catalog response is invalid.',
  });
});

const localRoute = {
  authenticationMode: 'local',
  providerKey: 'lmstudio',
  providerKind: 'custom',
  baseUrl: 'http://127.0.0.1:1234/v1',
};
/**
 * Adds a second remote server, uuid(8), together with its own connection state, because there must
 * be exactly one state per remote server. The OAuth client is moved to it as well, so that
 * something else refers to the entry under test.
 */
const remote = (change: object) => ({
  mcpServers: [server(), server({ id: uuid(8), serverKey: 'odd', ...change })],
  connectionStates: [state(uuid(4)), state(uuid(8))],
  oauthClients: [{ id: uuid(6), serverId: uuid(8), clientName: 'Odd' }],
});
const anotherModel = (change: object) => ({ models: [model(), model({ id: uuid(8), ...change })] });
const anotherLocal = (change: object) => ({
  localMcpServers: [localServer(), localServer({ id: uuid(8), serverKey: 'odd', ...change })],
});

test('a model of this computer is called there', async () => {
  expect(await load(catalog({ models: [model(localRoute)] }))).toMatchObject({ models: [localRoute] });
});

// The last column is the ending expected of the reported code. In each row the entry in question
// is uuid(8), next to a sound one of the same kind.
test.each([
  ['a model without a context size', anotherModel({ contextTokenLimit: null }), 'invalid_type'],
  [
    'a model of this computer elsewhere',
    anotherModel({ ...localRoute, baseUrl: 'http://10.0.0.1:1234/v1' }),
    'custom',
  ],
  ['a connector with an odd icon address', remote({ faviconBaseUrl: 'favicon.ico' }), 'custom'],
  ['a connector without a manifest', remote({ activeToolManifest: [] }), 'unavailable'],
  [
    'a connector without a state',
    { ...remote({}), connectionStates: [state(uuid(4))] },
    'runtime_catalog_inconsistent',
  ],
  ['a local connector with a state of its own', anotherLocal({ status: 'connected' }), 'unrecognized_keys'],
])('%s is missing, with what refers to it, and the rest is there', async (_, changes, reason) => {
  const codes: string[] = [];
  // Listening starts before the load, as reports made during it would otherwise go unseen, and
  // ends right after it so that later tests don't add to codes.
  const stop = followUnreadableEntries(({ id, error }) => codes.push(`${id} ${(error as any).code}`));
  const read: any = await load(catalog(changes));
  stop();
  // Exactly one report is expected. Its id must be uuid(8) and its code must end with the row's
  // reason; what stands between them is left open.
  expect(codes).toEqual([expect.stringMatching(`^${uuid(8)} .*${reason}$`)]);
  const lists = ['models', 'planModels', 'localMcpServers', 'mcpServers'];
  expect(lists.map((list) => read[list].map(({ id }: any) => id))).toEqual([
    [uuid(1)],
    [uuid(3)],
    [uuid(5)],
    [uuid(4)],
  ]);
  // Searching the serialized text finds the id in whichever field it might remain, serverId
  // included.
  expect(JSON.stringify([read.connectionStates, read.oauthClients])).not.toContain(uuid(8));
});

test('what governs a member is answered exactly, or not at all', async () => {
  const revision = {
    searchAvailable: true,
    organizationId: ORGANIZATION,
    userId: OWNER,
    revision: 1,
    sourcePolicyEpoch: 1,
    organizationCapabilityRevocationEpoch: 0,
    userCapabilityRevocationEpoch: 0,
  };
  // The four replies are used in the order of the calls below: a valid revision, one with epoch 0,
  // null, and an array. Reordering the calls would pair them with the wrong replies.
  const policy = new ManagedPolicyRepository(
    new TableTransport(revision, { ...revision, sourcePolicyEpoch: 0 }, null, []),
  );
  const check = () => policy.checkEffectiveConfigurationRevision(ORGANIZATION, OWNER);
  expect(await check()).toEqual(revision);
  // Epoch 0 is refused here although a runtime catalogue accepts it: this schema wants a positive
  // sourcePolicyEpoch, the catalogue just a whole count.
  await expect(check()).rejects.toMatchObject({ name: 'ZodError' });
  expect(await check()).toBeNull();
  // An empty array is not null, so it counts as an answer, but it is no plain record and ends in a
  // TypeError.
  await expect(policy.loadEffectiveConfiguration(ORGANIZATION, OWNER)).rejects.toThrow(TypeError);
});

test('a group has quotas and model defaults only when any are set', () => {
  const time = '2025-03-01T09:30:00+00:00';
  const row = {
    created_at: time,
    default_model_id: null,
    id: uuid(1),
    kind: 'everyone',
    name: 'Everyone',
    organization_id: ORGANIZATION,
    permitted_library_branch_ids: [],
    permitted_mcp_server_ids: [],
    permitted_mcp_tool_ids: [],
    permitted_model_ids: [uuid(2)],
    personal_skills: true,
    reasoning_model_id: null,
    revision: 1,
    small_model_id: null,
    ui_capabilities: [],
    updated_at: time,
    writing_model_id: null,
    weekly_quotas: null,
  };
  expect(mapPolicyGroupRow(row)).toMatchObject({ modelDefaults: null, permissions: { modelIds: [uuid(2)] } });
  // Absent quotas leave the property out altogether, unlike modelDefaults, which is present as
  // null. A check for null alone would not notice the difference.
  expect(mapPolicyGroupRow(row)).not.toHaveProperty('weeklyQuotas');
  const quota = { scope: 'member', modelId: null, providerId: null, allowanceUsd: '5' };
  // One model column is enough to bring modelDefaults into being.
  const limited = mapPolicyGroupRow({ ...row, small_model_id: uuid(2), weekly_quotas: [quota] });
  expect(limited).toMatchObject({ weeklyQuotas: [quota], modelDefaults: { smallModelId: uuid(2) } });
});

test("a draft's check keeps of each finding what can be shown", () => {
  // Two parts of this finding can't be passed on as they are: the object inside path, which is
  // expected to be dropped, and the severity 'fatal', which is expected to come out as 'error'.
  const finding = {
    code: 'missing',
    message: 'Missing.',
    path: ['models', 0, { secret: 1 }],
    severity: 'fatal',
  };
  const check = { checkedDraftHash: 'a'.repeat(64), valid: false, diagnostics: [finding] };
  expect(mapManagedPolicyCheck(check).diagnostics).toEqual([
    { code: 'missing', message: 'Missing.', path: ['models', 0], severity: 'error' },
  ]);
});
