/*
 * Runs a scripted agent through rewinds, restores, forks, compactions and paging, and checks the
 * stored chat and where the next run starts. Most cases build on one chat of three prompts and six
 * messages, made in two runs because the third prompt is steered into the second run. The
 * remaining cases set up a smaller chat, or call the history reader directly.
 */
import { setImmediate } from 'node:timers/promises';
import { expect, test } from 'vitest';
import type { PlanCliId } from '../../contracts/ipc/plan-providers.ts';
import { jsonSize } from '../../contracts/values/text.ts';
import { EMPTY_USAGE } from '../runners/runner.ts';
import { promptMessage } from './messages.ts';
import type { PlanTransportOptions } from './options.ts';
import { CHAT, ScriptedPlan } from './testing/scripted-plan.ts';
import { chatHistory } from './transcript.ts';

/** "one" has a turn to itself; "three" was steered into the turn of "two". */
async function threeAnswers(cli: PlanCliId, options: Partial<PlanTransportOptions> = {}) {
  const plan = new ScriptedPlan(cli, options);
  await plan.send('one');
  plan.answer('1');
  await plan.run.end();
  const { sink } = await plan.send('two');
  sink.tool({ callId: 'call', tool: 'bash', status: 'completed', input: { command: 'ls' }, output: 'a.txt' });
  plan.answer('2');
  await plan.send('three', { delivery: 'steer' });
  // Tells the transport that the agent has taken up the steered prompt, so that the answer after
  // it belongs to "three" and not to "two".
  sink.steered('three');
  plan.answer('3');
  await plan.run.end();
  return plan;
}

/**
 * The kept half of the turn that "two" began, as Codex gets it back: the tool call and its output
 * become text in front of the answer.
 */
const CARRIED = [
  { role: 'user', text: 'two' },
  { role: 'assistant', text: '[Tool bash: {"command":"ls"}]\na.txt\n2' },
];

// The columns are the agent, the prompt to rewind to, the number of messages kept, the point to
// resume at and the carried text. Rewinding to "three" keeps four messages in both cases, but
// Claude resumes after 2, while Codex goes back to after 1 and carries the turn of "two".
test.for([
  ['claude-code', 'one', 0, null, undefined],
  ['claude-code', 'two', 2, 'after 1', undefined],
  ['claude-code', 'three', 4, 'after 2', undefined],
  ['codex', 'three', 4, 'after 1', CARRIED],
] as const)(
  '%s goes on from just before "%s" after a rewind or a fork',
  async ([cli, id, kept, resumeAt, carry]) => {
    const plan = await threeAnswers(cli);
    const before = await plan.messages();
    // With nothing kept there is no resume point, and then no vendor session is expected either.
    const expected = [resumeAt && 'vendor', resumeAt, carry];
    const start = () => [plan.run.resumeSessionId, plan.run.resumeAt, plan.run.carry];
    // With nothing kept there is no message to fork through, so the row for "one" skips this part.
    if (kept > 0) {
      // The last message kept is a reply, which a fork includes: with 2 kept it is `before[1]`,
      // the answer to "one".
      await plan.transport.fork(CHAT, 'ses_fork', before[kept - 1]!.id);
      expect(await plan.outline('ses_fork')).toEqual((await plan.outline()).slice(0, kept));
      const copies = await plan.messages('ses_fork');
      // A copied reply must point to the copied prompt, not to the one in the source chat.
      expect(copies[1]!.parentMessageId).toBe(copies[0]!.id);
      const ids = [...before, ...copies].flatMap((message) =>
        [message, ...message.parts].map(({ id }) => id),
      );
      // A Set drops duplicates, so equal sizes mean that no message or part shares an id between
      // the chat and its copy.
      expect(new Set(ids).size).toBe(ids.length);
      await plan.send('other', { sessionId: 'ses_fork' });
      expect(start()).toEqual(expected);
    }

    await plan.transport.revert(CHAT, id);
    // The copy of a rewound chat ends where the chat now does.
    await plan.transport.fork(CHAT, 'ses_rewound', null);
    expect(await plan.outline('ses_rewound')).toEqual((await plan.outline()).slice(0, kept));
    await plan.send('copied', { sessionId: 'ses_rewound' });
    expect(start()).toEqual(expected);

    // The first attempt never reaches the agent, so the second must still start from the copy.
    await (await plan.send('again')).end({ status: 'failed' });
    await plan.send('once more');
    expect(start()).toEqual(expected);
    const removed = plan.events.flatMap((event) =>
      event.type === 'message.removed' ? [event.messageId] : [],
    );
    // The hidden messages are reported as removed once and in order, though two prompts were sent
    // after the rewind.
    expect(removed).toEqual(before.slice(kept).map((message) => message.id));
    plan.answer('4');
    await plan.run.end();
    await plan.send('last');
    // Once a turn has been answered, the chat simply continues the vendor session, and neither the
    // resume point nor the carried text is used again.
    expect(start()).toEqual(['vendor', null, undefined]);
  },
);

test('rewinds undo the turns that used tools, and a restore undoes the rewinds', async () => {
  let taken = 0;
  const undone: string[][] = [];
  let isFailing = false;
  const plan = await threeAnswers('claude-code', {
    snapshots: {
      // The counter numbers the snapshots in the order they are taken, so a pair such as 2-3 shows
      // which step was undone.
      track: async () => `${++taken}`,
      step: async (_, before) => ({ before, after: `${++taken}` }),
      async restore(_, { steps }) {
        // Throws before it records or counts anything, so the failed restore leaves no trace in
        // the expected pairs.
        if (isFailing) throw new Error('disk full');
        undone.push(steps.map(({ before, after }) => `${before}-${after}`));
        return `${++taken}`;
      },
    },
  });
  await plan.transport.revert(CHAT, 'two');
  await plan.transport.revert(CHAT, 'one');
  isFailing = true;
  await expect(plan.transport.unrevert(CHAT)).rejects.toMatchObject({ code: 'conflict' });
  // The failed restore leaves the chat rewound, which lets the second attempt succeed.
  expect(await plan.transport.revertedMessageId(CHAT)).toBe('one');
  isFailing = false;
  await plan.transport.unrevert(CHAT);
  // The turns span 2-3 and 3-4, the first rewind 5-6 and the second 7-8. The second rewind also
  // undoes the first one's step, and the restore undoes both rewinds but none of the turns.
  expect(undone).toEqual([
    ['2-3', '3-4'],
    ['2-3', '3-4', '5-6'],
    ['5-6', '7-8'],
  ]);
  expect(await plan.transport.revertedMessageId(CHAT)).toBeNull();
});

test('a rewind also undoes a turn that was cut off with the runtime', async () => {
  const undone: string[][] = [];
  const snapshots: PlanTransportOptions['snapshots'] = {
    track: async () => 'now',
    // Puts the names of the tools it is given in place of a snapshot, so `now-write` proves that
    // the interrupted call reached the step.
    step: async (_, before, calls) => ({ before, after: calls.map(({ tool }) => tool).join() }),
    async restore(_, { steps }) {
      undone.push(steps.map(({ before, after }) => `${before}-${after}`));
      return 'restored';
    },
  };
  const plan = new ScriptedPlan('claude-code', { snapshots });
  const { sink } = await plan.send('one');
  sink.tool({ callId: 'call', tool: 'write', status: 'completed', input: {}, output: '' });
  await setImmediate();
  // The run has not ended here, so the turn's closing step must come from the restarted side.
  plan.restart();
  await plan.messages();
  await setImmediate();
  await plan.transport.revert(CHAT, 'one');
  expect(undone).toEqual([['now-write']]);
});

test('refuses a rewind that the agent cannot follow, a fork from nowhere, and the other plan', async () => {
  const plan = new ScriptedPlan();
  await plan.send('one');
  await plan.send('two', { delivery: 'steer' });
  // The agent never reported taking up "two", so there is no point just before it to go back to.
  await expect(plan.transport.revert(CHAT, 'two')).rejects.toMatchObject({ code: 'plan_unsupported' });
  await expect(plan.transport.fork(CHAT, 'ses_fork', 'none')).rejects.toMatchObject({ code: 'not_found' });
  const model = { providerId: 'chatgpt-plan', modelId: 'model' };
  await expect(plan.send('three', { model })).rejects.toMatchObject({ code: 'engine_locked' });
});

test.for([true, false])(
  'a compaction holds prompts back and reports its end (completed: %s)',
  async (completed) => {
    const plan = await threeAnswers('codex');
    // Keeps the compaction open until the test resolves it, so the states in between can be
    // checked.
    const agent = Promise.withResolvers<{ completed: boolean }>();
    plan.runner.compact = ({ onUsage, model }) => {
      onUsage({ usage: EMPTY_USAGE, costUsd: null, model, turns: 1 });
      return agent.promise;
    };
    await plan.transport.compactSession({ sessionId: CHAT });
    await expect(plan.transport.compactSession({ sessionId: CHAT })).rejects.toMatchObject({
      code: 'conflict',
    });
    // Not awaited, because this send stays pending until the compaction ends.
    const waiting = plan.send('four');
    await setImmediate();
    // The two runs are those of `threeAnswers`: the waiting prompt has started none.
    expect([plan.runs.length, await plan.transport.sessionState(CHAT)]).toEqual([2, 'idle']);
    agent.resolve({ completed });
    await waiting;
    // Skips the six earlier messages and the new prompt with its reply, which leaves the
    // compaction's own mark, or nothing after a failure.
    expect((await plan.outline()).slice(6, -2)).toEqual(completed ? ['> [compaction]'] : []);
    const reports = plan.events.filter(({ type }) => type === 'compaction.updated');
    expect(reports).toMatchObject([{ state: completed ? 'completed' : 'failed', automatic: false }]);
    // Usage counts even when the compaction fails, since the agent had already spent it.
    expect(plan.usage.at(-1)).toMatchObject({ model: 'upstream', vendorRequestId: null });
  },
);

test('pages end before the named message', async () => {
  const plan = await threeAnswers('codex');
  const page = async (limit: number, beforeMessageId: string) =>
    (await plan.transport.listMessages({ sessionId: CHAT, limit, beforeMessageId })).map(({ role, id }) =>
      role === 'user' ? id : role,
    );
  expect(await page(5, 'two')).toEqual(['one', 'assistant']);
  // An unknown id does not fail: the page then ends at the newest message.
  expect(await page(2, 'unknown')).toEqual(['three', 'assistant']);
});

// Each "é" takes two bytes. The first row stops at 200 messages; in the second, ten messages of
// 100,000 bytes fit and an eleventh would not; in the third, the newest message alone is too large
// and is left out while the older two stay.
test.for([
  [Array<number>(250).fill(1), 50, 249],
  [Array<number>(20).fill(50_000), 10, 19],
  [[1, 1, 600_000], 0, 1],
] as const)('other chats read the newest messages that fit into 1 MiB (%#)', ([lengths, first, last]) => {
  const plan = new ScriptedPlan();
  const history = chatHistory(
    lengths.map((length, index) =>
      promptMessage(plan.prompt('é'.repeat(length), { messageId: `${index}` }), 0),
    ),
  );
  expect([history[0]?.info.id, history.at(-1)?.info.id]).toEqual([`${first}`, `${last}`]);
  expect(jsonSize({ messages: history })).toBeLessThan(1024 * 1024);
});
