/*
 * Checks that a follow-up in a task's chat is neither lost nor answered twice when the network
 * goes, the runtime dies or the computer sleeps. The cases start from a chat whose first answer
 * has ended, cause the trouble around a follow-up, then run passes until the state settles.
 * `chat.sends` counts the launch and any continuation; the follow-up itself adds nothing to it.
 */
import { expect, test } from 'vitest';
import type { MemoryChat } from '../testing/engine.ts';
import { startRuns } from '../testing/runs.ts';

const { office, computer, stateOf, launched, answer, followUp, once, offline } = await startRuns();

/** The engine goes on taking prompts. */
function loseCloud(): void {
  // Engine calls have a dot in their name, such as `messages.restore`, and go through. Undotted
  // ones such as `loadTask` fail as offline.
  computer.onCall = ({ name }) => (name.includes('.') ? undefined : offline());
}

async function passes(): Promise<void> {
  // Brings the network back first, then gives recovery several passes, since one may only prepare
  // the next.
  computer.onCall = () => {};
  for (let count = 0; count < 5; count += 1) await office.pass();
}

/** A task's chat at rest, with its task waiting for the member or completed. */
async function answered(isCompleted: boolean) {
  const run = await launched();
  if (isCompleted) await office.finish(computer, run.chat);
  await answer(run.chat, 'Forty.');
  await office.pass();
  return run;
}

function restart(): void {
  computer.kill();
  computer.start();
}

/**
 * The number is how many continuations the fault costs: a kill needs one, so two sends in all,
 * while sleep needs none.
 */
const FAULTS: readonly [string, number, (chat: MemoryChat) => Promise<void> | void][] = [
  ['the runtime is killed', 1, restart],
  [
    'the runtime is killed before the answer begins',
    1,
    ({ messages }) => {
      computer.kill();
      messages.pop();
      computer.start();
    },
  ],
  [
    'the computer sleeps',
    0,
    async () => {
      computer.sleep(true);
      await office.pass();
      computer.sleep(false);
    },
  ],
];

const CASES = ['waiting', 'completed'].flatMap((state) => FAULTS.map((fault) => [state, ...fault] as const));

test.each(CASES)(
  'a follow-up on a %s task that the engine takes as the network goes is answered once, although %s',
  async (state, _, continuations, strike) => {
    const { id, chat } = await answered(state === 'completed');
    loseCloud();
    await followUp(chat);
    await strike(chat);
    await passes();
    expect([chat.session.state, chat.sends.length]).toEqual(['running', 1 + continuations]);
    await answer(chat, 'Forty-one.');
    await passes();
    expect([await stateOf(id), await office.replies(id), chat.sends.length]).toEqual([
      'needs_input/waiting_for_input',
      expect.arrayContaining(['Forty-one.']),
      1 + continuations,
    ]);
  },
);

test('a kill while the cloud is asked about a follow-up does not lose it', async () => {
  const { id, chat } = await answered(false);
  // By the time the task is loaded the prompt is already in the journal's queue, which is what
  // survives the kill.
  once('loadTask', 'before', () => restart());
  await followUp(chat);
  await passes();
  expect([await stateOf(id), chat.sends.length]).toEqual(['in_progress/running', 2]);
});

test('follow-ups from before and after an outage continue the run in their order', async () => {
  const { id, chat } = await answered(false);
  loseCloud();
  await followUp(chat);
  // This answer ends while the cloud is still away, so the second follow-up arrives before the
  // first has been accepted.
  await answer(chat, 'Forty-one.');
  computer.onCall = () => {};
  const last = await followUp(chat);
  await passes();
  expect(computer.journal.read(id)).toMatchObject({ promptMessageId: last, awaitingPrompt: false });
  expect(await office.finish(computer, chat)).toBe(true);
});
