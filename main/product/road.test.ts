/*
 * Takes one member through a whole session on a desktop connected to a test backend: sign-in,
 * listing, completing, commenting, creating, editing and signing out. The steps share one desktop
 * and run in order, since later ones use the ids and revisions that earlier ones returned. Results
 * are checked mainly by asking again through the same interface, so a change must show in the list
 * and not just in the answer to the command.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { startBackend, type Backend } from '../../standins/backend/main.ts';
import type { TaskView } from '../contracts/product-api/tasks/views.ts';
import { signedInDesktop } from './testing/desktop.ts';

let backend: Backend;
let folder: string;
beforeAll(async () => {
  backend = await startBackend();
  folder = await mkdtemp(path.join(tmpdir(), 'product-road-'));
});
// The backend is closed before the folder goes. The removal is not forced, so it fails if the
// folder is already missing.
afterAll(async () => {
  await backend.close();
  await rm(folder, { recursive: true });
});

const filters = { workflowSearch: '', priority: null, taskStatus: null, due: { kind: 'any' } };
const ownWork = { query: { status: 'assigned', search: '', cursor: null, limit: 50, filters } };

test('a member signs in, finds their tasks on this device, completes one once and comments on it', async () => {
  const desktop = await signedInDesktop(backend, folder, 'mara');
  const { ask, cloud } = desktop;
  // The spy is set before the first list is read, so that a call to the cloud for it would be
  // noticed.
  const listTasks = vi.spyOn(cloud.collaboration, 'listTasks');
  expect(await ask('auth.loadState', {})).toMatchObject({
    kind: 'ai_setup_required',
    account: { organizationName: 'Northfold Coffee', userName: 'Mara Lindqvist' },
  });
  const list = async (): Promise<readonly TaskView[]> => {
    const page = await ask('tasks.list', ownWork);
    expect(page).toMatchObject({ ok: true });
    return page.value.items;
  };
  // Takes a task that the member may complete, and stops with a clear message if the backend's
  // data has none.
  const task = (await list()).find(({ allowedActions }) => [...allowedActions].includes('complete'));
  if (!task) throw new Error('Mara has nothing to complete.');
  // The list came from the data on this device, without a request to the cloud for tasks.
  expect(listTasks).not.toHaveBeenCalled();

  // The id is kept in a variable because the same command is sent twice under it.
  const commandId = crypto.randomUUID();
  const command = { kind: 'complete', taskId: task.id, expectedRevision: task.revision };
  const completed = await ask('tasks.execute', { command }, commandId);
  expect(completed).toMatchObject({ ok: true, value: { status: 'completed', revision: task.revision + 1 } });
  expect((await list()).map(({ id }) => id)).not.toContain(task.id);
  // Repeating the command under the same id returns the first result. Its expected revision is by
  // now one behind, so running it anew could not count as the same completion.
  expect(await ask('tasks.execute', { command }, commandId)).toEqual(completed);

  const comment = { kind: 'add_comment', taskId: task.id, body: 'Done.', attachmentHandleIds: [] };
  expect(await ask('tasks.execute', { command: comment }, crypto.randomUUID())).toMatchObject({ ok: true });
  const comments = await ask('tasks.comments', { taskId: task.id, page: { cursor: null, limit: 10 } });
  expect(comments.value.items[0]).toMatchObject({ body: 'Done.', author: { name: 'Mara Lindqvist' } });
  const content = {
    description: '',
    instructions: '',
    execution: 'user',
    priority: 'high',
    scheduledFor: null,
  };
  const create = { kind: 'create', title: 'Order filters', dueOn: '2026-01-01', ...content };
  const created = await ask('tasks.execute', { command: create }, crypto.randomUUID());
  expect((await list())[0]).toMatchObject({ id: created.value.id, title: 'Order filters' });
  // Uses the revision that the creation returned. Only the due date is sent, and null clears it.
  const edit = {
    kind: 'edit',
    taskId: created.value.id,
    expectedRevision: created.value.revision,
    dueOn: null,
  };
  expect(await ask('tasks.execute', { command: edit }, crypto.randomUUID())).toMatchObject({ ok: true });
  expect((await list()).find(({ id }) => id === created.value.id)).toMatchObject({ dueOn: null });

  expect(await ask('notifications.list', { refreshCatalog: false })).toMatchObject({ ok: true });

  // Once signed out, the state no longer names an account, and the list that worked before is
  // refused instead of served from what was stored.
  expect(await ask('auth.signOut', {})).toEqual({ ok: true, value: null });
  expect(await ask('auth.loadState', {})).toEqual({ kind: 'signed_out' });
  expect(await ask('tasks.list', ownWork)).toMatchObject({ ok: false, issue: 'auth_expired' });
  await desktop.close();
});
