/*
 * Runs the skill folder walk on a temporary disk that holds a small skill and one file beside it.
 * The caller's approval function rejects each request, so a path that needs consent makes the
 * whole listing fail. Results are compared relative to the disk root.
 */
import { expect, onTestFinished, test } from 'vitest';
import { createDisk } from '../../governance/testing/disk.ts';
import { authorizeSkillDirectory } from './skill-folders.ts';

async function authorize(files: Record<string, string>): Promise<string[]> {
  const disk = await createDisk({ 'skill/SKILL.md': '', 'elsewhere.txt': '', ...files });
  onTestFinished(disk.remove);
  const policy = { protectedRoots: [], readOnlyRoots: [], connectorRules: {} };
  const caller = {
    sessionId: 'ses_1',
    callId: 'call_1',
    ask: () => Promise.reject(new Error('The member refused.')),
  };
  const { signal } = new AbortController();
  const paths = await authorizeSkillDirectory({ policy, directory: disk.root }, caller, 'skill', signal);
  // The extra 1 drops the separator after the root, leaving paths such as skill/SKILL.md.
  return paths.map((file) => file.slice(disk.root.length + 1));
}

const filler = (count: number) =>
  Object.fromEntries(Array.from({ length: count }, (_, name) => [`skill/${name}`, '']));

test('a plain skill folder is listed whole, up to 500 entries', async () => {
  expect(await authorize({ 'skill/assets/logo': '' })).toEqual([
    'skill',
    'skill/SKILL.md',
    'skill/assets',
    'skill/assets/logo',
  ]);
  // 499 filler files, SKILL.md and the skill folder itself make 501 paths, the largest listing
  // that passes. With 500 fillers, the 502nd visit finds 501 paths already seen and throws.
  expect(await authorize(filler(499))).toHaveLength(501);
});

test.each([
  ['The member refused.', { 'skill/.env': 'KEY=1' }],
  ['redirected or repeated', { 'skill/link': '-> %/elsewhere.txt' }],
  ['exceeds package limits', filler(500)],
])('nothing is sent when: %s', async (message, files) => {
  await expect(authorize(files)).rejects.toThrow(message);
});
