/*
 * Checks what the product tools refuse and what the agent is told about it, through real calls
 * against one started world. The cases move from bad arguments to missing keys, one-use call
 * contexts, bearers, withdrawn or changed tools and finally a member's role. The world and the
 * main chat are shared by all tests, while tests that shift the clock, change the policy or close
 * a generation connect an agent of their own so that the others keep working.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import {
  PRODUCT_MCP_TOOL_NAMES,
  PRODUCT_TOOLS,
  type ProductMcpToolName,
} from '../contracts/agents/product-tools.ts';
import { ProductMcpLoopbackClient } from './client.ts';
import { CATALOGUE_SERVER, CATALOGUE_TOOLS, connectAgent, NEVER } from './testing/agent.ts';
import { startWorld, SUPPLIERS, WEEKLY, type Chat, type World } from './testing/world.ts';

let world: World;
let chat: Chat;
// Runs once, so rows written by one test are still there for those after it.
beforeAll(async () => {
  world = await startWorld();
  chat = await world.agent.chat();
});
afterAll(() => world.close());

/**
 * A well-formed id that belongs to nothing in the world. It passes the format checks, which leaves
 * the flaw under test as the reason for a refusal.
 */
const ID = crypto.randomUUID();
const AUTOMATION = { template_branch_id: ID, expected_template_revision: 1 };
/**
 * The loopback's own request form, used with `ProductMcpLoopbackClient`; it is not a JSON-RPC
 * message.
 */
const LIST = { schemaVersion: 1, operation: 'tools/list' } as const;

test('all tools are listed, and none tells the model of keys or contexts', async () => {
  const { tools } = await world.agent.client.listTools();
  // Order counts here too, as `toEqual` compares the arrays position by position.
  expect(tools.map(({ name }) => name)).toEqual(PRODUCT_MCP_TOOL_NAMES);
  expect(JSON.stringify(tools)).not.toMatch(/idempotency_key|__ostrel|\$ref/);
  // With no required list in its schema, `tasks.search` can be called without arguments, as later
  // tests do.
  const search = tools.find(({ name }) => name === 'tasks.search');
  expect(search?.inputSchema.required).toBeUndefined();
});

// Each row holds a tool, its input, the one field the refusal must name and a pattern for the
// advice. An input may break only one rule, because the assertion expects a list of exactly one
// issue. A repeated weekday, for example, is reported on `schedule` as a whole and not on `days`.
test.each<[ProductMcpToolName, object, string, RegExp]>([
  ['tasks.get', {}, 'task_id', /required/],
  [
    'tasks.get',
    { task_id: ID, content: { field: 'title', expected_revision: 1 } },
    'content.field',
    /"description"/,
  ],
  ['tasks.start', { task_id: ID, expected_revision: '3' }, 'expected_revision', /Expected number/],
  [
    'tasks.start',
    { task_id: ID, expected_revision: 3, force: true },
    'arguments',
    /Allowed here: task_id, expected_revision\.$/,
  ],
  ['tasks.create', { definition: '{"title":"Call"}' }, 'definition', /Send the JSON object itself/],
  ['tasks.create', { definition: { title: 'Call', owner: 'me' } }, 'definition', /Allowed here: title, /],
  [
    'tasks.create',
    { definition: { title: 'Call', template_delay: null } },
    '/definition/template_delay',
    /use scheduled_for/,
  ],
  [
    'tasks.create',
    { definition: { title: 'Call', execution_type: 'agent' } },
    'definition.instructions',
    /require instructions/,
  ],
  ['tasks.update', { task_id: ID, patch: {} }, 'patch', /at least one/],
  [
    'tasks.update',
    { task_id: ID, patch: { description: { edits: [{ find: 'a' }] } } },
    'patch.description.edits.0.replace',
    /required/,
  ],
  ['workflow_runs.get', {}, 'arguments', /exactly one/],
  [
    'workflow_runs.update_fields',
    { workflow_run_id: ID, stage_id: ID, fields: { [ID]: { after: 1 } } },
    `fields.${ID}.before`,
    /required/,
  ],
  [
    'automations.create',
    { ...AUTOMATION, schedule: { ...WEEKLY, days: [1, 1] } },
    'schedule',
    /Invalid recurrence/,
  ],
  [
    'automations.create',
    { ...AUTOMATION, schedule: { ...WEEKLY, hour: 9 } },
    'schedule',
    /Allowed here: kind, every, days, time\.$/,
  ],
])('%s with %j names %s and the remedy', async (tool, input, field, remedy) => {
  const { error, issues } = await chat.call(tool, input);
  expect(error.code).toBe('invalid_argument');
  expect(issues).toEqual([{ field, message: expect.stringMatching(remedy) }]);
});

test('a write without a key and an unknown tool are refused', async () => {
  // `send` passes the arguments on without preparing a call first, so the missing key reaches the
  // server as it is.
  const keyless = await world.agent.send('workflow_runs.launch', await world.supplierLaunch('Meru'));
  expect(keyless.error.details.idempotency_key).toMatch(/do not generate a key/);
  expect((await world.agent.send('tasks.delete', {})).error.details.reason).toBe('unknown_tool');
});

test('a call context works once, for its own tool and arguments, in its own generation, for a minute', async () => {
  // The agent reads the time through the closure, so assigning `now` moves its clock without
  // waiting.
  let now = Date.now();
  const agent = await connectAgent(world.desktop, {}, () => now);
  const own = await agent.chat();
  const prepared = await own.prepare('tasks.search', { query: 'a' });
  // Gives the refusal's reason, or undefined when the call succeeded. The spread hands over a
  // fresh copy, so `prepared` can be sent again unchanged.
  const reason = async (tool: string, input: object, to = agent) =>
    (await to.send(tool, { ...input })).error?.details.reason;
  const REFUSED = 'native_call_context_unavailable';
  expect(await reason('tasks.search', { query: 'a' })).toBe(REFUSED);
  // The misuses come before the proper use on purpose: changed arguments, another tool and another
  // generation are refused, yet the context still works afterwards. A refused attempt therefore
  // does not use it up.
  expect(await reason('tasks.search', { ...prepared, query: 'b' })).toBe(REFUSED);
  expect(await reason('workflow_runs.search', prepared)).toBe(REFUSED);
  expect(await reason('tasks.search', prepared, world.agent)).toBe(REFUSED);
  expect(await reason('tasks.search', prepared)).toBeUndefined();
  // The identical call fails the second time, since the success just before consumed the context.
  expect(await reason('tasks.search', prepared)).toBe(REFUSED);
  const late = await own.prepare('tasks.search', {});
  // Exactly 60,000 ms after the preparation the context is already refused, so the end of the
  // minute does not belong to its lifetime.
  now += 60_000;
  expect(await reason('tasks.search', late)).toBe(REFUSED);
  // A chat that the generation does not know is turned away at preparation, before there is any
  // context to send.
  await expect(
    agent.generation.prepareProductCall('ses_unbound', 'tasks.search', {}, NEVER),
  ).rejects.toMatchObject({
    code: 'session_expired',
  });
  await agent.close();
});

test('a bearer that is foreign, expired or of a closed generation gets nothing; a renewed one works again', async () => {
  let now = Date.now();
  const agent = await connectAgent(world.desktop, {}, () => now);
  const access = agent.generation.productLoopback();
  // The defaults are the agent's own bearer and origin, so each case passes only what it varies.
  const list = (bearerToken = access.bearerToken, origin = access.origin) =>
    new ProductMcpLoopbackClient({ origin, bearerToken }).execute(LIST);
  await expect(list(world.agent.bearerToken)).rejects.toMatchObject({ code: 'unauthenticated' });

  const own = await agent.chat();
  const issuedAt = now;
  now -= 3_600_000;
  expect((await list()).tools).toHaveLength(28);
  now = issuedAt;
  // The clock stands exactly on the expiry time, and the bearer is refused there: it is valid only
  // before that moment.
  now = agent.generation.expiresAtEpochSeconds * 1000;
  await expect(list()).rejects.toMatchObject({ code: 'unauthenticated' });
  await expect(own.call('tasks.search')).rejects.toMatchObject({ code: -32_003 });
  await own.call('tasks.create', { definition: { title: 'Too late' } });
  expect(await world.row('tasks', { title: 'Too late' })).toBeUndefined();
  // The client goes on using the same `access` as before the expiry, which shows that renewing
  // revives the existing bearer.
  agent.generation.renew();
  expect((await list()).tools).toHaveLength(28);

  await agent.close();
  // After closing, nothing answers at the old origin, hence "unavailable". The next case sends the
  // same bearer to a generation that is still running, which answers but does not accept it.
  await expect(list()).rejects.toMatchObject({ code: 'unavailable' });
  const { origin } = world.agent.generation.productLoopback();
  await expect(list(access.bearerToken, origin)).rejects.toMatchObject({ code: 'unauthenticated' });
  expect(() => agent.generation.renew()).toThrow(expect.objectContaining({ code: 'session_inactive' }));
});

test('a tool that the organization withdraws, or that the catalogue changed, does not run', async () => {
  const agent = await connectAgent(world.desktop);
  const own = await agent.chat();
  // The policy changes after the chat was opened, so the refusal proves that permission is checked
  // at each call and not just on connecting.
  agent.policy.mcpToolIds = agent.policy.mcpToolIds.filter(
    (id) => id !== PRODUCT_TOOLS['tasks.search'].mcpToolId,
  );
  expect((await own.call('tasks.search')).error.code).toBe('permission_denied');

  // The first four catalogue tools are spoiled in one way each: renamed, given a newer contract
  // version, listed twice and left out. The extra entry with a fresh id is a tool the product does
  // not know.
  const [renamed, newer, doubled, _missing, ...rest] = CATALOGUE_TOOLS;
  const listed = [
    { ...renamed!, name: 'x' },
    { ...newer!, contractVersion: 2 },
    doubled!,
    doubled!,
    { ...doubled!, id: ID, name: 'y' },
    ...rest,
  ];
  agent.generation.resolve(CATALOGUE_SERVER, listed);
  // The same list is resolved a second time, and the five diagnostics below still appear once
  // each.
  const entry = agent.generation.resolve(CATALOGUE_SERVER, listed);
  // Of 28 tools the four spoiled ones drop out, which leaves 24; the unknown extra is not counted
  // in.
  expect(entry.tools).toHaveLength(24);
  expect(entry.requestTimeoutMs).toBeGreaterThan(60_000);
  expect(agent.diagnostics.map(({ attributes }) => attributes?.['reason'])).toEqual([
    'renamed_tool',
    'unsupported_contract_version',
    'ambiguous_tool',
    'missing_tool',
    'unknown_tool',
  ]);
  expect((await own.call('projects.members')).error.code).toBe('unsupported_schema_version');
  await agent.close();
});

test("a Viewer's agent reads the project and changes nothing in it, from whichever chat", async () => {
  const viewer = await world.agent.chat('Roastery move');
  const project_id = world.agent.projectId('Roastery move');
  const { tasks } = await viewer.data('tasks.search');
  const [{ task_id, revision: expected_revision }] = tasks;
  const definition = { title: 'Sneak in' };
  // The last call comes from a chat elsewhere that names this project. It gets the same message as
  // the calls from the Viewer's own chat, so the named project decides.
  const byRole = [
    viewer.call('tasks.create', { definition }),
    viewer.call('tasks.comments.add', { task_id, body: 'Hello' }),
    viewer.call('workflow_runs.launch', await world.supplierLaunch('Sneak in')),
    viewer.call('automations.create', await world.automation()),
    chat.call('tasks.create', { definition, project_id }),
  ];
  for (const { error } of await Promise.all(byRole)) {
    expect(error.details.message).toBe(
      "You can't change project data from a chat in Roastery move because you're a Viewer. Ask Henrik Sand (a Manager) for access.",
    );
  }
  // These calls name only a task id and no project, so the role check on the call's project cannot
  // catch them. They still end in `permission_denied`.
  const fromOutside = [
    chat.call('tasks.start', { task_id, expected_revision }),
    chat.call('tasks.cancel', { task_id, expected_revision }),
    chat.call('tasks.update', { task_id, patch: { title: { before: tasks[0].title, after: 'Mine' } } }),
  ];
  for (const { error } of await Promise.all(fromOutside)) expect(error.code).toBe('permission_denied');
  // Comparing the whole search result, revisions included, shows that none of the refused calls
  // left a trace.
  expect((await viewer.data('tasks.search')).tasks).toEqual(tasks);
  // The reverse case: a chat in the read-only project may create a task in another project where
  // the member's role allows changes.
  await viewer.data('tasks.create', { definition, project_id: world.agent.projectId(SUPPLIERS) });
});
