/*
 * Runs the preview service on real files in a test workspace, with a device whose member can be
 * switched. The tests follow a preview from `prepare` through reading, saving and opening to its
 * end, and compare error codes rather than messages. Paths handed to the outside are recorded
 * instead of opened.
 */
import { chmodSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { expect, onTestFinished, test } from 'vitest';
import { ACME, MARA, TOMAS } from '../../harness-state/testing/device.ts';
import { PNG, testWorkspace } from '../testing/files.ts';
import { ArtifactPreviewService } from './service.ts';

async function start() {
  const workspace = await testWorkspace();
  const opened: string[] = [];
  // Opening and revealing write to the same list, so a test sees which paths went out and in what
  // order.
  const open = async (place: string) => void opened.push(place);
  const { resources, device } = workspace;
  const service = new ArtifactPreviewService({
    resources,
    session: device.session,
    openExternalPath: open,
    revealExternalPath: open,
  });
  onTestFinished(() => service.dispose());
  const prepare = async (name: string, content: string | Buffer) =>
    service.prepare(await workspace.write(name, content));
  return { ...workspace, service, opened, prepare };
}

/**
 * Makes a success and a failure comparable as plain words.
 */
const codeOf = (work: Promise<unknown>) =>
  work.then(
    () => 'done',
    ({ code }: { code: string }) => code,
  );

test('an unchanged file shares its preview until the last close, and is read in chunks by its member only', async () => {
  const { service, write, device } = await start();
  const handle = await write('a.png', PNG);
  const { previewHandleId } = await service.prepare(handle);
  expect(await service.prepare(handle)).toMatchObject({ previewHandleId });
  const read = (offset: number) => service.readChunk({ previewHandleId, offset, length: 64 });
  // Two calls of `prepare` hold the preview, so one close leaves it readable.
  await service.close(previewHandleId);
  expect(await read(64)).toMatchObject({ bytes: new Uint8Array(PNG.subarray(64)), eof: true });
  expect([(await read(0)).eof, await codeOf(read(PNG.length + 1))]).toEqual([false, 'unavailable']);

  // The new content changes the file's revision, so the old preview is not joined again.
  await write('a.png', Buffer.concat([PNG, PNG]));
  expect((await service.prepare(handle)).previewHandleId).not.toBe(previewHandleId);
  device.signIn(TOMAS);
  expect([await codeOf(read(0)), await codeOf(service.prepare(handle))]).toEqual([
    'unavailable',
    'unavailable',
  ]);
  // Drops the last reference while another member is signed in; the read below then fails even for
  // the first member.
  await service.close(previewHandleId);
  device.signIn(MARA);
  expect(await codeOf(read(0))).toBe('unavailable');
  rmSync(device.path('work/a.png'));
  expect(await codeOf(service.prepare(handle))).toBe('missing');
});

test('an embedded picture lives as long as its text', async () => {
  const { service, prepare } = await start();
  const { previewHandleId, content } = await prepare(
    'a.md',
    `![](data:image/png;base64,${PNG.toString('base64')})`,
  );
  // The picture has an id of its own, which `readChunk` takes like a preview's.
  const id = content.kind === 'text' ? (content.embeddedMedia?.[0]?.id ?? '') : '';
  const read = () => service.readChunk({ previewHandleId: id, offset: 0, length: 1000 });
  expect((await read()).bytes).toEqual(new Uint8Array(PNG));
  await service.close(previewHandleId);
  expect(await codeOf(read())).toBe('unavailable');
});

test('a page that was left gives its sixteen places back, also one that it was still opening', async () => {
  const { service, prepare, write } = await start();
  // Different names make different attachments; the same one sixteen times would share a single
  // place.
  for (let count = 0; count < 16; count += 1) await prepare(`${count}.png`, PNG);
  const handle = await write('more.png', PNG);
  expect(await codeOf(service.prepare(handle))).toBe('capacity-exceeded');
  // Not awaited, so that `closeAll` runs while the file is still being opened.
  const opening = codeOf(service.prepare(handle));
  await service.closeAll();
  expect([await opening, await codeOf(service.prepare(handle))]).toEqual(['unavailable', 'done']);
});

test('a save keeps line ends, mark and permissions, and never writes over another change', async () => {
  const { service, write, device, resources } = await start();
  // The name takes 243 bytes in UTF-8, close to the 255 that many file systems allow, so a
  // temporary name built by extending it could fail.
  const name = `${'長'.repeat(80)}.md`;
  const place = device.path(`work/${name}`);
  const handle = await write(name, '\uFEFFold\r\n');
  const { previewHandleId, content } = await service.prepare(handle);
  // A touch is no change, and sync clients touch what they have sent.
  chmodSync(place, 0o664);
  const first = (content.kind === 'text' && content.revision) || '';
  const save = (expectedRevision: string, text: string) =>
    service.saveText({ previewHandleId, expectedRevision, text });
  const second = await save(first, 'a\nb');
  // The first save changed the content, so the first revision no longer fits.
  expect(await codeOf(save(first, 'lost'))).toBe('changed');
  expect([readFileSync(place, 'utf8'), statSync(place).mode & 0o777]).toEqual(['\uFEFFa\r\nb', 0o664]);
  // An empty text leaves just the byte order mark, and the folder listing shows that no temporary
  // file stays behind.
  await save(second, '');
  expect([readFileSync(place, 'utf8'), readdirSync(device.path('work'))]).toEqual(['\uFEFF', [name]]);

  const [chosen] = await resources.registerInputAttachments([
    { organizationId: ACME, path: place, mimeType: 'text/markdown' },
  ]);
  // A file registered as an input attachment is shown without a revision, so it cannot be saved.
  expect((await service.prepare(chosen?.attachmentHandleId ?? '')).content).not.toHaveProperty('revision');
});

test('a document opens outside; a program is only shown in its folder', async () => {
  const { service, prepare, opened, device } = await start();
  await service.openExternally((await prepare('offer.docx', 'x')).previewHandleId);
  // The last extension counts, not the `.pdf` before it. Its path reaches the list through
  // `revealInFolder` alone.
  const { previewHandleId } = await prepare('invoice.pdf.exe', 'x');
  expect(await codeOf(service.openExternally(previewHandleId))).toBe('open-failed');
  await service.revealInFolder(previewHandleId);
  expect(opened).toEqual([device.path('work/offer.docx'), device.path('work/invoice.pdf.exe')]);
});
