/*
 * Checks how cloud folders are reached through a connector, with made-up tool answers and no
 * network. The first test covers which connectors may be called at all; the others go through the
 * two public functions of the providers, for downloads, listings and the search for a folder. Most
 * of them feed one canned answer to every call, so a case differs from its neighbours only in that
 * answer.
 */
import { readdirSync } from 'node:fs';
import { expect, test, vi } from 'vitest';
import type { CloudFolderLocation } from '../../contracts/links/cloud-folder.ts';
import { TestDevice } from '../../harness-state/testing/device.ts';
import { createCloudFolderConnector, type CloudFolderConnector, type ConnectorAccess } from './connector.ts';
import { cloudFolderRemote, resolveCloudFolderIds } from './providers.ts';

const ENTRY = { id: 'f', name: 'a.txt', folder: false, size: 1, version: '1', precondition: '1' };
const FOLDER = 'application/vnd.google-apps.folder';
const LIBRARY: CloudFolderLocation = {
  container: { kind: 'onedrive' },
  path: ['A', 'B'],
  driveId: 'd',
  itemId: 'i',
};

/**
 * Wraps an answer as the JSON text of a tool result, the form that the code under test unpacks.
 * Reading a resource gives nothing, as no test here downloads from Google.
 */
const answering = (answer: (input: any, tool: string) => object): CloudFolderConnector => ({
  call: async (_service, tool, input) => ({
    content: [{ type: 'text', text: JSON.stringify(answer(input, tool)) }],
  }),
  read: async () => ({}),
});

test.each([
  [{}, 'called'],
  [{ gatewayRouteId: null }, 'not_connected'],
  [{ connection: { status: 'expired' } }, 'not_connected'],
  [{ source: 'remote' }, 'not_connected'],
  [{ tools: [{ id: 'other', name: 'list' }] }, 'not_allowed'],
  [{ toolExposure: 'all' }, 'not_allowed'],
  [{ id: 'blocked' }, 'blocked'],
])('a connector with %o: %s', async (change, outcome) => {
  // Passes every check as it stands. Each row above replaces one property, so the outcome can be
  // put down to that property alone.
  const entry = {
    id: 's',
    source: 'api_adapter',
    serverKey: 'sharepoint',
    connection: { status: 'connected' },
    gatewayRouteId: 'r',
  };
  const access: ConnectorAccess = {
    scope: () => ({ accountId: 'a', organizationId: 'o' }),
    // The change is spread last, so that it can replace the tools as well.
    catalog: async () => [{ ...entry, tools: [{ id: 't', name: 'list' }], ...change }],
    allowedTools: async () => new Set(['t']),
    preference: (_scope, serverId) => (serverId === 'blocked' ? 'block' : 'default'),
    call: async () => 'called',
    read: async () => 'read',
  };
  const connector = createCloudFolderConnector(() => access);
  // A refusal becomes its reason here, which lets one comparison serve both successful and refused
  // calls.
  expect(await connector.call('sharepoint', 'list', {}).catch(({ reason }) => reason)).toBe(outcome);
});

// Each link breaks one rule: the scheme, the port, a user name, an empty fragment, a host that
// goes on after the domain, and a domain without a dot before it.
test.each([
  'http://acme.sharepoint.com/f',
  'https://acme.sharepoint.com:8443/f',
  'https://me@acme.sharepoint.com/f',
  'https://acme.sharepoint.com/f#',
  'https://acme.sharepoint.com.example.com/f',
  'https://notsharepoint.com/f',
])('%s is no download link', async (link) => {
  const fetch = vi.fn<typeof globalThis.fetch>();
  const remote = cloudFolderRemote(
    LIBRARY,
    answering(() => ({ '@microsoft.graph.downloadUrl': link })),
    fetch,
  )!;
  await expect(remote.download(ENTRY, '/nowhere')).rejects.toThrow('a.txt has no download link');
  // The message alone would not show that the link was refused before any request went out.
  expect(fetch).not.toHaveBeenCalled();
});

test('a download that breaks off leaves nothing behind', async () => {
  const device = new TestDevice();
  // Ten bytes arrive before the failure, so the download breaks off midway and not at its start.
  async function* body() {
    yield new Uint8Array(10);
    throw new Error('reset');
  }
  const connector = answering(() => ({ '@microsoft.graph.downloadUrl': 'https://acme.sharepoint.com/f' }));
  const fetch = vi.fn<typeof globalThis.fetch>(async () => new Response(body() as never));
  await expect(
    cloudFolderRemote(LIBRARY, connector, fetch)!.download(ENTRY, device.path('a.txt')),
  ).rejects.toThrow('reset');
  expect(fetch.mock.lastCall?.[1]).toMatchObject({ redirect: 'error', credentials: 'omit' });
  // An empty folder proves that neither the file nor a temporary one beside it has stayed.
  expect(readdirSync(device.folder)).toEqual([]);
});

test('a refused download is reported as such, also when the connection broke after the status', async () => {
  // This body fails as soon as it is touched. Were that error let through, "reset" would hide the
  // status 503 that the caller should see.
  const broken = new ReadableStream({ start: (body) => body.error(new Error('reset')) });
  const connector = answering(() => ({ '@microsoft.graph.downloadUrl': 'https://acme.sharepoint.com/f' }));
  const remote = cloudFolderRemote(LIBRARY, connector, async () => new Response(broken, { status: 503 }))!;
  await expect(remote.download(ENTRY, '/nowhere')).rejects.toThrow("a.txt couldn't be downloaded (503)");
});

// A partial list taken for the whole would make the absent files look deleted in the cloud. The
// first row offers a further page with every answer, so only the page limit ends it.
test.each([
  [{ value: [], nextPageToken: 'more' }, 'too many items to list'],
  [{ status: 'throttled' }, 'answered without its list'],
  [{ value: null }, 'answered without its list'],
])('%j is not taken for the whole folder', async (answer, message) => {
  const remote = cloudFolderRemote(
    LIBRARY,
    answering(() => answer),
    fetch,
  )!;
  await expect(remote.children('i')).rejects.toThrow(message);
});

test('a OneDrive shortcut leads into the other drive', async () => {
  // The id found for B spells out the drive and folder that were asked for, so "theirs/shared/B"
  // shows that the second listing used both ids of the shortcut's target. The link's name "a" also
  // has to match "A".
  const connector = answering(({ drive_id, folder_id }, tool) => ({
    value:
      tool === 'onedrive_list_files'
        ? [{ id: 'link', name: 'a', remoteItem: { id: 'shared', parentReference: { driveId: 'theirs' } } }]
        : [{ id: `${drive_id}/${folder_id}/B`, name: 'B' }],
  }));
  expect(await resolveCloudFolderIds(LIBRARY, connector)).toEqual({
    driveId: 'theirs',
    itemId: 'theirs/shared/B',
  });
});

/**
 * Has no id of its own, so an id in the result can only be the target's.
 */
const shortcut = (targetMimeType: string) => ({
  name: 'Plans',
  mimeType: 'application/vnd.google-apps.shortcut',
  shortcutDetails: { targetId: 'target', targetMimeType },
});

// In turn: an exact spelling wins over another case, two exact ones are ambiguous, a shortcut to a
// folder is followed, and one to a file is not.
test.each([
  [
    [
      { id: '1', name: 'plans' },
      { id: '2', name: 'Plans' },
    ],
    { itemId: '2' },
  ],
  [
    [
      { id: '1', name: 'Plans' },
      { id: '2', name: 'Plans' },
    ],
    null,
  ],
  [[shortcut(FOLDER)], { itemId: 'target' }],
  [[shortcut('application/pdf')], null],
])('among %j the Google folder Plans is %j', async (items, ids) => {
  const connector = answering(() => ({ files: items.map((item) => ({ mimeType: FOLDER, ...item })) }));
  expect(
    await resolveCloudFolderIds({ container: { kind: 'google-drive' }, path: ['Plans'] }, connector),
  ).toEqual(ids);
});
