/*
 * Exercises three stores against a `TestDevice`: the UI state of chats, the copies of sent prompts
 * and the file search behind "@". `uiState` wraps the first in `load` and `save`, which speak for
 * ACME and take a chat's id, or null for the navigation. Each test builds its own device, so
 * nothing carries over from one to the next. Within a test the order counts, since a save has to
 * name the revision that the one before it left.
 */
import { rm, symlink } from 'node:fs/promises';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import type { HarnessPromptSnapshot } from '../../contracts/harness/prompts.ts';
import { EMPTY_UI_VALUE } from '../../contracts/harness/ui-state.ts';
import { ACME, at, inAcme, OTHER, TestDevice, TOMAS } from '../testing/device.ts';
import { DeviceStateHarnessPromptSnapshotStore } from './prompt-snapshots.ts';
import { DeviceStateHarnessSessionUiStateStore } from './ui-state.ts';
import { DeviceStateHarnessWorkspaceFileSearch } from './workspace-search.ts';

const prompt = (text: string) => ({
  text,
  attachmentHandleIds: [],
  workspaceReferenceIds: [],
  selectedModelId: null,
  selectedAgent: null,
  modelVariant: null,
  skillSelections: [],
  connectorServerIds: [],
});
const entry = (sessionId: string, fields: object = {}) => ({
  sessionId,
  unread: false,
  draft: prompt(''),
  history: [],
  followUps: [],
  todoExpanded: false,
  ...fields,
});
const queued = { followUps: [{ id: 'next', prompt: prompt('And then?') }] };

function uiState() {
  const device = new TestDevice();
  const store = new DeviceStateHarnessSessionUiStateStore(device);
  const load = (sessionId: string | null, more = {}) => store.load(inAcme({ sessionId, ...more }));
  // Undefined and null differ here: undefined leaves `sessionId` out of the request altogether,
  // while null asks for the navigation.
  const save = (
    sessionId: string | null | undefined,
    expectedRevision: number | null,
    ...sessions: object[]
  ) => {
    const value = { ...EMPTY_UI_VALUE, generalExpanded: false, sessions };
    return store.save(inAcme({ ...(sessionId !== undefined && { sessionId }), expectedRevision, value }));
  };
  return { device, store, load, save };
}

test('each chat keeps its own draft, and a save that is stale or names another chat changes nothing', async () => {
  const { load, save } = uiState();
  const drafted = entry('a', { draft: prompt('Dear all') });
  await save('a', null, drafted);
  // Null expects that no record exists yet, but the save above has already made revision 1.
  await expect(save('a', null, entry('a'))).rejects.toMatchObject({ code: 'conflict' });
  await expect(save('a', 1, entry('b'))).rejects.toMatchObject({ code: 'invalid_state' });
  await expect(save(null, null, entry('a'))).rejects.toMatchObject({ code: 'invalid_state' });
  // The id in upper case shows that case does not matter. The `false` that `save` sends for
  // `generalExpanded` is not kept with a chat, which therefore loads with true.
  expect(await load('a', { organizationId: ACME.toUpperCase() })).toMatchObject({
    revision: 1,
    value: { generalExpanded: true, sessions: [drafted] },
  });
  await expect(load('a', { organizationId: OTHER })).rejects.toMatchObject({ code: 'permission_denied' });
});

test('the navigation lists the chats with queued work, page by page, and listeners hear of queues only', async () => {
  const { store, load, save } = uiState();
  for (let number = 0; number <= 100; number += 1)
    await save(`c${number}`, null, entry(`c${number}`, queued));
  const heard: unknown[] = [];
  store.queueChanges.add(() => heard.push('changed'));
  store.queuePauses.add((change) => heard.push(change));
  await save('c0', 1, entry('c0', { ...queued, draft: prompt('Typing') }));
  await save('c0', 2, entry('c0', { ...queued, queuePaused: true }));
  // Two saves, but one 'changed': the draft leaves the queue as it was, while the pause reaches
  // both sets of listeners.
  expect(heard).toEqual(['changed', { sessionId: 'c0', paused: true, queuedMessages: 1 }]);
  const listed = async () => {
    const first = await load(null);
    const second = await load(null, { queueCursor: first.queueCursor });
    expect(second.queueCursor).toBeNull();
    return new Set([first, second].flatMap(({ queuedSessionIds = [] }) => queuedSessionIds)).size;
  };
  // The set drops repeats, so 101 means that two pages cover c0 to c100 with none missing.
  expect(await listed()).toBe(101);
  await save('c0', 3, entry('c0'));
  expect(await listed()).toBe(100);
});

test('the one record of earlier versions is split once, or not at all', async () => {
  const { device, load, save } = uiState();
  const whole = (...sessions: object[]) =>
    inAcme<object>({ revision: 7, updatedAt: at(0), value: { ...EMPTY_UI_VALUE, sessions } });
  device.plant('harness-session-ui', 'state', 1, whole(entry('a'), entry('a')));
  await expect(load('a')).rejects.toMatchObject({ code: 'invalid_state' });
  // Takes the place of the row above, which was refused for naming `a` twice. The broken entry
  // does not stop the split: it fails only when that chat itself is loaded, and the rest start
  // from the old record's revision 7.
  device.plant('harness-session-ui', 'state', 1, whole(entry('a', queued), { sessionId: 'broken' }));
  expect(await load(null)).toMatchObject({ revision: 7, queuedSessionIds: ['a'], value: { sessions: [] } });
  expect(await load('a')).toMatchObject({ revision: 7, value: { sessions: [queued] } });
  await expect(load('broken')).rejects.toMatchObject({ code: 'invalid_state' });
  await expect(save(undefined, 7)).rejects.toMatchObject({ code: 'invalid_state' });
});

test('the longest prompt is kept, and a chat is deleted among any number of others and unreadable rows', async () => {
  const device = new TestDevice();
  const store = new DeviceStateHarnessPromptSnapshotStore(device, device.onUnreadable);
  const snapshot = (sessionId: string, text: string) =>
    ({ schemaVersion: 1, sessionId, messageId: 'm', ...prompt(text) }) as unknown as HarnessPromptSnapshot;
  const get = (sessionId: string) => store.get({ organizationId: ACME, sessionId, messageId: 'm' });
  // Each of these characters takes three bytes in UTF-8, which makes 6,000,000 bytes. The length
  // checked below counts UTF-16 units, one per character here.
  await store.save(snapshot('long', '漢'.repeat(2_000_000)));
  await store.save(snapshot('other', 'Stays'));
  device.deviceState.transaction(() => {
    // Makes 10,001 rows. Row 0 has a version the store does not know; the others name only their
    // chat, which is enough for deleting but not for reading a prompt.
    for (let row = 0; row <= 10_000; row += 1)
      device.plant('harness-prompt-snapshots', `a${row}`, row ? 1 : 2, { snapshot: { sessionId: 'x' } });
  });
  expect((await get('long'))?.text).toHaveLength(2_000_000);
  await store.deleteSession({ organizationId: ACME, sessionId: 'long' });
  expect([await get('long'), (await get('other'))?.text]).toEqual([null, 'Stays']);
});

test('"@" finds the nearest names first, and a mention never leads out of its workspace', async () => {
  const device = new TestDevice();
  const files = new DeviceStateHarnessWorkspaceFileSearch(device.catalogue, device);
  const workspaceHandleId = await device.workspace('work');
  // Listed in the expected order: paths that start with the query, then a top-level name with the
  // query further in, then matches inside `old`. The temp folder below `old` is offered, while the
  // one at the root is hidden.
  const offered = ['plan.md', 'Plans/a.txt', '..plan.md', 'old/plan.md', 'old/.ostrel/temp/plan'];
  const hidden = ['node_modules/plan.js', '.ostrel/temp/plan', 'a\\..\\plan', 'other.md'];
  for (const name of [...offered, ...hidden]) device.write(`work/${name}`);
  // The link's name matches the query, but it leads out of the workspace, so the result must not
  // contain it.
  await symlink(device.write('secret.txt'), device.path('work/plan-link.txt'));
  const found = await files.search(inAcme({ workspaceHandleId, query: 'PLAN', limit: 50 }));
  expect(found.map(({ displayLocation }) => displayLocation)).toEqual(offered);
  const resolve = (index: number, handle: string = workspaceHandleId) =>
    files.resolve({ organizationId: ACME, workspaceHandleId: handle, referenceId: found[index]?.id ?? '' });
  // Leading dots alone do not make a path to the parent folder: index 2 is an ordinary file of the
  // workspace.
  expect(await resolve(2)).toMatchObject({
    displayName: '..plan.md',
    mimeType: 'text/markdown',
    byteSize: 7,
  });
  await expect(resolve(0, await device.workspace('else'))).rejects.toMatchObject({
    code: 'permission_denied',
  });
  await rm(device.path('work/plan.md'));
  // The reference was handed out while plan.md was a real file, so resolving has to look at the
  // file again and not rely on the search.
  await symlink(device.path('secret.txt'), device.path('work/plan.md'));
  await expect(resolve(0)).rejects.toMatchObject({ code: 'invalid_reference' });
});

test('"@" finds a name with accents, however the file system writes them', async () => {
  const device = new TestDevice();
  const files = new DeviceStateHarnessWorkspaceFileSearch(device.catalogue, device);
  const workspaceHandleId = await device.workspace('work');
  // One name writes its Ü as a letter with a combining mark, the other as a single code point.
  // Both must match, and come back spelled as they were written.
  const names = ['Übersicht.md'.normalize('NFD'), 'Übersicht alt.md'.normalize('NFC')];
  for (const name of names) device.write(`work/${name}`);
  const found = await files.search(inAcme({ workspaceHandleId, query: 'über', limit: 50 }));
  expect(found.map(({ displayName }) => displayName).toSorted()).toEqual(names.toSorted());
});

test('a colleague who signs in while a workspace is searched hears of none of its files', async () => {
  const device = new TestDevice();
  const files = new DeviceStateHarnessWorkspaceFileSearch(device.catalogue, device);
  const workspaceHandleId = await device.workspace('work');
  const folder = path.dirname(device.write('work/plan.md'));
  // The account changes in the middle of the search. The folder returned does hold a match, so the
  // rejection cannot come from finding nothing.
  vi.spyOn(device.catalogue, 'resolve').mockImplementation(async () => {
    device.signIn(TOMAS);
    return folder;
  });
  const found = files.search(inAcme({ workspaceHandleId, query: 'plan', limit: 50 }));
  await expect(found).rejects.toMatchObject({ code: 'not_active' });
});
