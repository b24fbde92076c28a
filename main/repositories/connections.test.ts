/*
 * Checks the repositories around connections: deployment status, outgoing files, desktop pairing,
 * shared logins, usage receipts and tool call records. Table-backed repositories get a transport
 * preloaded with replies, and those that speak HTTP get a scripted server. Both kinds of reply are
 * listed in the order in which the calls are expected, so adding or moving a call means changing
 * the list too. Most tests pair one accepted reply with near misses that differ in a single field.
 */
import { expect, test } from 'vitest';
import { json, scriptedServer } from '../cloud/testing/scripted-server.ts';
import { uuid } from '../support/testing/uuid.ts';
import { ConnectionsRepository } from './connections.ts';
import { DesktopPairingRepository } from './desktop-pairing.ts';
import { LocalConnectorSharedLoginClient, LocalConnectorsRepository } from './local-connectors.ts';
import { ConnectorOutgoingFilesRepository } from './outgoing-files.ts';
import { ORGANIZATION, OWNER, usageEvent } from './testing/rows.ts';
import { TableTransport } from './testing/transports.ts';
import { LibraryUsageIngestorRepository } from './usage.ts';

const TIME = '2025-03-01T09:30:00+00:00';
/**
 * A ready connection at revision 2. The deployment tests compare that number with the one in
 * `base`, so changing it here changes what they prove.
 */
const connectionRow = (changes: object = {}) => ({
  authentication_strategy: 'oauth',
  created_at: TIME,
  external_account_label: null,
  id: uuid(1),
  mcp_server_id: uuid(2),
  organization_id: ORGANIZATION,
  owner_organization_id: ORGANIZATION,
  owner_user_id: null,
  revision: 2,
  scopes: [],
  status: 'ready',
  updated_at: TIME,
  ...changes,
});
/**
 * Shares its id with the connection row above, which is what ties a deployed revision to that
 * connection.
 */
const base = (revision: number) => ({ id: uuid(1), deployed_revision: revision });

// The row is at revision 2. No deployed base, or one at revision 1, leaves it a draft; a base at 2
// makes it deployed, and that case takes a third reply. Without a connection row the answer is
// null.
test('an account shows as a draft until what is drafted has been deployed', async () => {
  const load = (...replies: object[][]) =>
    new ConnectionsRepository(new TableTransport(...replies)).getAdminConnection(ORGANIZATION, uuid(2));
  expect(await load([connectionRow()], [])).toMatchObject({ deploymentStatus: 'draft' });
  expect(await load([connectionRow()], [base(1)])).toMatchObject({ deploymentStatus: 'draft' });
  expect(await load([connectionRow()], [base(2)], [connectionRow()])).toMatchObject({
    deploymentStatus: 'deployed',
  });
  expect(await load([], [])).toBeNull();
});

// The same connection is supplied twice, once ready and once revoked, both at revision 2. With
// base 1 the removal is still to be deployed, so the revoked row is shown as a draft. With base 2
// it has been deployed, and with no base there was nothing deployed to remove; in both cases the
// ready row is shown.
test('a removal is pending only while its revision is not the deployed one', async () => {
  const revoked = connectionRow({ status: 'revoked' });
  const list = (...bases: object[]) =>
    new ConnectionsRepository(new TableTransport([connectionRow()], [revoked], bases)).listConnections(
      ORGANIZATION,
      {
        limit: 5,
      },
    );
  expect((await list(base(1))).items).toMatchObject([{ status: 'revoked', deploymentStatus: 'draft' }]);
  expect((await list(base(2))).items).toMatchObject([{ status: 'ready' }]);
  expect((await list()).items).toMatchObject([{ status: 'ready' }]);
});

test('a file gets a place only under a plain name, and only in the place for such files', async () => {
  const file = {
    organizationId: ORGANIZATION,
    serverId: uuid(2),
    fileName: 'menu.pdf',
    mimeType: 'application/pdf',
    byteSize: 3,
    sha256: 'a'.repeat(64),
  };
  const reservation = {
    fileId: uuid(3),
    bucketId: 'connector-outgoing-files',
    objectPath: 'a/b',
    expiresAt: TIME,
  };
  // The changes go into the request and the reply is given apart from them, so a case can spoil
  // either side alone.
  const reserve = (reply: object, changes: object = {}) =>
    new ConnectorOutgoingFilesRepository(new TableTransport(reply)).reserve({ ...file, ...changes });
  expect(await reserve(reservation)).toEqual(reservation);
  // Faults in the request give `invalid_argument`: a path in the name, a line break in it, a hash
  // in capitals although its length is right, and a negative size.
  for (const wrong of [
    { fileName: '../a' },
    { fileName: 'a\r\nb' },
    { sha256: 'A'.repeat(64) },
    { byteSize: -1 },
  ]) {
    await expect(reserve(reservation, wrong)).rejects.toMatchObject({ code: 'invalid_argument' });
  }
  // Here the request is good and the reply is spoiled, so the error speaks of the reservation. The
  // `extra` case shows that an unknown key is enough to refuse it.
  for (const wrong of [
    { bucketId: 'other' },
    { objectPath: 'a/../b' },
    { objectPath: 'a\tb' },
    { extra: 1 },
  ]) {
    await expect(reserve({ ...reservation, ...wrong })).rejects.toThrow('reservation is malformed');
  }
});

test('a member sees who asks to act for them, and answers', async () => {
  const request = 'a'.repeat(32);
  const details = {
    authorization_id: request,
    client: { id: uuid(1), name: ' Notebook ' },
    redirect_uri: 'notebook://back',
    scope: 'email',
    user: { id: OWNER },
  };
  // One reply for each of the next four calls: good details, details for another request, an error
  // body one character longer than 65,536, and the answer to the denial.
  const { url: supabaseUrl, calls } = await scriptedServer(
    json(details),
    json({ ...details, authorization_id: 'b'.repeat(32) }),
    json('x'.repeat(65_537), 500),
    json({ redirect_url: 'notebook://back?code=1' }),
  );
  const pairing = new DesktopPairingRepository({
    supabaseUrl,
    publishableKey: 'key',
    getAccessToken: async () => 'token',
  });
  // The client's name arrives with blanks around it and is trimmed. Its `uri` and the user's email
  // are missing from the reply and come out as null.
  expect(await pairing.loadAuthorization(request)).toMatchObject({
    kind: 'approval',
    client: { name: 'Notebook', uri: null },
    user: { email: null },
  });
  await expect(pairing.loadAuthorization(request)).rejects.toThrow('returned an invalid response');
  await expect(pairing.loadAuthorization(request)).rejects.toThrow('returned an invalid response');
  expect(await pairing.denyAuthorization(request)).toEqual({ redirectUrl: 'notebook://back?code=1' });
  expect(calls.at(-1)).toMatchObject({
    path: `/auth/v1/oauth/authorizations/${request}/consent`,
    headers: { authorization: 'Bearer token' },
    body: '{"action":"deny"}',
  });
  // The id becomes part of the request path, so one containing `../` has to be refused as an
  // argument.
  await expect(pairing.loadAuthorization('../../user')).rejects.toMatchObject({ code: 'invalid_argument' });
});

test('a shared login is released in the form of its type, or refused with the reason', async () => {
  const release = {
    serverId: uuid(2),
    version: uuid(3),
    authenticationStrategy: 'static_bearer',
    secret: { kind: 'bearer', token: 'secret' },
  };
  // Each entry spoils one thing: the server asked for, the match between strategy and kind of
  // secret, and the token, which may not contain a line break.
  const wrong = [
    { serverId: uuid(4) },
    { authenticationStrategy: 'windows' },
    { secret: { kind: 'bearer', token: 'a\nb' } },
  ];
  const { url: supabaseUrl } = await scriptedServer(
    json(release),
    ...wrong.map((changes) => json({ ...release, ...changes })),
    json({ error: { code: 'shared_login_not_configured' } }, 412),
  );
  const logins = new LocalConnectorSharedLoginClient({ supabaseUrl, accessToken: async () => 'token' });
  const ask = () => logins.release({ organizationId: ORGANIZATION, serverId: uuid(2) });
  expect(await ask()).toEqual(release);
  // Asks once for each spoiled reply. This also uses them up, so that the next call meets the 412
  // answer.
  for (const _ of wrong) await expect(ask()).rejects.toThrow('The shared login response is invalid.');
  await expect(ask()).rejects.toMatchObject({
    code: 'failed_precondition',
    providerCode: 'shared_login_not_configured',
  });

  // The fetcher fails without any response, as a broken connection would.
  const cutOff = new LocalConnectorSharedLoginClient({
    supabaseUrl,
    accessToken: async () => 'token',
    fetcher: () => Promise.reject(new TypeError('fetch failed')),
  });
  // The request may have arrived: only its answer is known to be missing.
  await expect(cutOff.release({ organizationId: ORGANIZATION, serverId: uuid(2) })).rejects.toMatchObject({
    code: 'unavailable',
    requestNotSent: false,
  });
});

test('a batch of usage counts as delivered only with one receipt for each event', async () => {
  // Sends the same two events each time, with ids 1 and 2; the numbers passed in are the ids for
  // which receipts come back.
  const ingest = (...receipts: number[]) =>
    new LibraryUsageIngestorRepository(
      Object.assign(new TableTransport(), {
        libraryUsageIngest: async () =>
          receipts.map((number) => ({ runtimeEventId: uuid(number), status: 'inserted' })),
      }),
    ).ingestLibraryUsageEvents([usageEvent(uuid(1)), usageEvent(uuid(2))]);
  // Receipts are matched by id, so 2 before 1 is fine. One receipt is too few; 1 and 1 has the
  // right count but leaves event 2 unanswered, and 1 and 3 names an event that was not sent.
  expect(await ingest(2, 1)).toHaveLength(2);
  await expect(ingest(1)).rejects.toThrow('incomplete receipt set');
  await expect(ingest(1, 1)).rejects.toThrow('unexpected receipt set');
  await expect(ingest(1, 3)).rejects.toThrow('unexpected receipt set');
});

test('a recorded tool call says one thing only', async () => {
  const call = {
    runtimeEventId: uuid(1),
    eventType: 'mcp.tool_call.completed',
    mcpServerId: uuid(2),
    mcpToolId: uuid(3),
    decision: 'allowed',
    terminalStatus: 'completed',
    reasonCode: null,
    latencyMs: 12,
    managedConfigurationRevision: null,
    occurredAt: TIME,
  } as const;
  // The cast lets a test pass events that the types would reject. `answered` stands for the number
  // the server reports as recorded.
  const record = (answered: unknown, ...calls: object[]) =>
    new LocalConnectorsRepository(new TableTransport(answered)).recordToolCalls(ORGANIZATION, calls as never);
  // The reported number may be lower than the number sent, even 0, but 2 for a single call is
  // refused. A denied call cannot also have completed, and the same event id may not occur twice
  // in one batch.
  expect(await record(0, call)).toBe(0);
  await expect(record(2, call)).rejects.toThrow('returned invalid data');
  await expect(record(1, { ...call, decision: 'denied' })).rejects.toThrow('events are invalid');
  await expect(record(1, call, call)).rejects.toThrow('must be unique');
});
