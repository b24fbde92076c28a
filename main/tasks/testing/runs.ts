/*
 * Gives a test file one office with one computer, plus short steps for launching a task, answering
 * its chat and making a chosen call fail. It registers vitest hooks, so it has to be called while
 * tests are being collected. The backend and its rows are shared by all tests of the file; only
 * the computer is reset between them.
 */
import { randomUUID } from 'node:crypto';
import { afterAll, afterEach } from 'vitest';
import type { BackendOptions } from '../../../standins/backend/main.ts';
import { CloudSupabaseError } from '../../cloud/errors.ts';
import type { TaskAgentExecutorOptions } from '../executor.ts';
import type { Call } from './computer.ts';
import type { MemoryChat } from './engine.ts';
import { startOffice, type Office } from './office.ts';

/** A computer of the office, and what tests do with the agents' runs on it. Each test finds it idle. */
export async function startRuns(options?: BackendOptions) {
  const office = await startOffice(options);
  const computer = await office.computer();
  afterEach(() => {
    // Killed first, so that no executor is still at work while its chats and journal are emptied.
    computer.kill();
    computer.onCall = () => {};
    computer.engine.chats.clear();
    for (const key of computer.journal.keyPage(null, 200)) if (key !== 'device') computer.journal.delete(key);
  });
  afterAll(() => office.close());

  const stateOf = async (id: string) => {
    const { status, run_status: run } = await office.task(id);
    return `${status}/${run}`;
  };
  // The newest chat of the task. The `!` hides that it is undefined when nothing was launched.
  const chatOf = (id: string) => computer.engine.chatsOf(id).at(-1)!;
  const promptsOf = ({ sends }: MemoryChat) => sends.map(({ text }) => text);

  async function launched(more?: Partial<TaskAgentExecutorOptions>, ...task: Parameters<Office['dueTask']>) {
    const id = await office.dueTask(...task);
    computer.start(more);
    // The task is due after one second and a pass lasts thirty, so this single pass makes it due.
    await office.pass();
    return { id, chat: chatOf(id) };
  }

  async function answer(chat: MemoryChat, text: string): Promise<void> {
    computer.engine.endTurn(chat, 'completed', text);
    await office.settle();
  }

  async function followUp(chat: MemoryChat, id = `msg_${randomUUID()}`): Promise<string> {
    // Goes straight to the engine, as a member typing in the chat would, so it doesn't show up in
    // `sends`.
    computer.engine.prompt(chat, id, 'And one more thing.');
    await office.settle();
    return id;
  }

  /** Acts on the first such call only. */
  function once(name: string, when: Call['when'], act: () => void | Promise<void>): void {
    let isDone = false;
    computer.onCall = (call) => {
      if (isDone || call.name !== name || call.when !== when) return undefined;
      // Set before `act` runs, so calls that `act` itself causes pass untouched. The hook replaces
      // the one before it, so a second `once` cancels a first that is still waiting.
      isDone = true;
      return act();
    };
  }

  const offline = () => {
    throw new CloudSupabaseError('unavailable', 'The network is gone.');
  };

  async function reset(id: string): Promise<void> {
    // The revision is read right before, so the reset is based on the task as it stands now.
    await computer.executor.reset(id, (await office.task(id)).revision);
    await office.settle();
  }

  return { office, computer, stateOf, chatOf, promptsOf, launched, answer, followUp, once, offline, reset };
}
