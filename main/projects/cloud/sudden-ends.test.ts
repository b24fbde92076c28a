/*
 * Checks what a project copy makes of a pass or an eviction that ended partway. Each test first
 * brings the folder and the cloud into step, lets `live` interrupt one operation, and then syncs
 * through a second copy that has just the stored state and the files to go by.
 */
import path from 'node:path';
import { expect, test } from 'vitest';
import { atEveryEnd, outside } from '../../support/testing/sudden-ends.ts';
import { testFolder } from '../../support/testing/folder.ts';
import { ProjectCopyState } from './copy-state.ts';
import { ProjectCloudCopy } from './copy.ts';
import { deviceAccess, filesIn, practiceDrive, PROJECT_ID, writeFiles } from './testing/drive.ts';

const OLD = ['old.txt', 'older.txt'];
const NAMES = [...OLD, 'new.txt', 'newer.txt'];
const saying = (text: string, names = NAMES) => Object.fromEntries(names.map((name) => [name, text]));

async function computer() {
  const place = testFolder({ 'copy/': '' });
  const root = path.join(place, 'copy');
  const { remote, folder } = await practiceDrive(path.join(place, 'drives'), 'sharepoint');
  // Each call builds a new state and copy over the same folder and database file, so nothing held
  // in memory carries over from the one before.
  const openCopy = () => {
    const state = new ProjectCopyState(deviceAccess(path.join(place, 'device.sqlite')), PROJECT_ID);
    return new ProjectCloudCopy({ root, remote: outside(remote), state });
  };
  return { root, folder, openCopy };
}

test('wherever a runtime ends, at most one of the files that it has sent is in doubt', () =>
  atEveryEnd(async (live, moment) => {
    const { root, folder, openCopy } = await computer();
    writeFiles(folder, saying('Before', OLD));
    const copy = openCopy();
    await copy.sync(Infinity);
    writeFiles(root, saying('Ours'));
    const quit = new AbortController();
    await live(
      () => copy.sync(Infinity, quit.signal),
      async () => quit.abort(),
    );

    const arrived = NAMES.filter((name) => filesIn(folder)[name] === 'Ours');
    // Just the files that reached the cloud get a colleague's edit on top. Where the upload was
    // also recorded, that is a plain update; where it was not, both versions have to be kept.
    const theirs = saying('Theirs, based on ours', arrived);
    writeFiles(folder, theirs);
    const { sideBySide } = await openCopy().sync(Infinity);
    expect(sideBySide.length, moment).toBeLessThanOrEqual(1);
    // Later spreads win: a name that arrived holds the colleague's text, the others "Ours", and
    // each name set aside holds "Ours" as well.
    const files = { ...saying('Ours'), ...theirs, ...saying('Ours', sideBySide) };
    expect([moment, filesIn(folder), filesIn(root)]).toEqual([moment, files, files]);
  }));

test('wherever a runtime ends while it frees space, no file counts as deleted by the member', () =>
  atEveryEnd(async (live, moment) => {
    const { root, folder, openCopy } = await computer();
    const files = saying('Before', OLD);
    writeFiles(folder, files);
    const copy = openCopy();
    await copy.sync(Infinity);
    await live(
      () => copy.evict(OLD),
      async () => undefined,
    );

    const { notSent } = await openCopy().sync(Infinity);
    // A freed file that was mistaken for a deleted one would show up in `notSent` and be missing
    // from the folder.
    expect([moment, notSent, filesIn(root)]).toEqual([moment, [], files]);
  }));
