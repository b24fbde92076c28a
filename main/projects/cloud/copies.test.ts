/*
 * Tests the syncing of project copies against a practice drive, with real files in a temporary
 * device folder on both sides. Most tests follow one pattern: sync once so that both sides agree,
 * change files here or in the cloud, sync again, then compare the two trees and the notices. The
 * order matters, because the first pass records what later passes compare with. A new
 * ProjectCloudCopies over the same device stands for a restart of the program, and hooks on the
 * drive place an edit or a failure at an exact point of a transfer.
 */
import { mkdirSync, promises, readdirSync, renameSync, rmSync, symlinkSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import path from 'node:path';
import { describe, expect, test, vi } from 'vitest';
import { ACME, TestDevice, TOMAS, uuid } from '../../harness-state/testing/device.ts';
import { sha256 } from '../../support/digest.ts';
import { ProjectCloudCopies, type CopyNotice } from './copies.ts';
import { ProjectCopyState } from './copy-state.ts';
import { ProjectCloudCopy } from './copy.ts';
import { memberCopiesFolder, projectCopyWorkspaceHandleId } from './handle.ts';
import { filesIn, practiceDrive, writeFiles, type Provider } from './testing/drive.ts';

const PROJECT = { id: uuid(10), organizationId: ACME, sharedId: 'plans', name: 'Plans' };

/**
 * Builds one device, one drive and a shared record of notices. Files are written to the cloud side
 * before anything syncs, so the first sync of a test is what brings them here. Both limits default
 * to 1000 bytes, far above what these small files need, so only tests that pass their own limits
 * meet them.
 */
async function setUp(provider: Provider, files: Record<string, string>, limits = {}) {
  const device = new TestDevice();
  const drive = await practiceDrive(device.path('drives'), provider);
  writeFiles(drive.folder, files);
  const notices: Partial<CopyNotice>[] = [];
  // Tests change these fields while copies are running; the callbacks below read them at each
  // call, so a change takes effect at once.
  const world = { time: 1000, isOffline: false, calls: 0 };
  // Each call makes an instance with no memory of its own over the same root and device, so
  // whatever it knows of earlier syncs must come from what was stored. All instances report to the
  // one notices list.
  const start = () => {
    const copies = new ProjectCloudCopies({
      ...drive,
      root: device.path('copies'),
      localData: device,
      onFailure: () => undefined,
      catalogue: device.catalogue,
      locations: async () => (world.isOffline ? Promise.reject(new Error('offline')) : [drive.location]),
      limits: async () => ({ wholeProjectBytes: 1000, spaceBytes: 1000, ...limits }),
      // Each reading moves the clock on by one, so no two uses get the same time and the order in
      // which files were used is definite.
      now: () => (world.time += 1),
    });
    copies.subscribe(({ sideBySide, notSent, failed }) => notices.push({ sideBySide, notSent, failed }));
    return copies;
  };
  /** Runs once, at that point of the next transfer. */
  const during = (step: RegExp, when: 'before' | 'after', act: () => void) => {
    // The hook is taken out before act runs, so an act that throws, such as cutOff, breaks one
    // step and the retry in the next sync goes through.
    drive.hooks.around = (name, now) => {
      if (!step.test(name) || now !== when) return;
      drive.hooks.around = () => undefined;
      act();
    };
  };
  const copies = start();
  // The scope is read at each call. After another member signs in, copyOf points to that member's
  // folder, while here keeps the path of the member who was signed in at set-up.
  const copyOf = (projectId: string) =>
    path.join(memberCopiesFolder(device.path('copies'), device.scope), ACME, projectId);
  return {
    device,
    drive,
    world,
    notices,
    start,
    during,
    copies,
    copyOf,
    here: copyOf(PROJECT.id),
    cloud: drive.folder,
    sync: () => copies.sync(PROJECT),
  };
}

const cutOff = () => {
  throw new Error('The connection broke.');
};

describe.each(['sharepoint', 'onedrive', 'google'] as const)('%s', (provider) => {
  test('changes travel both ways, and a file that changed on both sides is kept twice', async () => {
    // The 205 empty files stay unchanged throughout, so the comparisons also show that a long
    // listing loses none of them.
    const many = Object.fromEntries(Array.from({ length: 205 }, (_, index) => [`old/${index}`, '']));
    const { sync, here, cloud, notices } = await setUp(provider, {
      ...many,
      'a.txt': 'a',
      'both.txt': 'b',
      'gone.txt': 'g',
      'mine.txt': 'm',
    });
    await sync();
    expect(filesIn(here)).toEqual(filesIn(cloud));
    // With the cloud changes below, each file gets its own case: a.txt is edited only here,
    // both.txt on both sides, gone.txt is deleted in the cloud and mine.txt is deleted here. The
    // colleague's "both (Ostrel).txt" takes the first name that the kept version would get, which
    // forces the number 2.
    writeFiles(here, { 'a.txt': 'A', 'both.txt': 'here', 'old/new.txt': 'n' });
    writeFiles(cloud, { 'both.txt': 'there', 'both (Ostrel).txt': 'a colleague’s' });
    rmSync(path.join(cloud, 'gone.txt'));
    rmSync(path.join(here, 'mine.txt'));
    await sync();
    const both = {
      ...many,
      'a.txt': 'A',
      'old/new.txt': 'n',
      'both.txt': 'there',
      'both (Ostrel).txt': 'a colleague’s',
      'both (Ostrel 2).txt': 'here',
    };
    // A deletion here is not carried to the cloud: mine.txt stays there, is reported as not sent,
    // and does not come back into the copy.
    expect(filesIn(cloud)).toEqual({ ...both, 'mine.txt': 'm' });
    // A third pass finds nothing to do, so the conflict was settled and does not breed further
    // versions.
    expect(Object.values((await sync())!).flat()).toEqual([]);
    expect(filesIn(here)).toEqual(both);
    expect(notices).toEqual([{ sideBySide: ['both (Ostrel 2).txt'], notSent: ['mine.txt'], failed: [] }]);
  });

  test.each(['a.txt', 'new.txt'])(
    '%s is not sent twice when the answer to its upload is lost',
    async (name) => {
      // The two names cover replacing a known file and creating a new one. In both, the drive has
      // stored the content by the time the connection breaks.
      const { sync, here, cloud, during } = await setUp(provider, { 'a.txt': 'a' });
      await sync();
      writeFiles(here, { [name]: 'edited' });
      during(/upload|replace|update/, 'after', cutOff);
      expect(await sync()).toMatchObject({ failed: [name] });
      await sync();
      // The retry must recognise its own upload in the cloud. Taken for a colleague's change, it
      // would leave a second version beside the first. For a.txt the later key replaces the
      // earlier one, so a single file is expected.
      expect(filesIn(cloud)).toEqual({ 'a.txt': 'a', [name]: 'edited' });
    },
  );
});

test.each(['here', 'cloud'] as const)(
  'after a change of case alone (%s), edits still travel both ways, and no file counts as deleted',
  async (side) => {
    const before = { 'Plan.txt': '1', 'Docs/a.txt': '1', 'Docs/b.txt': '1' };
    const { start, here, cloud, notices } = await setUp('sharepoint', before);
    // Each pass runs in a new instance, so the match between old and new case has to hold against
    // stored records as well.
    await start().sync(PROJECT);
    const place = { here, cloud }[side];
    for (const name of ['Plan.txt', 'Docs'])
      renameSync(path.join(place, name), path.join(place, name.toLowerCase()));
    // The path follows the case that the folder has here at this moment: renamed if the change was
    // made here, still "Docs" if it was made in the cloud. On a disk that tells case apart, the
    // other spelling would create a second folder.
    writeFiles(here, { [side === 'here' ? 'docs/b.txt' : 'Docs/b.txt']: 'here' });
    await start().sync(PROJECT);
    const after = { 'plan.txt': '1', 'docs/a.txt': '1', 'docs/b.txt': 'here' };
    expect(filesIn(here)).toEqual(after);

    writeFiles(here, { 'plan.txt': 'here' });
    writeFiles(cloud, { [side === 'here' ? 'Docs/a.txt' : 'docs/a.txt']: 'there' });
    await start().sync(PROJECT);
    expect(filesIn(here)).toEqual({ ...after, 'plan.txt': 'here', 'docs/a.txt': 'there' });
    // Names are left out of this comparison, since after a rename here the cloud side is still
    // addressed as "Docs"; the contents must agree.
    expect(Object.values(filesIn(cloud))).toEqual(Object.values(filesIn(here)));
    expect(notices).toEqual([]);
  },
);

test('a version kept beside the cloud’s gets a name that is new in every case', async () => {
  const { sync, here, cloud } = await setUp('sharepoint', { 'a.txt': '1', 'a (Ostrel).txt': 'kept before' });
  await sync();
  renameSync(path.join(here, 'a.txt'), path.join(here, 'A.txt'));
  writeFiles(here, { 'A.txt': 'here' });
  writeFiles(cloud, { 'a.txt': 'there' });
  // "A (Ostrel).txt" differs from the existing "a (Ostrel).txt" only in case, and would clash with
  // it where case does not count, so the next number is taken.
  expect(await sync()).toMatchObject({ sideBySide: ['A (Ostrel 2).txt'], failed: [] });
  expect(filesIn(cloud)).toEqual({
    'a.txt': 'there',
    'a (Ostrel).txt': 'kept before',
    'A (Ostrel 2).txt': 'here',
  });
});

test('an edit made during a transfer is neither overwritten nor taken for sent', async () => {
  const { sync, here, cloud, during } = await setUp('sharepoint', { 'down.txt': '1', 'up.txt': '1' });
  await sync();
  writeFiles(cloud, { 'down.txt': 'theirs' });
  // The edit lands after the content has arrived but before the sync has finished with the file.
  // Version "2" therefore has to be kept under a second name while "theirs" takes down.txt.
  during(/download/, 'after', () => writeFiles(here, { 'down.txt': '2' }));
  await sync();
  writeFiles(here, { 'up.txt': '2' });
  // The upload carried "2", but the disk now holds "3". If the sync recorded the present file as
  // sent, the next pass would see no change and "3" would never leave this computer.
  during(/replace/, 'after', () => writeFiles(here, { 'up.txt': '3' }));
  await sync();
  await sync();
  expect(filesIn(cloud)).toEqual({ 'down.txt': 'theirs', 'down (Ostrel).txt': '2', 'up.txt': '3' });
});

test('a download that fails leaves the old version as what it is, not as an edit', async () => {
  const { sync, here, cloud, during } = await setUp('sharepoint', { 'a.txt': 'old' });
  await sync();
  writeFiles(cloud, { 'a.txt': 'newer' });
  // The failure comes before any content arrives, so "old" is still on the disk although the cloud
  // has a newer version. The second pass must download again; treating "old" as an edit would
  // produce two versions.
  during(/download/, 'before', cutOff);
  await sync();
  await sync();
  expect([filesIn(here), filesIn(cloud)]).toEqual([{ 'a.txt': 'newer' }, { 'a.txt': 'newer' }]);
});

test('locks, scratch files and markers stay where they are, and the first file of an empty project is sent', async () => {
  // The cloud holds only entries that are not brought down, so the copy is empty after the first
  // pass. The upload of a.txt then shows that such a project still accepts its first file.
  const theirs = { '.ostrel-workspace.json': '{}', 'Notes.gdoc': '' };
  const { sync, here, cloud } = await setUp('google', theirs);
  await sync();
  const mine = {
    '.ostrel/memory/p/dream.lock': '',
    '.ostrel/temp/chat/x': '',
    '~$a.docx': '',
    '.DS_Store': '',
  };
  writeFiles(here, { ...mine, 'a.txt': 'a' });
  expect(await sync()).toMatchObject({ uploaded: ['a.txt'], failed: [] });
  expect([filesIn(here), filesIn(cloud)]).toEqual([
    { ...mine, 'a.txt': 'a' },
    { ...theirs, 'a.txt': 'a' },
  ]);
});

test('repositories and installed packages stay where they are, also what an earlier version has synced', async () => {
  const git = { 'a.txt': 'a', 'site/.git/config': 'theirs', 'site/node_modules/b.js': 'theirs' };
  const { device, drive, sync, start, here, cloud } = await setUp('sharepoint', git);
  await sync();
  expect(filesIn(here)).toEqual({ 'a.txt': 'a' });
  // The same paths and contents now exist here too, put there by the test and not by a sync.
  writeFiles(here, git);
  // The planted records borrow the id and version of a real file, with the path appended to keep
  // each id distinct.
  const { id, version } = (await drive.remote.children(drive.remote.rootId)).find(
    ({ name }) => name === 'a.txt',
  )!;
  const item = (path: string) => ({
    id: `${id}${path}`,
    path,
    folder: false,
    size: 6,
    version,
    precondition: '',
  });
  // Describes content that was once synced: "theirs" has 6 bytes, which is also the size given to
  // the items.
  const local = { version, sha256: sha256('theirs'), size: 6, mtimeMs: 0, usedAt: 0 };
  // One planted path exists on both sides and the other on neither. Listings now leave such paths
  // out, so a record taken at its word could make the first look deleted in the cloud and the
  // second deleted by the member. Neither may lead to a removal or a report.
  device.plant('project-cloud-copies', PROJECT.id, 1, {
    version: 1,
    items: [
      { ...item('site/.git/config'), local },
      { ...item('site/.git/gone'), local },
    ],
  });
  expect(await start().sync(PROJECT)).toMatchObject({ removed: [], notSent: [], uploaded: [], failed: [] });
  expect([filesIn(here), filesIn(cloud)]).toEqual([git, git]);
});

test('what cannot be synced is reported once, and holds nothing else up', async () => {
  const { sync, here, cloud, notices } = await setUp('google', { 'a.txt': 'first', 'a.txt~2': 'same name' });
  await sync();
  // Each name fails for its own reason: plans is a file here but a folder in the cloud, fresh
  // would have to be created as a folder in this drive, and the backslash cannot be part of a
  // synced path. z.txt must arrive all the same.
  writeFiles(here, { plans: 'a file', 'fresh/b.txt': 'no new folders', 'May\\June.txt': 'no path' });
  writeFiles(cloud, { 'plans/c.txt': 'c', 'z.txt': 'z' });
  await sync();
  await sync();
  expect(filesIn(here)).toEqual({
    'a.txt': 'first',
    plans: 'a file',
    'fresh/b.txt': 'no new folders',
    'May\\June.txt': 'no path',
    'z.txt': 'z',
  });
  // Two passes met the same three problems, yet there is one notice: a failure that has been
  // reported is not announced again.
  expect(notices).toEqual([
    { sideBySide: [], notSent: [], failed: ['May\\June.txt', 'plans', 'fresh/b.txt'] },
  ]);
});

test('what is too much for a copy is not sent, since nothing could be listed after it', async () => {
  const { device, drive, here, cloud } = await setUp('sharepoint', { 'a.txt': 'a' });
  const state = new ProjectCopyState(device.access!, PROJECT.id);
  mkdirSync(here, { recursive: true });
  // The copy is driven directly here, with room for three items. The listed a.txt takes one place,
  // so of the four new files two go up and two fail.
  const copy = new ProjectCloudCopy({ root: here, remote: drive.remote, state, maxItems: 3 });
  await copy.sync(Infinity);
  writeFiles(here, { '1.txt': '1', '2.txt': '2', '3.txt': '3', 'more/4.txt': '4' });
  const { uploaded, failed } = await copy.sync(Infinity);
  expect([uploaded.length, failed.length]).toEqual([2, 2]);
  writeFiles(cloud, { 'a.txt': 'A' });
  // The listing still succeeds at the limit, so a colleague's edit keeps arriving.
  expect(await copy.sync(Infinity)).toMatchObject({ downloaded: ['a.txt'] });
});

test('no link in the copy leads a download, a removal or an upload outside it', async () => {
  const { device, sync, copies, here, cloud } = await setUp('sharepoint', {
    'in/a.txt': 'a',
    'in/b.txt': 'b',
  });
  await sync();
  // The outside a.txt has the same content as the synced one. A removal that followed the link
  // would see an unchanged file and delete it.
  const outside = { 'a.txt': 'a', 'private.txt': 'p' };
  writeFiles(device.path('outside'), outside);
  rmSync(path.join(here, 'in'), { recursive: true });
  symlinkSync(device.path('outside'), path.join(here, 'in'));
  rmSync(path.join(cloud, 'in/a.txt'));
  // Together these changes try all directions: in/a.txt calls for a removal through the link,
  // in/c.txt for a download through it, and private.txt would be an upload from behind it. The
  // fetch below tries a download on request.
  writeFiles(cloud, { 'in/c.txt': 'c' });
  await sync();
  expect(await copies.fetch(PROJECT.id, ['in/b.txt'])).toMatchObject({ failed: ['in/b.txt'] });
  expect([filesIn(device.path('outside')), filesIn(cloud)]).toEqual([
    outside,
    { 'in/b.txt': 'b', 'in/c.txt': 'c' },
  ]);
});

test('a folder that the member deletes stays away until a colleague puts something into it', async () => {
  const { sync, here, cloud } = await setUp('sharepoint', { 'old/in/a.txt': 'a' });
  mkdirSync(path.join(cloud, 'empty'));
  await sync();
  expect(readdirSync(here).toSorted()).toEqual(['empty', 'old']);
  for (const name of ['empty', 'old']) rmSync(path.join(here, name), { recursive: true });
  // Two passes, because the first notices the deletion and the second must still remember it
  // instead of bringing the folders back.
  await sync();
  await sync();
  expect(readdirSync(here)).toEqual([]);
  writeFiles(cloud, { 'old/b.txt': 'b' });
  await sync();
  // Only the new file revives the folder; old/in/a.txt, deleted here earlier, stays away.
  expect(filesIn(here)).toEqual({ 'old/b.txt': 'b' });
});

test('files below an unreadable folder do not count as deleted', async () => {
  const { sync, here, notices } = await setUp('sharepoint', { 'in/a.txt': 'a' });
  await sync();
  // Permissions would not stop a test that runs as the superuser.
  const { readdir } = promises;
  // The original readdir was taken from the module beforehand; calling promises.readdir inside the
  // mock would call the mock itself without end.
  const spy = vi
    .spyOn(promises, 'readdir')
    .mockImplementation((folder, options) =>
      folder === path.join(here, 'in') ? Promise.reject(new Error('EACCES')) : readdir(folder, options),
    );
  // Named imports of a built-in module keep the old function until this call copies the replaced
  // property over to them. It is needed again after the restore, or later tests would go on with
  // the mock.
  syncBuiltinESMExports();
  await sync();
  // Proves that the failing branch was reached; without it the test would also pass if the folder
  // were never read.
  expect(spy).toHaveBeenCalledWith(path.join(here, 'in'), expect.anything());
  spy.mockRestore();
  syncBuiltinESMExports();
  await sync();
  // Had in/a.txt been counted as deleted here, a notice would list it as not sent.
  expect(notices).toEqual([]);
});

test('a large project comes on demand, and the oldest unchanged files make room', async () => {
  const files = { a: '1111', b: '2222', c: '3333', d: '4444' };
  const { sync, copies, here, during } = await setUp('sharepoint', files, {
    wholeProjectBytes: 100,
    spaceBytes: 9,
  });
  // The four files have 16 bytes. That is below the limit of 100 for a whole project but above the
  // space of 9, so nothing comes down unasked.
  expect(await sync()).toMatchObject({ downloaded: [] });
  await copies.fetch(PROJECT.id, ['a', 'b', 'c', '../x']);
  // The edit comes while the sync is already running and keeps the size at 4 bytes, so a is the
  // oldest file but no longer an unchanged one.
  during(/list/, 'before', () => writeFiles(here, { a: 'edit' }));
  await sync();
  // The three fetched files take 12 bytes and 9 are allowed. Since a is edited, b is the oldest
  // that may go, which leaves 8.
  expect(filesIn(here)).toEqual({ a: 'edit', c: '3333' });
  expect(copies.status(PROJECT.id)?.cloudOnly.map((file) => file.path)).toEqual(['b', 'd']);
});

test('copies of earlier runs make room first, and open later as if nothing had happened', async () => {
  const files = { a: '1111', b: '2222', c: '3333' };
  const { sync, start, copyOf, here, cloud, notices } = await setUp('sharepoint', files, { spaceBytes: 20 });
  await sync();
  writeFiles(here, { a: 'edit' });
  const copies = start();
  const other = { ...PROJECT, id: uuid(11) };
  // Both projects use the same drive, so the second copy needs 12 bytes beside the 12 of the
  // first, and 20 are allowed. Four must go: a holds an unsent edit, so b of the earlier copy
  // makes room.
  await copies.sync(other);
  expect(filesIn(here)).toEqual({ a: 'edit', c: '3333' });
  expect(filesIn(copyOf(other.id))).toEqual(files);
  await copies.sync(PROJECT);
  // The missing b was removed by the program and not by the member, so opening the copy again
  // sends the edit of a and reports no deletion.
  expect([filesIn(cloud), notices]).toEqual([{ ...files, a: 'edit' }, []]);
});

test('a copy that an earlier version has made stays in its place, with what was not sent yet', async () => {
  const { device, sync, start, cloud } = await setUp(
    'sharepoint',
    { 'a.txt': 'a', 'b.txt': 'b' },
    {
      spaceBytes: 2,
    },
  );
  // This path lacks the member's own folder that copyOf puts between the root and the
  // organization. The catalogue entry registered below ties the place to the project's handle.
  const directory = device.path(`copies/${ACME}/${PROJECT.id}`);
  mkdirSync(directory, { recursive: true });
  const workspaceHandleId = projectCopyWorkspaceHandleId(device.scope, PROJECT.id);
  await device.catalogue.register({ organizationId: ACME, directory, workspaceHandleId });
  await sync();
  writeFiles(directory, { 'a.txt': 'edited' });

  // The other project needs both bytes of the space, so b.txt gives way in the old place, while
  // the unsent a.txt stays even though that exceeds the limit.
  await start().sync({ ...PROJECT, id: uuid(11) });
  expect(filesIn(directory)).toEqual({ 'a.txt': 'edited' });
  const copies = start();
  expect(await copies.folder(PROJECT, { isUpToDate: true })).toMatchObject({ directory, workspaceHandleId });
  expect(filesIn(cloud)).toEqual({ 'a.txt': 'edited', 'b.txt': 'b' });
});

test('the rules and the memory of a large project come down unasked, and never make room', async () => {
  const context = { 'AGENTS.md': 'Kilos.', '.ostrel/memory/p/facts/a.md': 'A fact.' };
  const limits = { wholeProjectBytes: 0, spaceBytes: 1 };
  const { sync, here } = await setUp('sharepoint', { ...context, 'plan.txt': 'May' }, limits);
  // With 0 bytes for a whole project and 1 byte of space, plan.txt stays in the cloud. Files that
  // guide the agent come down regardless of both limits and are kept.
  await sync();
  expect(filesIn(here)).toEqual(context);
});

test('a copy opens offline after a restart, is checked once a minute, and belongs to its member', async () => {
  const { device, drive, world, start, copies, here } = await setUp('sharepoint', { 'a.txt': 'a' });
  const folder = await copies.folder(PROJECT);
  // Counts hook calls, which need not equal the number of requests, so the checks only tell none
  // from some.
  drive.hooks.around = () => void (world.calls += 1);
  await copies.folder(PROJECT);
  expect(world.calls).toBe(0);
  // Also when the computer's clock was ahead, and is set right.
  for (const passed of [60_000, -3_600_000]) {
    world.calls = 0;
    world.time += passed;
    await copies.syncUsed();
    expect(world.calls).toBeGreaterThan(0);
  }

  drive.hooks.around = cutOff;
  world.isOffline = true;
  // A copy that exists opens from what is stored, with drive and location both out of reach. A
  // project that has no copy yet has nothing to open and passes the error on.
  expect(await start().folder(PROJECT)).toEqual({ ...folder, directory: here });
  await expect(start().folder({ ...PROJECT, id: uuid(11) })).rejects.toThrow('offline');

  writeFiles(here, { 'b.txt': 'Mara’s' });
  // The other member signs in while the sync is under way. It must stop before Mara's b.txt goes
  // up under the wrong account, and the copy's status is then hidden from the new member.
  drive.hooks.around = () => device.signIn(TOMAS);
  await expect(copies.sync(PROJECT)).rejects.toThrow('Sign in');
  expect([copies.status(PROJECT.id), filesIn(drive.folder)]).toEqual([null, { 'a.txt': 'a' }]);
});

test('a copy that was listed opens before it is up to date, but not for a task', async () => {
  const { world, copies, here, cloud } = await setUp('sharepoint', { 'a.txt': 'a' });
  await copies.folder(PROJECT);
  writeFiles(cloud, { 'b.txt': 'a colleague’s' });
  world.time += 60_000;
  // The check is due, but opening does not wait for it, so b.txt is still absent. With isUpToDate
  // the call returns only once the copy matches the cloud.
  await copies.folder(PROJECT);
  expect(filesIn(here)).toEqual({ 'a.txt': 'a' });
  await copies.folder(PROJECT, { isUpToDate: true });
  expect(filesIn(here)).toEqual(filesIn(cloud));
});

test('once the project has a folder of its own, an earlier copy is still sent, but none is made', async () => {
  const { sync, start, here, cloud } = await setUp('sharepoint', { 'a.txt': 'a' });
  await sync();
  writeFiles(here, { 'not-sent-yet.txt': 'Two pallets.' });
  // The next run, which no longer works in the copy.
  const copies = start();
  await copies.syncEarlier(PROJECT);
  expect(filesIn(cloud)).toEqual({ 'a.txt': 'a', 'not-sent-yet.txt': 'Two pallets.' });

  rmSync(here, { recursive: true });
  await start().syncEarlier(PROJECT);
  // Neither a copy that was deleted nor a project that never had one may get a folder from this
  // call, so the parent folder stays empty.
  await copies.syncEarlier({ ...PROJECT, id: uuid(11) });
  expect(readdirSync(path.dirname(here))).toEqual([]);
});

test.each(['a colleague on the same computer', 'the same member after a new installation'])(
  'files of an earlier copy are not sent again by %s, and stay on the disk',
  async (who) => {
    const isColleague = who.startsWith('a colleague');
    const { device, drive, sync, start, copyOf, cloud, here, notices } = await setUp('sharepoint', {
      'a.txt': 'Monday',
      'gone.txt': 'Monday',
    });
    await sync();
    const before = filesIn(here);
    rmSync(path.join(cloud, 'gone.txt'));
    writeFiles(cloud, { 'a.txt': 'Tuesday' });
    // A colleague gets another scope and so another folder. A new installation keeps the scope and
    // the folder, but its fresh device state knows nothing of the files in it.
    if (isColleague) device.signIn(TOMAS);
    else device.access = { ...device.access!, deviceState: new TestDevice().deviceState };
    // The second run shows that files are set aside once, and that the fresh copy is then
    // recognised as known.
    for (let run = 0; run < 2; run += 1)
      expect(await start().sync(PROJECT)).toMatchObject({ uploaded: [], sideBySide: [], notSent: [] });
    expect([filesIn(copyOf(PROJECT.id)), filesIn(drive.folder)]).toEqual([
      { 'a.txt': 'Tuesday' },
      { 'a.txt': 'Tuesday' },
    ]);

    // After a new installation the unknown files are moved to a folder beside the copy, whose name
    // is found by leaving out the project's own. For a colleague nothing moves, and the files stay
    // where they were.
    const aside = readdirSync(path.dirname(here)).filter((name) => name !== PROJECT.id);
    const places = isColleague ? [here] : aside.map((name) => path.join(path.dirname(here), name));
    expect(places.map(filesIn)).toEqual([before]);
    // The owner of the files is told once where they now lie; a colleague is told nothing about
    // them.
    expect(notices.map(({ notSent }) => notSent)).toEqual(isColleague ? [] : [places]);
  },
);

test('what a first pass leaves when it is cut short is not set aside', async () => {
  const { sync, here, notices } = await setUp('sharepoint', { 'in/a.txt': 'a' });
  // No sync has run yet, so these files have no records, just like those of an unknown copy. They
  // hold no work of the member, though: the half download is removed, .DS_Store is left, and no
  // folder is set aside.
  writeFiles(here, { [`in/.${uuid(1)}.ostrel-download`]: 'half', '.DS_Store': '' });
  await sync();
  expect(filesIn(here)).toEqual({ 'in/a.txt': 'a', '.DS_Store': '' });
  expect([readdirSync(path.dirname(here)), notices]).toEqual([[PROJECT.id], []]);
});

test('a copy that was deleted as a whole comes back', async () => {
  const { sync, here, notices } = await setUp('google', { 'a.txt': 'a' });
  await sync();
  // With the whole folder gone, each file is missing here, but that counts as a lost copy and not
  // as many deletions, so a.txt is fetched again and no notice appears.
  rmSync(here, { recursive: true });
  await sync();
  expect([filesIn(here), notices]).toEqual([{ 'a.txt': 'a' }, []]);
});
