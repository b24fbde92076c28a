/*
 * Runs the attachment store and the registry around it against real files on a test device. Most
 * tests begin with a chosen or an already sent file, then change the disk, the chats or the
 * signed-in member, and look at what can still be read. A new registry on the same device stands
 * for a restart, since it has nothing but the disk and the records to go by.
 */
import { cp, link, readdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';
import { ACME, MARA, OTHER, TestDevice, TOMAS } from '../testing/device.ts';
import { externalFilename, toolFilename } from './names.ts';

const organizationId = ACME;

/**
 * Registers a file without sending it, so a test can watch the copy being made.
 */
async function chosen() {
  const device = new TestDevice();
  const resources = device.registry();
  const place = device.write('Plan.TXT', 'as it was sent');
  const [file] = await resources.registerInputAttachments([
    { organizationId, path: place, mimeType: 'text/plain' },
  ]);
  const handle = { organizationId, attachmentHandleId: file?.attachmentHandleId ?? '' };
  // Names without a separator are dropped, because the scope folder itself stays after its last
  // attachment has gone.
  const files = async () =>
    (await readdir(device.path('copies'), { recursive: true })).filter((name) => name.includes(path.sep));
  return { device, resources, store: resources.attachmentStore, handle, place, files };
}

/**
 * Sends the chosen file to chat `a`; `copy` is the path of the immutable content.
 */
async function sent() {
  const now = await chosen();
  const { uri } = await now.resources.persistInputForPrompt({ ...now.handle, sessionId: 'a' });
  return { ...now, uri, copy: fileURLToPath(uri) };
}

test('a sent file outlives its original, a restart and a restored backup, but not a change of its bytes', async () => {
  const { device, handle, place, copy, uri } = await sent();
  await rm(place);
  // The copies come back as new files with the same bytes at the same paths, so the recorded file
  // identity cannot be what decides.
  await rename(device.path('copies'), device.path('lost'));
  await cp(device.path('lost'), device.path('copies'), { recursive: true });
  expect(await device.registry().resolveInputAttachment(handle)).toMatchObject({
    uri,
    displayName: 'Plan.TXT',
  });
  expect(await device.registry().resolveOutputAttachment({ organizationId, uri })).toMatchObject({
    attachmentHandleId: handle.attachmentHandleId,
  });
  // Both texts have 14 bytes, so the size does not give the change away.
  await writeFile(copy, 'as it was NOT!');
  await expect(device.registry().resolveInputAttachment(handle)).rejects.toThrow(
    'Attachment copy bytes changed',
  );
});

test('a copy lives as long as one of its chats, whatever other records cannot be read', async () => {
  const { device, resources, store, handle, files } = await sent();
  // An empty object fails the record schema; listing a chat's attachments has to get past it.
  device.plant('harness-chat-attachments', `attachment_${'0'.repeat(32)}`, 3, {});
  // The fork must inherit first: once `a` is deleted, no record names it any more.
  await store.inherit({ organizationId, parentSessionId: 'a', sessionId: 'fork' });
  await resources.deleteSessionAttachments({ organizationId, sessionId: 'a' });
  expect(await store.loadForSession({ ...handle, sessionId: 'a' })).toBeNull();
  expect(await store.loadForSession({ ...handle, sessionId: 'fork' })).toMatchObject({ sessions: ['fork'] });
  await resources.deleteSessionAttachments({ organizationId, sessionId: 'fork' });
  expect(await files()).toEqual([]);
  await expect(resources.resolveInputAttachment(handle)).rejects.toMatchObject({ code: 'not_found' });
});

test('a tool gets a copy of its own, made again when it was changed or linked to the original', async () => {
  const { store, uri, copy } = await sent();
  const materialize = (sessionId = 'a') => store.materializeToolSource({ organizationId, sessionId, uri });
  const own = await materialize();
  expect(path.basename(own)).toBe('tool-source.txt');
  await writeFile(own, 'as it was NOT!');
  expect(await readFile(await materialize(), 'utf8')).toBe('as it was sent');
  await rm(own);
  // The hard link has the right bytes, but writing through it would change the immutable copy. The
  // next call must put a separate file there.
  await link(copy, own);
  await writeFile(await materialize(), 'scribbled');
  expect(await readFile(copy, 'utf8')).toBe('as it was sent');
  await expect(materialize('b')).rejects.toThrow('Attachment session unavailable');
});

test('what the member wrote with another application is there when the file is opened again', async () => {
  const { device, store, handle, copy } = await sent();
  const opened = await store.materializeExternalCopy(handle);
  await writeFile(opened, 'as I corrected it');
  // The path and the edited text both stay, although the bytes now differ from the attachment.
  expect(await device.registry().resolveExternalAttachmentPath(handle)).toBe(opened);
  expect(await readFile(opened, 'utf8')).toBe('as I corrected it');
  await rm(opened);
  await link(copy, opened);
  await writeFile(await store.materializeExternalCopy(handle), 'scribbled');
  expect(await readFile(copy, 'utf8')).toBe('as it was sent');
});

test('a change of organization while a file is copied leaves nothing behind', async () => {
  const { device, resources, store, handle, files } = await chosen();
  let checks = 0;
  // The second check still passes; the organization changes in a microtask just after it, so a
  // later check has to notice.
  const assertCurrent = () => {
    checks += 1;
    if (checks === 2) queueMicrotask(() => device.signIn(MARA, OTHER));
  };
  await expect(resources.persistInputForPrompt({ ...handle, sessionId: 'a', assertCurrent })).rejects.toThrow(
    'Attachment scope unavailable',
  );
  // The first organization must be open again before `load` can show that no record was written.
  device.signIn(MARA);
  expect([await files(), await store.load(handle)]).toEqual([[], null]);
});

test('a colleague who signs in while a sent file is read does not get it', async () => {
  const { device, store, handle, uri } = await sent();
  const chat = { organizationId, sessionId: 'a' };
  for (const read of [
    () => store.load(handle),
    () => store.resolveUri({ organizationId, uri }),
    () => store.materializeToolSource({ ...chat, uri }),
    () => store.materializeExternalCopy(handle),
  ]) {
    device.signIn(MARA);
    const reading = read();
    // The store makes copies one after the other, so they begin a little later.
    await Promise.resolve();
    // The organization stays the same, hence the message about the account and not the one about
    // the scope.
    device.signIn(TOMAS);
    await expect(reading).rejects.toThrow('Attachment account changed');
  }
});

// Worked cases: `report.` loses its dot and takes `.pdf` from its type, `.GZ` is lowercased for
// tools, an extension of 17 letters is one too long to count, and a name of dots alone becomes
// `attachment`.
test.each([
  ['report.', 'application/pdf', 'tool-source.pdf', 'report'],
  ['a:b?.tar.GZ ', 'text/plain', 'tool-source.gz', 'a_b_.tar.GZ'],
  ['CON.abcdefghijklmnopq', 'x/y', 'tool-source', '_CON.abcdefghijklmnopq'],
  ['...', 'x/y', 'tool-source', 'attachment'],
])('the copies of %j are named safely', (displayName, mimeType, forTools, forOthers) => {
  expect([toolFilename({ displayName, mimeType }), externalFilename(displayName)]).toEqual([
    forTools,
    forOthers,
  ]);
});
