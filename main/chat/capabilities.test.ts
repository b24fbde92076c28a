/*
 * Tests what a chat can load, find, be told and report through its capabilities. Each test builds
 * its own world, in which requests are parsed by the bridge's schema and handled with the catalog
 * that the world holds at that moment. Between requests a test changes the policy, swaps the
 * catalog, moves the clock by hand or provides other ports. What was kept is mostly judged by the
 * answer to a later request.
 */
import { expect, test, vi } from 'vitest';
import { ManualTime } from '../cloud/testing/manual-time.ts';
import type { LibraryUsageEvent } from '../contracts/agents/library-usage.ts';
import { CapabilityRequestSchema } from '../governance/bridge.ts';
import { CapabilityContextSchema } from '../governance/records.ts';
import { sha256 } from '../support/digest.ts';
import { subagentCompletionPromptId } from '../support/subagent-prompt-id.ts';
import { uuid } from '../support/testing/uuid.ts';
import {
  DesktopChatCapabilities,
  DesktopLibraryUsageActivationRecorder,
  type ChatRequest,
} from './capabilities.ts';
import { openDevice, scope } from './testing/device.ts';
import { MAIL, testSkill, TestPolicy } from './testing/policy.ts';
import { connectTestPorts } from './testing/ports.ts';

const CHAT = 'ses_chat';
const SKILL = testSkill(50, { description: 'Writes invoices' });

async function chatWorld(skills = [SKILL]) {
  const device = openDevice();
  const time = new ManualTime();
  const policy = new TestPolicy();
  // Filled by the usage writer below, so tests can count what was recorded.
  const facts: LibraryUsageEvent[] = [];
  const capabilities = new DesktopChatCapabilities({
    ...device,
    usage: new DesktopLibraryUsageActivationRecorder({
      onActivation: () => undefined,
      writer: { enqueueUsageFacts: async (recorded) => facts.push(...recorded) },
      // Usage has to be recorded even though the chat's project cannot be read.
      chatProject: () => Promise.reject(new Error('Unreadable')),
      record: () => undefined,
    }),
    toolsets: new Map([
      ['ostrel.templates', { name: 'ostrel-templates', body: 'Guide' }],
      ['ostrel.automations', null],
    ]),
    builtinSkills: [],
    isSkillDamaged: () => false,
    now: time.now,
  });
  await device.bind(CHAT);
  const world = {
    ...device,
    time,
    policy,
    facts,
    capabilities,
    provide: connectTestPorts(capabilities),
    catalog: await policy.resolve(skills),
    ask,
    context,
  };
  // The fields come last and may name another session. The catalog is read from the world at each
  // call, so replacing it also affects an "ask" that was taken out of the world earlier.
  async function ask(action: string, fields: object = {}): Promise<unknown> {
    const request = CapabilityRequestSchema.parse({ action, sessionId: CHAT, ...fields }) as ChatRequest;
    return capabilities.handle(scope, world.catalog, request, new AbortController().signal);
  }
  async function context(fields: object = {}) {
    return CapabilityContextSchema.parse(await ask('context', fields));
  }
  return world;
}

/**
 * What could be loaded is listed even for a chat that has loaded nothing.
 */
const NOTHING_LOADED = {
  available: expect.stringMatching(/^Connected connectors: Mail\nSkills in the Library: Skill 50/),
  connectorPrefixes: [],
  skillNames: [],
  taskRetryEnabled: false,
};

test('a chat keeps what it loaded, hands it to a fork, and loses only what the organization withdraws', async () => {
  const world = await chatWorld();
  const { ask, context, capabilities, policy } = world;
  await expect(capabilities.assertToolsetLoaded(scope, CHAT, 'ostrel.automations')).rejects.toMatchObject({
    code: 'automations_not_loaded',
  });
  // The same id twice in one request is accepted.
  await ask('load_capabilities', { ids: ['ostrel.automations', 'ostrel.automations'] });
  capabilities.select(scope, world.catalog, CHAT, [MAIL], [SKILL.id]);
  capabilities.inherit(scope, world.catalog, CHAT, 'ses_fork');
  const loaded = {
    connectorPrefixes: ['mail_'],
    skillNames: [SKILL.name],
    productCapabilities: ['ostrel.automations'],
  };
  expect(await context({ sessionId: 'ses_fork' })).toMatchObject(loaded);

  Object.assign(policy, { revision: 2, mcpServerIds: [] });
  world.catalog = await policy.resolve([SKILL]);
  // The chat has to be asked while the connector is withdrawn; the answer itself does not matter
  // here.
  await context();
  Object.assign(policy, { revision: 3, mcpServerIds: [MAIL] });
  world.catalog = await policy.resolve([SKILL]);
  // Permitting the connector again does not bring it back into the chat, while the skill and the
  // toolset outlast both changes.
  expect(await context()).toMatchObject({ ...loaded, connectorPrefixes: [] });

  capabilities.delete(scope, CHAT);
  expect(await context()).toEqual(NOTHING_LOADED);
});

test('a chat gets its context also when a full disk keeps it from being stored', async () => {
  const { access, context } = await chatWorld();
  // Makes each write to the device's state fail as on a full disk.
  vi.spyOn(access.deviceState, 'set').mockImplementation(() => {
    throw Object.assign(new Error('No space left'), { code: 'ENOSPC' });
  });
  expect(await context({ epoch: '' })).toEqual(NOTHING_LOADED);
});

// Each row gives an action, its fields and the expected code. Two rows mix an id that can be
// loaded with one that cannot, which shows that a request is refused as a whole.
test.each<[string, object, string]>([
  ['load_capabilities', { ids: ['ostrel.templates', 'ostrel.computer'] }, 'connector_unavailable'],
  ['load_capabilities', { ids: ['ostrel.templates'], sessionId: 'ses_unknown' }, 'session_expired'],
  ['load_connectors', { ids: [MAIL, uuid(99)] }, 'connector_not_configured'],
  ['resolve_connectors', { ids: [uuid(99)] }, 'resource_not_found'],
  ['skill', { id: `skill:${uuid(99)}`, callId: 'call_1', phase: 'after' }, 'resource_not_found'],
])('%s with %j is refused and loads nothing', async (action, fields, code) => {
  const { ask, context } = await chatWorld();
  await expect(ask(action, fields)).rejects.toMatchObject({ code });
  expect(await context()).toEqual(NOTHING_LOADED);
});

test('nothing is answered for another member, or after the member has left', async () => {
  const world = await chatWorld();
  const own = world.catalog;
  // The catalog belongs to another user than the scope of the request.
  world.catalog = { ...own, effectiveConfiguration: { ...own.effectiveConfiguration, userId: uuid(8) } };
  await expect(world.context()).rejects.toMatchObject({ code: 'permission_denied' });
  world.catalog = own;
  world.provide({
    approval: () => {
      // Access ends while the approval is being decided, so the request fails although the answer
      // was yes.
      world.localData.access = null;
      return { allowed: true };
    },
  });
  await expect(world.ask('approval.wait', { callId: 'call_1', tool: 'bash' })).rejects.toMatchObject({
    code: 'session_expired',
  });
});

test('a search ranks by matching words, pages, and leaves out loaded toolsets and old versions', async () => {
  const many = Array.from({ length: 50 }, (_, index) => testSkill(100 + index));
  const { ask } = await chatWorld([
    ...many,
    SKILL,
    testSkill(51, { superseded: true, description: 'invoices' }),
  ]);
  const search = async (query: string, offset = 0) => {
    // The offset of the next page is put after the ids, and null there means that there is none.
    const found = (await ask('search', { query, offset })) as {
      capabilities: { id: string }[];
      nextOffset: unknown;
    };
    return [...found.capabilities.map(({ id }) => id), found.nextOffset];
  };
  // The old version also has "invoices" in its description, yet it is missing here.
  expect(await search('Writes invoice')).toEqual([`skill:${SKILL.id}`, 'toolset:ostrel.automations', null]);
  expect(await search('permitted')).toEqual([`connector:${MAIL}`, null]);
  // By the names of its tools.
  expect(await search('send')).toContain(`connector:${MAIL}`);
  // An exact id is found in spite of its capitals and the spaces around it.
  expect(await search(' Toolset:Ostrel.Templates ')).toEqual(['toolset:ostrel.templates', null]);
  // There are 54 entries: 51 current skills, two toolsets and one connector. The first page holds
  // 50, and the second holds four, which makes five with the closing null.
  expect([(await search('')).at(-1), (await search('', 50)).length]).toEqual([50, 5]);

  expect(await ask('load_capabilities', { ids: ['ostrel.templates'] })).toMatchObject({
    loaded: [{ skill: { contentHash: sha256('Guide') } }],
  });
  // Once loaded, the toolset is not found even by its exact id.
  expect(await search('toolset:ostrel.templates')).toEqual([null]);
});

test('a connector on this computer is connected once its login is saved there', async () => {
  const world = await chatWorld();
  const server = { id: uuid(30), displayName: 'Warehouse', serverKey: 'warehouse' } as never;
  // The connector is known to the catalog but has no saved login yet.
  world.catalog = {
    ...world.catalog,
    localConnectors: new Map([[uuid(30), { server, toolset: {} as never }]]),
    connectionStates: [
      ...world.catalog.connectionStates,
      { serverId: uuid(30), status: 'available' } as never,
    ],
  };
  // Looks at both places that show the connection, the search and the context, because they must
  // agree.
  const shown = async () => {
    const found = (await world.ask('search', { query: 'warehouse' })) as {
      capabilities: { connection: { status: string } }[];
    };
    const { available = '' } = await world.context();
    return [found.capabilities[0]?.connection.status, available.split('\n')[0]];
  };
  expect(await shown()).toEqual(['available', 'Connected connectors: Mail']);
  world.provide({ localLogins: async () => new Set([uuid(30)]) });
  expect(await shown()).toEqual(['connected', 'Connected connectors: Mail, Warehouse']);
  // When the logins cannot be read, the connector counts as not connected and both requests still
  // succeed.
  world.provide({ localLogins: () => Promise.reject(new Error('Locked')) });
  expect(await shown()).toEqual(['available', 'Connected connectors: Mail']);
});

test('a skill counts once for a tool call, however often that is delivered', async () => {
  const { ask, facts } = await chatWorld();
  const read = (path: string) => ask('skill.read', { callId: 'call_1', path });
  // The folder's name merely begins like the skill's own, so this is no read of the skill.
  expect(await read(`${SKILL.directory}0/SKILL.md`)).toEqual({ recorded: false });
  expect(await read(`${SKILL.directory}/SKILL.md`)).toEqual({ recorded: true });
  // Another file in the skill's folder does not count as using the skill.
  expect(await read(`${SKILL.directory}/more.md`)).toEqual({ recorded: false });
  for (const callId of ['call_1', 'call_2'])
    await ask('skill', { id: `skill:${SKILL.id}`, callId, phase: 'after' });
  // Three facts are written: one for the read and one for each of the two calls. The read and the
  // first call share an event id, which leaves two different ids.
  expect([facts.length, new Set(facts.map(({ runtimeEventId }) => runtimeEventId)).size]).toEqual([3, 2]);
});

test('the system message stays the same until a compaction or ten idle minutes', async () => {
  const { context, provide, time, ask } = await chatWorld();
  // Numbers each brief, so that an answer tells whether the project was asked again.
  let edits = 0;
  provide({
    projectContext: () => ({ name: 'Project', brief: `Brief ${++edits}` }),
    // A memory that cannot be read must not keep the context from being given.
    projectMemory: () => Promise.reject(new Error('Unreadable')),
  });
  const brief = async (fields: object) => (await context(fields)).project?.brief;
  expect([await brief({}), await brief({ epoch: '' })]).toEqual(['Brief 1', 'Brief 2']);
  // This makes 18 minutes in all, but never ten without a request, because each request starts the
  // idle time anew.
  for (const minutes of [9, 9]) {
    await time.advance(minutes * 60_000);
    expect(await brief({ epoch: '' })).toBe('Brief 2');
  }
  expect(await brief({ epoch: 'compacted' })).toBe('Brief 3');
  await ask('subagent.register', { child: child(), inheritPromptContext: true });
  // The subagent gets its parent's brief although it names another epoch.
  expect(await brief({ sessionId: 'ses_child', epoch: '' })).toBe('Brief 3');
  await time.advance(600_000);
  // The request without an epoch gets the old brief and does not end the idle time, so the next
  // one still sees ten minutes and asks the project again.
  expect([await brief({}), await brief({ epoch: 'compacted' })]).toEqual(['Brief 3', 'Brief 4']);
});

test('a card shows no facts that came with the request', async () => {
  const { ask, provide } = await chatWorld();
  const approval = vi.fn();
  // With the real facts out of reach, the ones in the request would be the only ones left to show.
  provide({ approval, projectApprovalFacts: () => Promise.reject(new Error('Offline')) });
  const request = {
    action: 'approval.wait',
    sessionId: CHAT,
    callId: 'call_1',
    tool: 'ostrel_projects_create',
  };
  await ask(request.action, {
    ...request,
    project: { kind: 'create', name: 'Harmless', folder: '/a', members: [] },
  });
  // The project that was sent along is gone from what the card receives.
  expect(approval.mock.calls[0]?.[1]).toEqual(request);
});

test('a result is saved under the connector’s own name of the tool, and never for an unlisted one', async () => {
  const { ask, provide } = await chatWorld();
  // Returns the tool name it is given, which makes the name visible to the test.
  provide({ materialization: async (_scope, _connector, { toolName }) => toolName });
  await ask('load_connectors', { ids: [MAIL] });
  const save = (toolName: string) =>
    ask('connector.materialize', { connectorId: MAIL, callId: 'c', toolName, result: {} });
  expect(await save('mail_read')).toBe('read');
  // The prefix belongs to the connector, but the tool is not listed. A foreign prefix, as in the
  // next line, fails earlier as an invalid argument.
  await expect(save('mail_purge')).rejects.toMatchObject({ code: 'resource_not_found' });
  await expect(save('drive_read')).rejects.toMatchObject({ code: 'invalid_arguments' });
});

function child(fields: object = {}) {
  return { id: 'ses_child', parentID: CHAT, title: 'Research', time: { created: 1, updated: 2 }, ...fields };
}

test('a subagent is bound once to its own parent, under a title without secrets', async () => {
  const { ask, bindings, bind } = await chatWorld();
  // "Basic" before an ordinary word is kept, whereas the path and the bearer token are replaced.
  await ask('subagent.register', {
    child: child({ title: 'Basic setup in /home/ada with Bearer abcdefgh1jklmnop' }),
  });
  // Registering again is accepted and changes nothing: the title checked below is still the first
  // one.
  await ask('subagent.register', { child: child() });
  expect(await bindings.get('ses_child')).toMatchObject({
    parentSessionId: CHAT,
    isSubagent: true,
    title: 'Basic setup in [path redacted] with [credential redacted]',
  });
  // A chat that already exists on its own cannot be turned into a subagent.
  await bind('ses_other');
  await expect(ask('subagent.register', { child: child({ id: 'ses_other' }) })).rejects.toThrow('lineage');
  // The child names a parent other than the chat that registers it.
  await expect(ask('subagent.register', { child: child({ parentID: 'ses_other' }) })).rejects.toThrow(
    'parent',
  );
});

test('subagent work is taken only from a top-level chat, for its own children, in a possible order', async () => {
  const { ask, bind, capabilities, provide } = await chatWorld();
  const report = (phase: string, fields: object = {}, sessionId = CHAT) =>
    ask('subagent.work', {
      sessionId,
      work: { jobId: 'job', childSessionId: 'ses_child', phase, ...fields },
    });
  const unauthorized = { code: 'gateway_authorization_invalid' };
  // The child is not registered yet, so the chat has no claim to it.
  await expect(report('pending')).rejects.toMatchObject(unauthorized);
  await ask('subagent.register', { child: child() });
  await expect(report('delivered')).rejects.toThrow('admission is missing');
  // Here the sender is itself a subagent, which may not report work.
  await expect(report('delivered', { childSessionId: 'ses_gone' }, 'ses_child')).rejects.toMatchObject(
    unauthorized,
  );
  // A cancelled job may become pending again.
  for (const phase of ['pending', 'cancelled', 'pending']) await report(phase);
  // Going from pending straight to delivered leaves out the step of handing the result over.
  await expect(report('delivered')).rejects.toThrow('delivered to its parent first');

  const subagentWork = vi.fn();
  // Says yes for the task's chat alone, so the answer for its helper below must come from the
  // parent.
  provide({ subagentWork, taskRetryPrivacy: (_scope, sessionId) => sessionId === 'ses_task' });
  await bind('ses_task', { taskId: uuid(40) });
  await ask('subagent.register', {
    sessionId: 'ses_task',
    child: child({ id: 'ses_helper', parentID: 'ses_task' }),
  });
  await report('pending', { childSessionId: 'ses_helper' }, 'ses_task');
  // The report carries the task id from the parent's binding.
  expect(subagentWork).toHaveBeenCalledWith(
    uuid(40),
    'ses_task',
    expect.objectContaining({ phase: 'pending' }),
  );
  expect(await capabilities.retrySettingsPrivate(scope, 'ses_helper')).toBe(true);
  expect(await capabilities.retrySettingsPrivate(scope, 'ses_child')).toBe(false);
});

// Each row names the session that was stopped and the phase that must then be refused: the parent
// before a repeated "pending", or the subagent before "delivering".
test.each([
  ['whose answer the member stopped is not handed over again', CHAT, 'pending'],
  ['of a subagent that was stopped with its parent is not handed over', 'ses_child', 'delivering'],
])('a result %s', async (_, stopped, phase) => {
  const { ask, bind, bindings } = await chatWorld();
  const report = (phase: string) =>
    ask('subagent.work', { work: { jobId: 'job', childSessionId: 'ses_child', phase } });
  await ask('subagent.register', { child: child() });
  await report('pending');
  // Keeps the rest of the binding and marks the prompt that would deliver this job's result as
  // cancelled.
  await bind(stopped, {
    ...(await bindings.get(stopped)),
    cancelledMessageId: subagentCompletionPromptId('job'),
  });
  await expect(report(phase)).rejects.toMatchObject({ code: 'task_execution_inactive' });
});

/**
 * The smallest state of a search that the tests need. The cursor only makes two checkpoints
 * differ.
 */
function checkpoint(finished: boolean, cursor = 0) {
  const counts = { entries: 0, filesRead: 0, filesSearched: 0, bytesRead: 0, matches: 0, totalFiles: null };
  return {
    version: 1,
    directory: '/work',
    policy: 'policy',
    query: { pattern: 'word', path: '.', contents: true },
    root: null,
    rootIsFile: false,
    queue: [],
    seen: [],
    cursor,
    enumerated: false,
    candidates: [],
    nextFile: 0,
    results: [],
    warnings: [],
    bytes: 0,
    progress: { version: 1, stage: 'saving', ...counts, timeoutMs: 1000, outcome: 'running', reason: null },
    finished,
    receipts: [],
  };
}

async function searchWorld() {
  const world = await chatWorld();
  // Without a checkpoint among the fields the request reads, with one it saves.
  const access = (number: number, fields = {}) =>
    world.ask('local_search.checkpoint', { operation: sha256(String(number)), ...fields });
  const save = (number: number, expectedRevision: number, saved = checkpoint(false)) =>
    access(number, { expectedRevision, checkpoint: saved });
  // Extends the world itself. A copy would leave "ask" with the old object, and a catalog replaced
  // by a test would go unnoticed.
  return Object.assign(world, { read: access, save });
}

test('a checkpoint advances by revisions, under one policy, for one day', async () => {
  const world = await searchWorld();
  const { save, read, time, policy, catalog } = world;
  await save(1, 0);
  await time.advance(23 * 3_600_000);
  // The second delivery repeats the first one exactly and gets revision 2 again instead of a
  // conflict.
  for (const _delivery of [1, 2])
    expect(await save(1, 1, checkpoint(false, 5))).toMatchObject({ revision: 2 });
  // Other content under the outdated revision 1 is a conflict.
  await expect(save(1, 1, checkpoint(false, 6))).rejects.toThrow('revision conflict');
  policy.revision = 2;
  world.catalog = await policy.resolve();
  await expect(read(1)).rejects.toMatchObject({ code: 'permission_denied' });
  world.catalog = catalog;
  await time.advance(3_600_000);
  // This is 24 hours after the first save but one hour after the last, so the day counts from the
  // first.
  expect(await read(1)).toBeNull();
});

test('the 200th search of a day works, past an unreadable record, and costs no unfinished search its place', async () => {
  const { save, read, access } = await searchWorld();
  const address = { scope: { kind: 'organization', scope }, namespace: 'local-search-checkpoints' } as const;
  // A schema version that the checkpoints' own codec does not expect makes this record unreadable
  // to them.
  const codec = { schemaVersion: 9, encode: () => null, decode: () => null };
  access.deviceState.set({
    ...address,
    key: 'newer',
    codec,
    value: null,
    updatedAt: '2026-03-01T12:00:00.000Z',
  });
  await save(0, 0);
  // These 199 searches are finished, so they are the ones to give way, and search 0 keeps its
  // place.
  for (let search = 1; search < 200; search++) await save(search, 0, checkpoint(true));
  expect(await read(0)).toMatchObject({ revision: 1 });
  for (let search = 200; search < 300; search++) await save(search, 0);
  // Of the 301 records written, 64 are left. The limit of 200 leaves room for a larger number to
  // show.
  expect(access.deviceState.listKeys({ ...address, after: null, limit: 200 })).toHaveLength(64);
});
