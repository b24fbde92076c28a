/*
 * Plays whole runs of dreamProject on real files, with an agent that is replaced by a list of
 * edits. dreamer fills the project's memory with facts and hands out a snapshot folder, into which
 * the pretend agent writes before it reports its status. Between the two, the meanwhile mock sees
 * the snapshot and can change the real memory, as a member would during a run. The tests then
 * compare the outcome and the files that remain.
 */
import { existsSync, linkSync, mkdirSync, readFileSync, rmSync } from 'node:fs';
import { expect, test, vi } from 'vitest';
import { DAY_MS } from '../../contracts/values/wall-time.ts';
import { treeOf } from '../testing/folders.ts';
import { fact, MEMORY, memoryPass } from '../testing/memory.ts';
import { dreamProject } from './dream.ts';
import type { DreamStatus } from './jobs.ts';

/** `edits` is what the agent writes into its copy. */
function dreamer(
  facts: readonly string[],
  edits: Record<string, string> = {},
  status: DreamStatus = 'completed',
) {
  const meanwhile = vi.fn();
  const rig = memoryPass({
    async snapshotFolder() {
      mkdirSync(rig.device.path('snapshot'), { recursive: true });
      return rig.device.path('snapshot');
    },
    async dream() {
      // Called before the edits are written, so the tree it receives is what the agent was given,
      // not what it made of it.
      meanwhile(treeOf(rig.device.path('snapshot')));
      for (const [file, text] of Object.entries(edits)) rig.device.write(`snapshot/${file}`, text);
      return status;
    },
  }) as ReturnType<typeof memoryPass>;
  // Writes to the project's real memory, whereas edits go to the snapshot. Keeping the two apart
  // is what lets a test stage a conflict.
  const write = (file: string, text?: string): string => rig.device.write(`${MEMORY}/${file}`, text);
  for (const name of facts) write(`facts/${name}.md`, fact(name));
  return { ...rig, write, meanwhile, dream: () => dreamProject(rig.pass, rig.project) };
}

test('the agent’s changes are applied, except where a member was there first', async () => {
  const { dream, write, files, meanwhile, device } = dreamer(
    ['changed', 'deleted', 'both', 'saved', 'spoilt', 'bags (1)'],
    {
      'facts/changed.md': fact('changed', 'Shorter'),
      'facts/deleted.md': 'DELETE\n',
      'facts/bags (1).md': 'DELETE',
      'facts/both.md': fact('both', 'By the agent'),
      'facts/saved.md': 'DELETE',
      'facts/spoilt.md': 'No front matter',
      'facts/twice.md': fact('twice', 'By the agent'),
      'facts/port.md': fact('port'),
      'facts/large.md': fact('large'),
      'workflows/samples/facts/new.md': fact('new'),
      'rejected/port.md': 'DELETE',
    },
  );
  // The agent offers a short fact of the same name, but a file of this size has to stay as it is.
  const large = fact('large') + 'x'.repeat(70_000);
  write('facts/large.md', large);
  write('rejected/port.md', 'Rejected');
  // Takes the name that the archived fact would get on this day, so the new one must become
  // deleted-2.md and not overwrite it.
  write('archive/2026-05-02/deleted.md', 'Earlier');
  // 1 February is exactly 90 days before 2 May and is kept. 31 January is 91 days before and goes.
  write('digests/2026-02-01/kept.md', 'Ninety days old');
  write('digests/2026-01-31/pruned.md');
  // These writes fall between the snapshot and the applying of the edits, so the member's text
  // must win over the agent's, even where the agent wants to delete.
  meanwhile.mockImplementation(() => {
    for (const name of ['both', 'saved', 'twice']) write(`facts/${name}.md`, 'By a member');
  });

  // Added is new, updated is changed, and archived are deleted and bags (1). Skipped are both,
  // saved and twice, where a member wrote meanwhile, port, whose name was rejected, and large. The
  // invalid one is spoilt. The agent's DELETE for the rejected file has no effect and no count.
  expect(await dream()).toEqual({
    outcome: 'completed',
    added: 1,
    updated: 1,
    archived: 2,
    skipped: 5,
    invalid: 1,
  });
  expect(files()).toEqual({
    'archive/2026-05-02/bags (1).md': fact('bags (1)'),
    'archive/2026-05-02/deleted.md': 'Earlier',
    'archive/2026-05-02/deleted-2.md': fact('deleted'),
    'digests/2026-02-01/kept.md': 'Ninety days old',
    'dream-state.json': expect.stringContaining('2026-05-02T10:00:00.000Z'),
    'facts/both.md': 'By a member',
    'facts/changed.md': fact('changed', 'Shorter'),
    'facts/large.md': large,
    'facts/saved.md': 'By a member',
    'facts/spoilt.md': fact('spoilt'),
    'facts/twice.md': 'By a member',
    'rejected/port.md': 'Rejected',
    'workflows/samples/facts/new.md': fact('new'),
  });
  expect(existsSync(device.path('snapshot'))).toBe(false);
});

test('a fact is replaced as a whole, so that a full disk or a crash leaves the old text', async () => {
  const { dream, device, files } = dreamer(['bags'], { 'facts/bags.md': fact('bags', 'Sixty kilos') });
  const old = device.path('old');
  // A second hard link keeps hold of the old file. Writing in place would change the text behind
  // both names, while putting a new file in its place leaves this one untouched.
  linkSync(device.path(`${MEMORY}/facts/bags.md`), old);
  await dream();
  expect(files()['facts/bags.md']).toContain('Sixty kilos');
  expect(readFileSync(old, 'utf8')).toBe(fact('bags'));
});

// The second run finds the same fingerprint. The digests then change it, but less than a day has
// passed, so the third is too soon and the fourth goes ahead. The last run was on 2 May, and that
// day's digest is given again because it may have grown since, while the one of 1 May is not.
test('it runs at most once a day, only after a change, and gives the agent only the newer digests', async () => {
  const { dream, write, time, meanwhile } = dreamer(['bags']);
  const outcomes = [await dream(), await dream()];
  for (const day of ['01', '02']) write(`digests/2026-05-${day}/mara.md`);
  outcomes.push(await dream());
  time.now += DAY_MS;
  outcomes.push(await dream());
  expect(outcomes.map(({ outcome }) => outcome)).toEqual(['completed', 'unchanged', 'too_soon', 'completed']);
  expect(Object.keys(meanwhile.mock.lastCall?.[0]).filter((file) => file.endsWith('.md'))).toEqual([
    'digests/2026-05-02/mara.md',
    'facts/bags.md',
  ]);
});

// The clock stands at 10:00:00, so the first lock has a second left and the other ran out a second
// ago. The expired one is taken over and is gone after the run.
test.each([
  ['2026-05-02T10:00:01.000Z', 'locked'],
  ['2026-05-02T09:59:59.000Z', 'completed'],
])('another device’s lock until %s: %s', async (expiresAt, outcome) => {
  const { dream, write, files } = dreamer(['bags']);
  write('dream.lock', JSON.stringify({ runId: 'theirs', expiresAt }));
  expect(await dream()).toMatchObject({ outcome });
  expect('dream.lock' in files()).toBe(outcome === 'locked');
});

test('records of a device whose clock was ahead stop nobody’s memory', async () => {
  const { dream, write } = dreamer(['bags']);
  // About two months ahead of the clock, far beyond the one day by which a record may lead. Both
  // the state and the lock have to be ignored.
  const later = '2026-07-01T10:00:00.000Z';
  write('dream-state.json', JSON.stringify({ lastDreamAt: later, fingerprint: 'theirs' }));
  write('dream.lock', JSON.stringify({ runId: 'theirs', expiresAt: later }));
  expect(await dream()).toMatchObject({ outcome: 'completed' });
});

// The agent did write its DELETE into the snapshot, but the failed status keeps it from being
// applied. No state file is left either, so the failure does not count as the day's run.
test('a failed run changes nothing and keeps no lock', async () => {
  const { dream, files } = dreamer(['bags'], { 'facts/bags.md': 'DELETE' }, 'failed');
  expect(await dream()).toMatchObject({ outcome: 'failed', archived: 0 });
  expect(files()).toEqual({ 'facts/bags.md': fact('bags') });
});

test('a memory that is switched off during the run does not come back', async () => {
  const { dream, meanwhile, device } = dreamer(['bags'], { 'facts/new.md': fact('new') });
  // Removes the whole memory while the agent works. Applying new.md afterwards must not create the
  // folder again.
  meanwhile.mockImplementation(() => rmSync(device.path(MEMORY), { recursive: true }));
  await dream();
  expect(existsSync(device.path(MEMORY))).toBe(false);
});

test('a memory that has become empty leaves the folder as it found it', async () => {
  const { dream, write, device } = dreamer([]);
  write('digests/2025-01-01/mara.md');
  await dream();
  // Without force, rmSync throws if the folder is missing, so the digests folder itself must have
  // outlived the first run. Once it is gone nothing is left to consolidate, and the second run has
  // to clear away the rest.
  rmSync(device.path(`${MEMORY}/digests`), { recursive: true });
  expect(await dream()).toEqual({ outcome: 'empty' });
  expect(treeOf(device.path('team'))).toEqual({});
});
