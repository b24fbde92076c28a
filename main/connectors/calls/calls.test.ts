/*
 * Exercises `ConnectorCalls.execute` for a hosted remote connector, with a fake gateway, sign-in
 * and upload but the real handling of result files on temporary directories. `start` builds this
 * world and returns its mutable parts, so that a test can alter the account, chat or tool answer
 * before or during a call. The tests cover the retry after a sign-in, files in both directions,
 * and changes that must stop a save.
 */
import { mkdtemp, readdir, realpath, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { openDevice } from '../../chat/testing/device.ts';
import type { GovernedConnector } from '../../governance/connector-access.ts';
import { materializeConnectorResult } from '../files/result.ts';
import { ConnectorDiscoveryFailure } from '../gateway/failures.ts';
import { writeConnectorPreferences } from '../preferences.ts';
import { ConnectorCalls } from './calls.ts';

/**
 * `remote` leads `execute` to the gateway, and `hostedAdapter` turns on the handling of save
 * folders and local files.
 */
const MAIL = {
  type: 'remote',
  id: 'mail',
  gatewayRouteId: 'mail',
  requestTimeoutMs: 30_000,
  hostedAdapter: true,
};
const FILE_ID = '00000000-0000-4000-8000-000000000001';
const DOWNLOAD = 'gmail.gmail_get_email_attachments';
/**
 * The text is inline, and the URI ends in the file name that a test below looks for.
 */
const WITH_FILE = { content: [{ type: 'resource', resource: { uri: 'mail://a/offer.txt', text: 'offer' } }] };

async function start() {
  // Temporary paths can contain links, as on macOS, where `/var` points to `/private/var`; the
  // tests work with the resolved path.
  const root = await realpath(await mkdtemp(path.join(tmpdir(), 'connector-calls-')));
  // Also removes the chat's directory, which lies inside `root`.
  onTestFinished(() => rm(root, { recursive: true }));
  const directory = await mkdtemp(path.join(root, 'chat-'));
  const { access } = openDevice();
  const chat = { workspaceHandleId: 'first' };
  // Held in an object so that setting `access` to null shows in the next read during a call.
  const localData: { access: typeof access | null } = { access };
  const tool = vi.fn((_request: any): object => WITH_FILE);
  const ensure = vi.fn(async () => true);
  const calls = new ConnectorCalls({
    platform: 'linux',
    localData,
    boundChat: async () => ({ ...chat }),
    chatFolders: async () => ({ root: directory, directory }),
    gateway: {
      // Passes the mock's answer through the real file handling with the call's own `attachments`,
      // so the checks from `prepareAttachments` take part.
      call: async (_scope: unknown, request: any) =>
        materializeConnectorResult({ ...tool(request) }, request.attachments, async () => ({})),
    },
    authentication: { ensure },
    outgoingFiles: {
      upload: async ({ file: { name, mimeType, size, sha256 } }: any) => ({
        fileId: FILE_ID,
        name,
        mimeType,
        size,
        sha256,
      }),
    },
    usageProject: () => Promise.reject(new Error('No project.')),
  } as never);
  // `usageProject` rejects in this world, so these calls also show that a failed project lookup
  // doesn't stop a call.
  const execute = (toolName: string, input = {}): Promise<any> =>
    calls.execute(MAIL as GovernedConnector, {
      scope: access.scope,
      request: { connectorId: 'mail', sessionId: 'chat', callId: 'call', toolName, arguments: input },
      signal: new AbortController().signal,
      authorize: async () => undefined,
    });
  return { root, directory, access, chat, localData, tool, ensure, execute };
}

test('a call that the gateway refuses for its sign-in goes on after a forced one', async () => {
  const { tool, ensure, execute, access } = await start();
  // Only the first gateway call fails; the repeat gets the default answer with its file.
  tool.mockImplementationOnce(() => {
    throw new ConnectorDiscoveryFailure('upstream_credentials_rejected', 409, 'tools/call');
  });
  expect((await execute(DOWNLOAD)).content[1].text).toContain("this chat's temporary folder");
  expect(ensure.mock.calls).toEqual([[access.scope, 'mail', expect.anything(), { force: true }]]);
});

test('a hosted tool saves into the folder that was named, and sends local files as references', async () => {
  const { root, tool, execute } = await start();
  // With a folder named, the result keeps its single entry, as no note about the temporary folder
  // is added.
  expect((await execute(DOWNLOAD, { id: 'a', save_to_folder: root })).content).toHaveLength(1);
  expect(await readdir(root)).toContain('offer.txt');

  const file = path.join(root, 'big.bin');
  await writeFile(file, Buffer.alloc(2 ** 20));
  await execute('gmail.gmail_send_email', { attachments: [{ path: file }] });
  // This file was never created. The refusal comes back as a result, and the gateway is not called
  // for it.
  const missing = await execute('gmail.gmail_send_email', { attachments: [{ path: `${file}.gone` }] });
  expect(missing).toMatchObject({ isError: true, error: { code: 'file_not_found' } });
  // The folder argument is gone from the first call. The second carries a 1 MiB file, which raises
  // its time limit from 30,000 to 62,000 ms.
  expect(tool.mock.calls.map(([request]) => [request.arguments, request.timeoutMs])).toEqual([
    [{ id: 'a' }, 30_000],
    [{ attachments: [expect.objectContaining({ fileId: FILE_ID, name: 'big.bin' })] }, 62_000],
  ]);
});

type World = Awaited<ReturnType<typeof start>>;
const ASK = { revision: 1, tools: [{ name: DOWNLOAD, action: 'ask' }] } as const;

test.each<[string, (world: World) => void]>([
  ['the member signs out', ({ localData }) => (localData.access = null)],
  ['the chat moves', ({ chat }) => (chat.workspaceHandleId = 'second')],
  [
    'the tool’s setting changes',
    ({ access }) => writeConnectorPreferences(access, 'mail', ASK, new Date().toISOString()),
  ],
])('no file is saved when %s during the call, and the agent learns that the tool ran', async (_, change) => {
  const world = await start();
  // The change happens while the tool runs, after the baseline was read and before the file is
  // saved.
  world.tool.mockImplementation(() => {
    change(world);
    return WITH_FILE;
  });
  // The tool has already taken effect, so the outcome must not read as a call that failed to run.
  expect(await world.execute(DOWNLOAD)).toMatchObject({
    execution: 'succeeded',
    error: { code: 'result_unavailable' },
  });
  expect(await readdir(world.directory)).toEqual([]);
});
