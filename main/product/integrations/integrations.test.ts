// The settings' operations and the connectors behind them, over the local backend and its gateway.
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { BackendControl } from '../../../standins/backend/control/listener.ts';
import { startBackend } from '../../../standins/backend/main.ts';
import { connectorId } from '../../../standins/connectors/connector.ts';
import { SystemBrowserOAuthAuthorization } from '../../connectors/authorization-page.ts';
import { ConnectorCalls } from '../../connectors/calls.ts';
import { ConnectorGateway } from '../../connectors/gateway.ts';
import { memberConnectorAccess } from '../../connectors/member-access.ts';
import { DesktopGatewayCapabilityClient } from '../../generations/gateway.ts';
import { ManagedDesktopHarnessCatalog } from '../../governance/catalogue.ts';
import { createPersistentApprovalStore } from '../../governance/stores.ts';
import { signedInDesktop } from '../testing/desktop.ts';
import type { IntegrationPorts } from './ports.ts';

const NOTES = connectorId({ key: 'notes' });
const HANDBOOK = connectorId({ key: 'handbook' });
const CREATE = 'notes.notes_create';

async function start() {
  const backend = await startBackend({ control: true });
  const folder = await mkdtemp(path.join(tmpdir(), 'integrations-'));
  const load = async () => ports;
  const desktop = await signedInDesktop(backend, folder, 'mara', { integrations: { load, loaded: load } });
  onTestFinished(async () => {
    await desktop.close();
    await backend.close();
    await rm(folder, { recursive: true });
  });
  const { ask, application, cloud, localData, session, organizationId } = desktop;
  await desktop.refresh();
  const baseUrl = `${backend.origin}/functions/v1`;
  const client = new DesktopGatewayCapabilityClient({
    configuration: { capabilityEndpoint: `${baseUrl}/gateway-capability` } as never,
    getAccessToken: () => session.waitForAccessToken(),
    fetch,
  });
  const pages: string[] = [];
  const ports = {
    localData,
    catalog: new ManagedDesktopHarnessCatalog({
      cloud,
      skills: {
        acquire: async () => ({ directory: folder, release: () => undefined }),
        retain: () => () => undefined,
        isDirectoryInvalid: () => false,
      },
      localConnectors: { onResolved: () => undefined },
    } as never),
    gateway: new ConnectorGateway({
      baseUrl: `${baseUrl}/mcp-gateway`,
      localData,
      isSignedIn: () => true,
      issue: (...input) => client.issueMcp(...input),
      record: () => undefined,
    }),
    connections: cloud.connections,
    oauth: cloud.mcpOAuth,
    secrets: cloud.resourceControl,
    authorization: new SystemBrowserOAuthAuthorization({
      desktopTarget: 'staging',
      mode: 'development',
      openExternal: async (address) => void pages.push(address),
    }),
    localConnectors: {} as IntegrationPorts['localConnectors'],
  };
  const view = async (id: string) =>
    (await ask('integrations.list', { refresh: false })).value.find((entry: any) => entry.id === id);
  const connect = (integrationId: string, more: object) =>
    application.connectIntegration({
      integrationId,
      externalAccountLabel: null,
      scopes: [],
      ...more,
    } as never);
  const signIn = async () =>
    connect(NOTES, {
      kind: 'oauth_authorization_code_pkce',
      oauthClientId: (await view(NOTES)).oauthClients[0].id,
    });
  const consent = async (answer: string, page = pages.at(-1) ?? '') =>
    (await fetch(page, { method: 'POST', body: new URLSearchParams({ answer }) })).status;
  const control = new BackendControl(backend.control!);
  return {
    application,
    ports,
    pages,
    view,
    connect,
    signIn,
    consent,
    control,
    organizationId,
    session,
    scope: localData.access!.scope,
  };
}

test('a sign-in in the browser can be declined, lapse, be begun again and be undone', async () => {
  const { application, view, signIn, consent, control, pages } = await start();
  expect(await signIn()).toMatchObject({
    value: { status: 'authorizing', canConnect: true, canDisconnect: false },
  });
  await consent('deny');
  expect(await view(NOTES)).toMatchObject({ status: 'available' });
  await signIn();
  await control.change({ change: 'shift_clock', milliseconds: 600_000 });
  expect([(await view(NOTES)).status, await consent('allow')]).toEqual(['available', 410]);

  await signIn();
  await signIn();
  expect([await consent('allow', pages.at(-2)), await consent('allow')]).toEqual([410, 200]);
  expect(await view(NOTES)).toMatchObject({ status: 'connected', accountLabel: 'mara@northfold.example' });
  expect(await application.disconnectIntegration(NOTES)).toMatchObject({
    value: { status: 'available', canDisconnect: false },
  });
});

test('a connector takes only its own kind of login, once, and only while the policy grants it', async () => {
  const { application, connect, control, organizationId } = await start();
  const key = { kind: 'static_api_key', apiKey: 'secret' };
  const refusals = [
    await connect(NOTES, key),
    await connect(NOTES, { kind: 'local_credentials' }),
    await connect(NOTES, { kind: 'oauth_authorization_code_pkce', oauthClientId: HANDBOOK }),
    await application.loadConnectorTools(HANDBOOK),
    await application.disconnectIntegration(HANDBOOK),
  ];
  expect(await connect(HANDBOOK, key)).toMatchObject({ value: { status: 'connected', canConnect: false } });
  expect(await application.loadConnectorTools(HANDBOOK)).toMatchObject({
    value: { tools: [{ name: 'list_pages' }, { name: 'get_page' }] },
  });
  refusals.push(await connect(HANDBOOK, key));
  await control.change({ change: 'publish_policy', organizationId, grants: { mcpServerIds: [] } });
  refusals.push(await connect(HANDBOOK, key));
  expect(refusals.map((result) => !result.ok && result.message)).toEqual([
    'This authentication method is not available for the connector.',
    'This authentication method is not available for the connector.',
    'This OAuth client is not available.',
    'Connect this connector before loading its tools.',
    'Only a personal connector connection can be disconnected here.',
    'This connector is already connected.',
    'This connector is not permitted.',
  ]);
});

test('a login goes to the cloud only while the member is there who typed it', async () => {
  const { connect, ports, session } = await start();
  const save = vi.spyOn(ports.secrets, 'createIntegrationConnectionWithSecret');
  vi.spyOn(ports.connections, 'getPendingDisconnects').mockImplementation(async () => {
    await session.signOut();
    return [];
  });
  const key = { kind: 'static_api_key', apiKey: 'secret' };
  expect(await connect(HANDBOOK, key)).toMatchObject({ issue: 'auth_expired' });
  expect(save).not.toHaveBeenCalled();
});

test('a tool that the member blocks is closed to checks; a save from an older read is refused', async () => {
  const { application, ports, scope, signIn, consent, control, organizationId } = await start();
  // Without the product's own tool server, which needs an engine.
  await control.change({ change: 'publish_policy', organizationId, grants: { mcpServerIds: [NOTES] } });
  const { signal } = new AbortController();
  const calls = new ConnectorCalls(ports as never);
  const check = () =>
    calls.executeCheckTool(scope, { connectorId: NOTES, toolName: CREATE }, { title: 'Milk' }, signal);
  await expect(check()).rejects.toMatchObject({ code: 'connection_required' });
  await signIn();
  // This also revokes the capability that the first check left behind.
  await consent('allow');
  expect(await check()).toMatchObject({ structuredContent: { id: '7310000000000000003' } });

  const save = (expectedRevision: number, action: 'block' | 'default', name = CREATE) =>
    application.saveConnectorTools({ integrationId: NOTES, expectedRevision, changes: [{ name, action }] });
  const saves = await Promise.all([save(0, 'block'), save(0, 'block')]);
  expect(new Set(saves.map((result) => result.ok || result.issue))).toEqual(new Set([true, 'conflict']));
  expect(await save(1, 'block', 'gone')).toMatchObject({ message: 'A tool is no longer available.' });
  await expect(check()).rejects.toMatchObject({ code: 'connector_tool_disabled' });
  const access = memberConnectorAccess(ports as never);
  expect(access.preference(scope, NOTES, CREATE)).toBe('block');
  expect(await save(1, 'default')).toMatchObject({ value: { revision: 2 } });
  expect(access.preference(scope, NOTES, CREATE)).toBe('default');
});

test('an "Always allow" given on a card shows in the settings, and ends when the member chooses "Ask" there', async () => {
  const { application, ports, organizationId } = await start();
  const approvals = createPersistentApprovalStore(ports.localData, organizationId);
  const ask = (expectedRevision: number) =>
    application.saveConnectorTools({
      integrationId: NOTES,
      expectedRevision,
      changes: [{ name: CREATE, action: 'ask' }],
    });
  const shown = async () => {
    const { value }: any = await application.loadConnectorTools(NOTES);
    return value.tools.find(({ name }: { name: string }) => name === CREATE).action;
  };
  await ask(0);
  expect(await shown()).toBe('ask');
  const other = { kind: 'tool', tool: 'tool:notes_delete' } as const;
  approvals.save(other);
  approvals.save({ kind: 'tool', tool: 'tool:notes_create' });
  expect(await shown()).toBe('allow');
  await ask(1);
  expect([await shown(), approvals.list()]).toEqual(['ask', [other]]);
});
