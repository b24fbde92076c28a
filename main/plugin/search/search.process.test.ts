/*
 * Runs the search tools on real files, mostly through a loaded plugin as a tool call would. Two
 * tests go below that level: one gives `examine` a policy of its own, the other drives
 * `SearchSlots` with a made-up slice. The rest check what is found or left out, how many rows are
 * shown, and how a search is continued, repeated or inspected.
 */
import { mkdirSync, renameSync, symlinkSync, utimesSync, writeFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { OstrelToolPolicy } from '../../governance/policy.ts';
import { loadPlugin, startBridge, type TestBridge } from '../testing/plugin.ts';
import { examine } from './examine.ts';
import { SearchSlots } from './slots.ts';
import type { SearchSlice } from './slice.ts';

/**
 * Undefined when the output does not open with a continuation, which is what ends the loop over a
 * long search.
 */
const continuationOf = (output: string) =>
  /^Continue with grep\(\{"continuation":"(.*)"\}\)\./.exec(output)?.[1];

/** Files from newest to oldest. */
function fill({ disk }: TestBridge, count: number, content: (index: number) => string): void {
  mkdirSync(disk.at('work'), { recursive: true });
  for (let index = 0; index < count; index += 1) {
    const file = disk.at(`work/a-file-with-a-name-as-long-as-those-in-real-folders-${index}.txt`);
    writeFileSync(file, content(index));
    // Each file is one second older than the one before it, so index 0 comes first in a listing
    // sorted by time.
    utimesSync(file, 1e9 - index, 1e9 - index);
  }
}

test('finds rows by file and line, and names what it had to leave out', async () => {
  const bridge = await startBridge({
    'work/a.md': '\uFEFFneedle at the start\nlast line without an end',
    'work/empty.md': '',
    'work/deep/b.md': 'one\r\nneedle two\r\n',
    'work/deep/c.txt': 'needle',
    'work/binary.md': 'needle\0',
    'work/.git/d.md': 'needle',
    'work/.ssh/key.md': 'needle',
    'work/deep/Icon\r': '',
    'outside/e.md': 'needle',
    'work/away': '-> %/outside',
    'work/loop': '-> %/work',
  });
  const { call } = await loadPlugin(bridge);
  // Sorting puts the closing note first, because its opening parenthesis sorts before the letters
  // and dots that the paths start with.
  const lines = async (tool: string, args: object) =>
    (await call(tool, args)).output
      .replaceAll(`${bridge.disk.at('work')}/`, '')
      .split('\n')
      .toSorted();

  const [note, ...rows] = await lines('grep', { pattern: '^needle', include: '*.md', path: null });
  expect(rows).toEqual(['a.md:1: needle at the start', 'deep/b.md:2: needle two']);
  for (const cause of ['Unapproved sensitive', 'Links outside', 'Binary files'])
    expect(note).toContain(cause);
  // The leading slash ties the pattern to the root, which keeps `deep/b.md` out. `binary.md` is
  // found here because a search by name reads no content.
  expect((await lines('glob', { pattern: '/*.md' })).slice(1)).toEqual(['a.md', 'binary.md', 'empty.md']);
  await expect(call('grep', { pattern: '(?=x)' })).rejects.toThrow(
    'look-around and backreferences are unsupported',
  );

  // With `.ssh` as the approved root, its boundary lies around the root and not inside it, so the
  // file that was left out above is now found.
  bridge.answers['approval.ensure'] = () => ({ handle: 'policy_1', state: 'allowed' });
  expect(await lines('grep', { pattern: 'needle', path: '.ssh' })).toEqual(['.ssh/key.md:1: needle']);
});

test('reads no file behind a link that has come in since its path was judged', async () => {
  const { disk } = await startBridge({ 'work/open/a': 'mine', 'vault/a': 'secret' });
  const policy = new OstrelToolPolicy({
    policy: { protectedRoots: [disk.at('vault')], readOnlyRoots: [], connectorRules: {} },
    directory: disk.at('work'),
  });
  const { signal } = new AbortController();
  const examination = { policy, root: disk.at('work'), allowance: 1000, signal };
  const candidate = { path: disk.at('work/open/a'), mtime: 0 };
  expect(await examine(candidate, examination)).toMatchObject({ usable: true, text: 'mine' });

  const inspect = policy.inspectPath.bind(policy);
  // The folder is swapped after the policy has answered and before `examine` goes on. The path
  // that was judged now leads into the vault, whose text must not come back.
  policy.inspectPath = async (...place) => {
    const found = await inspect(...place);
    renameSync(disk.at('work/open'), disk.at('work/moved'));
    symlinkSync(disk.at('vault'), disk.at('work/open'));
    return found;
  };
  expect(await examine(candidate, examination)).toMatchObject({ usable: false, text: '' });
});

// Of 120 files, indexes 0 to 99 fill the first 100 lines and the note follows at index 100. No
// continuation line comes before them, since the search is finished although its rows were cut.
test('shows the newest 100 matches and says that there are more', async () => {
  const bridge = await startBridge();
  fill(bridge, 120, () => 'x');
  const lines = (await (await loadPlugin(bridge)).call('glob', { pattern: '*' })).output.split('\n');
  expect([lines[0], lines[99], lines[100]]).toEqual([
    expect.stringMatching(/-0\.txt$/),
    expect.stringMatching(/-99\.txt$/),
    expect.stringContaining('Results truncated'),
  ]);
});

test('reaches every one of 5,000 files, also when the engine is replaced on the way', async () => {
  const bridge = await startBridge();
  // Index 99, 199 and so on up to 4999 hold the word, which makes 50 matches.
  fill(bridge, 5000, (index) => `${'filler\n'.repeat(300)}${index % 100 === 99 ? 'needle' : ''}`);
  const first = await loadPlugin(bridge);
  let result = await first.call('grep', { pattern: 'needle' });
  expect(continuationOf(result.output)).toBeDefined();

  // The second plugin has not made the first one's listing, so it has to go on from the stored
  // record.
  const second = await loadPlugin(bridge);
  for (let continuation; (continuation = continuationOf(result.output));) {
    result = await second.call('grep', { continuation });
  }
  // Results are cumulative, so the last answer alone must hold all 50 distinct rows.
  expect(new Set(result.output.split('\n')).size).toBe(50);
  expect(result.metadata?.['ostrelSearch']).toMatchObject({
    outcome: 'complete',
    filesSearched: 5000,
    matches: 50,
  });
});

test('the 200th search works, and searches of one folder may be asked for together', async () => {
  const { call } = await loadPlugin(await startBridge({ 'work/a.md': '' }));
  // 50 rounds of 4 calls make 200, so whatever a call occupies has to be free again once it ends.
  for (let round = 0; round < 50; round += 1) {
    const results = await Promise.all([1, 2, 3, 4].map(() => call('glob', { pattern: '*.md' })));
    expect(results.map(({ output }) => output)).toEqual(Array(4).fill(expect.stringMatching(/a\.md$/)));
  }
});

test('a continuation works once, for its own query, and a repeated call gets its first answer', async () => {
  const bridge = await startBridge();
  // Each file has 4.4 million bytes, so the three take several calls and leave continuations to
  // work with.
  fill(bridge, 3, () => 'x\n'.repeat(2_200_000));
  const { call } = await loadPlugin(bridge);
  const continuation = continuationOf((await call('grep', { pattern: 'needle' })).output);
  // The fixed call identity lets the same call be repeated below.
  const second = await call('grep', { continuation }, 'call_again');

  // The call above has saved newer revisions, so this token no longer fits the record.
  await expect(call('grep', { continuation })).rejects.toThrow('is stale');
  await expect(call('glob', { continuation })).rejects.toThrow('scope or query changed');
  await expect(call('grep', { continuation, path: '/etc' })).rejects.toThrow(
    'without new pattern/path/include',
  );
  await expect(call('grep', { continuation: `${'0'.repeat(64)}.1` })).rejects.toThrow('expired');
  expect((await call('grep', { continuation: continuationOf(second.output) })).output).toBe('No matches.');
  // The repeated call is answered from its receipt, though the search has finished since.
  expect(await call('grep', { continuation }, 'call_again')).toEqual(second);
  // An inspection accepts the old revision and shows the current state.
  expect((await call('grep', { continuation, inspect: true })).output).toBe('No matches.');
});

test('a search that runs out of time can be continued', async () => {
  const bridge = await startBridge();
  // Only the oldest file matches, so the continued search has to reach the end of the list.
  fill(bridge, 300, (index) => (index === 299 ? 'needle' : ''));
  const { call } = await loadPlugin(bridge);
  const { output } = await call('grep', { pattern: 'needle', timeout_ms: 1 });
  expect(output).toContain('Deadline reached after 1 ms');
  expect((await call('grep', { continuation: continuationOf(output) })).output).toMatch(
    /-299\.txt:1: needle$/,
  );
});

test('no second scan starts on a root whose file access hangs', async () => {
  const slots = new SearchSlots();
  const { signal } = new AbortController();
  // The slice has its result, but `settled` never resolves, as when a file access outlasts the
  // answer.
  const hanging = { result: Promise.resolve({}), settled: new Promise(() => undefined) } as SearchSlice;
  await slots.run('/drive', signal, () => hanging);
  // The first run returned all the same; it is the next scan of the same root that is refused.
  await expect(slots.run('/drive', signal, () => hanging)).rejects.toThrow('still settling');
});
