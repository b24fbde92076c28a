/*
 * Checks that one chat leads to one task when requests overlap or an answer is lost, and that an
 * empty chat is refused. A stub takes the executor's place: it supplies fixed instructions and
 * returns the adopted task unchanged. The tests share a backend and a desktop, but each makes its
 * own chat.
 */
import { randomUUID } from 'node:crypto';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { startBackend, type Backend } from '../../../standins/backend/main.ts';
import { HarnessSessionBindingSchema } from '../../contracts/harness/bindings.ts';
import { DeviceStateHarnessSessionBindingStore } from '../../harness-state/bindings.ts';
import type { TaskRecord } from '../../repositories/records.ts';
import { signedInDesktop, type TestDesktop } from '../testing/desktop.ts';

const MODEL = randomUUID();
/**
 * The character takes three bytes in UTF-8, so these 131,072 characters are 393,216 bytes. A limit
 * counted in bytes instead of characters would show here.
 */
const instructions = '茶'.repeat(131_072);
const executor = {
  prepareChatTask: async (_chat: string, modelId: string | null) => ({
    instructions,
    workspace: null,
    modelId,
  }),
  adoptChatTask: vi.fn(async (task: TaskRecord) => task),
};

let backend: Backend;
let folder: string;
let mara: TestDesktop;
beforeAll(async () => {
  backend = await startBackend();
  folder = await mkdtemp(path.join(tmpdir(), 'from-chat-'));
  mara = await signedInDesktop(backend, folder, 'mara', { taskExecutor: executor as never });
  await mara.refresh();
});
afterAll(async () => {
  await mara.close();
  await backend.close();
  await rm(folder, { recursive: true });
});

/**
 * Saves a new chat on the device and returns a function that asks for its task. `fields` is spread
 * last, so it overrides the defaults.
 */
async function chat(fields: object = {}) {
  const [sessionId, at] = [`ses_${randomUUID()}`, new Date().toISOString()];
  const binding = HarnessSessionBindingSchema.parse({
    sessionId,
    organizationId: mara.organizationId,
    taskId: null,
    workspaceHandleId: null,
    parentSessionId: null,
    title: 'Tea list',
    state: 'idle',
    lifecycle: 'active',
    revertedMessageId: null,
    createdAt: at,
    updatedAt: at,
    lastUsedAt: null,
    archivedAt: null,
    ...fields,
  });
  await new DeviceStateHarnessSessionBindingStore(mara.localData).save(binding);
  // Calls counted for an earlier chat would otherwise spoil toHaveBeenCalledOnce.
  executor.adoptChatTask.mockClear();
  // Every call brings a new random key, so repeated requests can't be recognized by it. What the
  // service keeps about the chat has to do that.
  return () =>
    mara.ask(
      'tasks.execute',
      { command: { kind: 'create_from_chat', sessionId, modelId: MODEL } },
      randomUUID(),
    );
}

test('two requests at once make one task, with the longest instructions there can be', async () => {
  const makeTask = await chat();
  const [first, second] = await Promise.all([makeTask(), makeTask()]);
  expect(first.value).toMatchObject({
    id: second.value.id,
    title: 'Tea list',
    instructions,
    agentConfiguration: { model_id: MODEL },
  });
  expect(executor.adoptChatTask).toHaveBeenCalledOnce();
});

test('after a lost answer and an edit of the new task, another try links that same task', async () => {
  const makeTask = await chat();
  const online = mara.network.fetch;
  let created: TaskRecord | undefined;
  // Lets the backend carry out the save and then drops its answer. The task exists from then on,
  // but the desktop sees only a failed fetch.
  mara.network.fetch = async (...request) => {
    const answer = await online(...request);
    if (!String(request[0]).endsWith('/save_task_definition_v2')) return answer;
    created = ((await answer.json()) as { task: TaskRecord }).task;
    throw new TypeError('fetch failed');
  };
  expect(await makeTask()).toMatchObject({ issue: 'offline' });
  mara.network.fetch = online;
  // The edit moves the task past the revision it was created with, so the next try can't rely on
  // that one.
  const edit = {
    kind: 'edit',
    taskId: created?.id,
    expectedRevision: created?.revision,
    title: 'Winter teas',
  };
  await mara.ask('tasks.execute', { command: edit }, randomUUID());

  // The edited title survives the repeated creation, and the model, which the first try never got
  // to set, is now added.
  expect((await makeTask()).value).toMatchObject({
    id: created?.id,
    title: 'Winter teas',
    agentConfiguration: { model_id: MODEL },
  });
});

test('a chat without a message cannot become a task', async () => {
  expect(await (await chat({ hasMessages: false }))()).toMatchObject({ issue: 'conflict' });
});
