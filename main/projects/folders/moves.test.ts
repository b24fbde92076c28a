/*
 * Checks moves through `folders.moves`: copying entries to another workspace, taking a copy back,
 * finding clashes and trashing the originals. Copying and trashing are separate calls, joined by
 * the record that copyForMove returns: removeMoveCopy and trashEntries use it to tell what was
 * copied from what has changed since. Results are mostly compared as treeOf maps, in which a
 * file's path leads to its text and a folder's to null.
 */
import { mkdir, rm, stat, symlink, utimes, writeFile } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { ACME, uuid } from '../../harness-state/testing/device.ts';
import { copiedProject, linkedProject, treeOf } from '../testing/folders.ts';

const QUIET = { signal: new AbortController().signal, onProgress: () => undefined };
/**
 * A leading space and dash, quotes, a line break and a command substitution: a name that would
 * break if it were ever read as an option or by a shell.
 */
const ODD_NAME = ' -rf "a"\n$(b)…';

/**
 * Under `offers` there are four things to copy: three files, one of them in `old`, and a link that
 * leads out of the project. The fifth, '.ostrel-private.json', is a marker and must stay behind.
 */
async function offers() {
  const rig = await linkedProject();
  const { device } = rig;
  for (const name of ['a.md', ODD_NAME, 'old/b.md', '.ostrel-private.json'])
    device.write(`team/offers/${name}`, name);
  await symlink(device.write('elsewhere/secret'), device.path('team/offers/link'));
  return { ...rig, destination: await device.workspace('new') };
}

test('a move copies files with their times and links as links, merges folders, and leaves markers behind', async () => {
  const { folders, project, device, destination } = await offers();
  device.write('new/offers/mine.md', 'Mine');
  // utimes takes seconds, so the modification time of 2000 is the 2,000,000 milliseconds expected
  // of the copy below.
  await utimes(device.path('team/offers/a.md'), 1000, 2000);
  const originals = treeOf(device.path('team'));
  const progress: string[] = [];
  const onProgress = (copied: number, total: number) => void progress.push(`${copied}/${total}`);
  const copy = await folders.moves.copyForMove(project, destination, ['offers'], { ...QUIET, onProgress });

  const { 'offers/.ostrel-private.json': _marker, ...moved } = originals;
  expect(treeOf(device.path('new'))).toEqual({ ...moved, 'offers/mine.md': 'Mine' });
  expect((await stat(device.path('new/offers/a.md'))).mtimeMs).toBe(2_000_000);
  // Folders aren't counted, which makes the total four. The first report comes before anything is
  // copied.
  expect(progress).toEqual(['0/4', '1/4', '2/4', '3/4', '4/4']);
  // The edit gives the copy a present time, far from the one recorded for it, so removal leaves it
  // alone. `mine.md` and the folder `offers` stay for another reason: they were there before the
  // move and were never recorded as created.
  device.write('new/offers/a.md', 'Edited in the copy');
  await folders.moves.removeMoveCopy(copy);
  expect(treeOf(device.path('new'))).toEqual({
    offers: null,
    'offers/mine.md': 'Mine',
    'offers/a.md': 'Edited in the copy',
  });
  expect(treeOf(device.path('team'))).toEqual(originals);
});

test.each([
  ['is cancelled', /abort/i],
  ['meets a file that appeared', /already exist/],
  ['finds an original changed to another text of its size', /couldn't be copied/],
])('a move that %s takes back what it made, and nothing else', async (fault, refusal) => {
  const { folders, project, device, destination } = await offers();
  // With a time this old, the later rewrite is sure to change it. 'a.md' and 'A.MD' are both four
  // bytes long, so the time is the only sign of the change that the version check can see.
  await utimes(device.path('team/offers/a.md'), 1000, 2000);
  const cancellation = new AbortController();
  // Progress reports serve as fixed points for each fault: 0 is before the first item, 2 is
  // halfway, and the total is after the last copy but before the originals are compared once more.
  const onProgress = (copied: number, total: number) => {
    if (fault === 'is cancelled' && copied === 2) cancellation.abort();
    if (fault === 'meets a file that appeared' && copied === 0) device.write('new/offers/old/b.md', 'Theirs');
    if (fault.startsWith('finds') && copied === total) device.write('team/offers/a.md', 'A.MD');
  };
  const { signal } = cancellation;
  await expect(
    folders.moves.copyForMove(project, destination, ['offers'], { signal, onProgress }),
  ).rejects.toThrow(refusal);
  // Both folders came into being with the foreign file, so the move found them there and doesn't
  // remove them.
  const theirs = { offers: null, 'offers/old': null, 'offers/old/b.md': 'Theirs' };
  expect(treeOf(device.path('new'))).toEqual(fault === 'meets a file that appeared' ? theirs : {});
});

test('a second try goes on from what the first one left, and a file that only looks the same clashes', async () => {
  const { folders, project, device, destination } = await offers();
  const clashes = async () =>
    (await folders.moves.checkMoveDestination(project, destination, ['offers'])).clashes;
  await folders.moves.copyForMove(project, destination, ['offers'], QUIET);
  // Leaves the destination as an interrupted move might. What remains matches its original in time
  // and content, so it is no clash, and the second try makes just the missing file.
  await rm(device.path('new/offers/old/b.md'));
  expect(await clashes()).toEqual([]);
  const { created } = await folders.moves.copyForMove(project, destination, ['offers'], QUIET);
  // Only what this try made is recorded, so taking it back wouldn't touch what the first one left.
  expect([...created.keys()]).toEqual([device.path('new/offers/old/b.md')]);

  // Size and time are now equal on both sides, and only the digest of the content tells the two
  // files apart.
  for (const file of [device.write('new/offers/a.md', 'A.MD'), device.path('team/offers/a.md')])
    await utimes(file, 1000, 2000);
  expect(await clashes()).toEqual(['offers/a.md']);
});

// `isKept` says whether `offers` stays. An edited copy doesn't hold it back, because the original
// is unchanged and its copy still exists; what counts is that nothing in the original would be
// lost.
test.each([
  ['an original was edited', 'team/offers/old/b.md', true],
  ['a file was added', 'team/offers/old/late.md', true],
  ['a copy was deleted', null, true],
  ['a copy was edited', 'new/offers/old/b.md', false],
])('when %s after the move, nothing goes to the Trash that the copy lacks', async (_case, file, isKept) => {
  const { folders, project, device, destination, done } = await offers();
  device.write('team/plan.md');
  const copy = await folders.moves.copyForMove(project, destination, ['offers', 'plan.md'], QUIET);
  if (file) device.write(file, 'Written later');
  else await rm(device.path('new/offers/old/b.md'));
  const trashing = folders.moves.trashEntries(project, ['offers', 'plan.md'], copy);
  await (isKept ? expect(trashing).rejects.toThrow('were kept') : trashing);
  // Entries are judged one by one: `plan.md` goes to the Trash in every case, even when the call
  // rejects because `offers` was kept.
  expect(done).toEqual([...(isKept ? [] : ['trash team/offers']), 'trash team/plan.md']);
});

test('a link in the destination clashes, and no copy goes through it', async () => {
  const { folders, project, device, destination } = await offers();
  device.write('new/offers/a.md');
  // The link leads to a real folder, but it is looked at without being followed, so it clashes
  // instead of merging. Nothing below `old` is compared after that, which leaves two clashes.
  await symlink(device.path('elsewhere'), device.path('new/offers/old'));
  expect(await folders.moves.checkMoveDestination(project, destination, ['offers'])).toEqual({
    folderName: 'new',
    existingItems: 1,
    clashes: ['offers/a.md', 'offers/old'],
    clashCount: 2,
  });
  await expect(folders.moves.copyForMove(project, destination, ['offers'], QUIET)).rejects.toThrow(
    'already exist',
  );
  // `b.md` would have turned up here if the copy had gone through the link.
  expect(treeOf(device.path('elsewhere'))).toEqual({ secret: 'content' });
});

// The destination may lie neither inside the project's folder nor around it, as '.' does. Names
// must be top-level entries, so 'offers/a.md' is refused although the file exists.
test.each([
  ['team/offers', ['offers'], /outside the project's folder/],
  ['.', ['offers'], /outside the project's folder/],
  ['home', ['offers'], /outside the project's folder/],
  ['home/Ostrel/Acme/Private', ['offers'], /The Private folder can't/],
  ['new', ['offers/a.md'], /no longer/],
  ['new', ['..'], /no longer/],
])('a move to %s of %j is refused', async (place, names, refusal) => {
  const { folders, project, device, privateFolders } = await offers();
  await privateFolders.ensure(ACME);
  await expect(
    folders.moves.copyForMove(project, await device.workspace(place), names, QUIET),
  ).rejects.toThrow(refusal);
});

test('a name that is not UTF-8 stops a move before anything is copied, and the member is told why', async () => {
  const { folders, project, device, destination } = await offers();
  // The path has to be a Buffer, since a string would be written as valid UTF-8. The lone byte
  // 0xE9 is listed as a replacement character, under which no file is found. Items are gathered
  // before copying starts, so the destination stays empty.
  await writeFile(Buffer.concat([Buffer.from(device.path('team/offers/caf')), Buffer.of(0xe9)]), '');
  await expect(folders.moves.copyForMove(project, destination, ['offers'], QUIET)).rejects.toThrow(
    /Rename it/,
  );
  expect(treeOf(device.path('new'))).toEqual({});
});

test('the Private folder offers and trashes only what is the member’s', async () => {
  const { folders, privateProject, device, done } = await linkedProject();
  const offered = async () =>
    (await folders.moves.moveSource(privateProject))?.entries.map(({ name }) => name);
  expect(await offered()).toEqual([]);
  for (const name of ['AGENTS.md', '.ostrel/memory/x', 'work/a'])
    device.write(`home/Ostrel/Acme/Private/${name}`);
  // Writing to AGENTS.md changed its text, so it now counts as the member's own. The memory folder
  // is still not offered.
  expect(await offered()).toEqual(['work', 'AGENTS.md']);
  // Names that may not move, or no longer exist, are passed over without an error, and the rest
  // still goes to the Trash.
  await folders.moves.trashEntries(privateProject, ['.ostrel', '.ostrel-private.json', '..', 'gone', 'work']);
  expect(done).toEqual(['trash home/Ostrel/Acme/Private/work']);
});

test('a move out of a cloud copy takes the files that are only in the cloud along, or does not happen', async () => {
  const { folders, project, device, network } = await copiedProject({
    'plans/a.md': 'A',
    'b.md': 'B',
    'c.md': 'C',
  });
  await folders.files.list(project, []);
  const move = async () =>
    folders.moves.copyForMove(project, await device.workspace('new'), ['plans', 'b.md'], QUIET);
  network.isUp = false;
  await expect(move()).rejects.toThrow("couldn't be downloaded");
  network.isUp = true;
  await move();
  // `c.md` is in the cloud too but wasn't chosen, so it isn't taken along.
  expect(treeOf(device.path('new'))).toEqual({ 'b.md': 'B', plans: null, 'plans/a.md': 'A' });
});

// 'all' takes the shared facts and those of every workflow, while a list takes only the workflows
// it names. '../facts' must not climb out to the shared facts, and `dream.lock` never goes along.
test.each([
  ['all', ['facts/a.md', 'workflows/one/facts/b.md', 'workflows/two/facts/c.md']],
  [['one', '../facts'], ['workflows/one/facts/b.md']],
  [['none'], []],
] as const)('of the memory, %j goes along as %j', async (sections, expected) => {
  const { folders, project, device } = await linkedProject();
  for (const file of ['facts/a.md', 'dream.lock', 'workflows/one/facts/b.md', 'workflows/two/facts/c.md']) {
    device.write(`team/.ostrel/memory/${project.id}/${file}`);
  }
  await mkdir(device.path('new'));
  // The copy is filed under the id given here, not under that of the project it comes from.
  await folders.moves.copyMoveMemory(project, { destination: device.path('new') }, uuid(60), sections);
  const files = Object.entries(treeOf(device.path('new'))).flatMap(([file, text]) =>
    text === null ? [] : [file],
  );
  expect(files).toEqual(expected.map((file) => `.ostrel/memory/${uuid(60)}/${file}`));
});
