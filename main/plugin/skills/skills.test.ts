/*
 * Checks skill handling from two sides: what the tools return, and which requests have reached the
 * bridge by then. Most tests call `start`, which loads the plugin on a bridge with a small set of
 * files, then run a tool or hook and compare the recorded requests. The order matters, because
 * `sent` filters the requests recorded up to the moment it is called. The test of built-in
 * packages without a folder calls the functions directly and needs no bridge.
 */
import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import { BuiltinSkillIdSchema } from '../../contracts/agents/skill-ids.ts';
import { BUILTIN_OFFICE_SKILL_NAMES } from '../../governance/records.ts';
import { CHAT, loadPlugin, startBridge } from '../testing/plugin.ts';
import { builtinSkillSummary, readBuiltinSkill } from './builtin.ts';

/**
 * Shared by the tests in this file. The Library test puts it into the prepared reply as well,
 * because the opener refuses a reply that names another id.
 */
const ID = `skill:${randomUUID()}`;

/**
 * The given files are spread after `work/notes.md`, so a test can replace that default. The
 * bridge's tool policy is extended and not replaced, with the skills folder as its read-only root.
 */
async function start(files: Record<string, string>) {
  const bridge = await startBridge({ 'work/notes.md': '', ...files });
  const toolPolicy = { ...bridge.options.toolPolicy, readOnlyRoots: [bridge.disk.at('skills')] };
  const plugin = await loadPlugin(bridge, { toolPolicy });
  // The output is parsed as JSON, so this helper suits tools that answer in JSON. A tool that
  // throws rejects here before any parsing.
  const call = async (tool: string, args: object) => JSON.parse((await plugin.call(tool, args)).output);
  const sent = (action: string) => bridge.requests.filter((request) => request.action === action);
  return { ...bridge, hooks: plugin.hooks, call, sent };
}

test('every built-in text opens without asking the main process', async () => {
  const { call, requests } = await start({});
  // The Office names are filtered out by comparing `skill:` plus the name. Such a package can
  // depend on a folder, as the next test shows for `document`, and none is set up here.
  const ids = BuiltinSkillIdSchema.options.filter(
    (id) => !BUILTIN_OFFICE_SKILL_NAMES.some((name) => id === `skill:${name}`),
  );
  const { results } = await call('load_capabilities', { ids });
  // The first line of each text is compared, in the order of the ids. An id `skill:x` has to open
  // with `Skill: x`, while the skill creator opens with its own heading, so changing that heading
  // breaks this test.
  expect(results.map(({ instructions }: { instructions: string }) => instructions.split('\n')[0])).toEqual(
    ids.map((id) =>
      id === 'skill:skill-creator' ? '# Ostrel skill creator' : id.replace('skill:', 'Skill: '),
    ),
  );
  expect(requests).toEqual([]);
});

test('a built-in package without its folder is listed as unavailable, and does not open', () => {
  expect(builtinSkillSummary({})).toContain('- skill:document: unavailable');
  expect(() => readBuiltinSkill('document', {})).toThrow('not available on this computer');
  // The `s` flag lets a dot match line breaks, so the pattern checks that directory, file list and
  // heading come in this order, whatever stands between them.
  expect(readBuiltinSkill('document', { document: '/d' })).toMatch(
    /directory: \/d\n.*- SKILL\.md\n.*# Word documents/s,
  );
});

// Each row gives the content of SKILL.md, the expected status and the phases that must have been
// sent. The second row expects the load to fail after `before`, so `after` must be missing.
test.each([
  ['Write short.', 'loaded', ['before', 'after']],
  ['-> %/work/notes.md', 'failed', ['before']],
])(
  'a Library skill counts as used only when its document was returned: %s',
  async (document, status, phases) => {
    const { call, answers, disk, sent } = await start({ 'skills/style/SKILL.md': document });
    // The reply has to satisfy the opener's strict schema: exactly these four keys, with an
    // absolute directory.
    answers.skill = () => ({ allowed: true, name: 'style', id: ID, directory: disk.at('skills/style') });
    const [result] = (await call('load_capabilities', { ids: [ID] })).results;
    // A failed result may have no instructions, which `?? false` turns into a plain false. The two
    // line breaks in the expected ending are the blank line that the opener puts before the
    // document.
    expect([result.status, result.instructions?.endsWith('\n\nWrite short.') ?? false]).toEqual([
      status,
      status === 'loaded',
    ]);
    // For arrays `toMatchObject` also compares the length, so an unexpected `after` would fail the
    // second row.
    expect(sent('skill')).toMatchObject(phases.map((phase) => ({ phase })));
  },
);

test('only a read inside an installed skill is reported', async () => {
  const { hooks, disk, sent } = await start({});
  // The three paths are a file in the work folder, the skills folder itself and a file inside one
  // skill. Only the last may be reported, and the relative path has to arrive as an absolute one.
  for (const filePath of ['notes.md', '../skills', '../skills/style/a.md']) {
    await hooks['tool.execute.after']?.(
      { tool: 'read', sessionID: CHAT, callID: 'c', args: { filePath } },
      {} as never,
    );
  }
  expect(sent('skill.read')).toMatchObject([{ path: disk.at('skills/style/a.md') }]);
});

test('local files pass the read rules before anything is sent, and the agent learns what may have been saved', async () => {
  const { call, disk, sent } = await start({ 'work/a/SKILL.md': '', 'work/b/x': '-> %/work/notes.md' });
  const file = { file_path: disk.at('work/notes.md') };
  // Every change is an addition, since `before` is null, and the index serves as path: two
  // arguments become the files `0` and `1`.
  const update = (...afters: object[]) =>
    call('ostrel_skills_update', {
      branch_id: randomUUID(),
      files: afters.map((after, index) => ({ path: `${index}`, before: null, after })),
    });
  await expect(call('ostrel_skills_create', { directory: disk.at('work/b') })).rejects.toThrow('redirected');
  // This character takes three bytes in UTF-8, so one text is 1,200,000 bytes and two are
  // 2,400,000, although each counts 400,000 characters. The refusal must point to `file_path` as
  // the other way to pass content.
  const large = { text: '語'.repeat(400_000) };
  expect((await update(large, large)).error).toMatchObject({
    commit_state: 'not_committed',
    message: expect.stringContaining('file_path'),
  });
  // Checked before the calls below, which do send requests: both refusals above must have happened
  // locally.
  expect(sent('skills.author')).toEqual([]);

  // This main process answers nothing that makes sense.
  expect((await call('ostrel_skills_create', { directory: disk.at('work/a') })).error.commit_state).toBe(
    'unknown',
  );
  // The same file is used for two changes, which the last expectation needs.
  expect((await update(file, file)).error.commit_state).toBe('unknown');
  // Reading saves nothing, so a senseless answer still leaves `not_committed`, whereas create and
  // update have to report `unknown`.
  expect((await call('ostrel_skills_get', { id: ID })).error.commit_state).toBe('not_committed');
  // Creating lists the folder and then the file in it. The update names its file once, although
  // two changes use it. The get request has no `sourcePaths`, which gives false.
  expect(sent('skills.author').map((request) => 'sourcePaths' in request && request.sourcePaths)).toEqual([
    [disk.at('work/a'), disk.at('work/a/SKILL.md')],
    [file.file_path],
    false,
  ]);
});
