/*
 * Checks that a turn cut off by a crash or by sleep is continued with one more message, and that
 * the continuation leaves a step that has since ended as it is. The helpers from `startRuns` share
 * one office and one computer. `office.pass` drives recovery, and `once` slips an event into the
 * middle of a pass, just before the chat's settings are restored.
 */
import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import type { MemoryChat } from '../testing/engine.ts';
import { startRuns } from '../testing/runs.ts';

const { office, computer, chatOf, launched, answer, once } = await startRuns();

test('a turn that a crash cut off goes on only once the computer is awake', async () => {
  const { chat } = await launched();
  // The settings are restored just before the continuation is sent, so sleep begins after the pass
  // has started. The send must then be held back, leaving only the launch message.
  once('messages.restore', 'before', () => computer.sleep(true));
  computer.engine.crash();
  await office.pass();
  expect(chat.sends).toHaveLength(1);
  computer.sleep(false);
  await office.pass();
  expect(chat.sends).toHaveLength(2);
});

/** The second step of a new item, at work. */
async function stepAtWork(): Promise<MemoryChat> {
  const item = await office.supplier();
  const next = async () => (await office.tasks({ workflow_id: `eq.${item}`, status: 'eq.not_started' }))[0];
  const first = await next();
  await office.bare.rpc('set_task_execution_status_command', {
    target_task_id: first.id,
    expected_revision: first.revision,
    target_status: 'completed',
    command_key: randomUUID(),
  });
  // With the first step completed, the same query now finds the second one.
  const { id } = await next();
  computer.start();
  await office.pass();
  await office.pass(5_000);
  return chatOf(id);
}

async function skip({ session }: MemoryChat): Promise<void> {
  const { revision, run_id: launch } = await office.task(session.taskId);
  await office.bare.rpc('skip_workflow_task_command_result', {
    target_task_id: session.taskId,
    expected_revision: revision,
    launch_id: launch,
    reason: 'There are no bags.',
    command_key: randomUUID(),
  });
}

test.each<[string, (chat: MemoryChat) => Promise<unknown>]>([
  ['finished', (chat) => office.finish(computer, chat)],
  ['skipped', skip],
])('a step that is %s while its agent is told to go on after sleep stays so', async (_, end) => {
  const chat = await stepAtWork();
  const { taskId } = chat.session;
  const { run_id: launch } = await office.task(taskId);
  // The step ends after recovery has judged it still live, so the continuation goes out all the
  // same: two sends, yet still the first launch.
  once('messages.restore', 'before', async () => {
    await end(chat);
  });
  computer.sleep(true);
  computer.sleep(false);
  await office.pass();
  await office.pass();
  await answer(chat, 'Forty.');
  await office.pass();
  expect([await office.task(taskId), chat.sends.length, await office.replies(taskId)]).toMatchObject([
    { run_status: 'succeeded', run_id: launch },
    2,
    ['Forty.'],
  ]);
  expect(computer.journal.read(taskId)).toMatchObject({ retired: true });
});
