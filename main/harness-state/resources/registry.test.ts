/*
 * Runs the resource registry on real files of a TestDevice and checks which places an agent, a
 * click, a chat's image or a document reaches, and with which code the rest is refused. Most tests
 * start from withWorkspace, whose registry already works in the folder 'work', and use choose to
 * register a file as the member's selection. Each test builds its own device, so no files carry
 * over. The test of the hanging drive changes node:fs/promises itself and has to put it back.
 */
import promises, { mkdir, readFile, rm, symlink } from 'node:fs/promises';
import { syncBuiltinESMExports } from 'node:module';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { expect, onTestFinished, test, vi } from 'vitest';
import { ACME, MARA, TestDevice, uuid } from '../testing/device.ts';
import type { HarnessOpaqueResourceRegistry } from './registry.ts';

const organizationId = ACME;
const named = (place: string) => ({ organizationId, uri: pathToFileURL(place).href });
/**
 * Stands in for assertCurrent and never objects, so no request here is stopped as outdated.
 */
const current = () => undefined;

async function choose(resources: HarnessOpaqueResourceRegistry, place: string, mimeType = 'text/plain') {
  const [chosen] = await resources.registerInputAttachments([{ organizationId, path: place, mimeType }]);
  return { organizationId, attachmentHandleId: chosen?.attachmentHandleId ?? '' };
}

async function withWorkspace(capacity?: number) {
  const device = new TestDevice();
  const resources = device.registry(capacity === undefined ? {} : { capacity });
  // Agents are held to the roots that folders.rootsOf returns, so the workspace is resolved before
  // a test names outputs in it.
  await resources.resolveWorkspace({ organizationId, workspaceHandleId: await device.workspace('work') });
  return { device, resources };
}

test('an agent names only files of the folders that it works in; a click may name any', async () => {
  const { device, resources } = await withWorkspace();
  const secret = device.write('elsewhere/secret.txt');
  // The link lies inside 'work' but leads outside, and the real place decides.
  await symlink(secret, device.path('work/link.txt'));
  for (const place of [secret, device.path('work/link.txt'), device.path('work/gone.txt')]) {
    expect(await resources.resolveOutputAttachment(named(place))).toBeNull();
  }
  expect(await resources.resolveUserLinkedAttachment(named(secret), current)).toMatchObject({ byteSize: 7 });
  // '..draft.md' begins with two dots yet lies inside 'work'; a containment check that looked only
  // for a leading '..' would refuse it.
  const draft = await resources.resolveOutputAttachment(named(device.write('work/..draft.md', 'one')));
  const handle = { organizationId, attachmentHandleId: draft?.attachmentHandleId ?? '' };
  const place = device.write('work/..draft.md', 'one, two');
  // The file grew from 3 to 8 bytes after the handle was given out. The handle still resolves and
  // reports the new size.
  expect(await resources.resolveInputAttachment(handle)).toMatchObject({
    mimeType: 'text/markdown',
    byteSize: 8,
  });
  expect(await resources.resolveEditableAttachmentPath(handle)).toBe(place);
  // The same file, registered as a chosen input instead of an output, has no editable path.
  expect(await resources.resolveEditableAttachmentPath(await choose(resources, place))).toBeNull();
  resources.clearOrganization(ACME);
  expect(await resources.resolveOutputAttachment(named(place))).toBeNull();
});

test.each([
  ['Final\nreport.txt', 'Final report.txt'],
  ['invoice\u202Efdp.exe', 'invoicefdp.exe'],
  ['دعوة 👩\u200D🌾.txt', 'دعوة 👩\u200D🌾.txt'],
])('a file named %j is shown as %j', async (name, displayName) => {
  const { device, resources } = await withWorkspace();
  const file = { organizationId, path: device.write(name), mimeType: 'text/plain' };
  expect(await resources.registerInputAttachments([file])).toMatchObject([{ displayName }]);
  expect(await resources.resolveOutputAttachment(named(device.write(`work/${name}`)))).toMatchObject({
    displayName,
  });
});

test('nobody waits for a folder on a drive that hangs, nor for its files', async () => {
  const { device, resources } = await withWorkspace();
  const workspaceHandleId = await device.workspace('work');
  const file = named(device.write('work/plan.txt'));
  // Taken before the spy is set, so that paths outside 'work' reach the real lstat and not the
  // mock again.
  const { lstat } = promises;
  const spy = vi.spyOn(promises, 'lstat').mockImplementation((place, options) => {
    const isStuck = String(place).startsWith(device.path('work'));
    return isStuck ? new Promise(() => undefined) : (lstat(place, options) as never);
  });
  // Named imports of a built-in module do not follow a changed property until this call, so
  // without it the code under test would keep the real lstat.
  syncBuiltinESMExports();
  // The order matters: the original has to be back before the named exports are synchronized
  // again.
  onTestFinished(() => (spy.mockRestore(), syncBuiltinESMExports()));
  expect(await resources.resolveOutputAttachment(file)).toBeNull();
  await expect(resources.resolveWorkspace({ organizationId, workspaceHandleId })).rejects.toMatchObject({
    code: 'not_found',
  });
});

// With room for 3, 'kept', '1' and '2' fill the registry. 'second' pushes out '1' and 'third'
// pushes out '2'. Then only chosen files are left, so 'fourth' is refused with capacity_exceeded.
test('when the registry is full, the oldest files of agents make room, and chosen ones never', async () => {
  const { device, resources } = await withWorkspace(3);
  const kept = await choose(resources, device.write('kept.txt'));
  const read = (name: string) => resources.resolveOutputAttachment(named(device.write(`work/${name}`)));
  const [oldest, newer] = [await read('1'), await read('2')];
  await choose(resources, device.write('second.txt'));
  // kept supplies the organization, and the later spread replaces its handle id with that of the
  // evicted file.
  await expect(resources.resolveInputAttachment({ ...kept, ...oldest })).rejects.toMatchObject({
    code: 'not_found',
  });
  await resources.resolveInputAttachment({ ...kept, ...newer });
  await choose(resources, device.write('third.txt'));
  await expect(choose(resources, device.write('fourth.txt'))).rejects.toMatchObject({
    code: 'capacity_exceeded',
  });
  await resources.resolveInputAttachment(kept);
});

test('the runtime’s own folders are made on demand, and a link in their place is refused', async () => {
  const { device, resources } = await withWorkspace();
  const request = {
    organizationId,
    accountId: MARA,
    generalWorkspace: { kind: 'workflow', id: uuid(40) },
  } as const;
  // Asking does not create the folder; only resolveGeneralWorkspace does.
  expect(await resources.hasGeneralWorkspace(request)).toBe(false);
  const { directory } = await resources.resolveGeneralWorkspace(request);
  expect(await resources.hasGeneralWorkspace(request)).toBe(true);
  // toEqual also fixes the order: the organization's default folder, the general workspace, then
  // the chosen one.
  const roots = [device.path(`default/${ACME}`), directory, device.path('work')];
  expect(await resources.approvedWorkspaceRoots(ACME)).toEqual(roots);
  await rm(directory, { recursive: true });
  // The link leads to 'work', itself an approved root, and is refused all the same.
  await symlink(device.path('work'), directory);
  expect(await resources.hasGeneralWorkspace(request)).toBe(false);
  await expect(resources.resolveGeneralWorkspace(request)).rejects.toMatchObject({
    code: 'invalid_resource',
  });
  // As a folder name, '..' would lead to the parent folder.
  const outside = { ...request, generalWorkspace: { kind: 'workflow', id: '..' } } as const;
  await expect(resources.resolveGeneralWorkspace(outside)).rejects.toMatchObject({
    code: 'invalid_resource',
  });
});

// '../outside.png' exists but lies outside the workspace. 'gone.png' gives invalid_resource, not
// not_found, because inspectPath turns the file system's error into that code. 'notes.txt' fails
// by its type and 'empty.png' by its size of 0.
test.each([
  ['img/a.png', undefined],
  ['../outside.png', 'permission_denied'],
  ['https://example.com/a.png', 'permission_denied'],
  ['gone.png', 'invalid_resource'],
  ['notes.txt', 'invalid_resource'],
  ['empty.png', 'invalid_resource'],
])('a chat’s image %s is refused with %s', async (href, code) => {
  const { device, resources } = await withWorkspace();
  for (const name of ['work/img/a.png', 'outside.png', 'work/notes.txt']) device.write(name);
  device.write('work/empty.png', '');
  const request = { organizationId, href, workspaceDirectory: device.path('work') };
  // Turns a rejection into a value, so that one matcher serves both outcomes.
  const outcome = await resources.resolveMarkdownImage(request, current).catch((error: unknown) => error);
  expect(outcome).toMatchObject(code ? { code } : { mimeType: 'image/png' });
});

test('a document from outside the workspaces shows only the images that were chosen with it', async () => {
  const { device, resources } = await withWorkspace();
  const document = await choose(resources, device.write('mail/notes.md'));
  const image = (href: string) => resources.resolveMarkdownImage({ ...document, href }, current);
  const place = device.write('mail/a.png');
  // The image already lies beside the document, so it is missing only because nobody chose it.
  await expect(image('a.png')).rejects.toMatchObject({ code: 'not_found' });
  const { attachmentHandleId } = await choose(resources, place, 'image/png');
  expect(await image('./a.png')).toMatchObject({ attachmentHandleId });
});

test('a page is kept with its bundle, and another application gets a copy of its own', async () => {
  const device = new TestDevice();
  await mkdir(device.path('site'));
  // Each file contains its own name, so name.length is its size in bytes, and reading it back
  // shows which file was reached.
  const entries = ['index.html', 'css/a.css'].map((name) => ({
    path: name,
    file: device.write(`bundle/${name}`, name),
    byteSize: name.length,
  }));
  const createPreviewBundle = async () => ({
    entryPath: 'index.html',
    entries,
    // What cannot be removed of the temporary copies costs nobody the page.
    close: () => Promise.reject(new Error('Held by a virus scanner')),
  });
  const resources = device.registry({ createPreviewBundle });
  const page = await choose(resources, device.write('site/CON.html', 'page'), 'text/html');
  await resources.persistInputForPrompt({ ...page, sessionId: 'a' });
  // A second registry on the same device has no entries in memory and no createPreviewBundle of
  // the test's, so the page and its bundle must come from what was persisted.
  const restarted = device.registry();
  const source = await restarted.resolveHtmlPreviewSource(page);
  expect(source).toMatchObject({ origin: 'retained-attachment', entryPath: 'index.html' });
  expect(await readFile(source.files?.get('css/a.css') ?? '', 'utf8')).toBe('css/a.css');
  const copy = await restarted.resolveExternalAttachmentPath(page);
  // CON is a reserved device name on Windows, even with an extension, so the copy gets an
  // underscore in front.
  expect([path.basename(copy), await readFile(copy, 'utf8')]).toEqual(['_CON.html', 'page']);
  // Even a click, which is not bound to the workspaces, gets nothing for this copy.
  expect(await restarted.resolveUserLinkedAttachment(named(copy), current)).toBeNull();
});
