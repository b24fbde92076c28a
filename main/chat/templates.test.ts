/*
 * Drives the template tools from an agent's call down to the rows of the local backend. `agent()`
 * builds a fresh caller, `task` and `workflow` save something to work on, and the tests compare
 * replies with what was stored. One world and one chat session serve the whole file, so saved
 * templates stay visible to later tests, which go by returned ids or by a title of their own.
 * Changes carry a key made from session, call id and tool, and a test repeats a call by passing
 * the same call id again.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { templateRequests } from '../composition/templates.ts';
import { chatLookups } from '../composition/projects.ts';
import { TEMPLATE_SKILL_BODY, TEMPLATE_SKILL_RESOURCES } from '../governance/prompts.ts';
import type { ResolvedHarnessCatalog } from '../governance/catalogue.ts';
import { createMirrorProjectDirectory } from '../local-data/records.ts';
import { NEVER } from '../product-tools/testing/agent.ts';
import { startWorld, SUPPLIERS, type World } from '../product-tools/testing/world.ts';
import { ProjectChatSessions } from '../projects/chats.ts';
import { invocationKey } from '../support/invocation-key.ts';
import { uuid } from '../support/testing/uuid.ts';
import { TemplateCommands } from './templates.ts';
import { testSkill } from './testing/policy.ts';

// The template commands over the real repository and the local backend.

const catalog = {
  skills: [testSkill(1, { name: 'cupping' }), testSkill(2, { name: 'old', superseded: true })],
  runtimeMcpServers: [{ id: uuid(20), serverKey: 'mail' }],
  connectorServerIds: new Set([uuid(20)]),
} as unknown as ResolvedHarnessCatalog;
/**
 * Takes the first line of the guide that begins with a title, so the example that agents read is
 * also the workflow that these tests save.
 */
const EXAMPLE = JSON.parse(/^\{"title".*$/m.exec(TEMPLATE_SKILL_BODY)?.[0] ?? '');
/**
 * Changes nothing, but its `before` still has to match the stored value.
 */
const same = (value: unknown) => ({ before: value, after: value });

let world: World;
let sessionId: string;
beforeAll(async () => {
  world = await startWorld();
  ({ sessionId } = await world.agent.chat());
});
afterAll(() => world.close());

/**
 * Shared by all agents of the file, so a call without an explicit id never repeats an earlier
 * agent's key.
 */
let calls = 0;
/** Each has its own memory of attempts, as a restarted application would. */
function agent({ loaded = true, wakeUpsPrivate = false, role = '' } = {}) {
  const { cloud, localData, application, session } = world.desktop;
  const { bindings, scope } = world.agent;
  const projectDirectory = createMirrorProjectDirectory(localData, session);
  const projectChats = new ProjectChatSessions({ directory: projectDirectory, folders: {} as never });
  // Puts the chat into the suppliers' project as a viewer; otherwise the real chat sessions
  // decide.
  if (role === 'viewer')
    projectChats.scope = () => ({ target: world.agent.projectId(SUPPLIERS), viewer: true }) as never;
  const request = templateRequests(
    { cloud: { cloud, localData }, product: application },
    { projectDirectory, projectChats, bindings, chats: chatLookups(bindings, projectChats) },
    {
      // These two answers take the place of the capability service: whether the toolset is loaded,
      // and whether the wake-up settings are private.
      assertToolsetLoaded: () => (loaded ? Promise.resolve() : Promise.reject(new Error('not loaded'))),
      retrySettingsPrivate: async () => wakeUpsPrivate,
    },
  );
  // The session is the same for every agent, so a call id used again gives the same key even from
  // a new `agent()`.
  return (name: string, input: object, callId = `call_${(calls += 1)}`): Promise<any> => {
    const tool = `ostrel_templates_${name}`;
    // Searching, reading and validating change nothing and so get no key.
    const key = /search|get|validate/.test(name)
      ? {}
      : { idempotency_key: invocationKey(sessionId, callId, tool) };
    return request(scope, catalog, { sessionId, callId, tool, arguments: { ...input, ...key } }, NEVER);
  };
}

const inLibrary = (definition: object) => ({
  target: { kind: 'library' },
  definition: { title: 'Sweep', ...definition },
});
const task = async (definition: object = {}) => (await agent()('task_create', inLibrary(definition))).data;
const workflow = async () => (await agent()('workflow_create', EXAMPLE)).data;
const editText = (find: string, replace: string) => ({ description: { edits: [{ find, replace }] } });

// Each row prepares its input and is then sent twice. The edit from `a` to `aa` is a telling case:
// after the first save the text is already `aa`, so a repeat that prepared the edit afresh would
// start from other text. It has to send what was sent before.
test.each<[string, () => Promise<object>]>([
  ['task_create', async () => inLibrary({})],
  [
    'task_update',
    async () => ({ target: (await task({ description: 'a' })).target, patch: editText('a', 'aa') }),
  ],
  ['workflow_create', async () => EXAMPLE],
  [
    'workflow_update',
    async () => ({
      workflow_template_id: (await workflow()).template_id,
      title: { before: EXAMPLE.title, after: 'Pay' },
    }),
  ],
  ['fork', () => workflow().then(({ target, source_version }) => ({ target, source_version }))],
  ['archive', async () => ({ target: (await task()).target, archived: { before: false, after: true } })],
])('%s with its reply lost and repeated writes once', async (name, arrange) => {
  // Preparation runs while the network is whole, because it saves templates itself and needs their
  // replies.
  const input = await arrange();
  const call = agent();
  const branches = () => world.rows('library_branches');
  const before = await branches();
  const { network } = world.desktop;
  const online = network.fetch;
  // The request reaches the backend and only its reply is thrown away, so the change is saved
  // while the caller sees a failure. Requests without a key pass untouched, which lets the tool
  // read the current template first.
  network.fetch = async (url, init) => {
    const reply = await online(url, init);
    if (typeof init.body === 'string' && init.body.includes('idempotency_key'))
      throw new TypeError('fetch failed');
    return reply;
  };
  // The network is restored even if the call throws, since later tests share it.
  const lost = await call(name, input, 'lost').finally(() => (network.fetch = online));
  // The agent learns that the change may have been saved, and is not told to retry.
  expect(lost.error).toMatchObject({ code: 'unavailable', commit_state: 'unknown', retryable: false });
  const saved = await branches();
  expect(saved).not.toEqual(before);
  // The same call id gives the same key, and the backend answers with the first receipt instead of
  // saving again.
  expect((await call(name, input, 'lost')).receipt).toMatchObject({ replayed: true });
  expect(await branches()).toEqual(saved);
});

test('a call that comes again with other arguments is refused, also after a restart', async () => {
  const call = agent();
  await call('task_create', inLibrary({}), 'twice');
  // The first caller refuses from its own memory. The second has none, so there the refusal comes
  // from the backend, with the same code.
  for (const again of [call, agent()]) {
    expect((await again('task_create', inLibrary({ title: 'Mop' }), 'twice')).error.code).toBe(
      'idempotency_conflict',
    );
  }
  expect(await world.rows('task_templates', { title: 'Mop' })).toEqual([]);
});

test('of the attempts, the newest 1,000 are kept', async () => {
  // The cloud always fails here. That is enough, since an attempt is remembered before it is sent,
  // and it also means that the role and refresh callbacks, left out here, are not reached.
  const commands = new TemplateCommands({
    capabilities: { assertToolsetLoaded: async () => undefined, retrySettingsPrivate: async () => false },
    cloud: { execute: () => Promise.reject(new TypeError('fetch failed')) },
  } as never);
  const chat = { scope: world.agent.scope, catalog, chatProject: async () => ({}) };
  const create = async (number: number, title: string) => {
    const [callId, tool] = [`call_${number}`, 'ostrel_templates_task_create'];
    const input = { ...inLibrary({ title }), idempotency_key: invocationKey(sessionId, callId, tool) };
    const result = await commands.execute(chat, { sessionId, callId, tool, arguments: input }, NEVER);
    return result.ok || result.error.code;
  };
  // Numbers 0 to 1000 make 1,001 attempts, one more than fit, so `call_0` is dropped and `call_1`
  // is the oldest left. With another title, `call_1` is a conflict, while `call_0` goes out to the
  // failing cloud.
  for (let number = 0; number <= 1000; number += 1) await create(number, 'Sweep');
  // A known attempt is refused here; a forgotten one is the backend's to judge.
  expect([await create(1, 'Mop'), await create(0, 'Mop')]).toEqual(['idempotency_conflict', 'unavailable']);
});

test("the example of the guide's reference on boards is saved as it stands, without a warning", async () => {
  // Takes the content of the first JSON block in the reference.
  const [, example = ''] =
    /^```json\n(.*?)^```/ms.exec(TEMPLATE_SKILL_RESOURCES['references/boards.md']) ?? [];
  const { error, warnings, data } = await agent()('workflow_create', JSON.parse(example));
  expect([error, warnings]).toEqual([undefined, undefined]);
  expect(data.workflow_board.nodes).toContainEqual(expect.objectContaining({ decision: 'feedback' }));
});

test('operations build on each other, and a task comes and goes together with its node', async () => {
  // `refs` leads from the names used in the definition to the ids that were saved.
  const { template_id: id, refs, workflow_board: board } = await workflow();
  const update = (changes: object) => agent()('workflow_update', { workflow_template_id: id, ...changes });
  const edge = board.edges.find(({ from }: any) => from === refs.pay);
  // Later operations see the work of earlier ones: the description goes from empty to "By wire"
  // and then to "By card". The board operations can already name `file`, which the same call adds,
  // and they put it behind `pay` by redirecting that task's edge.
  const added = await update({
    task_operations: [
      { kind: 'node.update', node_id: refs.pay, patch: { description: { before: '', after: 'By wire' } } },
      { kind: 'node.update', node_id: refs.pay, patch: editText('wire', 'card') },
      { kind: 'node.add', ref: 'file', definition: { title: 'File it' } },
    ],
    board_operations: [
      {
        kind: 'flow_node.add',
        value: { kind: 'task', id: 'file', stateId: refs.open, decision: 'none', background: false },
      },
      { kind: 'flow_edge.update', id: edge.id, before: edge, after: { ...edge, to: 'file' } },
      { kind: 'flow_edge.add', value: { id: 'on', from: 'file', to: refs.to_paid } },
    ],
  });
  expect(added.data.nodes).toMatchObject([{ description: 'By card' }, { title: 'File it' }]);

  // The removal leaves the board alone. With a wrong title it fails on the stale value, and with
  // the right one it fails because the board still has a node for the removed task.
  const remove = (title: string) =>
    update({ task_operations: [{ kind: 'node.remove', node_id: added.data.refs.file, before: { title } }] });
  expect((await remove('Other')).error.issues).toMatchObject([
    { path: '/task_operations/0/before/title', current: 'File it' },
  ]);
  expect((await remove('File it')).error).toMatchObject({
    code: 'invalid_graph',
    message: expect.stringContaining('no task definition'),
  });
});

// A row holds the changes, the path of the failing value and part of the hint. In the first row
// operation 0 passes, as its priority really is medium, so the path must point at operation 1.
test.each<[string, (saved: any) => object, string, string]>([
  [
    'a stale value',
    ({ refs }) => ({
      task_operations: [
        { kind: 'node.update', node_id: refs.pay, patch: { priority: same('medium') } },
        { kind: 'node.update', node_id: refs.pay, patch: { title: { before: 'Old', after: 'New' } } },
      ],
    }),
    '/task_operations/1/patch/title',
    'apply in order',
  ],
  [
    'a text that is not there',
    ({ refs }) => ({
      task_operations: [{ kind: 'node.update', node_id: refs.pay, patch: editText('x', '') }],
    }),
    '/task_operations/0/patch/description/edits/0/find',
    'copy the text',
  ],
  [
    'an unknown task',
    () => ({ task_operations: [{ kind: 'node.update', node_id: uuid(9), patch: editText('x', '') }] }),
    '/task_operations/0/node_id',
    'returned node_id',
  ],
  [
    'a loop',
    ({ refs }) => ({
      board_operations: [
        { kind: 'flow_edge.add', value: { id: 'back', from: refs.pay, to: refs.open_start } },
      ],
    }),
    '/workflow_board',
    'Nothing was saved',
  ],
])('%s is refused with its path, alike when validated and when saved', async (_case, changes, path, hint) => {
  const saved = await workflow();
  const update = { workflow_template_id: saved.template_id, ...changes(saved) };
  // Validation wraps the same arguments in a proposal, so its path is the one from saving with
  // `/proposal/arguments` in front.
  const checked = await agent()('workflow_validate', { proposal: { action: 'update', arguments: update } });
  expect(checked.error.issues).toMatchObject([{ path: `/proposal/arguments${path}` }]);
  expect((await agent()('workflow_update', update)).error.issues).toMatchObject([
    { path, hint: expect.stringContaining(hint) },
  ]);
  // An unchanged revision shows that neither call saved anything.
  expect((await agent()('get', { target: saved.target })).data.revision).toBe(saved.revision);
});

test('a template in use keeps its states, and a restored one has its steps back', async () => {
  const call = agent();
  // The suppliers' workflow template belongs to the prepared world, where it is in use, so even
  // renaming a state is refused.
  const [{ target }] = (await call('search', { query: SUPPLIERS, type: 'workflow_template' })).data.items;
  const [{ id, name }] = (await call('get', { target })).data.workflow_board.states;
  const board_operations = [{ kind: 'state.update', id, patch: { name: { before: name, after: 'Fresh' } } }];
  const renamed = await call('workflow_update', {
    workflow_template_id: target.workflow_template_id,
    board_operations,
  });
  expect(renamed.error.code).toBe('template_in_use');

  const own = await workflow();
  // Archives the template, from false to true, and then restores it, from true to false.
  for (const after of [true, false])
    await call('archive', { target: own.target, archived: { before: !after, after } });
  const steps = await world.rows('library_branches', { container_branch_id: own.branch_id });
  // The example's single step must be live again, not just the template that holds it.
  expect(steps.filter(({ deleted_at }) => deleted_at === null)).toHaveLength(1);
});

test('mentions are saved as dependencies, and look-alikes are reported', async () => {
  const instructions = "Use /cupping. Then @mail, not /old or me@home, /a/b or /cupping's.";
  const { data, warnings } = await agent()('task_create', inLibrary({ instructions }));
  expect(warnings).toEqual([
    expect.stringMatching(/shared\): \/cupping, @mail\.$/),
    expect.stringContaining('as one: /old. '),
  ]);
  expect((await world.row('task_templates', { id: data.template_id })).agent_configuration).toEqual({
    dependencies: { skills: [catalog.skills[0]?.id], connectors: [uuid(20)] },
  });
});

test('a chat whose wake-ups are private neither reads nor sets them', async () => {
  // Saved by an agent that may see wake-ups, so the limit of 7 is really stored.
  const waiting = { execution_type: 'agent', instructions: 'Wait.', retry_limit: 7 };
  const { target, retry_limit } = await task(waiting);
  const call = agent({ wakeUpsPrivate: true });
  // The private chat's reply leaves the field out altogether, instead of showing it as null.
  expect([retry_limit, 'retry_limit' in (await call('get', { target })).data]).toEqual([7, false]);
  expect((await call('task_create', inLibrary(waiting))).error.code).toBe('retry_settings_private');
});

test.each([
  [{ loaded: false }, {}, 'capability_not_loaded'],
  [{ role: 'viewer' }, {}, 'permission_denied'],
  [{}, { project_id: uuid(99) }, 'invalid_argument'],
])('%j %j saves nothing', async (chat, project, code) => {
  // No other test uses the title "Never", so an empty result proves that this call saved nothing.
  const result = await agent(chat)('task_create', { ...inLibrary({ title: 'Never' }), ...project });
  expect([result.error.code, await world.rows('task_templates', { title: 'Never' })]).toEqual([code, []]);
});

test('a workflow without a board tells how its tasks hang together', async () => {
  const call = agent();
  const [found] = (await call('search', { query: 'caf', type: 'workflow_template' })).data.items;
  // Forking names the revision and the content hash that the search returned, which pins the
  // version to copy.
  const copy = await call('fork', {
    target: found.target,
    source_version: { revision: found.revision, content_hash: found.content_hash },
  });
  expect([copy.data.graph_summary.connected_group_count, copy.warnings]).toEqual([1, undefined]);
  // The new task has no edge to the others, so one connected group becomes two, and the reply
  // names the task as isolated.
  const { data, warnings } = await call('task_create', {
    target: copy.data.target,
    definition: { title: 'Alone' },
  });
  expect([data.graph_summary.isolated_node_ids, warnings]).toEqual([
    [data.refs.task],
    [expect.stringContaining('2 disconnected groups')],
  ]);
});
