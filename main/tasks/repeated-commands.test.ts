/*
 * Plays one task through to its reply without disturbance and notes which cloud calls it makes. It
 * then repeats the whole run once for each of them, with that call's answer lost, and expects the
 * same end state.
 */
import { expect, onTestFinished, test } from 'vitest';
import { CloudSupabaseError } from '../cloud/errors.ts';
import { startOffice } from './testing/office.ts';

test('a command that the cloud has carried out and that is sent again, its answer being lost, changes nothing', async () => {
  const office = await startOffice();
  onTestFinished(() => office.close());
  const computer = await office.computer();
  const passes = async (count: number) => {
    for (let pass = 0; pass < count; pass += 1) await office.pass();
  };

  /** Runs a task whose agent only replies. Returns the calls to the cloud, and what they leave there. */
  const run = async (lost?: string) => {
    const calls = new Set<string>();
    computer.onCall = ({ name, when }) => {
      // Throwing only after the call means that the cloud has already acted. A name is noted on
      // its first call, so the repeated command gets its answer.
      if (name.includes('.') || when === 'before' || calls.has(name)) return;
      calls.add(name);
      if (name === lost) throw new CloudSupabaseError('unavailable', 'The network is gone.');
    };
    const id = await office.dueTask();
    computer.start();
    await passes(4);
    const chat = computer.engine.chatsOf(id).at(-1)!;
    computer.engine.endTurn(chat, 'completed', 'Forty.');
    await passes(5);
    computer.kill();
    const { status, revision } = await office.task(id);
    // A command applied twice would show here as a higher revision, a second reply or a second
    // prompt.
    return {
      calls,
      left: { status, revision, replies: await office.replies(id), prompts: chat.sends.length },
    };
  };

  const { calls, left } = await run();
  expect([...calls]).toContain('finalizeTaskRun');
  expect(left).toMatchObject({ status: 'needs_input', replies: ['Forty.'], prompts: 1 });
  // The name is part of both sides so that a failure shows which command caused it.
  for (const name of calls) expect([name, (await run(name)).left]).toEqual([name, left]);
});
