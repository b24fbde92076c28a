/*
 * Runs FileProjectionStore against real folders on disk and checks publishing, reading back,
 * refusal, damage, cleanup and purging. A new root and store are made before each test, so no
 * generation carries over. The helpers build small documents and publish them under one fixed
 * scope, and the tests then reach into the generation folders directly to look at modes or to
 * cause damage.
 */
import {
  chmod,
  mkdir,
  mkdtemp,
  readdir,
  readFile,
  rm,
  stat,
  symlink,
  unlink,
  writeFile,
} from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { organizationDirectories } from '../scope/folders.ts';
import { now, scope } from '../testing/cache-fixture.ts';
import { createProjectionDocument, type ProjectionDocument } from './documents.ts';
import { FileProjectionStore } from './file-store.ts';

let root: string;
let store: FileProjectionStore;
beforeEach(async () => {
  root = await mkdtemp(path.join(tmpdir(), 'projection-'));
  store = new FileProjectionStore(root);
});
afterEach(async () => {
  // Published files and folders are sealed, so the store takes them down itself before the plain
  // removal of the root.
  await store.purgeAll();
  await rm(root, { recursive: true, force: true });
});

const folder = () => organizationDirectories(root, scope).directoryPath;

/**
 * The default title takes more bytes in UTF-8 than it has characters, which lets a test tell
 * byteSize from content.length.
 */
function document(id: string, text = 'É'): ProjectionDocument {
  return createProjectionDocument({
    id,
    objectType: 'task',
    organizationId: scope.organizationId,
    revision: 1,
    updatedAt: now,
    title: text,
    metadata: {},
    sections: [],
  });
}

const publish = (generationId: string, ...documents: readonly ProjectionDocument[]) =>
  store.publish({ scope, generationId, cacheGenerationId: 'cache', createdAt: now, documents });

test('a generation is in force once it is whole, and each document reads back', async () => {
  expect(await store.activeManifest(scope)).toBeNull();
  const first = document('one');
  const manifest = await publish('first', first, document('two'));
  expect(await store.activeManifest(scope)).toEqual(manifest);
  expect(await store.readDocument(scope, 'first', first.logicalUri, 1_000)).toMatchObject({
    content: first.content,
    snapshotRevision: manifest.snapshotRevision,
  });
  expect(await store.readDocument(scope, 'first', 'ostrel://task/none@revision-1', 1_000)).toBeNull();
  // Five is a valid bound in itself, so the refusal comes from comparing it with the size in the
  // manifest.
  await expect(store.readDocument(scope, 'first', first.logicalUri, 5)).rejects.toThrow('read bound');
  const { mode } = await stat(path.join(folder(), 'generations', 'first', first.relativePath));
  expect(mode & 0o777).toBe(0o400);
});

// Each row breaks one rule of a publication, and its last column is a part of the expected
// message. The path that leads out splits into five parts where exactly three are allowed.
test.each<[string, readonly ProjectionDocument[], string]>([
  ['twice the same document', [document('one'), document('one')], 'identity or content'],
  ['a size in characters', [{ ...document('one'), byteSize: document('one').content.length }], 'content'],
  ['another organization', [{ ...document('one'), organizationId: scope.accountId }], 'boundary'],
  ['a path that leads out', [{ ...document('one'), relativePath: 'records/task/../../x' }], 'path'],
])('a publication with %s changes nothing', async (_, documents, message) => {
  const before = await publish('first', document('kept'));
  await expect(publish('second', ...documents)).rejects.toThrow(message);
  // A used ID is refused only after the new documents have been staged, so this covers the removal
  // of a complete staging folder too.
  await expect(publish('first', document('other'))).rejects.toThrow('already exists');
  expect(await store.activeManifest(scope)).toEqual(before);
  expect(await readdir(path.join(folder(), 'staging'))).toEqual([]);
});

test('a document that was changed is noticed, and one that is gone leaves no projection', async () => {
  const one = document('one');
  await publish('first', one);
  const file = path.join(folder(), 'generations', 'first', one.relativePath);
  await chmod(file, 0o600);
  // The replacement has the same length, so the size check passes and only the hash can notice it.
  await writeFile(file, one.content.replace('task', 'mask'));
  await expect(store.activeManifest(scope)).rejects.toThrow('hash does not match');
  await expect(store.readDocument(scope, 'first', one.logicalUri, 1_000)).rejects.toThrow('changed');
  // Unlinking needs write permission on the folder, not on the file.
  await chmod(path.dirname(file), 0o700);
  await unlink(file);
  expect(await store.activeManifest(scope)).toBeNull();
});

test('older generations go a few at a time, the one in force never', async () => {
  // Published one after the other, so d is in force at the end. With b retained, the first cleanup
  // can take only a, and the second finds only c.
  for (const id of ['a', 'b', 'c', 'd']) await publish(id, document('one', id));
  expect(await store.cleanupGenerations(scope, ['b'], 1)).toBe(1);
  expect(await store.cleanupGenerations(scope, ['b'], 5)).toBe(1);
  expect(await readdir(path.join(folder(), 'generations'))).toEqual(['b', 'd']);
});

test('what a crash left goes, and what others put there is in nobody’s way', async () => {
  const manifest = await publish('first', document('one'));
  const unfinished = path.join(folder(), 'staging', 'building-x', 'records');
  await mkdir(unfinished, { recursive: true });
  await writeFile(path.join(unfinished, 'a.txt'), '');
  // Without write permission on this folder its file can't be unlinked, so the cleanup has to open
  // the folder first.
  await chmod(unfinished, 0o500);
  await writeFile(path.join(folder(), 'active-x.tmp'), '');
  const elsewhere = path.join(root, 'elsewhere');
  await writeFile(elsewhere, 'kept');
  for (const place of [folder(), path.join(folder(), 'staging'), path.join(folder(), 'generations')]) {
    await writeFile(path.join(place, '.DS_Store'), '');
    await symlink(elsewhere, path.join(place, 'Link to it'));
  }
  // One staging folder and one pointer draft make two. The foreign files and links match neither
  // name.
  expect(await store.cleanupCrashArtifacts(scope)).toBe(2);
  expect(await store.cleanupGenerations(scope, [], 10)).toBe(0);
  expect(await store.activeManifest(scope)).toEqual(manifest);
  await store.purgeScope(scope);
  expect(await readdir(path.dirname(folder()))).toEqual([]);
  // Purging removed the links themselves and did not follow them to their target.
  expect(await readFile(elsewhere, 'utf8')).toBe('kept');
});
