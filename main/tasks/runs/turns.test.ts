/*
 * Plays whole runs through a cloud task, its executor and an engine in memory, and checks how they
 * go on, wait or end when sleep, crashes, kills and lost calls get in the way. A test launches a
 * task or adopts a chat, disturbs it, and then lets work settle or drives recovery with passes.
 * The outcome is read from three sides: the cloud state, written as status and run status with a
 * slash between, the prompts that the chat was sent, and the journal record.
 */
import { randomUUID } from 'node:crypto';
import { describe, expect, test } from 'vitest';
import { CloudSupabaseError } from '../../cloud/errors.ts';
import { subagentCompletionPromptId } from '../../support/subagent-prompt-id.ts';
import { TaskAgentRelayError } from '../access/errors.ts';
import type { MemoryChat } from '../testing/engine.ts';
import { startRuns } from '../testing/runs.ts';

/**
 * The setup is awaited at the top of the module, so the tests below work with the same office and
 * computer.
 */
const { office, computer, stateOf, chatOf, promptsOf, launched, answer, followUp, once, offline } =
  await startRuns();

describe('a turn', () => {
  test('that the member stops leaves the task to them', async () => {
    const { id, chat } = await launched();
    computer.engine.endTurn(chat, 'cancelled');
    await office.settle();
    expect(await stateOf(id)).toBe('needs_input/cancelled');
  });

  test('that sleep cut off is continued once, also when the engine is not back at once', async () => {
    const { id, chat } = await launched();
    computer.sleep(true);
    await office.pass();
    // A pass during sleep must send nothing: the one send is the prompt of the launch.
    expect([chat.session.state, chat.sends.length]).toEqual(['idle', 1]);
    // The refusal waits for a call after waking, hence the two passes. What follows the launch
    // prompt must still be exactly one continuation.
    computer.engine.refusals.push('harness-unavailable');
    computer.sleep(false);
    await office.pass();
    await office.pass();
    expect([await stateOf(id), promptsOf(chat).slice(1)]).toEqual([
      'in_progress/running',
      [expect.stringContaining('went to sleep')],
    ]);
  });

  test.each<[string, (chat: MemoryChat) => Promise<void>]>([
    [
      'before its answer began',
      async (chat) => {
        // The last message is the answer in progress. Without it the prompt stands in the chat as
        // sent, but nothing shows that an answer began.
        chat.messages.pop();
        chat.session.state = 'idle';
      },
    ],
    [
      'before its snapshot was saved',
      async ({ sends }) => {
        // At this point the last send is the continuation, so only its own restore fails and that
        // of the launch prompt would still work.
        const { messageId } = sends.at(-1);
        computer.onCall = ({ name, input }) => {
          if (name === 'messages.restore' && input.messageId === messageId)
            throw new TaskAgentRelayError('not-found', 'No such prompt.');
        };
        computer.engine.crash();
      },
    ],
    [
      'by a sleep so short that the stop comes after it',
      async () => {
        // Waking happens inside the cancel call, which makes the stop arrive at a computer that is
        // awake again.
        computer.onCall = ({ name }) => {
          if (name === 'messages.cancel') computer.sleep(false);
          // The network is not back yet.
          if (!name.includes('.')) offline();
        };
        computer.sleep(true);
        await office.settle();
        // The hook has to go before the passes below, or the cloud would stay out of reach for
        // them.
        computer.onCall = () => {};
      },
    ],
  ])('whose continuation is cut off %s is continued again', async (_, cutOff) => {
    const { id, chat } = await launched();
    computer.engine.crash();
    await office.pass();
    // The news that the continuation's answer began has not arrived.
    const stale = { awaitingPrompt: true, activePromptId: chat.sends[0].messageId };
    // Puts the record back to the time before the continuation was active: it waits for a prompt
    // and still names the launch prompt as the active one.
    computer.journal.amend(computer.journal.read(id)!, stale);
    await cutOff(chat);
    for (let passes = 0; passes < 4; passes += 1) await office.pass();
    // Three sends are the launch prompt, the continuation after the first crash and the one after
    // the second cut. The exact number also shows that the spare passes add none.
    expect([await stateOf(id), chat.sends.length]).toEqual(['in_progress/running', 3]);
  });

  // An answer that ended in order to call tools is complete as a message, but the turn still has a
  // step to take.
  const CALLED_TOOLS = { state: 'complete', finishReason: 'tool-calls' };
  const ANSWERED = { state: 'complete', finishReason: 'stop', completedAt: new Date().toISOString() };
  const SUMMARY = { summary: true, state: 'complete', finishReason: 'stop' };

  // The columns are the messages that the dead runtime leaves behind, the state expected after one
  // pass, and the number of sends. Two sends mean that a continuation followed the launch prompt,
  // one that none did.
  test.each([
    ['between two steps', [CALLED_TOOLS], 'in_progress/running', 2],
    ['after its last answer', [ANSWERED], 'needs_input/waiting_for_input', 1],
    ['after a summary', [CALLED_TOOLS, SUMMARY], 'in_progress/running', 2],
    ['after a summary that failed', [CALLED_TOOLS, { ...SUMMARY, state: 'failed' }], 'error/failed', 1],
    [
      'after an answer that ran out of room',
      [{ state: 'complete', finishReason: 'length' }],
      'error/failed',
      1,
    ],
  ])('whose runtime is killed %s', async (_, steps, state, prompts) => {
    const { id, chat } = await launched();
    // The kill comes first, so that no running executor sees the messages change and the next
    // start finds them as they were left.
    computer.kill();
    // The open answer is taken out and serves as the template for the steps, whose own fields win
    // over it. Two steps become msg_step0 and msg_step1.
    const open = chat.messages.pop();
    chat.messages.push(...steps.map((step, index) => ({ ...open, id: `msg_step${index}`, ...step })));
    computer.start();
    await office.pass();
    expect([await stateOf(id), chat.sends.length]).toEqual([state, prompts]);
  });

  test('that a crash cut off before its answer began is continued, unless that happens each time', async () => {
    const { id, chat } = await launched();
    // One round drops the answer before the crash, so each continuation is lost before it has
    // produced anything.
    const crash = async () => {
      chat.messages.pop();
      computer.engine.crash();
      for (let passes = 0; passes < 4; passes += 1) await office.pass();
      return [await stateOf(id), chat.sends.length];
    };
    // The launch prompt is send 1, and the first three crashes bring sends 2, 3 and 4. After the
    // fourth crash the count stays at 4 and the run fails, which keeps a prompt that always
    // crashes from being repeated for ever.
    expect(await crash()).toEqual(['in_progress/running', 2]);
    expect(await crash()).toEqual(['in_progress/running', 3]);
    expect(await crash()).toEqual(['in_progress/running', 4]);
    expect(await crash()).toEqual(['error/failed', 4]);
  });

  test('that a restart cut off goes on in the first pass, behind however many finished runs', async () => {
    const { chat } = await launched();
    computer.kill();
    // So that no report of the harness draws attention to it.
    chat.session.state = 'idle';
    // Sixty retired records surround the one that needs work. They must neither delay it nor be
    // taken up themselves.
    for (let count = 0; count < 60; count += 1) {
      computer.journal.save({
        taskId: `0-${count}`,
        launchId: randomUUID(),
        sessionId: 's',
        phase: 'admitted',
        retired: true,
      });
    }
    computer.start();
    // No pass is asked for here, so the start alone has to lead to the second send.
    await office.settle();
    expect(chat.sends).toHaveLength(2);
  });

  test('does not end the run while the member has a message queued', async () => {
    // The callback reads this variable whenever it is called, so the test can empty the queue
    // later without starting the computer again.
    let isQueued = true;
    const { id, chat } = await launched({ hasQueuedMessages: async () => isQueued });
    // With a message queued, even the agent's attempt to finish the task is turned down.
    expect(await office.finish(computer, chat)).toBe(false);
    await answer(chat, 'Forty.');
    await office.pass();
    expect(await stateOf(id)).toBe('in_progress/running');
    // Nothing new is said in the chat after this. The pass alone must notice that the queue is
    // empty and settle the answer given before.
    isQueued = false;
    await office.pass();
    expect(await stateOf(id)).toBe('needs_input/waiting_for_input');
  });

  test('does not end the run before the result of its subagent has been answered', async () => {
    const { id, chat } = await launched();
    // Reports come in through the executor's public method and always concern the same job, so
    // their order is what the test varies.
    const report = (phase: 'pending' | 'delivering' | 'delivered') =>
      computer.executor.observeSubagentWork(id, chat.session.id, {
        jobId: 'job',
        childSessionId: 'child',
        phase,
      });
    await report('pending');
    expect(await office.finish(computer, chat)).toBe(false);
    await answer(chat, 'A helper is on it.');
    // The chat has answered, but the job is still pending, and that keeps the run open.
    expect(await stateOf(id)).toBe('in_progress/running');
    await report('delivering');
    // The follow-up has the id derived from the job, the same one that observeSubagentWork accepts
    // when delivering turns into delivered.
    await followUp(chat, subagentCompletionPromptId('job'));
    await report('delivered');
    // A pending report that comes late must not take the delivered job back, or the answer below
    // could not settle the run.
    await report('pending');
    await answer(chat, 'The helper counted forty.');
    expect(await stateOf(id)).toBe('needs_input/waiting_for_input');
    expect(await office.replies(id)).toContain('The helper counted forty.');
  });
});

describe('the closing reply of a finished task', () => {
  const CUTS: [string, (chat: MemoryChat) => void][] = [
    ['sleep', () => (computer.sleep(true), computer.sleep(false))],
    ['a restart', () => (computer.kill(), computer.start())],
    ['a crash of the engine', () => computer.engine.crash()],
    [
      'a kill between two steps',
      (chat) => {
        // After the kill the chat is left idle with a last message that called tools, so the
        // closing reply is still to come although no message is open.
        computer.kill();
        chat.session.state = 'idle';
        Object.assign(chat.messages.at(-1), { state: 'complete', finishReason: 'tool-calls' });
        computer.start();
      },
    ],
  ];

  test.each(CUTS)('that %s cut off is still given, and the task stays finished', async (_, cut) => {
    const { id, chat } = await launched();
    await office.finish(computer, chat);
    // The launch is noted to show that continuations leave a finished task on the same run and do
    // not open it again.
    const { run_id: launch } = await office.task(id);
    // Two rounds show that a continuation which is itself cut off gets another. That makes two
    // prompts after the first, which are counted below.
    for (const _again of [1, 2]) {
      cut(chat);
      for (let passes = 0; passes < 4; passes += 1) await office.pass();
    }
    expect(promptsOf(chat).slice(1)).toEqual(Array(2).fill(expect.stringContaining('went to sleep')));
    await answer(chat, 'Forty.');
    await office.pass();
    expect([await office.task(id), await office.replies(id), computer.journal.read(id)]).toMatchObject([
      { status: 'completed', run_id: launch },
      ['Forty.'],
      { retired: true },
    ]);
  });

  test('that a kill cut off is given although nobody knew yet that the engine had taken the prompt', async () => {
    // The hook runs after the call took effect: the engine has the prompt, while the executor sees
    // only a failure.
    once('messages.send', 'after', () => Promise.reject(new Error('The answer was lost.')));
    const { id, chat } = await launched();
    await office.finish(computer, chat);
    computer.kill();
    computer.start();
    await office.pass();
    await answer(chat, 'Forty.');
    await office.pass();
    // The second send is the continuation. A launch prompt sent once more would leave the reply
    // without the right count.
    expect([await stateOf(id), chat.sends.length, await office.replies(id)]).toEqual([
      'completed/succeeded',
      2,
      ['Forty.'],
    ]);
  });

  test('that the member stopped is not asked for again', async () => {
    const { id, chat } = await launched();
    await office.finish(computer, chat);
    computer.engine.endTurn(chat, 'cancelled');
    for (let passes = 0; passes < 4; passes += 1) await office.pass();
    // A cancelled turn gives up the closing reply: there is no second send, and the record notes
    // that nothing is owed any more.
    expect([chat.sends.length, computer.journal.read(id)?.closingReplyReleased]).toEqual([1, true]);
  });
});

describe('a wait for the member', () => {
  // The event tells the listeners at once, while the session state is what a later look at the
  // chat finds. Both are set so that they agree.
  const ask = async ({ session }: MemoryChat) => {
    computer.engine.emit({
      kind: 'question.requested',
      question: { questionId: 'q', sessionId: session.id },
    });
    session.state = 'awaiting_question';
    await office.settle();
  };

  test('reaches the cloud although its first report was lost, and ends when the owner completes the task', async () => {
    const { id, chat } = await launched();
    once('reportTaskAttention', 'before', offline);
    await ask(chat);
    // The lost report leaves the cloud unaware of the question until the next pass repeats it.
    expect(await stateOf(id)).toBe('in_progress/running');
    await office.pass();
    expect(await stateOf(id)).toBe('needs_input/waiting_for_input');
    await office.finish(computer, chat);
    // Finishing alone leaves the question open. Word of the owner's completion is what ends the
    // wait, idles the chat and retires the record.
    computer.executor.ownerClosed(id);
    await office.settle();
    expect([chat.session.state, computer.journal.read(id)?.retired]).toEqual(['idle', true]);
  });

  test('is over for an agent that acts at once on the follow-up', async () => {
    const { id, chat } = await launched();
    await answer(chat, 'Forty bags.');
    // The prompt goes straight to the engine and nothing settles in between, so the context is
    // asked for while the task may still be waiting.
    computer.engine.prompt(chat, `msg_${randomUUID()}`, 'And one more thing.');
    const context = await computer.executor.executionContext(id, chat.session.id);
    await office.settle();
    // The launch handed to the agent must be the one the cloud now holds, not the one that was
    // waiting.
    expect(context).toMatchObject({ state: 'current', launchId: (await office.task(id)).run_id });
  });

  test('lasts, after a dismissed question, until a fresh prompt', async () => {
    const { id, chat } = await launched();
    await ask(chat);
    computer.engine.emit({
      kind: 'question.resolved',
      sessionId: chat.session.id,
      questionId: 'q',
      resolution: 'rejected',
    });
    // Words from the agent after the rejection do not end the wait, so its context still shows the
    // question.
    await answer(chat, 'Very well.');
    expect(await computer.executor.executionContext(id, chat.session.id)).toMatchObject({
      attention: 'question',
    });
    // The end of this turn is not kept as the run's outcome, because the member has yet to say how
    // to go on.
    expect(computer.journal.read(id)?.terminal).toBeUndefined();
    await followUp(chat);
    expect(await stateOf(id)).toBe('in_progress/running');
    expect(await computer.executor.executionContext(id, chat.session.id)).toMatchObject({
      state: 'current',
      attention: null,
    });
  });

  // The string is both the end of the test's title and the switch: the empty one is falsy and
  // skips the restart.
  test.each(['', ', after a restart too'])(
    'stays with them while their chat is compacted%s',
    async (restarted) => {
      const { id, chat } = await launched();
      await answer(chat, 'Forty bags.');
      if (restarted) {
        computer.kill();
        computer.start();
        await office.pass();
      }
      const { id: sessionId } = chat.session;
      const compaction = { kind: 'compaction.updated', sessionId, automatic: false, error: null };
      // The summary streams in like any fresh answer. Taken for one, it would set the waiting task
      // back to running.
      const summary = { ...chat.messages.at(-1), id: 'summary', state: 'streaming', summary: true };
      const createdAt = new Date(office.now()).toISOString();
      computer.engine.emit({ ...compaction, state: 'running' });
      computer.engine.emit({ kind: 'session.upserted', session: { ...chat.session, state: 'running' } });
      computer.engine.emit({ kind: 'message.upserted', message: { ...summary, createdAt } });
      computer.engine.emit({ kind: 'message.delta', sessionId, messageId: 'summary', delta: 'Bags.' });
      await office.settle();
      // The state is kept from the middle of the compaction, since a brief change to running would
      // not show at the end.
      const during = await stateOf(id);
      computer.engine.emit({ ...compaction, state: 'completed', automatic: true });
      computer.engine.emit({ kind: 'execution.finished', sessionId, status: 'completed', error: null });
      await office.settle();
      expect([during, await stateOf(id)]).toEqual(Array(2).fill('needs_input/waiting_for_input'));
      expect(await office.finish(computer, chat)).toBe(true);
    },
  );

  test("may be a subagent's, and lasts until no chat of the run waits any more", async () => {
    const { id, chat } = await launched();
    // A child names its parent chat, and passing a child in again builds a chain: the second
    // subagent hangs below the first, not directly below the task's chat.
    const subagentOf = ({ session }: MemoryChat) => {
      const child = computer.engine.newChat(session.organizationId);
      Object.assign(child.session, { isSubagent: true, parentSessionId: session.id });
      computer.engine.prompt(child, `msg_${randomUUID()}`, 'Count the red ones.');
      return child;
    };
    const reply = async (child: MemoryChat) => {
      const sessionId = child.session.id;
      computer.engine.emit({ kind: 'question.resolved', sessionId, questionId: 'q', resolution: 'answered' });
      computer.engine.emit({ kind: 'message.delta', sessionId, messageId: 'answer', delta: 'Thanks.' });
      await office.settle();
    };
    const first = subagentOf(chat);
    const second = subagentOf(first);
    await ask(second);
    expect(await stateOf(id)).toBe('needs_input/waiting_for_input');
    await ask(first);
    await reply(second);
    // The second chat has its answer but the first still waits, so the task does too. Only the
    // last reply sets it running.
    expect(await stateOf(id)).toBe('needs_input/waiting_for_input');
    await reply(first);
    expect(await stateOf(id)).toBe('in_progress/running');
  });

  test('is the wait of a fork, too, whose original was deleted', async () => {
    const { id, chat } = await launched();
    // The parent is named but cannot be found, and the chat is not marked as a subagent. Its
    // question must still count for its own task.
    chat.session.parentSessionId = 'ses_deleted';
    await ask(chat);
    expect(await stateOf(id)).toBe('needs_input/waiting_for_input');
  });
});

/** A chat at rest, and the task that it is to become. */
async function chatForTask() {
  const { organizationId, cloud } = computer.desktop;
  const title = `Chat ${randomUUID()}`;
  await office.bare.newTask(title, { execution: 'agent', instructions: 'Count the bags.' });
  // The random title makes this lookup find the new task alone.
  const [{ id }] = await office.tasks({ title: `eq.${title}` });
  const task = await cloud.collaboration.loadTask(organizationId, id);
  computer.start();
  const chat = computer.engine.newChat(organizationId);
  await followUp(chat);
  await answer(chat, 'Forty.');
  return { id, task: task!, chat };
}

// Each row kills the computer around one cloud call. With before, the call never arrives; with
// after, the cloud has acted but the executor never hears of it.
test.each([
  ['claimTaskAgent', 'before'],
  ['claimTaskAgent', 'after'],
  ['finishTaskAgentLaunch', 'after'],
  ['finalizeTaskRun', 'before'],
] as const)('a chat becomes a task by recovery after a kill at %s (%s)', async (name, when) => {
  const { id, task, chat } = await chatForTask();
  once(name, when, () => computer.kill());
  // The adoption is not awaited, because a call of a killed life never returns and the test would
  // hang.
  void computer.executor.adoptChatTask(task, chat.session.id).catch(() => {});
  await office.settle();
  // Proves that the adoption got as far as the chosen call and the kill took place.
  expect(computer.isRunning).toBe(false);

  computer.start();
  await office.pass();
  // Recovery must keep the same chat, create no second one, and send no launch prompt into it.
  expect([await stateOf(id), computer.engine.chatsOf(id), chat.sends]).toEqual([
    'needs_input/waiting_for_input',
    [chat],
    [],
  ]);
  await followUp(chat);
  expect(await office.finish(computer, chat)).toBe(true);
});

test('a chat becomes a task although the member writes in it meanwhile', async () => {
  const { task, chat } = await chatForTask();
  // The member's prompt lands just before the run would be put to rest, so the adopted task has to
  // come out in progress instead of waiting.
  once('finalizeTaskRun', 'before', async () => {
    await followUp(chat);
  });
  const adopted = await computer.executor.adoptChatTask(task, chat.session.id);
  expect(adopted).toMatchObject({ id: task.id, status: 'in_progress' });
  expect(await office.finish(computer, chat)).toBe(true);
});

describe('a follow-up', () => {
  // The null row has no point to which the chat was taken back, so the lost prompt gets a
  // continuation as send 2. Once the member has gone back, nothing may be sent and the run stays
  // in reconciling.
  test.each([
    ['is answered after all', null, 'in_progress/running', 2],
    ['is not, when the member has gone back in the chat', 'msg_first', 'error/reconciling', 1],
  ])('that was cut off before its answer began %s', async (_, revertedMessageId, state, prompts) => {
    const { id, chat } = await launched();
    await answer(chat, 'Forty.');
    await followUp(chat);
    computer.kill();
    chat.messages.pop();
    Object.assign(chat.session, { state: 'idle', revertedMessageId });
    // The news that an answer has begun never came.
    computer.journal.amend(computer.journal.read(id)!, {
      awaitingPrompt: true,
      activePromptId: chat.sends[0].messageId,
    });
    computer.start();
    for (let passes = 0; passes < 4; passes += 1) await office.pass();
    expect([await stateOf(id), chat.sends.length]).toEqual([state, prompts]);
  });

  test('whose arrival was missed revives a failed task with its first output', async () => {
    const { id, chat } = await launched();
    computer.kill();
    // The answer is marked as failed while nothing runs, so the restart finds a failed turn and
    // not one that was cut off.
    chat.messages.at(-1).state = 'failed';
    computer.start();
    await office.pass();
    // With the task out of reach when the prompt arrives, the executor cannot revive it then,
    // which the state checked below confirms.
    computer.onCall = ({ name }) => (name === 'loadTask' ? offline() : undefined);
    await followUp(chat);
    computer.onCall = () => {};
    expect(await stateOf(id)).toBe('error/failed');
    const { id: messageId, sessionId } = chat.messages.at(-1);
    // A single piece of output must be enough to make the executor look again, now that the cloud
    // answers.
    computer.engine.emit({ kind: 'message.delta', sessionId, messageId, delta: 'Forty' });
    await office.settle();
    expect(await stateOf(id)).toBe('in_progress/running');
    expect(await office.finish(computer, chat)).toBe(true);
  });

  test('continues a completed task under a new launch, although a colleague edited it meanwhile', async () => {
    const { id, chat } = await launched();
    await office.finish(computer, chat);
    await answer(chat, 'Forty.');
    const { run_id: firstLaunch } = await office.task(id);
    // The first attempt fails, so the resumption stays in the journal with the revision it
    // expected. The edit below makes that revision stale, and resumeInCloud has to load the task
    // and send again.
    once('resumeTaskAgentRun', 'before', offline);
    await followUp(chat);
    await office.raiseRevision(id);
    await office.pass();
    expect(await office.task(id)).toMatchObject({
      status: 'in_progress',
      run_id: expect.not.stringContaining(firstLaunch),
    });
    await answer(chat, 'Forty-one.');
    // Both runs keep their replies. They are sorted because their order is not what is tested.
    expect((await office.replies(id)).toSorted()).toEqual(['Forty-one.', 'Forty.']);
  });

  test.each([
    ['accepted', () => {}],
    ['refused', () => Promise.reject(new CloudSupabaseError('failed_precondition', 'No.'))],
  ])(
    'that is queued behind one which is %s becomes the prompt of the run; an echo of the old one does not',
    async (_, outcome) => {
      const { id, chat } = await launched();
      await answer(chat, 'Forty.');
      // As long as the call fails, the first follow-up remains pending and a later one has to
      // queue behind it.
      computer.onCall = ({ name }) => (name === 'resumeTaskAgentRun' ? offline() : undefined);
      await followUp(chat);
      // The id belongs to the chat's first message. If this echo were queued, it would come up
      // before the prompt that is really next.
      await computer.executor.acceptedPrompt(id, chat.session.id, chat.messages[0].id);
      await answer(chat, 'Forty-one.');
      const last = await followUp(chat);
      once('resumeTaskAgentRun', 'before', outcome);
      // One pass is for the pending resumption and one for the queued prompt. Both outcomes lead
      // to nextInQueue, by way of resumedRecord when accepted and withoutResumption when refused.
      await office.pass();
      await office.pass();
      expect(computer.journal.read(id)).toMatchObject({ promptMessageId: last, awaitingPrompt: false });
      expect(await office.finish(computer, chat)).toBe(true);
    },
  );
});

test('the reply of a task that was finished before its admission was known survives a failed publication', async () => {
  once('messages.send', 'after', () => Promise.reject(new Error('The answer was lost.')));
  const id = await office.dueTask();
  computer.start();
  await computer.executor.launch(id, (await office.task(id)).revision);
  await office.finish(computer, chatOf(id));
  once('publishTaskAgentReply', 'before', offline);
  await answer(chatOf(id), 'Forty.');
  await office.pass();
  // The phase never got past dispatching, since the send looked like a failure. The reply must be
  // published on the second try all the same, and the record retired.
  expect([await office.replies(id), computer.journal.read(id)]).toMatchObject([
    ['Forty.'],
    { phase: 'dispatching', retired: true },
  ]);
});
