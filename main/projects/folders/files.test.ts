/*
 * Exercises a project's folder (listing, search, system actions, workspace choices and
 * suggestions) on a test device with real files and links. Each test builds its own rig, through
 * linkedProject or copiedProject, and acts through `folders`. What reaches the system is recorded
 * in `done` as text such as 'open team', so an empty `done` shows that a refusal came before any
 * system action.
 */
import { mkdir, rename, symlink } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { parseProjectFilesView } from '../../contracts/product-api/projects/files.ts';
import { ACME, MARA, OTHER } from '../../harness-state/testing/device.ts';
import { copiedProject, linkedProject } from '../testing/folders.ts';

async function oddFolder(platform: 'darwin' | 'win32' = 'darwin') {
  const rig = await linkedProject({ platform });
  const { device } = rig;
  for (const name of ['Report 10.pdf', 'Report 2.pdf', 'apple', 'Banana', '.hidden', 'a\\b', 'run.command']) {
    device.write(`team/${name}`);
  }
  device.write('team/notes/Résumé.docx');
  device.write('team/Invoice.app/start');
  // The name is that of a plain PDF. Only the content makes opening it refused, which is the part
  // that isFinderAlias decides.
  device.write('team/alias.pdf', 'book\0\0\0\0mark and more');
  // Matches the query 'resume' but lies outside the project, reachable only through the link
  // `out`. A search that followed that link would return it.
  device.write('elsewhere/resume secret');
  const links = {
    inner: 'notes/Résumé.docx',
    'safe.pdf': 'run.command',
    out: '../elsewhere',
    broken: 'none',
    top: '.',
  };
  // Targets are stored as written and resolve from inside `team`, so '../elsewhere' is its sibling
  // and '.' is `team` itself. A link may point at nothing, which makes `broken` possible.
  for (const [name, target] of Object.entries(links)) await symlink(target, device.path(`team/${name}`));
  return rig;
}

test('a listing has folders first in natural order, and only names that the window can take', async () => {
  const { folders, project } = await oddFolder();
  const { entries } = parseProjectFilesView(await folders.files.list(project, []));
  // `out` and `top` sort with the folders because stat follows links. `broken` is missing because
  // its stat fails, and `.hidden` and `a\b` because of their names. Natural order puts 'Report 2'
  // before 'Report 10', and case doesn't count.
  expect(entries.map(({ name }) => name).join()).toBe(
    'Invoice.app,notes,out,top,alias.pdf,apple,Banana,inner,Report 2.pdf,Report 10.pdf,run.command,safe.pdf',
  );
  await expect(folders.files.list(project, ['out'])).rejects.toThrow('points outside');
  const { matches } = await folders.files.search(project, 'resume');
  expect(matches.map(({ path }) => path)).toEqual([['notes', 'Résumé.docx']]);
});

// A string is the one system action expected; a pattern is the refusal, with nothing done. `inner`
// shows how the actions differ: open goes to the link's target, while copyPath keeps the name as
// given. `safe.pdf` has a harmless name but leads to `run.command`, so checking the given name
// alone would let it through.
test.each([
  ['open', ['inner'], 'open team/notes/Résumé.docx'],
  ['open', [], 'open team'],
  ['reveal', ['notes'], 'open team/notes'],
  ['reveal', ['run.command'], 'reveal team/run.command'],
  ['reveal', ['Invoice.app'], 'reveal team/Invoice.app'],
  ['copyPath', ['inner'], 'copy team/inner'],
  ['open', ['run.command'], /doesn't open apps/],
  ['open', ['safe.pdf'], /doesn't open apps/],
  ['open', ['alias.pdf'], /doesn't open apps/],
  ['open', ['Invoice.app'], /doesn't open apps/],
  ['open', ['out', 'resume secret'], /points outside/],
  ['fileLocation', ['out', 'resume secret'], /points outside/],
  ['open', ['top'], /points outside/],
  ['open', ['broken'], /no longer/],
  ['open', ['notes', '..', '..', 'elsewhere'], /inside the project folder/],
  ['open', ['.hidden'], /inside the project folder/],
  ['fileLocation', ['notes'], /Choose a file inside/],
] as const)('%s of %j: %s', async (action, path, expected) => {
  const { folders, project, done } = await oddFolder();
  const refusal = await folders.files[action](project, path).catch((error: Error) => error.message);
  if (typeof expected === 'string') expect(done).toEqual([expected]);
  else expect([refusal, done]).toEqual([expect.stringMatching(expected), []]);
});

test('on Windows a folder is opened whatever its name', async () => {
  const { folders, project, done } = await oddFolder('win32');
  // Here an application isn't a folder, so the name 'Invoice.app' means nothing special and the
  // folder opens like another. The same call on macOS is refused.
  await folders.files.open(project, ['Invoice.app']);
  expect(done).toEqual(['open team/Invoice.app']);
});

test('listing and search stop at their limits and say so', async () => {
  const { folders, project, device } = await linkedProject();
  // Makes 1,001 files, one more than a listing holds: numbers 0 to 199 begin with 'a' and the
  // other 801 with 'b'. The search for 'a' thus meets its limit of 200 exactly and isn't
  // truncated, while the one for 'b' is cut.
  for (let number = 0; number <= 1000; number += 1)
    device.write(`team/${number < 200 ? 'a' : 'b'} ${number}`);
  const listing = await folders.files.list(project, []);
  expect([listing.entries.length, listing.truncated]).toEqual([1000, true]);
  const searches = await Promise.all(['a', 'b'].map((query) => folders.files.search(project, query)));
  expect(searches.map(({ matches, truncated }) => [matches.length, truncated])).toEqual([
    [200, false],
    [200, true],
  ]);
});

test('a file that is only in the cloud is listed and found, and opens only once it has come down', async () => {
  const { folders, project, done, network } = await copiedProject({
    'plans/a.md': 'Plan',
    'b.md': 'B',
  });
  expect(await folders.files.list(project, ['plans'])).toMatchObject({
    entries: [{ name: 'a.md', size: 4, modifiedAt: null, cloudOnly: true }],
    copy: { service: 'sharepoint' },
  });
  expect((await folders.files.search(project, 'A.m')).matches).toMatchObject([{ path: ['plans', 'a.md'] }]);
  network.isUp = false;
  await expect(folders.files.open(project, ['plans', 'a.md'])).rejects.toThrow("couldn't be downloaded");
  network.isUp = true;
  await folders.files.open(project, ['plans', 'a.md']);
  // One entry only: the open that was tried while the network was down failed at the download and
  // never reached the system.
  expect(done).toEqual([expect.stringMatching(`^open copies/.+/${project.id}/plans/a.md$`)]);
});

test('a linked folder that has gone is reported for recovery, and no chat starts in it', async () => {
  const { folders, project, device } = await linkedProject();
  await rename(device.path('team'), device.path('renamed'));
  expect(await folders.files.list(project, [])).toMatchObject({
    available: false,
    recovery: { workspaceId: project.workspace?.id, availability: 'missing' },
  });
  await expect(folders.chatWorkspace(project)).rejects.toThrow("isn't on this computer");
});

test('nothing is answered for an organization that the member left meanwhile', async () => {
  const { folders, project, device } = await linkedProject();
  // Not awaited on purpose: the member has to change while the listing is still running. Awaiting
  // it here would let it finish under the first sign-in.
  const listing = folders.files.list(project, []);
  device.signIn(MARA, OTHER);
  await expect(listing).rejects.toMatchObject({ issue: 'auth_expired' });
});

test.each([
  ['home', /contains your Private folder/],
  ['home/Ostrel/Acme/Private', /The Private folder can't/],
  ['home/Ostrel/Acme/Private/Harvest', null],
])(
  'the picked folder %s is refused with %s, and becomes a workspace only when it is not',
  async (place, refusal) => {
    const { folders, device, privateFolders } = await linkedProject();
    await privateFolders.ensure(ACME);
    const directory = device.path(place);
    // The first two places exist already, and `recursive` keeps mkdir from failing on them. Only
    // 'Harvest' is new.
    await mkdir(directory, { recursive: true });
    // Taken before the folder is registered, so that the difference afterwards is what this
    // attempt added. A refused folder must leave no trace in the catalogue.
    const before = await device.catalogue.roots(ACME);
    const workspaceHandleId = await device.catalogue.register({
      organizationId: ACME,
      directory,
      deferSave: true,
    });
    const prepared = folders.choices.prepareShared({
      organizationId: ACME,
      projectName: 'A\tB',
      source: { workspaceHandleId },
    });
    await (refusal ? expect(prepared).rejects.toThrow(refusal) : prepared);
    const added = (await device.catalogue.roots(ACME)).filter((root) => !before.includes(root));
    expect(added).toEqual(refusal ? [] : [directory]);
  },
);

test('the folder that is linked comes first among the suggestions, then those of the same name', async () => {
  const { folders, project, device } = await linkedProject();
  // 'TÉAM' counts as the same name as 'team' despite case and accent, and its parent folder
  // doesn't matter. 'teams' is there to show that a mere prefix is no match.
  const [alike] = await Promise.all(['old/TÉAM', 'teams'].map((name) => device.workspace(name)));
  expect(await folders.choices.folderSuggestions(project)).toEqual([
    { workspaceHandleId: project.workspace?.id, match: 'same_folder' },
    { workspaceHandleId: alike, match: 'same_name' },
  ]);
});
