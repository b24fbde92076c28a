/*
 * Exercises the task executor from launch to finished reply, using a simulated office, computer
 * and chat engine. Tests steer it by hooking a named call before or after it happens, killing and
 * restarting the computer, and moving work on with office.pass. They then compare the task's
 * stored state with the engine's chats and the launch journal. The harness is created once and
 * shared by the tests below. Many of them check that an interruption neither repeats a prompt nor
 * loses a reply.
 */
import { randomUUID } from 'node:crypto';
import { describe, expect, test, vi } from 'vitest';
import type { TaskLaunchNotice } from '../contracts/ipc/task-launch-notice.ts';
import { subagentCompletionPromptId } from '../support/subagent-prompt-id.ts';
import type { MemoryChat } from './testing/engine.ts';
import { startRuns } from './testing/runs.ts';

const { office, computer, stateOf, chatOf, promptsOf, launched, answer, followUp, once, reset } =
  await startRuns();

describe('a launch', () => {
  // Each row kills the computer at a different point of the launch. The send is killed only after
  // it happened here, because a kill before it has a different outcome, covered by the next test.
  test.each([
    ['claimTaskAgent', 'before'],
    ['claimTaskAgent', 'after'],
    ['sessions.create', 'before'],
    ['sessions.create', 'after'],
    ['messages.send', 'after'],
    ['finishTaskAgentLaunch', 'before'],
  ] as const)('that a kill meets at %s (%s) is prompted once, and its task gets done', async (name, when) => {
    once(name, when, () => computer.kill());
    const { id } = await launched();
    expect(computer.isRunning).toBe(false);
    computer.start();
    await office.settle();
    // The task must have exactly one chat with exactly one matching prompt. A second chat would
    // mean that the restart had launched the task again instead of continuing.
    const [chat, ...others] = computer.engine.chatsOf(id);
    expect([promptsOf(chat!).filter((text) => text.includes('Count')).length, others]).toEqual([1, []]);
    expect(await office.finish(computer, chat!)).toBe(true);
    await answer(chat!, 'Forty.');
    expect([await stateOf(id), await office.replies(id)]).toEqual(['completed/succeeded', ['Forty.']]);
    // An unfinished journal key would show that the launch still had work to settle, even though
    // the task itself is done.
    expect(computer.journal.unfinishedKeys()).toEqual([]);
  });

  test('whose prompt may or may not have arrived is not sent again; a chat that cannot be read decides nothing', async () => {
    // Killed just before the send, the computer has no answer to tell it whether the prompt
    // arrived. It has to read the chat to find out.
    once('messages.send', 'before', () => computer.kill());
    const { id, chat } = await launched();
    // The first read after the restart fails, so the task stays running. The next pass can read
    // the chat, finds no prompt and moves the task to reconciling without sending one.
    once('messages.list', 'before', () => Promise.reject(new Error('The engine did not answer.')));
    computer.start();
    await office.settle();
    expect(await stateOf(id)).toBe('in_progress/running');
    await office.pass();
    expect([await stateOf(id), chat.sends]).toEqual(['error/reconciling', []]);

    await reset(id);
    // The reset leaves one cleanup entry behind, which is settled only in the much later pass
    // below.
    expect(computer.journal.unfinishedKeys()).toEqual([expect.stringMatching(/^cleanup:/)]);
    await office.pass(600_000);
    expect(computer.journal.unfinishedKeys()).toEqual([]);
  });

  test('applies an answer that comes after it stopped waiting', async () => {
    const late = Promise.withResolvers<void>();
    // Holds the send open, so the executor's wait can run out while the call itself is still
    // pending.
    once('messages.send', 'before', () => late.promise);
    const { id } = await launched();
    await office.pass(60_000);
    await office.pass();
    expect(await stateOf(id)).toBe('in_progress/running');
    late.resolve();
    await office.settle();
    // The late answer confirms the original send. A count of one attempt shows that giving up the
    // wait did not lead to a second send.
    expect(computer.journal.read(id)).toMatchObject({
      phase: 'admitted',
      receiptConfirmed: true,
      attempts: 1,
    });
  });

  test('has a failed engine brought back, once for each task that becomes due', async () => {
    const bringBackEngine = vi.fn<() => void>();
    const engine = { isReady: false };
    const runtime = {
      generation: 1,
      isReadyForScope: () => engine.isReady,
      subscribeStatus: () => () => undefined,
    };
    const { id } = await launched({ runtime, bringBackEngine });
    await office.pass();
    // Launching and a further pass both meet an engine that is not ready, yet it is brought back
    // once and no chat is created. When it becomes ready, the next pass creates the chat.
    expect([bringBackEngine.mock.calls.length, computer.engine.chatsOf(id).length]).toEqual([1, 0]);
    engine.isReady = true;
    await office.pass();
    expect(computer.engine.chatsOf(id)).toHaveLength(1);
  });

  test('waits for a new engine when this one has not loaded its model, and that send does not count', async () => {
    // Queues a single refusal, so the first send is turned away and a later one can succeed.
    computer.engine.refusals.push('model-not-ready');
    const { id, chat } = await launched();
    await office.pass();
    expect(chat.sends).toEqual([]);
    // Another pass alone sends nothing. The prompt goes out after the crash, and the count of one
    // shows that the refused send was left out.
    computer.engine.crash();
    await office.settle();
    expect(computer.journal.read(id)).toMatchObject({ phase: 'admitted', attempts: 1 });
  });

  // The first row lets the receipt through at once, while the second never resolves. The launch
  // must go ahead in both, but only the first prompt can contain the fresh value.
  test.each([
    ['knows', () => undefined, true],
    ['does not wait long for', () => new Promise<void>(() => undefined), false],
  ])('%s what was written elsewhere a second ago', async (_what, onReceipt, isKnown) => {
    const item = await office.supplier();
    const [sampled] = await office.tasks({ workflow_id: `eq.${item}`, status: 'eq.not_started' });
    // Completes the sampling task through the office directly instead of through the computer's
    // executor, which makes it a change written elsewhere.
    await office.bare.rpc('set_task_execution_status_command', {
      target_task_id: sampled.id,
      expected_revision: sampled.revision,
      target_status: 'completed',
      command_key: randomUUID(),
    });
    // Queried again after the completion, so this is the task that has now become open and whose
    // prompt is examined.
    const [next] = await office.tasks({ workflow_id: `eq.${item}`, status: 'eq.not_started' });
    once('applyReceipt', 'before', onReceipt);
    computer.start();
    await office.pass();
    await office.pass(5000);
    expect(promptsOf(chatOf(next.id))[0]?.includes('Origin: Peru')).toBe(isKnown);
  });

  test('that the engine refuses fails its task, and runs again once when the owner opens it', async () => {
    computer.engine.refusals.push('engine-locked');
    const { id } = await launched();
    const { revision, execution_error: error } = await office.task(id);
    expect([await stateOf(id), error]).toEqual(['error/failed', 'launch_failed']);
    // A relaunch with an outdated revision returns null and changes nothing. Only the current
    // revision puts the task back to not started, after which it is prompted once.
    expect(await computer.executor.relaunchUnstarted(id, revision - 1)).toBeNull();
    expect(await computer.executor.relaunchUnstarted(id, revision)).toMatchObject({ status: 'not_started' });
    await office.settle();
    expect([await stateOf(id), chatOf(id).sends.length]).toEqual(['in_progress/running', 1]);
  });

  // Both rows end with two chats: the original and one automatic repeat. One failure leaves the
  // repeat running, while two use it up and fail the task.
  test.each([
    [1, 'in_progress/running'],
    [2, 'error/failed'],
  ])(
    'whose chat fails %i times before it has the prompt is repeated once by itself',
    async (times, state) => {
      let failures = 0;
      computer.onCall = ({ name, when, input }) => {
        // The counter rises only when a send is about to happen, because the earlier conditions
        // stop the evaluation for other calls. With times set to 1, the first send sees 0 and
        // fails, and the second sees 1 and goes through.
        if (name !== 'messages.send' || when !== 'before' || failures++ >= times) return;
        const error = { code: 'execution_failed', message: 'It failed.', correlationId: 'c' };
        computer.engine.emit({
          kind: 'execution.finished',
          sessionId: input.sessionId,
          status: 'failed',
          error,
        });
        throw new Error('The answer was lost.');
      };
      const { id } = await launched();
      // Four passes leave room for a third chat, so the count of two shows that the repeats really
      // stop.
      for (let passes = 0; passes < 4; passes += 1) await office.pass();
      expect([await stateOf(id), computer.engine.chatsOf(id).length]).toEqual([state, 2]);
    },
  );

  test('whose instructions hold a key fails for certain, and sends nothing', async () => {
    const { id, chat } = await launched({}, `Sign in with sk-${'a1B2'.repeat(10)}.`);
    await office.pass();
    // The chat is undefined because the launch failed before one was created, so there was nothing
    // to send to.
    expect([await stateOf(id), chat]).toEqual(['error/failed', undefined]);
  });

  test.each([
    ['a folder changes', async (foldersChanged: () => void) => foldersChanged()],
    ['a drive may have come back unnoticed', () => office.pass(300_000)],
  ])(
    'leaves a task whose folder is missing alone until %s, and tells a member why',
    async (_when, change) => {
      let checks = 0;
      let isHere = false;
      let foldersChanged = () => {};
      const { id } = await launched({
        // Counts the calls while answering with isHere. The increment always gives a number above
        // zero, so that half of the condition never decides the result.
        projectFolderHere: async () => (checks += 1) > 0 && isHere,
        subscribeFolderChanges: (listener) => {
          foldersChanged = listener;
          return () => {};
        },
      });
      await office.pass();
      // A single check after the launch and another pass shows that the folder is not polled on
      // each pass. The null journal entry shows that no launch was recorded for it.
      expect([checks, computer.journal.read(id)]).toEqual([1, null]);
      // A launch by hand does not wait for a folder change. It rejects with the reason, which the
      // automatic attempt leaves out of the journal.
      const manual = computer.executor.launch(id, (await office.task(id)).revision);
      await expect(manual).rejects.toMatchObject({ issue: 'workspace_unavailable' });
      isHere = true;
      await change(foldersChanged);
      await office.settle();
      expect(await stateOf(id)).toBe('in_progress/running');
    },
  );

  test('whose answer does not come is begun anew a little later, without a notice', async () => {
    const stages: unknown[] = [];
    const id = await office.dueTask();
    // Only the first load hangs, so a later attempt can get its answer.
    once('loadTask', 'before', () => new Promise<void>(() => undefined));
    computer.start();
    // Notices without a stage are stored as null and filtered out below, so the empty list means
    // that no notice named a stage.
    computer.executor.subscribeLaunchNotices(({ stage }) => stages.push(stage ?? null));
    for (const wait of [30_000, 15_000, 30_000, 30_000]) await office.pass(wait);
    expect([await stateOf(id), stages.filter(Boolean)]).toEqual(['in_progress/running', []]);
  });

  test('backs off from a setup that needs the member, with a notice each time', async () => {
    const notices: TaskLaunchNotice[] = [];
    let isMended = false;
    const id = await office.dueTask();
    // Preparation keeps failing until isMended is set, and dependencyFailure classifies the error
    // so that its notices carry the dependencies stage.
    computer.start({
      prepareWorkspaceTask: (task) =>
        isMended ? Promise.resolve(task) : Promise.reject(new Error('Sign in.')),
      dependencyFailure: () => ({ revision: 1, attributes: {} }),
    });
    computer.executor.subscribeLaunchNotices((notice) => notices.push(notice));
    const attempts = [];
    for (const wait of [30_000, 15_000, 30_000, 30_000, 30_000]) {
      await office.pass(wait);
      attempts.push(notices.filter(({ stage }) => stage === 'dependencies').length);
    }
    // The waits add up to 30,000, 45,000, 75,000, 105,000 and 135,000. The pass that ends at
    // 105,000 brings no new notice, so the pause after the third attempt is longer than 30,000.
    expect(attempts).toEqual([1, 2, 3, 3, 4]);
    isMended = true;
    // A launch by hand succeeds straight away, without waiting for the next automatic attempt to
    // fall due.
    expect(await computer.executor.launch(id, (await office.task(id)).revision)).toMatchObject({
      taskId: id,
    });
  });

  test('backs off from a catalogue that cannot be read, until its task is edited', async () => {
    const loadCatalog = vi.fn(() => Promise.reject(new Error('The policy is damaged.')));
    const id = await office.dueTask();
    computer.start({ catalog: { loadCatalog, loadSkillVersions: async () => [], planModelsFor: () => [] } });
    const attempts = [];
    for (const wait of [30_000, 15_000, 30_000, 30_000, 30_000, 30_000]) {
      await office.pass(wait);
      attempts.push(loadCatalog.mock.calls.length);
    }
    // The fourth and sixth passes add no read, which shows the growing pause between attempts.
    // Raising the revision ends that pause, and the next pass reads the catalogue for the fifth
    // time.
    expect(attempts).toEqual([1, 2, 3, 3, 4, 4]);
    await office.raiseRevision(id);
    await office.pass();
    expect(loadCatalog).toHaveBeenCalledTimes(5);

    computer.kill();
    // This start leaves out the failing catalogue. The task runs after one pass, so the pause
    // built up earlier does not hold it back after a restart.
    computer.start();
    await office.pass();
    expect(await stateOf(id)).toBe('in_progress/running');
  });

  test.each([
    ['running', 'in_progress/running'],
    ['awaiting_approval', 'needs_input/waiting_for_input'],
  ])(
    'that was given up as unknown is taken back when its chat turns out to be %s',
    async (state, expected) => {
      const prompts: any[] = [];
      computer.onCall = ({ name, input }) => {
        // push returns the new length, so only the first recorded send kills the computer. Later
        // sends would still be recorded, and the final count of one rules them out.
        if (name === 'messages.send' && prompts.push(input) === 1) computer.kill();
      };
      const { id, chat } = await launched();
      computer.start();
      await office.pass();
      expect(await stateOf(id)).toBe('error/reconciling');

      // The prompt arrives after all, while nobody listens.
      computer.kill();
      // Delivers the prompt with the message id and text of the interrupted send, which lets the
      // restarted executor recognise it as its own.
      computer.engine.prompt(chat, prompts[0].messageId, prompts[0].text);
      chat.session.state = state;
      computer.start();
      await office.pass();
      expect([await stateOf(id), prompts.length]).toEqual([expected, 1]);
    },
  );
});

// The character takes three bytes in UTF-8, so these instructions come to 393,216 bytes. A limit
// counted in bytes would be met far sooner than one counted in characters.
test('instructions of 131,072 Chinese characters start, wait and wake', async () => {
  const instructions = '咖'.repeat(131_072);
  const { id, chat } = await launched({}, instructions, { retry_limit: 2 });
  expect(await office.pause(computer, chat)).toBe(true);
  await answer(chat, 'Waiting.');
  // The wake-up falls due at 300,000 in total. At 299,000 there is still one send, and the last
  // 1,000 brings the second.
  await office.pass(299_000);
  expect([await stateOf(id), chat.sends.length]).toEqual(['waiting/running', 1]);
  await office.pass(1_000);
  // Shortens the instructions to one mark, so the patterns can show that the wake-up prompt has
  // its own heading and still repeats the instructions in full.
  const prompts = promptsOf(chat).map((text) => text.replace(instructions, '…'));
  expect(prompts).toEqual([
    expect.stringMatching(/^…/),
    expect.stringMatching(/^\[Task woke up][^]*The delivery\.\n\n…/),
  ]);
  expect(await office.finish(computer, chat)).toBe(true);
});

test('the wait of a chat that was archived is cancelled', async () => {
  const { id, chat } = await launched({}, 'Wait.', { retry_limit: 1 });
  await office.pause(computer, chat);
  // The chat is archived after the pause was requested but before the turn ends, so the wait is
  // cancelled as the answer comes in.
  chat.session.lifecycle = 'archived';
  await answer(chat, 'Waiting.');
  expect(await office.task(id)).toMatchObject({ status: 'error', execution_error: 'retry_cancelled' });
});

// The expected state depends on how far the run had come when the task was archived. In each row
// the chat must end idle and the journal must have nothing left to settle.
test.each([
  ['works', 'needs_input/cancelled'],
  ['asks', 'needs_input/cancelled'],
  ['waits', 'error/failed'],
  ['has answered', 'needs_input/waiting_for_input'],
])('a task that is archived while its agent %s is %s when restored', async (doing, expected) => {
  const { id, chat } = await launched({}, 'Count.', { retry_limit: 1 });
  // Waiting takes both steps, a requested pause and then an answer that ends the turn. The row for
  // a working agent needs no preparation, since a launched task is already running.
  if (doing === 'waits') await office.pause(computer, chat);
  if (doing === 'waits' || doing === 'has answered') await answer(chat, 'Forty.');
  if (doing === 'asks') chat.session.state = 'awaiting_question';
  await office.pass();
  const { revision } = await office.task(id);
  // The revision is read after the preparation above, because those steps may have raised it and
  // the archive command names the revision it expects.
  const command = { target_task_id: id, expected_revision: revision, command_key: randomUUID() };
  await office.bare.rpc('set_task_archived', { ...command, archived: true });
  await office.pass();
  await office.pass();
  expect([await stateOf(id), chat.session.state]).toEqual([expected, 'idle']);
  expect(computer.journal.unfinishedKeys()).toEqual([]);
});

// The long reply has 131,073 characters. It is saved as 131,071 of them plus the ellipsis, which
// makes 131,072. The NUL is dropped and the text around it joins up.
test.each([
  ['the character NUL', 'For\0ty.', 'Forty.'],
  ['more than a comment may have', 'x'.repeat(131_073), `${'x'.repeat(131_071)}…`],
])('a reply with %s is saved without it', async (_what, text, saved) => {
  const { id, chat } = await launched();
  await answer(chat, text);
  expect(await office.replies(id)).toEqual([saved]);
});

// Each row starts another turn soon after the first answer, in a different way. The first answer
// must not be lost, replaced by the second or saved twice.
test.each<[string, (id: string, chat: MemoryChat) => Promise<unknown>]>([
  [
    'the agent wakes up',
    async (_id, chat) => {
      expect(await office.pause(computer, chat)).toBe(true);
      await answer(chat, 'First.');
      await office.pass(300_000);
    },
  ],
  [
    'a queued message follows at once',
    async (_id, chat) => {
      // The turn ends and the queued message starts with no office pass in between, so the
      // executor gets little time to collect the first answer.
      computer.engine.endTurn(chat, 'completed', 'First.');
      await followUp(chat);
    },
  ],
  [
    'the result of a subagent follows at once',
    async (id, chat) => {
      const work = { jobId: 'job', childSessionId: 'child' };
      for (const phase of ['pending', 'delivering'] as const)
        await computer.executor.observeSubagentWork(id, chat.session.id, { ...work, phase });
      computer.engine.endTurn(chat, 'completed', 'First.');
      // The prompt id is derived from the job id, which marks this message as the subagent's
      // result and not as one written by the member.
      await followUp(chat, subagentCompletionPromptId('job'));
      await computer.executor.observeSubagentWork(id, chat.session.id, { ...work, phase: 'delivered' });
    },
  ],
])('an answer reaches the task, once, although %s', async (_what, follow) => {
  const { id, chat } = await launched({}, 'Count.', { retry_limit: 1 });
  await follow(id, chat);
  await answer(chat, 'Second.');
  await office.pass();
  expect(await office.replies(id)).toEqual(['First.', 'Second.']);
});

test('a damaged record stops no other task, and its own can be reset and run again', async () => {
  const { id } = await launched();
  const { scope, deviceState } = computer.desktop.localData.access!;
  // This codec ignores the given value and writes a phase of its own, which puts a damaged record
  // under the task's key without going through the journal.
  const codec = { schemaVersion: 1, encode: () => ({ phase: 'lost' }), decode: () => null };
  const address = {
    scope: { kind: 'organization', scope },
    namespace: 'task-agent-launches',
    key: id,
  } as const;
  deviceState.set({ ...address, codec, value: null, updatedAt: new Date().toISOString() });
  // A second task launched while the record is damaged shows that the fault stays with its own
  // task.
  const other = await office.dueTask();
  await office.pass();
  expect(await stateOf(other)).toBe('in_progress/running');
  await reset(id);
  expect(await computer.executor.launch(id, (await office.task(id)).revision)).toMatchObject({ taskId: id });
  // Exactly one diagnostic is expected, although the record may be met by several passes, the
  // reset and the new launch.
  expect(computer.diagnostics.filter(({ code }) => code === 'launch.record_discarded')).toHaveLength(1);
});

test('a run that ended after the backup to which the cloud went back ends there once more', async () => {
  const { id, chat } = await launched();
  // The backup is taken while the task is running, so restoring it later brings back a state from
  // before the answer.
  await office.backup('keep_backup');
  expect(await office.finish(computer, chat)).toBe(true);
  await answer(chat, 'Counted.');
  await office.pass();
  expect([await stateOf(id), computer.journal.unfinishedKeys()]).toEqual(['completed/succeeded', []]);
  await office.backup('restore_backup');
  await computer.desktop.refresh();
  expect(await stateOf(id)).toBe('in_progress/running');
  await office.pass();
  await office.pass();
  // The chat had already ended, so the restored run is ended from what is still known of it. The
  // task now waits for the member instead of counting as completed, and the reply appears once.
  expect([await stateOf(id), await office.replies(id)]).toEqual([
    'needs_input/waiting_for_input',
    ['Counted.'],
  ]);
});

test('a reset is settled although the member has deleted the chat', async () => {
  const { id, chat } = await launched();
  // With the chat gone there is no turn left to stop. The reset must still finish and leave no
  // cleanup entry waiting.
  computer.engine.chats.delete(chat.session.id);
  await reset(id);
  await office.pass();
  expect([await stateOf(id), computer.journal.unfinishedKeys()]).toEqual(['not_started/null', []]);
});

test('a reset stops the turn, and the old chat can no longer finish the task', async () => {
  const { id, chat } = await launched();
  await reset(id);
  expect([chat.session.state, await stateOf(id), computer.journal.unfinishedKeys()]).toEqual([
    'idle',
    'not_started/null',
    [],
  ]);
  // The old chat no longer gets a context for this task, which is what keeps a late action from it
  // away from the task after the reset.
  expect(await computer.executor.executionContext(id, chat.session.id)).toMatchObject({ state: 'missing' });
});

test('sleep spares the subagents of a run, and a reset ends them even while their parent rests', async () => {
  const { id, chat } = await launched();
  const work = { jobId: 'job', childSessionId: 'child', phase: 'pending' } as const;
  await computer.executor.observeSubagentWork(id, chat.session.id, work);
  const stops: boolean[] = [];
  computer.onCall = ({ name, when, input }) => {
    // Records one value for each cancel request: true if it spares the subagents and false if it
    // does not.
    if (name === 'messages.cancel' && when === 'before') stops.push(input.keepsSubagents === true);
  };
  computer.sleep(true);
  await office.pass();
  computer.sleep(false);
  await office.pass();
  // The parent's turn ends here while the subagent's work is still pending, so the reset meets a
  // chat that is already at rest.
  await answer(chat, 'A helper is on it.');
  await reset(id);
  await office.pass();
  // The first cancel comes from sleep and keeps the subagents. The second comes from the reset,
  // which sends it despite the resting parent and ends them.
  expect(stops).toEqual([true, false]);
});

test('a shutdown waits for a launch under way and takes no other', async () => {
  const late = Promise.withResolvers<void>();
  // The prompt has been sent but its answer is held back, so the shutdown begins with a launch
  // still open.
  once('messages.send', 'after', () => late.promise);
  const { id } = await launched();
  const drained = computer.executor.beginShutdown(new AbortController().signal);
  // Refused while the first launch is still pending, which shows that new work is turned away as
  // soon as the shutdown begins and not only once it has drained.
  await expect(computer.executor.launch(randomUUID(), 1)).rejects.toThrow('The desktop is shutting down.');
  late.resolve();
  // The shutdown reports true only after the held answer is released, and by then the journal has
  // the open launch as admitted.
  expect([await drained, computer.journal.read(id)?.phase]).toEqual([true, 'admitted']);
});
