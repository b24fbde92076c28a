import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { startBackend, type Backend } from '../../standins/backend/main.ts';
import { CloudSupabaseClient } from '../cloud/client.ts';
import { DesktopSessionController, InteractiveAuthRecovery } from '../cloud/session.ts';
import { memoryStore } from '../cloud/testing/session-fixture.ts';
import type { ProductResult } from '../contracts/product/result.ts';
import { dispatchDesktopProductRequest } from '../ipc/product-contract/dispatch.ts';
import { parseDesktopProductRequest } from '../ipc/product-contract/requests.ts';
import type { TaskView } from '../ipc/product-contract/tasks/views.ts';
import { DesktopLocalDataRuntime } from '../local-data/runtime.ts';
import { CloudDesktopProductApplication } from './application.ts';

let backend: Backend;
let folder: string;
beforeAll(async () => {
  backend = await startBackend();
  folder = await mkdtemp(path.join(tmpdir(), 'product-road-'));
});
afterAll(async () => {
  await backend.close();
  await rm(folder, { recursive: true });
});

/** The desktop's side of the window's channel, over a real backend. */
function startDesktop() {
  const cloud = new CloudSupabaseClient({
    supabaseUrl: backend.origin,
    publishableKey: backend.publishableKey,
    memberSurface: true,
    getAccessToken: (signal) => session.waitForAccessToken(signal),
  });
  const session: DesktopSessionController = new DesktopSessionController({
    auth: cloud.auth,
    passwordAuth: cloud.auth,
    clock: { nowMilliseconds: Date.now },
    organizations: cloud.organizations,
    recovery: new InteractiveAuthRecovery(),
    sessionStore: memoryStore(null),
  });
  const localData = new DesktopLocalDataRuntime({
    cacheRoot: path.join(folder, 'cache'),
    projectionRoot: path.join(folder, 'projection'),
    remote: {
      checkFeedHead: (...input) => cloud.cacheFeedV6.checkFeedHead(...input),
      readFeedBootstrap: (...input) => cloud.cacheFeedV6.readFeedBootstrap(...input),
      readFeedPage: (...input) => cloud.cacheFeedV6.readFeedPage(...input),
      readReceipt: (...input) => cloud.cacheRefreshV5.readReceipt(...input),
    },
  });
  const application = new CloudDesktopProductApplication({
    cloud,
    localData,
    session,
    onOperationDiagnostic: (event) => console.log(event),
    runtime: { load: () => ({}) as never, subscribe: () => () => undefined },
  });
  const ask = async (operation: string, payload: object, commandId?: string) => {
    const request = parseDesktopProductRequest({
      schemaVersion: 1,
      operation,
      payload,
      ...(commandId ? { commandId } : {}),
    });
    return dispatchDesktopProductRequest(application, request, new AbortController().signal) as Promise<any>;
  };
  return { ask, cloud, localData };
}

const filters = { workflowSearch: '', priority: null, taskStatus: null, due: { kind: 'any' } };
const ownWork = { query: { status: 'assigned', search: '', cursor: null, limit: 50, filters } };

test('a member signs in, finds their tasks on this device, completes one once and comments on it', async () => {
  const { ask, cloud, localData } = startDesktop();
  const listTasks = vi.spyOn(cloud.collaboration, 'listTasks');
  const [mara] = backend.members;
  expect(await ask('auth.loadState', {})).toEqual({ kind: 'signed_out' });
  const credentials = { email: mara?.email, password: backend.password };
  expect(await ask('auth.signInWithPassword', credentials)).toEqual({ ok: true });
  const { kind, organizations } = await ask('auth.loadState', {});
  expect(kind).toBe('organization_required');
  const chosen = await ask('auth.selectOrganization', { organizationId: organizations[0].id });
  expect(chosen).toEqual({ ok: true, value: null });
  expect(await ask('auth.loadState', {})).toMatchObject({
    kind: 'ai_setup_required',
    account: { organizationName: 'Northfold Coffee', userName: 'Mara Lindqvist' },
  });

  const list = async () => {
    const page: ProductResult<{ items: readonly TaskView[] }> = await ask('tasks.list', ownWork);
    if (!page.ok) throw new Error(page.message);
    return page.value.items;
  };
  const task = (await list()).find(({ allowedActions }) => [...allowedActions].includes('complete'));
  if (!task) throw new Error('Mara has nothing to complete.');
  expect(listTasks).not.toHaveBeenCalled();

  const commandId = crypto.randomUUID();
  const command = { kind: 'complete', taskId: task.id, expectedRevision: task.revision };
  const completed = await ask('tasks.execute', { command }, commandId);
  expect(completed).toMatchObject({ ok: true, value: { status: 'completed', revision: task.revision + 1 } });
  expect((await list()).map(({ id }) => id)).not.toContain(task.id);
  expect(await ask('tasks.execute', { command }, commandId)).toEqual(completed);

  const comment = { kind: 'add_comment', taskId: task.id, body: 'Done.', attachmentHandleIds: [] };
  expect(await ask('tasks.execute', { command: comment }, crypto.randomUUID())).toMatchObject({ ok: true });
  const comments = await ask('tasks.comments', { taskId: task.id, page: { cursor: null, limit: 10 } });
  expect(comments.value.items[0]).toMatchObject({ body: 'Done.', author: { name: 'Mara Lindqvist' } });
  expect(await ask('notifications.list', { refreshCatalog: false })).toMatchObject({ ok: true });

  expect(await ask('auth.signOut', {})).toEqual({ ok: true, value: null });
  expect(await ask('tasks.list', ownWork)).toMatchObject({ ok: false, issue: 'auth_expired' });
  await localData.shutdown();
});
