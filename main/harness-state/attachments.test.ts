import { mkdir, mkdtemp, readFile, readdir, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { fileURLToPath } from 'node:url';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { DesktopSessionSnapshot } from '../cloud/session.ts';
import { ListenerSet } from '../contracts/values/listeners.ts';
import { parseNativeChatRequest, type NativeChatRequest } from '../contracts/ipc/native-chat.ts';
import { ChatAttachmentStaging, DesktopChatProductActions } from './attachments.ts';
import { HarnessOpaqueResourceRegistry } from './resources.ts';

const ACME = '0b8b5f3a-6d1c-4f0e-9a51-2f1de0a6c001';
const OTHER = '0b8b5f3a-6d1c-4f0e-9a51-2f1de0a6c002';
const PAGE = 7;

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(path.join(tmpdir(), 'attachments-'));
});
afterEach(() => rm(folder, { recursive: true }));

function desktop() {
  const listeners = new ListenerSet<DesktopSessionSnapshot>();
  const signedIn = (accountId: string | null, organizationId: string) =>
    ({
      phase: accountId === null ? 'signed_out' : 'authenticated',
      user: accountId === null ? null : { id: accountId },
      selectedOrganizationId: organizationId,
    }) as DesktopSessionSnapshot;
  const session = {
    snapshot: signedIn('mara', ACME),
    subscribe: (listener: (snapshot: DesktopSessionSnapshot) => void) => listeners.add(listener),
  };
  const resources = new HarnessOpaqueResourceRegistry({ accountId: () => session.snapshot.user?.id ?? '' });
  const opened: string[] = [];
  const actions = new DesktopChatProductActions({
    session,
    resources,
    openExternalUrl: async (address) => void opened.push(address),
  });
  const directory = path.join(folder, 'staging');
  const staging = new ChatAttachmentStaging({ directory, session, actions });
  return {
    actions,
    opened,
    resources,
    staging,
    staged: () => readdir(directory).catch(() => []),
    signIn: (accountId: string | null, organizationId = ACME) => {
      session.snapshot = signedIn(accountId, organizationId);
      listeners.notify(session.snapshot);
    },
  };
}

function request<Kind extends NativeChatRequest['kind']>(kind: Kind, fields: object) {
  return parseNativeChatRequest({ kind, organizationId: ACME, ...fields }) as Extract<
    NativeChatRequest,
    { kind: Kind }
  >;
}

const begin = (byteSize: number) =>
  request('begin', { displayName: 'Notes.txt', mimeType: 'text/plain', byteSize });

async function upload({ staging }: ReturnType<typeof desktop>, text: string) {
  const bytes = new TextEncoder().encode(text);
  const { uploadId } = await staging.begin(PAGE, begin(bytes.byteLength));
  for (let offset = 0; offset < bytes.byteLength; offset += 4) {
    await staging.write(PAGE, request('write', { uploadId, offset, bytes: bytes.slice(offset, offset + 4) }));
  }
  const [attachment] = await staging.finish(PAGE, request('finish', { uploadId }));
  if (!attachment) throw new Error('Nothing was attached.');
  return attachment;
}

test('bytes of the window become a file behind a handle, until the handle is given back', async () => {
  const now = desktop();
  const { staging, resources, staged } = now;
  const attachment = await upload(now, 'What we agreed on');
  expect(attachment).toMatchObject({ displayName: 'Notes.txt', mimeType: 'text/plain', byteSize: 17 });
  const { attachmentHandleId } = attachment;
  const { uri } = await resources.resolveInputAttachment({ organizationId: ACME, attachmentHandleId });
  expect(await readFile(fileURLToPath(uri), 'utf8')).toBe('What we agreed on');
  await staging.cancelSender(PAGE);
  expect(await staged()).toHaveLength(1);
  await staging.release(request('release', { attachmentHandleIds: [attachmentHandleId] }));
  expect(await staged()).toEqual([]);
});

test('an upload that goes wrong, or whose page or member leaves, leaves nothing behind', async () => {
  const now = desktop();
  const { staging, staged, signIn } = now;
  const start = async () => (await staging.begin(PAGE, begin(8))).uploadId;
  const bytes = new Uint8Array(4);
  const gap = await start();
  await expect(staging.write(PAGE, request('write', { uploadId: gap, offset: 4, bytes }))).rejects.toThrow();
  const short = await start();
  await expect(staging.finish(PAGE, request('finish', { uploadId: short }))).rejects.toThrow();
  expect(await staged()).toEqual([]);
  const open = await start();
  await expect(staging.write(8, request('write', { uploadId: open, offset: 0, bytes }))).rejects.toThrow();
  await staging.cancelSender(PAGE);
  expect(await staged()).toEqual([]);
  await upload(now, 'done');
  await start();
  signIn('tomas');
  await staging.dispose();
  expect(await staged()).toEqual([]);
});

test('files that an earlier run left are removed before the first new one', async () => {
  await mkdir(path.join(folder, 'staging', 'ostrel-chat-staging-old'), { recursive: true });
  const now = desktop();
  await upload(now, 'new');
  expect(await now.staged()).not.toContain('ostrel-chat-staging-old');
});

test('a handle stands for the file as it was chosen, and only for who chose it', async () => {
  const { actions, resources, signIn } = desktop();
  const place = path.join(folder, 'plan.png');
  await writeFile(place, 'one');
  const choose = async (byteSize = 3, displayName = 'plan.png') => {
    const file = { path: place, displayName, mimeType: 'application/octet-stream', byteSize };
    const [attachment] = await actions.ingestDiskAttachments(request('disk', { files: [file] }));
    return attachment?.attachmentHandleId ?? '';
  };
  const resolve = (attachmentHandleId: string, organizationId = ACME) =>
    resources.resolveInputAttachment({ organizationId, attachmentHandleId });
  const first = await choose();
  expect(await choose()).toBe(first);
  const renamed = await choose(3, 'Plan of June.png');
  expect(await resolve(renamed)).toMatchObject({ displayName: 'Plan of June.png' });
  expect(await resolve(first)).toMatchObject({ mimeType: 'image/png' });
  await writeFile(place, 'two');
  await expect(resolve(first)).rejects.toMatchObject({ code: 'invalid_resource' });
  const second = await choose();
  expect(await resolve(second)).toMatchObject({ byteSize: 3 });
  await expect(choose(4)).rejects.toMatchObject({ code: 'invalid_request' });
  await expect(resolve(second, OTHER)).rejects.toMatchObject({ code: 'permission_denied' });
  signIn('tomas');
  await expect(resolve(second)).rejects.toMatchObject({ code: 'permission_denied' });
});

test('only plain web addresses reach the system’s browser, and only for a member', async () => {
  const { actions, opened, signIn } = desktop();
  await actions.openExternalUrl({ url: 'HTTPS://example.com/a?b#c' });
  for (const url of [
    'file:///etc/passwd',
    'https://me:secret@example.com',
    ' https://example.com',
    'https:example.com',
  ]) {
    await expect(actions.openExternalUrl({ url })).rejects.toMatchObject({ code: 'invalid_request' });
  }
  signIn(null);
  await expect(actions.openExternalUrl({ url: 'https://example.com' })).rejects.toMatchObject({
    code: 'unavailable',
  });
  expect(opened).toEqual(['https://example.com/a?b#c']);
});
