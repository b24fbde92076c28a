// From the administrator's setup to a member's calls, against the local backend and the practice services.
import { readFile } from 'node:fs/promises';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { BackendControl } from '../../../standins/backend/control/listener.ts';
import { startBackend, type Backend } from '../../../standins/backend/main.ts';
import { Desktop } from '../../../standins/backend/testing/desktop.ts';
import { SERVICE_ADDRESSES } from '../../../standins/services/addresses.ts';
import { CloudSupabaseClient } from '../../cloud-client/client.ts';
import type { ManifestTool } from '../../governance/catalogue.ts';
import { LocalConnectorSharedLoginClient } from '../../repositories/local-connectors.ts';
import { practiceRoutes } from './network/routes.ts';
import { LocalConnectorReporter } from './reporter.ts';
import type { SetupLogin } from './setup/service.ts';
import { LocalConnectorSetup } from './setup/setup.ts';
import { Computer, mcpBinding, newSecret } from './testing/computer.ts';
import { localConnectorToolset } from './toolset.ts';

/**
 * The controller is not kept, so this signal never aborts and can be shared by the tests.
 */
const { signal } = new AbortController();
const DATA_SETS = ['Customers', 'Documents', 'OrderLines', 'Orders'];
const DEVICE = crypto.randomUUID();

/**
 * These are set in beforeAll. The tables of test.for are built earlier, while the file is being
 * collected, so they cannot contain the password.
 */
let backend: Backend;
let password: string;
let administrator: Person;
let member: Person;

type Person = Awaited<ReturnType<typeof signIn>>;

async function signIn(role: string) {
  // Takes the first member with the role. The part of the address before the @ is what the sign-in
  // expects.
  const { id: userId, organizationId, email } = backend.members.find((each) => each.role === role)!;
  const { token } = await Desktop.signedIn(backend, email.split('@')[0]!);
  const access = { supabaseUrl: backend.origin, publishableKey: backend.publishableKey };
  const cloud = new CloudSupabaseClient({ ...access, getAccessToken: async () => token! });
  const logins = new LocalConnectorSharedLoginClient({ ...access, accessToken: async () => token! });
  return { scope: { userId, organizationId }, cloud, logins };
}

beforeAll(async () => {
  // The backend has to be up before the sign-ins, which read its members and its origin.
  backend = await startBackend({ control: true, warehouse: true });
  ({ password } = backend.services);
  [administrator, member] = await Promise.all([signIn('owner'), signIn('member')]);
});
afterAll(() => backend.close());

/**
 * Every call makes a separate computer and setup for a person whose sign-in is reused. The options
 * come last, so a test can replace the shared logins too.
 */
function computerOf(
  { scope, cloud, logins }: Person,
  options: ConstructorParameters<typeof Computer>[1] = {},
) {
  const computer = new Computer(practiceRoutes(backend.services.port), { sharedLogins: logins, ...options });
  computer.scope = scope;
  onTestFinished(() => computer[Symbol.dispose]());
  // The flag is true for whoever is passed in, even an ordinary member. A test can change this
  // object later, because the setup's scope function copies it afresh at each call.
  const signedIn = { ...scope, administrator: true };
  const setup = new LocalConnectorSetup({
    scope: () => ({ ...signedIn }),
    catalog: cloud.catalogs,
    sessions: computer.sessions,
    sharedLogins: { policy: cloud.managedPolicy, connectors: cloud.localConnectors, logins },
  });
  return { computer, setup, signedIn };
}

/**
 * Goes through the connection and the test read that a proposal requires, and returns a proposal
 * for all four data sets. The setupId ties it to the setup object that made it, so propose must be
 * called on the same one.
 */
async function tested(setup: LocalConnectorSetup, serviceAddress: string, login: SetupLogin) {
  const { setupId } = await setup.connect({ serviceAddress, login }, signal);
  expect(await setup.test({ setupId, dataSet: 'Customers' }, signal)).toEqual({
    rows: 3,
    fields: ['Name', 'Discount'],
  });
  return { setupId, name: 'Sales', description: '', dataSets: DATA_SETS, tools: 'query' as const };
}

/**
 * A proposal does not yet reach the members; posting the id to the web origin puts it into force.
 */
async function activate(serverId: string): Promise<void> {
  await fetch(`${backend.webOrigin}/connectors`, {
    method: 'POST',
    body: new URLSearchParams({ activate: serverId }),
  });
}

/** As the member's catalogue has it now. */
async function bindingOf(matches: (server: { id: string; serverKey: string }) => boolean) {
  // Loaded anew with the member's own sign-in at each call. A binding that a test has kept
  // therefore stays as it was, even after the connector changes.
  const catalog = await member.cloud.managedPolicy.loadRuntimeCatalog(member.scope.organizationId);
  const server = catalog!.localMcpServers.find(matches)!;
  return {
    server,
    toolset: localConnectorToolset(server, server.activeToolManifest['tools'] as unknown as ManifestTool[]),
  };
}

async function newConnector(address: string, login: SetupLogin) {
  const { setup } = computerOf(administrator);
  const { serverId } = await setup.propose(await tested(setup, address, login), signal);
  await activate(serverId);
  // A function and not a value, so that a test can read the catalogue again after an update.
  return { serverId, setup, current: () => bindingOf(({ id }) => id === serverId) };
}

test.for([
  ['odata2', 'windows'],
  ['odata4', 'api_key'],
] as const)('%s with a %s login: a member queries, exports and downloads', async ([service, kind]) => {
  const typed = (secret: string) =>
    kind === 'windows'
      ? { kind, username: 'CORP\\bo', password: secret }
      : { kind: 'token' as const, token: secret };
  // The administrator's setup names the header of an API key, while the member later types only
  // the token. For a Windows login the two have the same shape.
  const login = kind === 'windows' ? typed(password) : { kind, headerName: 'X-API-Key', token: password };
  const sales = await (
    await newConnector(`${SERVICE_ADDRESSES[service]}/$metadata/`, login as SetupLogin)
  ).current();
  const { computer } = computerOf(member);
  const count = () => computer.ask(sales, 'count_records', { dataSet: 'Orders', filter: "Status eq 'Open'" });
  const type = (secret: string) =>
    computer.engine.saveCredentials(member.scope, sales.server.id, typed(secret));

  // Nothing has been typed on this computer yet, and the login used for the setup must not serve
  // the member.
  await expect(count()).rejects.toMatchObject({ code: 'authentication_required' });
  await type(password);
  // Three calls at once, so that several connections have to log in side by side with the same
  // password.
  expect(await Promise.all([count(), count(), count()])).toEqual([309, 309, 309]);
  // The connections that are logged in must not outlive the password.
  await type('wrong');
  await expect(count()).rejects.toMatchObject({ code: 'reauthentication_required' });
  // The Set drops repeats but keeps the order in which the statuses first appeared.
  expect([...new Set(computer.statuses)]).toEqual(['not_configured', 'reachable', 'credentials_rejected']);
  await type(password);
  // Searches the raw bytes of the file, so the password must not stand there in plain form.
  expect((await readFile(computer.credentialFile)).includes(password)).toBe(false);

  // The doubled quote is how OData writes the one in O'Neil, and an unencoded ampersand would cut
  // the filter short in the query string.
  const { items } = await computer.ask(sales, 'query_records', {
    dataSet: 'Orders',
    top: 1,
    select: 'Id,Created',
    filter: "Customer eq 'O''Neil & Daughters'",
  });
  // The id lies above 2^53. Read as a JavaScript number it would lose its last digits, so it has
  // to arrive as a string.
  expect(items).toEqual([{ Id: '4611686018427387004', Created: '2026-01-04T00:00:00.000Z' }]);
  expect((await computer.ask(sales, 'describe_data_set', { dataSet: 'OrderLines' })).key).toEqual([
    'OrderId',
    'Position',
  ]);
  // A refusal by the service comes back as a result with its message, and does not reject the
  // call.
  const refused = await computer.ask(sales, 'query_records', { dataSet: 'Orders', top: 1, select: 'Colour' });
  expect(refused.error).toMatchObject({ status: 400, message: "The type Order has no property 'Colour'." });

  // The service answers 100 rows at most: by key for the orders, by next links for their lines.
  for (const [dataSet, rows] of Object.entries({ Orders: 1234, OrderLines: 250 })) {
    // With at most 100 rows per answer, 1234 orders take at least 13 requests and 250 lines take
    // 3.
    expect((await computer.ask(sales, 'export_records', { dataSet })).export).toMatchObject({
      rows,
      complete: true,
    });
    // Counts distinct lines, the header among them. A page fetched twice or skipped would leave
    // the Set smaller than rows + 1, even if the reported number were right.
    expect(
      new Set(
        String(computer.files.get(`${dataSet}.csv`))
          .trimEnd()
          .split('\r\n'),
      ).size,
    ).toBe(rows + 1);
  }
  // The apostrophe before =1+1 keeps a spreadsheet from running the cell as a formula. The long id
  // must also be unrounded here.
  expect(String(computer.files.get('Orders.csv'))).toContain(
    "\r\n4611686018427387002,Café Aurora,Delivered,77.5,2026-01-02T00:00:00.000Z,'=1+1\r\n",
  );

  const file = {
    dataSet: 'Documents',
    filter: "Name eq 'terms'",
    orderby: 'Sequence',
    fileName: 'terms.txt',
  };
  // The text is spread over two records, which must be joined in the order of Sequence. The
  // pattern is anchored at both ends, so a missing or swapped part would fail it.
  expect((await computer.ask(sales, 'download_file', { ...file, field: 'Content' })).download.parts).toBe(2);
  expect(String(computer.files.get('terms.txt'))).toMatch(/^Terms of delivery.*before nine\.\n$/s);
  const { error } = await computer.ask(sales, 'download_file', { ...file, field: 'Sequence' });
  expect(error.message).toMatch(/Sequence does not hold base64/);
});

test('a member’s calls of an MCP server are reported to the organization', async () => {
  const warehouse = await bindingOf(({ serverKey }) => serverKey === 'warehouse');
  // The spy still calls the real method. It must be in place before the reporter sends anything,
  // or the call would go uncounted.
  const recordToolCalls = vi.spyOn(member.cloud.localConnectors, 'recordToolCalls');
  const onError = vi.fn();
  const { computer } = computerOf(member, {
    reporter: new LocalConnectorReporter({
      cloud: member.cloud.localConnectors,
      deviceId: () => DEVICE,
      currentUserId: () => member.scope.userId,
      onError,
    }),
  });
  await computer.engine.saveCredentials(member.scope, warehouse.server.id, {
    kind: 'token',
    token: password,
  });
  expect(await computer.ask(warehouse, 'reserve_stock', { article: 'oat milk', count: 6 })).toMatchObject({
    inStock: 30,
  });
  // Reports are sent apart from the call itself, so this asks again for up to 20 seconds. The
  // status is read with the administrator's sign-in, which shows that it reached the backend.
  await vi.waitFor(async () => {
    const statuses = await administrator.cloud.localConnectors.listStatuses(warehouse.server.id);
    expect(statuses).toMatchObject([{ userId: member.scope.userId, deviceId: DEVICE, status: 'reachable' }]);
    expect(recordToolCalls).toHaveResolvedWith(1);
  }, 20_000);
  // Checked only after the wait, when the reporter has had its chance to fail.
  expect(onError).not.toHaveBeenCalled();
});

test.for([{ url: SERVICE_ADDRESSES.mcp }, { url: SERVICE_ADDRESSES.legacyMcp, transport: 'legacy_sse' }])(
  'a resource is read in the call’s own session, behind a Windows login: $url',
  async (definition) => {
    const binding = mcpBinding(definition, ['stock_report'], 'windows');
    const { computer } = computerOf(member);
    await computer.engine.saveCredentials(member.scope, binding.server.id, {
      kind: 'windows',
      username: 'bo',
      password,
    });
    // The tool's result holds only a link to the report. The read function passed in belongs to
    // the running call, and what materialize returns becomes the result of execute.
    const materialize = (result: any, read: (uri: string) => Promise<any>) => read(result.content[0].uri);
    expect(await computer.execute(binding, 'stock_report', {}, { materialize })).toMatchObject({
      contents: [{ text: expect.stringContaining('paper cups,5200') }],
    });
  },
);

// A null login stands for the right password, which is not known yet when this table is built; the
// body fills it in. Those rows therefore fail because of their address and not their login.
test.for<[string, SetupLogin | null, object]>([
  ['http://sales.ostrel.test/v4?x=1', null, { code: 'address_invalid' }],
  ['http://localhost/v4', null, { code: 'address_not_allowed' }],
  ['http://sales.ostrel.test/v3', null, { code: 'not_odata' }],
  [
    SERVICE_ADDRESSES.odata4,
    { kind: 'windows', username: 'bo', password: 'wrong' },
    { code: 'login_rejected' },
  ],
  [
    SERVICE_ADDRESSES.odata4,
    { kind: 'basic', username: 'bo', password: 'any' },
    { issue: 'basic_requires_https' },
  ],
])('%s is refused (%#)', async ([serviceAddress, login, failure]) => {
  const request = { serviceAddress, login: login ?? { kind: 'bearer' as const, token: password } };
  await expect(computerOf(administrator).setup.connect(request, signal)).rejects.toMatchObject(failure);
});

test('a setup needs a test and an administrator, and ends with a change of organization', async () => {
  const { setup, signedIn } = computerOf(member);
  const request = {
    serviceAddress: SERVICE_ADDRESSES.odata4,
    login: { kind: 'bearer' as const, token: password },
  };
  // Connecting and testing succeed, since computerOf marks this member as an administrator. The
  // proposal is refused all the same, so that local flag alone is not enough.
  const proposal = await tested(setup, request.serviceAddress, request.login);
  await expect(setup.propose(proposal, signal)).rejects.toMatchObject({ code: 'not_permitted' });
  const { setupId } = await setup.connect(request, signal);
  // Everything in this proposal is as tested except the setupId, which belongs to a setup that was
  // connected but not tested.
  await expect(setup.propose({ ...proposal, setupId }, signal)).rejects.toMatchObject({
    code: 'test_required',
  });
  // The setup asks for its scope at each call, so this change takes effect at once and ends the
  // setup that was tested before.
  signedIn.organizationId = crypto.randomUUID();
  await expect(setup.propose(proposal, signal)).rejects.toMatchObject({ code: 'setup_expired' });
  signedIn.administrator = false;
  await expect(setup.connect(request, signal)).rejects.toMatchObject({ code: 'not_permitted' });
});

test('a proposal whose every answer is lost once makes one connector, as last asked for', async () => {
  const { setup } = computerOf(administrator);
  const login = { kind: 'windows' as const, username: 'bo', password };
  const proposal = { ...(await tested(setup, SERVICE_ADDRESSES.odata2, login)), name: 'Once' };
  const steps = [
    'create_mcp_server',
    'set_mcp_server_execution_location',
    'update_mcp_server',
    'save_custom_connector_draft',
  ];
  // A proposal goes through these calls in turn. Each round breaks the connection after one of
  // them, so the step may be done although the caller sees a failure, and the next round has to
  // carry on from there.
  for (const step of steps) {
    await new BackendControl(backend.control!).fail({
      path: `/rest/v1/rpc/${step}`,
      action: { kind: 'close', when: 'after' },
    });
    await expect(setup.propose(proposal, signal), step).rejects.toMatchObject({ code: 'proposal_failed' });
  }
  // The same setup is proposed once more, now with another name and fewer data sets. It must find
  // the connector from the failed rounds and bring it up to these values.
  const { serverId } = await setup.propose({ ...proposal, name: 'Once only', dataSets: ['Orders'] }, signal);
  await activate(serverId);
  expect(await setup.updateTarget({ serverId }, signal)).toMatchObject({
    name: 'Once only',
    dataSets: ['Orders'],
  });
  const { items } = await administrator.cloud.catalogs.listMcpServers(member.scope.organizationId, {
    limit: 50,
  });
  // The prefix matches both "Once" and "Once only", so a leftover from an earlier round would be
  // counted as well.
  expect(items.filter(({ displayName }) => displayName.startsWith('Once'))).toHaveLength(1);
});

test('an update keeps the ids of the tools, and cannot move the connector to another service', async () => {
  const login = { kind: 'bearer' as const, token: password };
  const { serverId, setup, current } = await newConnector(SERVICE_ADDRESSES.odata4, login);
  const ids = async () => (await current()).toolset.tools.map(({ id }) => id);
  const before = await ids();
  // Each update runs through a connection and a test of its own, so the refusal below concerns the
  // changed service and not a missing test.
  const update = async (address: string) =>
    setup.update(
      { setupId: (await tested(setup, address, login)).setupId, serverId, dataSets: ['Customers'] },
      signal,
    );
  await expect(update(SERVICE_ADDRESSES.odata2)).rejects.toMatchObject({ code: 'update_unsupported' });
  // The update narrows four data sets to one, which adds no tools.
  expect(await update(SERVICE_ADDRESSES.odata4)).toEqual({ serverId, added: [] });
  expect(await ids()).toEqual(before);
  const { computer } = computerOf(member);
  await computer.engine.saveCredentials(member.scope, serverId, { kind: 'token', token: password });
  // The narrowed data sets apply to members too: Orders is refused as an argument, although the
  // password is right.
  await expect(computer.ask(await current(), 'count_records', { dataSet: 'Orders' })).rejects.toMatchObject({
    code: 'invalid_arguments',
  });
});

test('a shared login replaces the member’s own, is fetched once, and only an administrator is told to mend it', async () => {
  const { serverId, setup, current } = await newConnector(SERVICE_ADDRESSES.odata4, {
    kind: 'bearer',
    token: password,
  });
  // The target offers the reads with which a shared login can be tried out; the first one will do
  // here.
  const [read] = (await setup.sharedLoginTarget({ serverId }, signal)).reads;
  const share = (token: string) =>
    setup.saveSharedLogin({ serverId, read: read!, login: { kind: 'bearer', token } }, signal);
  await expect(share('wrong')).rejects.toMatchObject({ code: 'login_rejected' });
  expect((await current()).server.sharedLogin).toBeNull();

  // As if the service had changed its password since the login was saved.
  const spoil = async () =>
    administrator.logins.save({
      organizationId: member.scope.organizationId,
      serverId,
      expectedRevision: (await administrator.cloud.localConnectors.getSharedLogin(serverId)).revision,
      idempotencyKey: crypto.randomUUID(),
      authenticationStrategy: 'static_bearer',
      secret: { kind: 'bearer', token: newSecret() },
    });
  // Saves through the client directly, which skips the trial read that made share('wrong') fail.
  await spoil();
  const stale = await current();
  const release = vi.spyOn(member.logins, 'release');
  const { computer } = computerOf(member);
  // The member's own password is right, so the rejection below shows that the shared login is used
  // in its place. Afterwards the stored one is gone.
  await computer.engine.saveCredentials(member.scope, serverId, { kind: 'token', token: password });
  const count = () => computer.ask(stale, 'count_records', { dataSet: 'Customers' });
  expect((await count()).error.code).toBe('shared_login_rejected');
  expect(computer.notices).toEqual(['Sales']);
  expect(await computer.credentials.get(member.scope, serverId)).toBeNull();

  // The member's catalogue still names the old version.
  await share(password);
  expect(await count()).toBe(5);
  // Drops the login held in memory, so the next call has to fetch it. The spy is cleared as well,
  // because the calls above have already counted.
  computer.engine.forgetAccount(member.scope.userId);
  release.mockClear();
  // Three calls start together with no login at hand and a fourth follows, yet they must share a
  // single fetch.
  expect([...(await Promise.all([count(), count(), count()])), await count()]).toEqual([5, 5, 5, 5]);
  expect(release).toHaveBeenCalledOnce();

  const { organizationId } = member.scope;
  await new BackendControl(backend.control!).change({
    change: 'publish_policy',
    organizationId,
    grants: { mcpServerIds: [] },
  });
  // Nothing is retained, so the next call cannot go on with the login it already had and meets the
  // withdrawn grant.
  await computer.engine.retainCredentials(member.scope, new Set(), new Map());
  await expect(count()).rejects.toMatchObject({ code: 'connector_policy_denied' });
});

test('a login is not shared when the connector changed during its test', async () => {
  const { serverId, setup } = await newConnector(SERVICE_ADDRESSES.odata4, {
    kind: 'bearer',
    token: password,
  });
  const { catalogs, managedPolicy, localConnectors } = administrator.cloud;
  const load = managedPolicy.loadRuntimeCatalog;
  // Only the first load is intercepted. The catalogue is read before the connector is changed, so
  // saveSharedLogin goes on with a state that is already out of date and must notice it when
  // saving.
  vi.spyOn(managedPolicy, 'loadRuntimeCatalog').mockImplementationOnce(async (...input) => {
    const catalog = await load(...input);
    const { revision: expectedRevision } = await localConnectors.getSharedLogin(serverId);
    await catalogs.setMcpServerExecutionLocation({
      serverId,
      expectedRevision,
      idempotencyKey: crypto.randomUUID(),
      location: 'local',
    });
    return catalog;
  });
  const read = { tool: 'query_records', dataSet: 'Orders' };
  await expect(
    setup.saveSharedLogin({ serverId, read, login: { kind: 'bearer', token: password } }, signal),
  ).rejects.toMatchObject({
    code: 'shared_login_conflict',
  });
});
