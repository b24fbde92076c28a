import { randomUUID } from 'node:crypto';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startBackend, type Backend } from '../../../standins/backend/main.ts';
import type { WorkspaceCatalogue } from '../projects/workspaces.ts';
import { signedInDesktop, type TestDesktop } from '../testing/desktop.ts';
import type { TaskExecutor } from './executor.ts';

let backend: Backend;
let folder: string;
let mara: TestDesktop;
let executor: Partial<TaskExecutor> = {};

/** Two pages of open folders and a closed one. */
const catalogue = {
  async list({ lifecycle, beforeWorkspaceId }: Parameters<WorkspaceCatalogue['list']>[0]) {
    const first = beforeWorkspaceId === null ? 0 : 100;
    // Open folders come as 100 and then 20, closed ones as a single folder. The cursor's value is
    // not looked at: null means the first page, anything else the second.
    const count = lifecycle === 'closed' ? 1 : first === 0 ? 100 : 20;
    return Array.from({ length: count }, (_, index) => ({
      id: `workspace-${lifecycle}-${first + index}`,
      displayName: 'Roastery',
      color: '#AABBCC',
      lifecycle,
    }));
  },
} as unknown as WorkspaceCatalogue;

beforeAll(async () => {
  backend = await startBackend();
  folder = await mkdtemp(path.join(tmpdir(), 'execution-'));
  // The proxy looks up `executor` at every property access, so a test can assign a new one after
  // the desktop has been built.
  mara = await signedInDesktop(backend, folder, 'mara', {
    taskExecutor: new Proxy({} as TaskExecutor, { get: (_, key) => Reflect.get(executor, key) }),
    workspaceCatalogue: catalogue,
  });
});
afterAll(async () => {
  await mara.close();
  await backend.close();
  await rm(folder, { recursive: true });
});

/**
 * Reads the task anew at each call, so that the revision is the present one and the writes are not
 * refused as stale.
 */
async function unstartedTask() {
  const filters = { workflowSearch: '', priority: null, taskStatus: null, due: { kind: 'any' } };
  const search = 'Book the train to Gothenburg';
  const query = { status: 'open', cursor: null, limit: 50, search, filters };
  const { items } = (await mara.ask('tasks.list', { query })).value;
  const [{ id: taskId, revision }] = items;
  return { taskId, expectedRevision: revision };
}

test('what the executor changed shows at once, and only if it is the task that was meant', async () => {
  const task = await unstartedTask();
  const start = (idempotencyKey: string) =>
    mara.cloud.collaboration.setTaskStatus({ ...task, idempotencyKey, status: 'in_progress' } as never);
  executor = { reset: () => start(randomUUID()) };
  const reset = await mara.ask('tasks.resetAgent', task, randomUUID());
  expect(reset.value).toMatchObject({ id: task.taskId, status: 'in_progress' });
  // The device's copy must have changed too, without a refresh in between.
  const saved = mara.localData.access?.cache.getRecord(mara.localData.access.scope, 'tasks', task.taskId);
  expect(saved?.payload).toMatchObject({ status: 'in_progress' });

  const other = await mara.cloud.collaboration.loadTask(mara.organizationId, task.taskId);
  // The same task under another id, as if the executor had answered for a different one. It has to
  // be refused and not shown.
  executor = { relaunchUnstarted: async () => other && { ...other, id: randomUUID() as never } };
  const relaunched = await mara.ask('tasks.relaunchUnstarted', task, randomUUID());
  expect(relaunched).toMatchObject({ ok: false, issue: 'forbidden' });
});

test('an agent may be given any folder of this device, open ones first', async () => {
  const { workspaces } = (await mara.ask('tasks.agentResources', {})).value;
  // 100 and 20 open folders and 1 closed one, which shows that the second page was fetched too.
  expect(workspaces).toHaveLength(121);
  expect(workspaces[0]).toMatchObject({ label: 'Roastery', lifecycle: 'active' });
  expect(workspaces.at(-1)).toMatchObject({ lifecycle: 'closed' });
});
