import { mkdir, symlink } from 'node:fs/promises';
import { expect, test, vi } from 'vitest';
import { createMainHarnessApplicationInvoker } from './private/invoker.ts';
import { privateChannel } from './private/operations.ts';
import type { PrivateApplicationOptions } from './private/options.ts';
import { createPrivateHarnessApplicationPorts } from './private/ports.ts';
import { toolEntries } from './private/tool-entries.ts';
import { applicationOn, catalogueWith, MODEL, PRIVATE, SHARED } from './testing/application.ts';
import { ACME, chat, inAcme, MARA, OTHER, TestDevice, TOMAS, uuid } from './testing/device.ts';

const [TASK, OTHER_TASK, CONNECTOR, SKILL, NEW_MODEL] = [uuid(20), uuid(21), uuid(22), uuid(23), uuid(24)];
const COMING_SKILL = uuid(25);
const pin = (libraryBranchId: string) => ({ libraryBranchId, revision: 1, contentHash: 'a'.repeat(64) });
const asked = <Request>(fields: object) => ({ organizationId: ACME, ...fields }) as Request;

/** The application as the harness of generation 1 reaches it. */
function harnessOn(options: Partial<PrivateApplicationOptions> = {}) {
  const device = new TestDevice();
  const parts = applicationOn(device, options);
  const engine = { generation: 1 };
  const invoke = createMainHarnessApplicationInvoker({
    application: parts.application,
    currentGeneration: () => engine.generation,
    ownerGeneration: 1,
  });
  const ports = createPrivateHarnessApplicationPorts(invoke);
  return { device, engine, invoke, ports, ...ports.state, ...parts };
}

test.each([
  ['elsewhere', {}, 'not-authorized'],
  ['binding-get', { schemaVersion: 1, sessionId: 'a', more: 1 }, 'invalid-request'],
  ['binding-get', { schemaVersion: 2, sessionId: 'a' }, 'invalid-request'],
  ['workspace-resolve', inAcme({ workspaceHandleId: null, sessionId: null }), 'invalid-request'],
  ['workspace-resolve', inAcme({ workspaceHandleId: null }), 'not-found'],
  ['tool-list', inAcme({ organizationId: OTHER }), 'not-authorized'],
  ['binding-delete', { schemaVersion: 1, sessionId: 'gone' }, 'not-found'],
])('%s with %j fails with %s and no words', async (name, request, code) => {
  expect(await harnessOn().invoke(privateChannel(name), request)).toEqual({
    schemaVersion: 1,
    ok: false,
    error: { code },
  });
});

test('an engine that was replaced gets nothing, not even what it had asked for before', async () => {
  const { engine, bindings, device } = harnessOn();
  const underWay = bindings.save(chat('early'));
  engine.generation = 2;
  await expect(underWay).rejects.toMatchObject({ name: 'OpenCodeHarnessError', code: 'runtime_rotated' });
  await expect(bindings.save(chat('late'))).rejects.toMatchObject({ code: 'runtime_rotated' });
  expect(await device.bindings.get('late')).toBeNull();
});

test('a fork takes its source’s attachments and selections, and keeps them when the source goes', async () => {
  const inherit = vi.fn<PrivateApplicationOptions['chatCapabilities']['inherit']>();
  const { device, bindings, attachments, resources } = harnessOn({
    chatCapabilities: { inherit, select: () => undefined, delete: () => undefined },
  });
  await bindings.save(chat('source'));
  const file = { organizationId: ACME, path: device.write('a.gif', 'GIF89a'), mimeType: 'image/gif' };
  const [{ attachmentHandleId } = {}] = await resources.registerInputAttachments([file]);
  const sent = await attachments.resolveInput(asked({ attachmentHandleId, sessionId: 'source' }));
  expect(sent.dataUrl).toBe('data:image/gif;base64,R0lGODlh');
  for (const title of ['Fork', 'Renamed'])
    await bindings.save(chat('fork', { parentSessionId: 'source', title }));
  expect(inherit.mock.calls.map((call) => call.slice(2))).toEqual([['source', 'fork']]);
  const shown = () => attachments.resolveMessageFile(asked({ uri: sent.uri }));
  await bindings.delete(chat('source').sessionId);
  expect(await shown()).toMatchObject({ attachmentHandleId });
  await bindings.delete(chat('fork').sessionId);
  expect(await shown()).toBeNull();
});

test('a chat that only the engine remembers is bound to the folder that it ran in', async () => {
  const { device, ports, workspaceResolver } = harnessOn();
  await mkdir(device.path('work'));
  await symlink(device.path('work'), device.path('link'));
  const recover = (id: string, place: string, generation = 1) =>
    ports.recoverNativeBinding(
      { binding: chat(id), location: { directory: device.path(place) } },
      generation,
    );
  await expect(recover('a', 'link')).rejects.toMatchObject({ code: 'not_found' });
  await expect(recover('a', 'work', 2)).rejects.toMatchObject({ code: 'runtime_rotated' });
  expect(await recover('plain', `default/${ACME}`)).toMatchObject({
    workspaceHandleId: null,
    projectId: PRIVATE,
  });
  const { workspaceHandleId } = (await recover('a', 'work')) ?? {};
  expect(await recover('a', `default/${ACME}`)).toMatchObject({ workspaceHandleId });
  const resolve = (fields: object) =>
    workspaceResolver.resolve(asked({ sessionId: 'a', workspaceHandleId, ...fields }));
  expect(await resolve({})).toMatchObject({ directory: device.path('work') });
  for (const claim of [{ workspaceHandleId: null }, { taskId: TASK }]) {
    await expect(resolve(claim)).rejects.toMatchObject({ code: 'permission_denied' });
  }
});

test('a task’s chat gets the task’s folder and its true origin, whatever the window claims', async () => {
  const task = { id: TASK, organizationId: ACME, ownerId: MARA, workflowId: null, agentConfiguration: {} };
  const loadWorkspaceTask = async () => ({ ...task, revision: 1, executionType: 'agent' });
  const request = inAcme<never>({
    taskId: TASK,
    workspaceHandleId: null,
    parentSessionId: null,
    originSessionId: 'claimed',
  });
  const { device, application } = harnessOn({ loadWorkspaceTask });
  expect(await application.prepareSessionCreation(request)).not.toHaveProperty('originSessionId');
  await device.bindings.save(chat('maker'));
  device.bindings.recordTaskOrigin(TASK, 'maker');
  expect(await application.prepareSessionCreation(request)).toMatchObject({
    originSessionId: 'maker',
    workspaceHandleId: expect.stringMatching(/^workspace_private_/),
  });
  const elsewhere = { id: 'workspace_of_the_laptop', label: 'Work', owner_id: MARA, device_id: uuid(99) };
  const other = applicationOn(device, { loadWorkspaceTask, resolveTaskWorkspace: async () => elsewhere });
  await expect(other.application.prepareSessionCreation(request)).rejects.toMatchObject({
    code: 'not_authorized',
  });
});

test('memory and inline UI are settled when a chat is made, and a fork follows its source', async () => {
  let isOn = true;
  const { device, application, projects } = harnessOn({ inlineUiSetting: async () => isOn });
  const create = async (id: string, fields: object, forkedFrom?: string) => {
    await device.bindings.save(chat(id, { projectId: SHARED, ...fields }));
    await application.recordSessionCreation(id, forkedFrom);
    return [device.bindings.memoryOff(device.scope, id), device.bindings.inlineUi(device.scope, id)];
  };
  expect(await create('first', {})).toEqual([false, true]);
  expect(await create('helper', { parentSessionId: 'first' })).toEqual([false, false]);
  isOn = false;
  Object.assign(projects.entries.get(SHARED) ?? {}, { memoryEnabled: false });
  expect(await create('fork', { parentSessionId: 'first' }, 'first')).toEqual([false, true]);
  expect(await create('second', {})).toEqual([true, false]);
});

test.each([
  ['the task’s own chat', {}, true],
  ['its fork', { parentSessionId: 'top' }, false],
  ['its subagent', { parentSessionId: 'top', isSubagent: true }, false],
  ['a fork that was made a task', { parentSessionId: 'top', taskId: OTHER_TASK }, true],
  ['such a fork whose original is gone', { parentSessionId: 'gone', taskId: OTHER_TASK }, true],
])('the end of %s ends a task: %s', async (_, fields, isFinalized) => {
  const finalize = vi.fn<() => Promise<void>>(async () => undefined);
  const { device, ports } = harnessOn({ taskFinalizer: { finalize } });
  await device.bindings.save(chat('top', { taskId: TASK }));
  await device.bindings.save(chat('a', { taskId: TASK, ...fields }));
  const event = {
    schemaVersion: 1,
    kind: 'execution.finished',
    sessionId: 'a',
    status: 'completed',
    error: null,
  };
  await ports.reportExecutionFinished(event as never, 1);
  expect(finalize).toHaveBeenCalledTimes(isFinalized ? 1 : 0);
});

test.each([
  ['a lost model', { selectedModelId: uuid(98) }, 'ready', 'stale-selection'],
  ['a lost connector', { connectorServerIds: [CONNECTOR, uuid(98)] }, 'ready', 'stale-selection'],
  ['a new model while work runs', { selectedModelId: NEW_MODEL }, 'ready', 'model_not_ready'],
  ['a new connector while work runs', { connectorServerIds: [CONNECTOR] }, 'ready', 'connector_not_ready'],
  ['a skill that is on its way', { skillSelections: [pin(COMING_SKILL)] }, 'ready', 'skill_not_ready'],
  ['a skill that has just come', { skillSelections: [pin(SKILL)] }, 'rotated', 'runtime_rotated'],
  ['a new model on an idle engine', { selectedModelId: NEW_MODEL }, 'rotated', 'runtime_rotated'],
] as const)('a prompt with %s is refused', async (_, selections, onReload, code) => {
  const permitted = catalogueWith({
    models: [{ id: NEW_MODEL }],
    connectorServerIds: new Set([CONNECTOR]),
    skills: [{ id: SKILL }],
  });
  const { promptPolicy } = harnessOn({
    catalog: {
      loadResolvedCatalog: async () => permitted,
      awaitsSkill: async (_scope, ids) => ids.includes(COMING_SKILL),
    },
    runtime: {
      ensureReady: async ({ reload }) => ({ disposition: reload ? onReload : 'ready', generation: 1 }),
      loadExecutionCatalog: async () => catalogueWith(),
      recoverAfterGatewayRejection: async () => undefined,
    },
  });
  const prompt = { selectedModelId: MODEL, skillSelections: [], connectorServerIds: [], ...selections };
  await expect(promptPolicy.authorize(asked(prompt))).rejects.toMatchObject({ code });
});

function catalogueOf(server: object, names: readonly string[], more: object = {}) {
  const tools = names.map((name, index) => ({ id: uuid(1000 + index), name, inputSchema: {} }));
  return catalogueWith({
    mcpServers: [{ id: CONNECTOR, type: 'remote', name: 'CRM', runtimeName: 'crm', tools, ...server }],
    effectiveConfiguration: {
      permissions: { mcpToolIds: tools.filter(({ name }) => name !== 'hidden').map(({ id }) => id) },
    },
    ...more,
  });
}

test('an admitted prompt gets its route and its skills, and the tools get their names', async () => {
  const catalog = catalogueOf({ toolExposure: 'all' }, [], { skills: [{ id: SKILL, name: 'review' }] });
  const { promptPolicy, tools } = harnessOn({
    catalog: { loadResolvedCatalog: async () => catalog, awaitsSkill: async () => false },
    runtime: {
      ensureReady: async () => ({ disposition: 'ready', generation: 1 }),
      loadExecutionCatalog: async () => catalog,
      recoverAfterGatewayRejection: async () => undefined,
    },
  });
  const prompt = {
    selectedModelId: MODEL,
    skillSelections: [pin(uuid(98)), pin(SKILL)],
    connectorServerIds: [],
  };
  expect(await promptPolicy.authorize(asked(prompt))).toEqual({
    providerId: 'gateway',
    modelId: MODEL,
    skills: [{ name: 'review', id: `skill:${SKILL}` }],
  });
  const names = ['crm_search', `ostrel_${CONNECTOR.replaceAll('-', '')}_search`, 'crm_', 'crm_a.b'];
  expect(names.map((name) => tools.findByOpenCodeName(name)?.displayName)).toEqual([
    'CRM: search',
    'CRM: search',
    undefined,
    undefined,
  ]);
});

test('names that collide or do not fit are left out of the tool list, current ones last', () => {
  const names = (catalog: ReturnType<typeof catalogueOf>) =>
    toolEntries(catalog).map(({ openCodeName }) => openCodeName);
  expect(names(catalogueOf({}, ['list', 'crm_list', 'crm.crm_find', 'hidden'])).slice(0, 4)).toEqual([
    'crm_list',
    'crm_find',
    'crm_crm_find',
    `ostrel_${CONNECTOR.replaceAll('-', '')}_list`,
  ]);
  const many = names(
    catalogueOf(
      {},
      Array.from({ length: 5001 }, (_, number) => `t${number}`),
    ),
  );
  expect([many.length, many.at(-1)]).toEqual([5000, 'crm_t4999']);
});

test.each([
  ['notes.md:3', undefined],
  ['gone.md', 'not_found'],
  ['notes.md/below', 'not_found'],
  ['../outside.md', 'not_authorized'],
  ['link.md', 'not_authorized'],
  ['https://example.com', 'not_authorized'],
])('the link ./%s of a chat without a workspace is refused with %s', async (target, code) => {
  const { device, application } = harnessOn();
  await device.bindings.save(chat('a'));
  device.write(`default/${ACME}/notes.md`);
  await symlink(device.write('default/outside.md'), device.path(`default/${ACME}/link.md`));
  const outcome = await application
    .resolveSessionFile(asked({ sessionId: 'a', href: target }))
    .catch((error: unknown) => error);
  expect(outcome).toMatchObject(code ? { code } : { displayName: 'notes.md' });
});

test("a link in a colleague's task opens the file where this member has the project", async () => {
  const { device, application } = harnessOn({
    loadWorkspaceTask: async () =>
      ({ id: TASK, organizationId: ACME, ownerId: TOMAS, projectId: 'project' }) as never,
    projectFileLocation: async (projectId, names) => device.write([projectId, ...names].join('/')),
  });
  const click = { kind: 'resolve-task-file', taskId: TASK, href: './lists/shopping%20list.csv' };
  const file = await application.resolveTaskFile(click as never);
  expect(file).toMatchObject({ displayName: 'shopping list.csv' });
});

test('a click may name any file, but not for a member who has left meanwhile', async () => {
  const { device, application } = harnessOn();
  await device.bindings.save(chat('a'));
  const click = (href = device.write('far/away.pdf')) =>
    application.resolveSessionFile(asked({ sessionId: 'a', href }));
  expect(await click()).toMatchObject({ mimeType: 'application/pdf' });
  device.write('home/prices.csv');
  expect(await click('~/prices.csv')).toMatchObject({ displayName: 'prices.csv' });
  const underWay = click();
  device.signIn(TOMAS);
  await expect(underWay).rejects.toMatchObject({ code: 'not_authorized' });
});
