/*
 * Runs the runner of each plan CLI against a scripted agent and checks the turn's result, the
 * events that reach the sink and the processes left behind. A test queues model answers with
 * agent.answers.add, starts a turn, and then reads the recorded events through seen and cards.
 * Prompts that begin with "/agent" ask for a fault instead. The suite runs once for each id in
 * PLAN_CLI_IDS, and the tests after it concern codex alone.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import process from 'node:process';
import { describe, expect, test, vi } from 'vitest';
import { PLAN_CLI_IDS } from '../../contracts/ipc/plan-providers.ts';
import { isProcessAlive } from '../../support/process-alive.ts';
import { ManualScheduler } from '../../support/testing/scheduler.ts';
import { ownNamespace } from '../process/own-namespace.ts';
import type { PlanCallUsage } from './runner.ts';
import { startAgent } from './testing/agent.ts';
import { recordingSink } from './testing/sink.ts';

/**
 * Resolves as soon as the condition is truthy, so a bare length works as one: 0 means not yet. It
 * rejects after 30 seconds.
 */
const until = (condition: () => unknown) => vi.waitUntil(condition, { timeout: 30_000, interval: 20 });

/** Empty for a moment after the file has been made. */
const hasProcesses = (file: string) => existsSync(file) && readFileSync(file, 'utf8') !== '';

/**
 * The count is checked first because an empty list would pass the wait below without proving
 * anything.
 */
async function expectNoProcessLeft(file: string): Promise<void> {
  const pids = JSON.parse(readFileSync(file, 'utf8')) as number[];
  expect(pids).toHaveLength(2);
  await until(() => !pids.some(isProcessAlive));
}

describe.each(PLAN_CLI_IDS)('%s', (cli) => {
  test('streams a reply, asks once for each call, and runs only what was allowed', async () => {
    const agent = await startAgent(cli);
    const todos = [{ content: 'Write', status: 'in_progress' }];
    // Two model requests make up this turn: the first ends in tool calls, the second answers once
    // their results are in.
    agent.answers.add([
      {
        steps: [
          { reasoning: 'Hm.' },
          { call: 'todowrite', input: { todos } },
          { call: 'write', id: 'call_a', input: { filePath: 'a.txt', content: 'one' } },
          { call: 'write', id: 'call_b', input: { filePath: 'b.txt', content: 'two' } },
          { call: 'bash', id: 'call_c', input: { command: 'cat a.txt; exit 2' } },
        ],
        usage: { input: 100, output: 10 },
      },
      { steps: ['All ', 'done.'], usage: { input: 150, output: 5 } },
    ]);
    // Only call_b is refused, so one turn covers both an allowed and a refused write.
    const recorded = recordingSink({
      authorize: async ({ callId }) =>
        callId === 'call_b' ? { allowed: false, message: 'Not there.' } : { allowed: true },
    });

    // Usage adds up both requests, 100 + 150 = 250 in and 10 + 5 = 15 out, while context holds the
    // last request alone, 150 and 5.
    expect(await agent.turn('Work', {}, recorded).result).toMatchObject({
      status: 'completed',
      failureCode: null,
      usage: { inputTokens: 250, outputTokens: 15 },
      context: { inputTokens: 150, outputTokens: 5 },
      contextWindow: 200_000,
    });
    const { seen, cards } = recorded;
    expect(seen('textDelta')).toEqual(['All ', 'done.']);
    expect(seen('text')).toEqual(['All done.']);
    // The flag tells whether the reasoning is complete: first a streamed piece, then the whole.
    expect(seen('reasoning')).toEqual([false, true]);
    expect(seen('todos')).toEqual([todos]);
    expect(seen('authorize').slice(-3)).toMatchObject([
      { callId: 'call_a', tool: 'write', input: { filePath: agent.at('work/a.txt'), content: 'one' } },
      { callId: 'call_b' },
      { callId: 'call_c', tool: 'bash', input: { command: 'cat a.txt; exit 2' } },
    ]);
    // A command that exits with 2 still counts as completed, with its code in the metadata. Only
    // the refused write has failed.
    expect(cards().slice(-3)).toMatchObject([
      { tool: 'write', status: 'completed' },
      { tool: 'write', status: 'failed', error: expect.stringContaining('Not there.') },
      { tool: 'bash', status: 'completed', metadata: { exit: 2, output: expect.stringContaining('one') } },
    ]);
    // The card alone would not prove that the refusal held, so the disk is checked too.
    expect(existsSync(agent.at('work/b.txt'))).toBe(false);
  });

  test('passes a question to the member and work to a subagent', async () => {
    const agent = await startAgent(cli);
    writeFileSync(agent.at('work/note.txt'), 'Milk');
    // One list of chosen labels for each question, hence the nested array.
    const recorded = recordingSink({ question: async () => [['Tea']] });
    await agent.turn('ask me Which? Tea, Coffee then delegate: read note.txt', {}, recorded).result;

    const { seen, cards } = recorded;
    // The empty object matches whatever the second option holds, but the number of options must
    // still be two.
    expect(seen('question')).toMatchObject([
      { questions: [{ question: 'Which?', options: [{ label: 'Tea' }, {}], custom: true }] },
    ]);
    expect(seen('subagent')).toMatchObject([{ prompt: 'read note.txt' }]);
    expect(seen('subagent.tool').at(-1)).toMatchObject({ tool: 'read', status: 'completed' });
    expect(seen('subagent.finish')).toEqual(['completed']);
    expect(cards()).toMatchObject([{ tool: 'task', status: 'completed' }]);
    expect(seen('text').at(-1)).toMatch(/"Which\?"="Tea"[^]*My helper reports:[^]*Milk/);
  });

  test('resumes a conversation, and continues a copy cut at a checkpoint without touching the original', async () => {
    const agent = await startAgent(cli);
    // Four replies serve One, Two, Other and Three. Lost needs none, since its session is not
    // found.
    agent.answers.add([{ steps: ['Reply'], times: 4 }]);
    const first = agent.turn('One');
    const { vendorSessionId: resumeSessionId } = await first.result;
    await agent.turn('Two', { resumeSessionId }).result;

    // The last checkpoint of the first turn lies before Two, so the copy must hold One and its
    // reply but nothing later.
    const copy = await agent.turn('Other', {
      resumeSessionId,
      resumeAt: String(first.seen('checkpoint').at(-1)),
    }).result;
    expect(copy.vendorSessionId).not.toBe(resumeSessionId);
    expect(agent.conversation()).toEqual(['One', 'Reply', 'Other']);
    // Going on with the original shows that it kept Two and took nothing over from the copy.
    await agent.turn('Three', { resumeSessionId }).result;
    expect(agent.conversation()).toEqual(['One', 'Reply', 'Two', 'Reply', 'Three']);
    expect(await agent.turn('Lost', { resumeSessionId: 'gone' }).result).toMatchObject({
      failureCode: 'session_missing',
    });
  });

  test('answers a steered message within the turn', async () => {
    const agent = await startAgent(cli);
    // The held step keeps the first answer open until release is called, which gives the steered
    // message a turn to arrive in.
    agent.answers.add([{ steps: ['First', { hold: true }] }, { when: 'And this', steps: ['Second'] }]);
    const turn = agent.turn('Begin');
    // The first piece of text proves that the turn is at work. Steering before that could come too
    // early.
    await until(() => turn.seen('textDelta').length);
    expect(await agent.runner.steer('ses_1', 'And this', 'msg_2')).toBe(true);
    agent.answers.release();

    expect((await turn.result).status).toBe('completed');
    // The last argument of each event is its text or message id. The order matters: the steered
    // message is reported between the answer before it and its own.
    expect(
      turn.events.filter(([name]) => name === 'text' || name === 'steered').map((event) => event.at(-1)),
    ).toEqual(['First', 'msg_2', 'Second']);
    // With the turn over there is nothing left to steer, and the caller learns it from false, not
    // from an error.
    expect(await agent.runner.steer('ses_1', 'Late', 'msg_3')).toBe(false);
  });

  test('names a chat and compacts a conversation, and reports what both cost', async () => {
    const agent = await startAgent(cli);
    const spent: PlanCallUsage[] = [];
    const call = { ...agent.call, onUsage: (usage: PlanCallUsage) => spent.push(usage) };
    agent.answers.add([
      { for: 'title', steps: ['Title: «Tea».'] },
      { for: 'summary', steps: ['It was about tea.'] },
    ]);
    // Both run at once, so the scripted title is marked with "for" to keep it from going to the
    // turn.
    const [title, { vendorSessionId }] = await Promise.all([
      agent.runner.title({ ...call, text: 'Tea' }),
      agent.turn('Tea').result,
    ]);
    // The label, the quotation marks and the full stop are stripped from "Title: «Tea».".
    expect(title).toBe('Tea');

    expect(await agent.runner.compact({ ...call, vendorSessionId: vendorSessionId! })).toMatchObject({
      completed: true,
    });
    // One entry for the title and one for the compaction. The turn was not given this callback.
    expect(spent).toMatchObject([{ turns: 1 }, { turns: 1 }]);
    await agent.turn('Next', { resumeSessionId: vendorSessionId }).result;
    // The summary has taken the place of the earlier exchange, so the first message is no longer
    // there by itself.
    expect(agent.conversation()).toEqual([expect.stringContaining('It was about tea.'), 'Next']);
  });

  test.each([
    ['limit', 'usage_limit', [{ state: 'reached', window: 'five-hour', level: 100 }]],
    ['signed-out', 'not_signed_in', []],
    ['context-full', 'context_full', []],
    ['near-limit', null, [{ state: 'near', usedPercent: 90, level: 90 }]],
  ])('reports the fault "%s"', async (fault, failureCode, limits) => {
    const turn = (await startAgent(cli)).turn(`/agent ${fault}`);
    expect(await turn.result).toMatchObject({ status: failureCode ? 'failed' : 'completed', failureCode });
    // An empty expected list matches only an empty one, so the faults without limits must report
    // none.
    expect(turn.seen('limit')).toMatchObject(limits);
  });

  test.each(['crash', 'babble'])('fails the turn and leaves no process after a %s', async (fault) => {
    const agent = await startAgent(cli);
    expect(await agent.turn(`/agent ${fault}`).result).toMatchObject({
      status: 'failed',
      failureCode: 'tool_error',
    });
    await expectNoProcessLeft(agent.at('account/processes.json'));
  });

  test('stops a silent agent, leaves no process, and can go on with its conversation', async () => {
    const agent = await startAgent(cli);
    const turn = agent.turn('/agent stall');
    // The file is filled once the processes run. Stopping earlier would not test that they are
    // ended.
    await until(() => hasProcesses(agent.at('account/processes.json')));
    turn.stop();
    const { status, failureCode, vendorSessionId } = await turn.result;
    // A stop by the member is no failure, so there is no code, and the session id is still
    // returned for going on.
    expect([status, failureCode]).toEqual(['cancelled', null]);
    await expectNoProcessLeft(agent.at('account/processes.json'));
    expect((await agent.turn('help', { resumeSessionId: vendorSessionId }).result).status).toBe('completed');
  });
});

test('codex: an agent that ignores the interrupt and the request to end is killed', async () => {
  const scheduler = new ManualScheduler();
  const agent = await startAgent('codex', scheduler);
  const turn = agent.turn('/agent freeze');
  await until(() => hasProcesses(agent.at('account/processes.json')) && turn.seen('checkpoint').length);
  turn.stop();
  // The waiting time is made to pass by hand, so the test need not sit through it.
  await scheduler.expire(10_000);
  expect((await turn.result).status).toBe('cancelled');
  await expectNoProcessLeft(agent.at('account/processes.json'));
});

/**
 * Awaited at the top level because runIf needs the answer while the tests are being collected.
 */
const [canSeparate] = await ownNamespace();

test.runIf(canSeparate)('codex: reads no environment of another program', async () => {
  const agent = await startAgent('codex');
  // The process id is that of the test run itself, a program that the agent does not belong to.
  const turn = agent.turn(`read /proc/${process.pid}/environ`);
  await turn.result;
  expect(turn.cards()).toMatchObject([{ tool: 'read', status: 'failed' }]);
});

// The file to be read lies in the denied account folder, so its card must fail. The carried
// messages must open the conversation, and the result must name the model that the alias stands
// for.
test('codex: resolves a model alias, takes carried messages, and is kept out of a denied folder', async () => {
  const agent = await startAgent('codex');
  const turn = agent.turn(`read ${agent.at('account/signed-in.json')}`, {
    model: 'gpt-practice-latest',
    carry: [
      { role: 'user', text: 'Earlier' },
      { role: 'assistant', text: 'Reply' },
    ],
    filesystem: { deny: [agent.at('account'), agent.at('work')], read: [], write: [agent.at('work')] },
  });
  expect((await turn.result).model).toBe('gpt-5.10-practice');
  expect(agent.conversation()?.slice(0, 2)).toEqual(['Earlier', 'Reply']);
  expect(turn.cards()).toMatchObject([{ tool: 'read', status: 'failed' }]);
  const { models } = JSON.parse(readFileSync(agent.at('account/ostrel-models.json'), 'utf8'));
  expect(models[0].model_messages.instructions_template).toMatch(
    /^Be brief\.\n- Batch independent .*\nBe kind\.$/,
  );
});
