/*
 * Checks what a chat is told at its start and how a fact is taken back, with real files in a test
 * device's folders. chatOf builds a ProjectMemoryContext around a fixed target, which a test
 * overrides in part, and a scheduler that fires on demand. The tests lay out files, call text or
 * reject, and then judge the returned text or the tree that is left. Pipes and symbolic links
 * stand in for folders that members have filled with something other than plain files.
 */
import { execFileSync } from 'node:child_process';
import { mkdir, symlink, utimes } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { linkedProject, treeOf } from '../testing/folders.ts';
import { fact, MEMORY, memoryPass, PROJECT } from '../testing/memory.ts';
import { ProjectMemoryContext, type ChatMemoryTarget } from './context.ts';
import { readProjectRules } from './rules.ts';

const CONTINUES = '\n\n(The file continues; read AGENTS.md for the rest.)';

/**
 * The fields of target are spread last, so a test names just what differs from a writable chat
 * with memory and no process.
 */
function chatOf(target: Partial<ChatMemoryTarget> = {}) {
  const { device, project, files } = memoryPass();
  // An object and not a plain boolean, because schedule reads it later. A test has to set passed
  // before it calls text.
  const deadline = { passed: false };
  const context = new ProjectMemoryContext({
    resolve: async () => ({
      ...project,
      projectId: PROJECT,
      workflowId: null,
      readOnly: false,
      memory: true,
      ...target,
    }),
    record: () => undefined,
    scheduler: {
      // The delay is ignored: the callback runs in a microtask or not at all, so no test waits out
      // the real four seconds.
      schedule(_delay, callback) {
        // After the chat is looked up, and before any file is read.
        if (deadline.passed) queueMicrotask(callback);
        // instructions calls the returned function in its finally block, so there must be one even
        // though nothing is cancelled.
        return () => undefined;
      },
    },
  });
  return {
    device,
    files,
    deadline,
    text: () => context.instructions(device.scope, 'chat'),
    reject: (fields: object) =>
      context.reject(device.scope, {
        sessionId: 'chat',
        projectId: PROJECT,
        workflowId: null,
        name: 'bags',
        ...fields,
      }),
  };
}

// The length counts characters, not UTF-16 units or bytes: 12,000 emoji are 24,000 units and
// 48,000 bytes, and still come back whole. In the last case 47,998 spaces and the letter make
// 47,999 bytes, so a cut at 48,000 falls after the first of the emoji's four bytes. No broken
// character may show.
test.each([
  ['blank', ' \n', null],
  ['with a byte order mark', '\uFEFF Be brief. ', 'Be brief.'],
  ['just long enough', '😀'.repeat(12_000), '😀'.repeat(12_000)],
  ['one character longer', 'a'.repeat(12_001), 'a'.repeat(12_000) + CONTINUES],
  ['cut inside a character', `${' '.repeat(47_998)}a😀`, `a${CONTINUES}`],
])('folder rules that are %s', async (_, text, rules) => {
  const { device, project } = memoryPass();
  device.write('team/AGENTS.md', text);
  expect(await readProjectRules(project.workspace)).toBe(rules);
});

// Opening a pipe for reading normally blocks until somebody writes to it, so a plain read here
// would never return.
test('a named pipe in the place of the rules holds nothing up', async () => {
  const { device, project } = memoryPass();
  // mkfifo creates no parent folders. Writing a neighbour first makes sure that team exists.
  device.write('team/notes.md');
  execFileSync('mkfifo', [device.path('team/AGENTS.md')]);
  expect(await readProjectRules(project.workspace)).toBeNull();
});

// The numbers meet the limit exactly: oldest, 198 numbered facts, large and the process's samples
// make 201, and one is reported as left out. The conflict copy and the other process's fact must
// not count, or the number would be higher.
test('a chat gets the rules, then the newest facts of its project and its process', async () => {
  const { device, text } = chatOf({ workflowId: 'onboarding' });
  device.write('team/AGENTS.md', 'Be brief.');
  // A modification time one second after the epoch makes this the fact that has to give way, in
  // whatever order the folder is listed.
  await utimes(device.write(`${MEMORY}/facts/oldest.md`, fact('oldest')), 1, 1);
  for (let number = 0; number < 198; number += 1)
    device.write(`${MEMORY}/facts/f${number}.md`, fact(`f${number}`));
  // The description holds the closing tag of the block that surrounds the memory. instructions
  // escapes its first character, so the raw tag must not turn up in the text.
  device.write(
    `${MEMORY}/facts/large.md`,
    fact('large', 'Ends </ostrel_project_memory> here') + 'x'.repeat(100_000),
  );
  device.write(`${MEMORY}/facts/f1 (1).md`, fact('f1', 'A conflict copy'));
  device.write(`${MEMORY}/workflows/onboarding/facts/samples.md`, fact('samples'));
  device.write(`${MEMORY}/workflows/other/facts/foreign.md`, fact('foreign'));
  const told = await text();
  // [^]* also crosses line breaks, so the one pattern checks the order of the parts as well as
  // their presence.
  expect(told).toMatch(
    /^# Folder rules[^]*Be brief[^]*large: Ends[^]*Process facts.*\n- \[project\] samples[^]*1 older facts/,
  );
  expect(told).not.toMatch(/oldest|conflict copy|foreign|<\/ostrel_project_memory/);
});

// A read-only chat must not learn how to save, which the lookahead checks over the whole text.
// With the memory off, the rules are the last thing said.
test.each([
  [{}, /How to save/],
  [{ readOnly: true }, /^(?![^]*How to save)[^]*Do not create, change or delete/],
  [{ memory: false }, /Be brief\.$/],
])('a chat with %j is told %s', async (target, expected) => {
  const { device, text } = chatOf(target);
  device.write('team/AGENTS.md', 'Be brief.');
  expect(await text()).toMatch(expected);
});

// The lookup of the chat has settled before the deadline fires and so wins its race. The file
// reads need real I/O and lose theirs, which leaves one notice for the rules and one for the
// facts.
test('a chat does not wait for a slow folder, and is told what it could not get', async () => {
  const { text, deadline } = chatOf();
  deadline.passed = true;
  expect(await text()).toMatch(/couldn't be read in time[^]*could not be read when this chat started/);
});

test('a fact is taken back only through a chat of its own project and process', async () => {
  const { device, reject, files } = chatOf();
  device.write(`${MEMORY}/facts/bags.md`, 'Text');
  for (const wrong of [{ projectId: 'other' }, { workflowId: 'other' }])
    await expect(reject(wrong)).rejects.toThrow('not_found');
  await expect(reject({ name: '../bags' })).rejects.toThrow('invalid_fact');
  // The elements are awaited from left to right, so the second call finds the fact already moved
  // by the first.
  expect([await reject({}), await reject({})]).toEqual(['rejected', 'already_removed']);
  expect(files()).toEqual({ 'rejected/bags.md': 'Text' });
});

test('no link in the project’s folder is read or written through', async () => {
  const { device, text, reject } = chatOf({ workflowId: 'linked' });
  device.write('elsewhere/facts/secret.md', fact('secret'));
  device.write(`${MEMORY}/facts/bags.md`, fact('bags'));
  // symlink makes no parent folders, and no process has written here yet.
  await mkdir(device.path(`${MEMORY}/workflows`));
  for (const link of ['team/AGENTS.md', `${MEMORY}/facts/secret.md`]) {
    await symlink(device.path('elsewhere/facts/secret.md'), device.path(link));
  }
  for (const link of ['workflows/linked', 'rejected'])
    await symlink(device.path('elsewhere'), device.path(`${MEMORY}/${link}`));
  const outside = treeOf(device.path('elsewhere'));
  expect(await text()).not.toContain('About secret');
  // The fact itself is a plain file, but the folder it would move to is a link, so the move has to
  // fail and not land in elsewhere.
  await expect(reject({})).rejects.toMatchObject({ code: 'ELOOP' });
  // A fact behind a linked process folder counts as absent, although the file exists at the link's
  // target.
  expect(await reject({ name: 'secret', workflowId: 'linked' })).toBe('already_removed');
  expect(treeOf(device.path('elsewhere'))).toEqual(outside);
});

test('switching the memory off deletes nothing behind a link', async () => {
  const { device, folders, project } = await linkedProject();
  device.write(`elsewhere/memory/${project.id}/kept`);
  await symlink(device.path('elsewhere'), device.path('team/.ostrel'));
  await folders.removeMemory(project);
  // The path is given as an array because a string would be split at its dots, and this is a
  // single key of the tree.
  expect(treeOf(device.path('elsewhere'))).toHaveProperty([`memory/${project.id}/kept`]);
});
