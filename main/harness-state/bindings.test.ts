/*
 * Checks the binding store against a test device, from merging saves and inheriting from a parent
 * to listing, forking, linking tasks and keeping members apart. Each test builds its own device
 * and store through `storeWith`, then compares what the store reads back with what was saved. Some
 * tests also plant raw records or change the signed-in member on the device, to reach states that
 * saving alone does not produce.
 */
import { expect, test } from 'vitest';
import { DeviceStateHarnessSessionBindingStore, type BindingFilter } from './bindings.ts';
import { bindingStateKey } from './bindings/records.ts';
import { ACME, at, chat, OTHER, TestDevice, TOMAS, uuid } from './testing/device.ts';

const [TASK, OTHER_TASK, PROJECT, PRIVATE] = [uuid(20), uuid(21), uuid(22), uuid(23)];
const FOLDER = 'workspace_0000000000000001';

/**
 * Chats are saved one after another in the order given, so a parent listed first is already stored
 * when its child is saved.
 */
async function storeWith(...chats: ReturnType<typeof chat>[]) {
  const device = new TestDevice();
  const { onUnreadable } = device;
  const store = new DeviceStateHarnessSessionBindingStore(device, {
    privateProjectId: () => PRIVATE,
    onUnreadable,
  });
  for (const binding of chats) await store.save(binding);
  // Lists the ids of active chats in one organization. The filter is spread last, so a test names
  // only the fields it changes.
  const ids = async (filter: Partial<BindingFilter> = {}) => {
    const all = {
      scope: 'all',
      lifecycle: 'active',
      taskId: null,
      workspaceHandleId: null,
      query: '',
    } as const;
    const page = await store.list({
      ...all,
      organizationId: ACME,
      beforeSessionId: null,
      limit: 100,
      ...filter,
    });
    return page.map(({ sessionId }) => sessionId);
  };
  return { device, store, ids };
}

test('a save from an older snapshot moves nothing back that was settled', async () => {
  const settled = {
    projectId: PROJECT,
    taskId: TASK,
    hasMessages: true,
    lastUsedAt: at(9),
    originSessionId: 'first',
  };
  const { store } = await storeWith(
    chat('a', {
      ...settled,
      creationPending: true,
      workTimePauses: [{ startedAt: at(2), completedAt: null }],
    }),
  );
  const workTimePauses = [
    { startedAt: at(1), completedAt: at(5) },
    { startedAt: at(7), completedAt: null },
  ];
  // Each of these values would undo something: the project would be lost, the messages denied, the
  // last use moved from 9 back to 3 and the origin replaced.
  const older = { projectId: null, hasMessages: false, lastUsedAt: at(3), originSessionId: 'other' };
  await store.save(chat('a', { ...older, title: 'Renamed', workTimePauses }));
  // The title and the pauses come from the second save, the settled fields from the first.
  // `creationPending` is gone as well, since the second save does not carry it.
  expect(await store.get('a')).toEqual(chat('a', { ...settled, title: 'Renamed', workTimePauses }));
});

// The last column holds the fields expected to differ from the child as it was saved. In the third
// row the child keeps its own project, because its folder is not the parent's.
test.each([
  ['a subagent takes task and project', { isSubagent: true }, { taskId: TASK, projectId: PROJECT }],
  ['a fork takes the project only', { isSubagent: false }, { taskId: null, projectId: PROJECT }],
  ['in another folder it takes nothing', { isSubagent: true, workspaceHandleId: FOLDER }, { taskId: null }],
])('%s of its parent', async (_, fields, inherited) => {
  const child = chat('child', { parentSessionId: 'top', ...fields });
  const { store } = await storeWith(chat('top', { taskId: TASK, projectId: PROJECT }), child);
  expect(await store.get('child')).toEqual({ ...child, ...inherited });
});

test('records of older versions are read, and one of an unknown version spoils only itself', async () => {
  const { device, store, ids } = await storeWith(chat('new', { lastUsedAt: at(1) }));
  // A version 1 record lacks these two fields, and reading it has to fill them in.
  const { parentSessionId: _, lifecycle: __, ...first } = chat('old', { lastUsedAt: at(0) });
  device.plant('harness-sessions', bindingStateKey('old'), 1, first);
  // In version 3 the time of the last stop is a field of its own. Reading folds it into
  // `lastUsedAt`, which becomes `at(4)`.
  device.plant('harness-sessions', bindingStateKey('stopped'), 3, { ...chat('stopped'), lastStopAt: at(4) });
  device.plant('harness-sessions', bindingStateKey('future'), 4, chat('future', { lastUsedAt: at(8) }));
  expect(await store.get('old')).toEqual(chat('old'));
  expect(await store.get('stopped')).toEqual(chat('stopped', { lastUsedAt: at(4) }));
  // Asking for the unreadable record itself fails, whereas the list below still works and the
  // trouble is reported through `onUnreadable`.
  await expect(store.get('future')).rejects.toMatchObject({ code: 'invalid_binding' });
  expect(await ids({ limit: 1 })).toEqual(['new']);
  expect(device.unreadable).not.toEqual([]);
});

test('a folder is in use by its own id, also for an archived chat', async () => {
  const generalWorkspace = { kind: 'workflow', id: uuid(31) };
  const { store } = await storeWith(chat('old', { generalWorkspace, lifecycle: 'archived' }));
  // The id of the folder counts, not that of the chat that uses it, so 'old' gives false.
  expect(await Promise.all([uuid(31), 'old'].map((id) => store.usesGeneralWorkspace(id)))).toEqual([
    true,
    false,
  ]);
});

test('a list is full although internal chats and other projects fill whole pages', async () => {
  const generalWorkspace = { kind: 'memory', id: uuid(30) };
  // 110 is more than the largest page of 100, so each group fills at least one whole page before
  // any chat behind it is reached.
  const many = (name: string, fields: object) =>
    Array.from({ length: 110 }, (_, n) => chat(`${name}${n}`, fields));
  const { store, ids } = await storeWith(
    ...many('memory', { generalWorkspace, lastUsedAt: at(9) }),
    ...many('helper', { projectId: PROJECT, parentSessionId: 'filed', isSubagent: true, lastUsedAt: at(8) }),
    chat('filed', { projectId: PROJECT, lastUsedAt: at(3) }),
    chat('loose', { lastUsedAt: at(2) }),
    chat('task', { taskId: TASK, lastUsedAt: at(1) }),
  );
  // The memory chats are newer, at 9, but are internal and left out, so the first result is a
  // helper from 8.
  expect(await ids({ limit: 1 })).toEqual(['helper0']);
  // A chat without project or task is listed under the private project, while 'task', which has a
  // task, is not.
  expect(await ids({ projectId: PRIVATE })).toEqual(['loose']);
  expect(await ids({ beforeSessionId: 'filed' })).toEqual(['loose', 'task']);
  // The 110 helpers belong to the same project but are subagents, so only their parent is at the
  // top level.
  expect(await store.listTopLevel({ organizationId: ACME, projectId: PROJECT }, 50)).toMatchObject([
    { sessionId: 'filed' },
  ]);
  // A limit above 100, a cursor that names no chat and a task scope without a task are refused
  // rather than answered with an empty list.
  for (const wrong of [{ limit: 101 }, { beforeSessionId: 'gone' }, { scope: 'task' as const }]) {
    await expect(ids(wrong)).rejects.toMatchObject({ code: 'invalid_binding' });
  }
});

test('a fork is saved with what it copies, or not at all', async () => {
  const { device, store } = await storeWith(chat('source'), chat('reserved', { creationPending: true }));
  // Marks the fork first and fails afterwards, so the test can see whether the mark is undone
  // together with the save.
  const copyThenFail = () => {
    store.recordInlineUi('fork');
    throw new Error('No room');
  };
  expect(() => store.saveNewFork(chat('fork', { parentSessionId: 'source' }), copyThenFail)).toThrow(
    'No room',
  );
  expect(store.inlineUi(device.scope, 'fork')).toBe(false);
  // In turn: a parent that does not exist, one whose creation is still pending, the fork as its
  // own parent, and a parent in another folder.
  for (const fields of [
    { parentSessionId: 'gone' },
    { parentSessionId: 'reserved' },
    { parentSessionId: 'fork' },
    { parentSessionId: 'source', workspaceHandleId: FOLDER },
  ]) {
    expect(() => store.saveNewFork(chat('fork', fields), () => undefined)).toThrow('binding store');
  }
  expect(await store.get('fork')).toBeNull();
});

test('linking a chat to a task reaches its subagents and leaves forks and other tasks alone', async () => {
  const under = (id: string, parentSessionId: string, fields = {}) =>
    chat(id, { parentSessionId, isSubagent: true, ...fields });
  // 'deeper' sits two levels down, so the link has to follow the whole chain. 'busy' already has
  // another task, and 'fork' has the same parent but is no subagent.
  const { store, ids } = await storeWith(
    chat('top'),
    under('helper', 'top'),
    under('deeper', 'helper'),
    under('busy', 'top', { taskId: OTHER_TASK }),
    under('fork', 'top', { isSubagent: false }),
  );
  await store.linkTask('top', TASK, at(5));
  expect(await ids({ scope: 'task', taskId: TASK })).toEqual(['deeper', 'helper', 'top']);
  // A chat that is linked to one task cannot be moved to another.
  await expect(store.linkTask('top', OTHER_TASK, at(6))).rejects.toMatchObject({ code: 'invalid_binding' });
  // The result is a count of chats, not the length of the list: three ids go in, 'gone' has no
  // record, and 1 comes back.
  expect(store.assignProject(['top', 'fork', 'gone'], PROJECT)).toBe(1);
});

test('a subagent’s task and memory switch are those of the chat at the top, while it lives', async () => {
  const helper = chat('helper', { parentSessionId: 'top', isSubagent: true });
  const { device, store } = await storeWith(chat('top'), helper);
  store.recordMemoryOff('top');
  // Recorded under the helper on purpose; the next line expects the chat at the top as the origin.
  store.recordTaskOrigin(TASK, 'helper');
  expect(await store.taskOrigin(TASK)).toBe('top');
  expect(await store.createdWithMemoryOff(device.scope, helper)).toBe(true);
  // Deleting the top chat also ends what was recorded through it: the task has no origin any more
  // and the memory switch is cleared.
  await store.delete('top');
  expect(await store.taskOrigin(TASK)).toBeNull();
  expect(store.memoryOff(device.scope, 'top')).toBe(false);
});

test('nobody sees or writes the chats of another member or organization', async () => {
  const { device, store } = await storeWith(chat('a'));
  await expect(store.save(chat('b', { organizationId: OTHER }))).rejects.toMatchObject({
    code: 'permission_denied',
  });
  // The chat still exists, but another member gets null, as for an unknown id. With nobody signed
  // in the same call is rejected instead.
  device.signIn(TOMAS);
  expect(await store.get('a')).toBeNull();
  device.signIn(null);
  await expect(store.get('a')).rejects.toMatchObject({ code: 'not_active' });
});
