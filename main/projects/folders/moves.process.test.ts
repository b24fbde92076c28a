/*
 * Runs a copy in a child process, lets one of three faults hit it, and compares both folder trees
 * from the parent. The child reports its error code and search count as JSON; a killed child
 * prints nothing, which the parent reads as null.
 */
import { spawnSync } from 'node:child_process';
import { chmodSync, mkdirSync } from 'node:fs';
import process from 'node:process';
import { expect, test } from 'vitest';
import { TestDevice } from '../../harness-state/testing/device.ts';
import { treeOf } from '../testing/folders.ts';

// Faults that take a process of their own: its end, a disk that takes no more, and a folder that it may not read.

const NOBODY = 65_534;

/**
 * Root ignores permission bits, so the child gives up root first, or the unreadable folder would
 * be readable. SIGKILL at the second copied file leaves no chance to clean up, hence the two files
 * in `left`.
 */
const PROGRAM = `
  import { copyMoveEntries } from '${import.meta.resolve('./move-copy.ts')}';
  import { moveItems } from '${import.meta.resolve('./move-items.ts')}';
  import { searchFolder } from '${import.meta.resolve('./search.ts')}';
  const [fault, source, destination] = process.argv.slice(1);
  if (process.getuid() === 0) process.setuid(${NOBODY});
  const onProgress = (copied) => fault === 'kill' && copied === 2 && process.kill(process.pid, 'SIGKILL');
  const failure = await moveItems(source, ['offers'])
    .then((items) => copyMoveEntries({ source, destination }, items, { signal: new AbortController().signal, onProgress }))
    .then(() => null, (error) => error.code);
  console.log(JSON.stringify({ failure, found: (await searchFolder(source, '.md')).matches.length }));
`;

test.each([
  ['kill', null, ['offers', 'offers/a.md', 'offers/b.md']],
  ['full disk', { failure: 'EFBIG', found: 4 }, []],
  ['unreadable folder', { failure: 'EACCES', found: 3 }, []],
])('a move that meets a %s leaves the originals whole', (fault, report, left) => {
  const device = new TestDevice();
  const [source, destination] = [device.path('team'), device.path('new')];
  for (const name of ['a.md', 'b.md', 'old/d.md']) device.write(`team/offers/${name}`, name);
  device.write('team/offers/c.md', 'Large. '.repeat(100_000));
  const originals = treeOf(source);
  mkdirSync(destination);
  // The child may run as another user, who must still reach the source and write to the
  // destination.
  for (const folder of [device.folder, destination]) chmodSync(folder, 0o777);
  if (fault === 'unreadable folder') chmodSync(device.path('team/offers/old'), 0);

  // `c.md` has 700,000 bytes, far above this file size limit, so its copy fails with EFBIG and
  // everything made before it is removed.
  const limit = fault === 'full disk' ? 'ulimit -f 64; ' : '';
  const node = [process.execPath, '--input-type=module', '--eval', PROGRAM, fault, source, destination];
  const { stdout, stderr } = spawnSync('sh', ['-c', `${limit}exec "$@"`, 'sh', ...node], {
    encoding: 'utf8',
  });

  // Access has to be restored before treeOf can read the source again.
  chmodSync(device.path('team/offers/old'), 0o755);
  expect(JSON.parse(stdout || 'null'), stderr).toEqual(report);
  expect(treeOf(source)).toEqual(originals);
  expect(Object.keys(treeOf(destination))).toEqual(left);
});
