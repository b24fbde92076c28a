import { mkdir, readFile, readdir, rename, rm, truncate, writeFile } from 'node:fs/promises';
import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';
import type { AppWindow, OpenDialogOptions, SaveDialogOptions } from '../../platform/ports.ts';
import type { FileDialogTexts } from '../contracts/desktop/file-dialog-texts.ts';
import type { DiagnosticRequest } from '../contracts/diagnostics/events.ts';
import { parseNativeChatRequest, type NativeChatRequest } from '../contracts/ipc/native-chat.ts';
import { ListenerSet } from '../contracts/values/listeners.ts';
import {
  ChatAttachmentStaging,
  DesktopChatProductActions,
  DesktopNativeResourcePicker,
} from './attachments.ts';
import { DesktopNativeDialogController } from './dialogs.ts';
import { ACME, MARA, OTHER, TestDevice, TOMAS } from './testing/device.ts';

const PAGE = 7;
const WEB = 'https://app.example';

function desktop(device = new TestDevice()) {
  const { session } = device;
  const recorded: DiagnosticRequest[] = [];
  const record = (event: DiagnosticRequest) => void recorded.push(event);
  const closings = new ListenerSet<void>();
  const window = { show() {}, focus() {}, onClosed: (listener: () => void) => closings.add(listener) };
  /** What the member does in the next dialog. */
  const member = { choose: async (_shown: OpenDialogOptions | SaveDialogOptions): Promise<string[]> => [] };
  const dialog = new DesktopNativeDialogController({
    dialog: {
      open: (_, options) =>
        member.choose(options).then((paths) => ({ canceled: !paths.length, filePaths: paths })),
      save: (_, options) =>
        member.choose(options).then(([filePath = '']) => ({ canceled: !filePath, filePath })),
    },
    getWindow: () => window as unknown as AppWindow,
    text: () => ({}) as FileDialogTexts,
    record,
  });
  const resources = device.registry({
    onInputPersisted: (handle): Promise<void> => staging.releasePersisted(handle),
  });
  const opened: string[] = [];
  const transcript = {
    schemaVersion: 1,
    suggestedFileName: 'Con.md',
    mimeType: 'text/markdown',
    content: '# Con',
  };
  const actions = new DesktopChatProductActions({
    session,
    resources,
    dialog,
    record,
    invitationWebOrigin: WEB,
    openExternalUrl: async (address) => void opened.push(address),
    loadSessionExport: async (sessionId) => ({ ...transcript, sessionId }),
  });
  const directory = device.path('staging');
  const staging: ChatAttachmentStaging = new ChatAttachmentStaging({ directory, session, actions, record });
  return {
    device,
    actions,
    opened,
    resources,
    staging,
    member,
    recorded,
    picker: new DesktopNativeResourcePicker({ dialog, resources, session, record }),
    dialog,
    closeWindow: () => closings.notify(),
    staged: () => readdir(directory).catch(() => []),
    signIn: device.signIn.bind(device),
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
  signIn(TOMAS);
  await staging.dispose();
  expect(await staged()).toEqual([]);
});

test('a staged file that cannot be removed now fails nothing, and goes at the next try', async () => {
  const now = desktop();
  const { device, staging, staged } = now;
  const { attachmentHandleId } = await upload(now, 'Held by a virus scanner');
  const [folder, aside] = [device.path('staging'), device.path('aside')];
  await rename(folder, aside);
  await writeFile(folder, 'in the way');
  await staging.releasePersisted(attachmentHandleId);
  await rm(folder);
  await rename(aside, folder);
  expect(await staged()).toHaveLength(1);
  await staging.dispose();
  expect(await staged()).toEqual([]);
});

test('files that an earlier run left are removed before the first new one', async () => {
  const device = new TestDevice();
  device.write('staging/ostrel-chat-staging-old/attachment');
  const now = desktop(device);
  await upload(now, 'new');
  expect(await now.staged()).not.toContain('ostrel-chat-staging-old');
});

test('a handle stands for the file as it was chosen, and only for who chose it', async () => {
  const { device, actions, resources, signIn } = desktop();
  const place = device.write('plan.png', 'one');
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
  signIn(TOMAS);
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
    code: 'not_authenticated',
  });
  expect(opened).toEqual(['https://example.com/a?b#c']);
});

test('a member without an organization opens their invitation, and nothing else', async () => {
  const { actions, signIn } = desktop();
  signIn(MARA, null, { pendingInvitations: [{ id: 'mine' }] });
  await actions.openExternalUrl({ url: `${WEB}/accept-invite?token=mine` });
  for (const url of [`${WEB}/accept-invite?token=mine&next=x`, `${WEB}/accept-invite?token=other`, WEB]) {
    await expect(actions.openExternalUrl({ url })).rejects.toMatchObject({ code: 'not_authenticated' });
  }
});

test('staged bytes go once a chat has its own copy, and their handle goes on', async () => {
  const now = desktop();
  const handle = {
    organizationId: ACME,
    attachmentHandleId: (await upload(now, 'Pasted')).attachmentHandleId,
  };
  await now.resources.persistInputForPrompt({ ...handle, sessionId: 'a' });
  expect(await now.staged()).toEqual([]);
  const release = () =>
    now.staging.release(request('release', { attachmentHandleIds: [handle.attachmentHandleId] }));
  await Promise.all([release(), release()]);
  const { uri } = await now.resources.resolveInputAttachment(handle);
  expect(await readFile(fileURLToPath(uri), 'utf8')).toBe('Pasted');
  expect(now.recorded).toMatchObject([{ code: 'attachments.stage', attributes: { reason: 'completed' } }]);
});

test('one file that is too large refuses the whole selection by its name, and nothing stays held', async () => {
  const { device, member, picker, resources, recorded } = desktop();
  const [small, archive, image] = [device.write('a.xml'), device.write('b.zip'), device.write('Scan.png')];
  for (const place of [archive, image]) await truncate(place, 60_000_000);
  member.choose = async () => [small, image];
  await expect(picker.selectAttachments()).rejects.toThrow('“Scan.png” is larger than 50 MB');
  member.choose = async () => [small, archive];
  const attachmentHandleIds = (await picker.selectAttachments()).map((file) => file.attachmentHandleId);
  expect(resources.releaseInputAttachments({ organizationId: ACME, attachmentHandleIds })).toHaveLength(2);
  member.choose = async () => [];
  expect(await picker.selectAttachments()).toEqual([]);
  const selections = recorded.filter(({ code }) => code === 'attachments.select');
  expect(selections.map(({ attributes }) => attributes?.['reason'])).toEqual([
    'failed',
    'selected',
    'canceled',
  ]);
});

test('a folder is not handed to whoever signed in while its dialog was open', async () => {
  const { device, member, picker, signIn } = desktop();
  await mkdir(device.path('Reports'));
  member.choose = async () => [device.path('Reports')];
  expect(await picker.selectWorkspace()).toMatchObject({ displayName: 'Reports' });
  member.choose = async () => {
    signIn(TOMAS);
    return [device.path('Reports')];
  };
  await expect(picker.selectWorkspace()).rejects.toMatchObject({ code: 'not_authenticated' });
});

test('one dialog shows at a time, and ends with its window', async () => {
  const { dialog, member, picker, closeWindow } = desktop();
  member.choose = () => new Promise(() => undefined);
  const waiting = picker.selectAttachments();
  await expect(picker.selectWorkspace()).rejects.toMatchObject({ code: 'dialog_active' });
  expect(dialog.restoreActiveDialog('resume')).toBe(true);
  closeWindow();
  await expect(waiting).rejects.toMatchObject({ code: 'owner_unavailable' });
  member.choose = async () => [];
  expect(await picker.selectWorkspace()).toBeNull();
  expect(dialog.restoreActiveDialog('resume')).toBe(false);
});

test('a transcript replaces the chosen file, and is written for nobody else and under no other ending', async () => {
  const { device, actions, member, signIn } = desktop();
  const place = device.write('out/_Con.md', 'Older');
  const save = (choose: typeof member.choose) => {
    member.choose = choose;
    return actions.saveSessionExport(request('save-export', { sessionId: 'a' }));
  };
  expect(await save(async () => [])).toEqual({ status: 'cancelled' });
  await expect(save(async () => [device.path('out/run.sh')])).rejects.toMatchObject({
    code: 'invalid_request',
  });
  const leaveAndReturn = async () => {
    signIn(MARA, OTHER);
    signIn(MARA);
    return [place];
  };
  await expect(save(leaveAndReturn)).rejects.toMatchObject({ code: 'permission_denied' });
  expect(await readFile(place, 'utf8')).toBe('Older');
  expect(await save(async ({ defaultPath }) => [device.path(`out/${defaultPath}`)])).toEqual({
    status: 'saved',
  });
  expect([await readdir(device.path('out')), await readFile(place, 'utf8')]).toEqual([['_Con.md'], '# Con']);
});
