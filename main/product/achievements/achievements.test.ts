/*
 * Checks which deeds earn which achievements, when an award is held back, and how prompts, replies
 * and ends find each other, also after a restart. Tests act through a `TestMember` and then read
 * its unlocked keys, its failures, whether its service is busy, or the stored runs. `DEEDS` gives
 * a deed for each achievement key, and the first test runs through them. The last test leaves the
 * member out and calls the template rules directly.
 */
import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import { ACHIEVEMENT_PRESENTATION_ORDER, type AchievementKey } from '../../contracts/achievements/keys.ts';
import { LEARNING_GUIDE_AGENT } from '../../contracts/agents/engine-names.ts';
import { parseAchievements } from '../../contracts/product-api/achievements/achievements.ts';
import { templateAchievementCandidates } from '../commands/candidates.ts';
import { message, SCOPE, TestMember, type Turn } from './testing/member.ts';

type Deed = (member: TestMember) => unknown;

const chat =
  (turn: Turn): Deed =>
  (member) =>
    member.chat(turn);
const tools = (...names: string[]) => chat({ tools: names });
const task =
  (command: object): Deed =>
  ({ commands }) =>
    commands.executeTask(command as never);
const launch: Deed = ({ commands }) => commands.materializeWorkflowTemplate({} as never);
const times =
  (count: number, deed: Deed): Deed =>
  async (member) => {
    for (let round = 0; round < count; round += 1) await deed(member);
  };
/** "ab" connects the step a to the step b. */
const template =
  (...pairs: string[]): Deed =>
  ({ commands }) =>
    commands.saveWorkflowTemplateEditor({
      revision: 0,
      nodes: [...new Set(`a${pairs.join('')}`)].map((id) => ({ id })),
      connections: pairs.map(([fromNodeId, toNodeId]) => ({ fromNodeId, toNodeId })),
    } as never);
const complete = task({ kind: 'complete' });
const create = task({ kind: 'create', dueOn: null });

/**
 * Typed as a record over the keys, so an achievement without a deed here does not compile. The
 * letters draw template graphs: `template()` is the single step a, 'ab' with 'ac' splits after a,
 * 'ac' with 'bc' joins in c, and 'ab' to 'de' form one chain of five steps.
 */
const DEEDS: Record<AchievementKey, Deed> = {
  first_task_complete: complete,
  task_created: create,
  task_documented: task({ kind: 'add_comment', body: 'Agreed', attachmentHandleIds: [] }),
  workflow_created: launch,
  first_run: chat({}),
  first_tool: tools('glob'),
  first_permission: chat({ approval: true }),
  first_file_read: tools('read'),
  first_file_write: tools('edit'),
  first_shell_command: tools('bash'),
  first_web_search: tools('websearch'),
  first_upload_used: chat({ attachment: true }),
  // Two turns, because a first run has no earlier model to differ from. The change shows only when
  // 'deep' follows a finished 'fast'.
  first_model_change: (member) => ['fast', 'deep'].map((model) => member.chat({ model })),
  workspace_ready: ({ commands }) => commands.executeProject({ kind: 'create' } as never),
  task_planned: task({ kind: 'edit', dueOn: '2026-02-01' }),
  task_delegated: task({ kind: 'reassign', ownerId: 'colleague' }),
  reusable_by_design: ({ commands }) => commands.materializeTaskTemplate({} as never),
  workflow_teammate: ({ commands }) =>
    commands.executeWorkflow({ kind: 'replace_member', memberUserId: 'colleague', role: 'viewer' } as never),
  first_connector: tools('server-1'),
  first_skill: tools('skill'),
  tool_chain: tools('glob', 'grep', 'read'),
  task_agent_prepared: task({ kind: 'configure_agent', skillPins: [], connectorServerIds: ['server'] }),
  task_template_created: ({ commands }) =>
    commands.executeLibrary({ kind: 'create', componentType: 'task_template' } as never),
  human_in_loop: task({ kind: 'review' }),
  flow_architect: template(),
  workflow_dependency: template('ab'),
  template_customized: ({ commands }) => commands.saveTaskTemplateEditor({ revision: 1 } as never),
  // Goes to the service itself, without a command or a turn. `captureAward` returns a function,
  // which has to be called as well.
  skill_builder: ({ service }) => service.captureAward(SCOPE, ['skill_builder'])('branch'),
  workflow_launched: launch,
  library_shared: ({ commands }) =>
    commands.executeLibrary({ kind: 'share', recipientUserId: 'colleague' } as never),
  file_transformation: tools('read', 'write'),
  research_report: tools('websearch', 'write'),
  task_finisher: times(10, complete),
  workflow_operator: times(5, launch),
  workflow_parallel: template('ab', 'ac'),
  workflow_join: template('ac', 'bc'),
  skill_connector_run: tools('skill', 'server-1'),
  cross_connector_run: tools('server-1', 'server-2'),
  runs_practitioner: times(10, chat({})),
  task_champion: times(50, complete),
  template_system: template('ab', 'bc', 'cd', 'de'),
  full_agent_stack: tools('skill', 'server-1', 'read', 'write'),
};

/**
 * Imports the keys as unlocked at the member's present time, which keeps those achievements from
 * taking the award that a test waits for.
 */
function having(keys: readonly string[]): TestMember {
  const member = new TestMember();
  const at = new Date(member.now).toISOString();
  member.service.access?.repository.importUnlocks(
    SCOPE,
    keys.map((achievementKey) => ({ achievementKey, unlockedAt: at })),
    at,
  );
  return member;
}

test.each(ACHIEVEMENT_PRESENTATION_ORDER)(
  '%s is reached by what it describes, and by nothing idle',
  async (key) => {
    // Every key but the tested one is unlocked beforehand, so no other achievement can claim the
    // deed.
    const member = having(ACHIEVEMENT_PRESENTATION_ORDER.filter((other) => other !== key));
    // Three idle deeds come first: handing the task to oneself, a blank comment, and a failed turn
    // with tools and an approval. None of them may unlock the key.
    await task({ kind: 'reassign', ownerId: SCOPE.accountId })(member);
    await task({ kind: 'add_comment', body: ' ', attachmentHandleIds: [] })(member);
    member.chat({ status: 'failed', tools: ['read', 'write', 'skill', 'server-1'], approval: true });
    expect(member.unlocked).not.toContain(key);
    await DEEDS[key](member);
    expect(member.failures).toEqual([]);
    // Exactly one celebration may be pending, so the imported unlocks must not ask for one.
    expect(parseAchievements(member.service.list()).filter((view) => view.pendingCelebration)).toMatchObject([
      { key },
    ]);
  },
);

test('one deed earns one achievement, and the next waits until 20 seconds after its celebration', () => {
  const member = new TestMember();
  const everything = () => member.chat({ tools: ['read', 'write', 'bash'] });
  everything();
  everything();
  // One millisecond short of the 20 seconds, so the next turn earns nothing. The added millisecond
  // below makes it 20,000 and lets the turn after it earn `first_tool`.
  member.celebrate(19_999);
  everything();
  expect(member.unlocked).toEqual(['first_run']);
  member.now += 1;
  everything();
  expect(member.unlocked).toEqual(['first_run', 'first_tool']);
  // All four turns count towards the target, also the two that earned nothing.
  expect(member.service.list().find(({ key }) => key === 'runs_practitioner')?.progress).toEqual({
    value: 4,
    target: 10,
  });
});

test('a connector that only answered with a failure has not been used', () => {
  // Both would otherwise compete for the award, since one deed earns only one achievement.
  const member = having(['first_run', 'first_tool']);
  member.chat({ tools: ['server-1'], inVain: true });
  expect(member.unlocked).not.toContain('first_connector');
  member.chat({ tools: ['server-1'] });
  expect(member.unlocked).toContain('first_connector');
});

test('a command counts once, only when it was saved, and only for who gave it', async () => {
  const member = new TestMember();
  const finished = () => member.service.list().find(({ key }) => key === 'task_finisher')?.progress?.value;
  member.answer = () => ({ ok: false, issue: 'conflict' });
  await complete(member);
  expect(finished()).toBeUndefined();
  // The answer is not ok, yet it carries a commit, so the command was saved. Both rounds return
  // the same task and revision.
  member.answer = () => ({ ok: false, issue: 'saved', commit: { id: 'task', revision: 2 } });
  await times(2, complete)(member);
  member.answer = () => ({ ok: true, value: { id: 'task', revision: 4 } });
  await complete(member);
  // The member switches to another organisation while the command is being answered, so the result
  // arrives outside the scope in which it was given.
  member.answer = () => {
    member.session.snapshot.selectedOrganizationId = randomUUID();
    return { ok: true, value: { id: 'other' } };
  };
  await complete(member);
  member.session.snapshot.selectedOrganizationId = SCOPE.organizationId;
  // Four completions followed the conflict, and together they count as one: three concern the same
  // task, and the last ended in another organisation.
  expect(finished()).toBe(1);
});

test('a store that fails changes no answer', async () => {
  const member = new TestMember();
  // The store cannot be used from here on. The command must still answer ok and the chat must not
  // throw; the errors are collected in `failures` instead.
  member.connection.close();
  expect(await create(member)).toMatchObject({ ok: true });
  member.chat();
  expect(member.failures.length).toBeGreaterThan(1);
});

test('an answer that overtakes its prompt counts, however many old answers were read before', () => {
  const member = new TestMember();
  // 40 replies exceed the 32 early entries that the run tracker keeps, so the oldest are dropped.
  // The reply to 'new' comes last and is still there when its prompt is admitted.
  for (let old = 0; old < 40; old += 1) member.reply(`old-${old}`);
  member.reply('new');
  member.prompt('new');
  expect(member.unlocked).toEqual(['first_run']);
  expect(member.service.busy).toBe(false);
});

test('a prompt that is accepted after its end, and gets no reply, does not hold up synchronisation', () => {
  const member = new TestMember();
  const end = { kind: 'execution.finished', sessionId: 'chat', promptMessageId: 'late', status: 'completed' };
  // The end waits for the admission. It says completed, but without a successful reply the run
  // earns nothing, and admitting it must not leave the service busy.
  member.service.observe(end as never);
  member.prompt('late');
  expect([member.service.busy, member.unlocked]).toEqual([false, []]);
});

test('only what the member wrote earns something, and nothing else holds up synchronisation', () => {
  const member = new TestMember();
  // Nothing tells of the guide's end.
  member.accept('question', { agent: LEARNING_GUIDE_AGENT });
  // The reply and its file read would earn something if the member had written this prompt.
  member.accept('task');
  member.reply('task', { tools: ['read'] });
  expect([member.service.busy, member.unlocked, member.failures]).toEqual([false, [], []]);
});

test('a message into a running answer ends the prompt before it, and no later one', () => {
  const member = new TestMember();
  const statusOf = (id: string) => member.service.access?.repository.loadRun(SCOPE, `chat:${id}`)?.status;
  for (const id of ['first', 'correction', 'queued']) member.prompt(id);
  // This reply also ends 'first', as cancelled, because that prompt got no successful reply of its
  // own. 'queued' was admitted later and runs on until its own reply.
  member.reply('correction');
  expect(['first', 'correction', 'queued'].map(statusOf)).toEqual(['cancelled', 'succeeded', 'running']);
  member.reply('queued');
  expect(member.service.busy).toBe(false);
});

test('a replicated unlock with an unreadable time is skipped, and the others are published', () => {
  const member = new TestMember();
  const own = { user_id: SCOPE.accountId, organization_id: SCOPE.organizationId };
  // The first row's time does not parse, and the third row belongs to another user. Only the
  // second is published, with 10:00 at +02:00 turned into 08:00 UTC.
  member.replicated.push(
    { ...own, achievement_key: 'first_run', unlocked_at: 'some day' },
    { ...own, achievement_key: 'task_created', unlocked_at: '2025-12-01T10:00:00+02:00' },
    { ...own, user_id: randomUUID(), achievement_key: 'first_tool', unlocked_at: '2025-12-01T10:00:00Z' },
  );
  const published: unknown[] = [];
  member.service.subscribe((list) => published.push(list.filter(({ unlockedAt }) => unlockedAt !== null)));
  member.service.start();
  expect(member.failures).toEqual([]);
  expect(published).toMatchObject([[{ key: 'task_created', unlockedAt: '2025-12-01T08:00:00.000Z' }]]);
});

const PROMPT = message({ id: 'prompt', role: 'user' });

// Each case pairs a chat's messages with the status that the stored run must have afterwards. An
// empty history cancels the run, while null makes the read fail and leaves it running. A reply
// that stopped for tool calls is no end either.
test.each([
  ['answered', [PROMPT, message({ parentMessageId: 'prompt' })], 'succeeded'],
  ['interrupted', [PROMPT, message({ parentMessageId: 'prompt', state: 'interrupted' })], 'failed'],
  [
    'between two tool calls',
    [PROMPT, message({ parentMessageId: 'prompt', finishReason: 'tool-calls' })],
    'running',
  ],
  ['overtaken', [PROMPT, message({ role: 'user', createdAt: '2026-01-02T00:00:00Z' })], 'cancelled'],
  ['in a chat that is gone', [], 'cancelled'],
  ['in a chat that cannot be read now', null, 'running'],
])('after a kill, a prompt that was %s', async (_case, history, status) => {
  const killed = new TestMember();
  killed.prompt('prompt');
  // Takes over the killed member's connection, so the stored run is known while the tracker's
  // memory starts empty.
  const { service, failures } = new TestMember(killed.connection);
  await service.recover(
    async () => history ?? Promise.reject(new Error('away')),
    new AbortController().signal,
  );
  expect(failures).toEqual([]);
  expect(service.access?.repository.loadRun(SCOPE, 'chat:prompt')?.status).toBe(status);
});

// Letters are steps and pairs are connections. One invalid connection costs everything beyond
// `flow_architect`, even next to a valid 'ab'. A repeated pair is no branch, and two chains of
// three steps are not added up into a longer one.
test.each([
  ['a step that waits for itself', 'ab', ['aa', 'ab'], []],
  ['a cycle', 'abc', ['ab', 'bc', 'cb'], []],
  ['an unknown step', 'a', ['ab'], []],
  ['a repeated connection', 'ab', ['ab', 'ab'], ['workflow_dependency']],
  ['two separate chains', 'abcdef', ['ab', 'bc', 'de', 'ef'], ['workflow_dependency']],
])('a template with %s', (_case, nodes, pairs, more) => {
  const connections = pairs.map(([from = '', to = '']) => [from, to] as const);
  expect(templateAchievementCandidates(nodes.split(''), connections, false)).toEqual([
    'flow_architect',
    ...more,
  ]);
});
