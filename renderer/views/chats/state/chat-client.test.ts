/*
 * Drives a ChatClient against a fake runtime and checks what ends up stored, queued, drafted or
 * listed when sends are refused, answers get lost, the engine changes or the page restarts. Tests
 * replace single answers of the runtime, publish events by hand and then wait one turn of the
 * event loop before they look. A restart is played by calling close and opening a second page on
 * the same runtime, which keeps the messages and the saved records. The last test drives a Relay
 * alone.
 */
import { afterEach, describe, expect, test } from 'vitest';
import { OpaqueWorkspaceHandleIdSchema } from '../../../../main/contracts/harness/identifiers.ts';
import { HarnessSessionSchema } from '../../../../main/contracts/harness/sessions.ts';
import { textOf } from '../conversation/turns.ts';
import {
  approval,
  CHAT,
  message,
  ORGANIZATION,
  prompt,
  refuse,
  TestRuntime,
  textPart,
} from '../testing/runtime.ts';
import { ChatClient } from './chat-client.ts';
import { editDraft } from './prompts.ts';
import { Relay } from './relay.ts';

/**
 * The usage fields that do not matter to the context test, which adds only the occupancy and the
 * message count.
 */
const NO_USAGE = {
  schemaVersion: 1,
  sessionId: CHAT.id,
  modelProviderId: null,
  modelId: null,
  contextLimitTokens: null,
  contextUsagePercent: null,
  uncachedInputTokens: 0,
  cacheReadTokens: 0,
  outputTokens: 0,
  cacheWriteTokens: 0,
  sessionCostUsd: null,
  lastActivityAt: null,
};

/** The test runtime answers without timers, so one turn of the event loop lets everything finish. */
const settled = () => new Promise((resolve) => setTimeout(resolve));

/**
 * Open pages leave their stop function here. splice(0) empties the list as it reads it, so a page
 * is not stopped again after the next test.
 */
const stops: (() => void)[] = [];
afterEach(() => stops.splice(0).forEach((stop) => stop()));

/** A page that has just loaded. */
async function openPage(runtime = new TestRuntime()) {
  const chats = new ChatClient(runtime.desktop, runtime.cloud, ORGANIZATION);
  const close = chats.start();
  stops.push(close);
  // This wait lets the engine's status and the reads that follow it finish; the one below does the
  // same for the record of the outbox.
  await settled();
  const outbox = chats.outbox(CHAT.id);
  await settled();
  // Read from the runtime and not from the client, so it shows what really arrived rather than
  // what the page believes.
  const stored = () => runtime.messages.filter(({ role }) => role === 'user').map((one) => textOf([one]));
  const queued = () => outbox.record.get().followUps.map((followUp) => followUp.prompt.text);
  return { runtime, chats, outbox, close, stored, queued };
}

describe('sending', () => {
  // The columns are the case, the code of the refusal, whether the message arrives all the same,
  // and the expected draft and failure. The code harness-unavailable stands in two rows with
  // opposite results: if the message did not arrive, the text returns to the draft with a failure;
  // if it did, the draft is empty and no failure shows.
  test.each([
    ['refused', 'prompt-not-admitted', false, 'Hello', 'prompt-not-admitted'],
    ['lost on its way there', 'harness-unavailable', false, 'Hello', 'harness-unavailable'],
    ['stored, with the answer lost', 'harness-unavailable', true, '', null],
    ['stored as the engine was replaced', 'runtime-rotated', true, '', null],
  ] as const)('a prompt that is %s ends up in one place', async (_case, code, arrives, draft, failure) => {
    const { runtime, outbox, stored } = await openPage();
    runtime.answers['messages.send'] = (request) => {
      // Admitting first and refusing afterwards plays a send that took effect although its answer
      // was an error.
      if (arrives) runtime.admit(request);
      refuse(code);
    };
    await outbox.submit(prompt('Hello'));
    expect(stored()).toEqual(arrives ? ['Hello'] : []);
    expect(outbox.record.get().draft.text).toBe(draft);
    expect(outbox.record.get().ordinarySend).toBeUndefined();
    expect(outbox.sending.get().failure).toBe(failure);
  });

  test('a prompt that the engine stores late is not stored again by the second try', async () => {
    const { runtime, outbox, stored } = await openPage();
    // Keeps the first request so that it can be admitted after its refusal has already put the
    // text back into the draft. The second submit carries the same text, yet "Hello" may stand in
    // the store only once.
    let late = () => {};
    runtime.answers['messages.send'] = (request) => {
      late = () => void runtime.admit(request);
      refuse('harness-unavailable');
    };
    await outbox.submit(prompt('Hello'));
    late();
    runtime.answers['messages.send'] = (request) => runtime.admit(request);
    await outbox.submit(prompt('Hello'));
    expect(stored()).toEqual(['Hello']);
  });

  // The send never gets an answer, so the page closes without knowing its outcome. The next page
  // goes by what the runtime holds: if the message arrived, the draft is empty; if not, "Hello" is
  // back in the draft and is not sent by itself.
  test.each([
    [true, ''],
    [false, 'Hello'],
  ])('after a restart in the middle of a send (arrived: %s) the engine is asked', async (arrives, draft) => {
    const { runtime, outbox, close } = await openPage();
    runtime.answers['messages.send'] = (request) => {
      if (arrives) runtime.admit(request);
      return new Promise(() => {});
    };
    // Not awaited, because the send inside it never settles.
    void outbox.submit(prompt('Hello'));
    await settled();
    close();
    const next = await openPage(runtime);
    expect(next.outbox.record.get().draft.text).toBe(draft);
    expect(next.outbox.record.get().ordinarySend).toBeUndefined();
    // The count stays at 0 when the message did not arrive, although messages.send was called, so
    // it covers admitted requests only. No second one after the restart means that the new page
    // did not repeat the send.
    expect(runtime.sends).toHaveLength(arrives ? 1 : 0);
  });

  test('a run that ends before its send is answered leaves the chat idle', async () => {
    const { runtime, chats, outbox } = await openPage();
    runtime.answers['messages.send'] = (request) => {
      // The run both begins and ends before the send returns. The late answer must not set the
      // chat back to running, or it would look busy with nothing left to end it.
      const admitted = runtime.admit(request);
      runtime.finish('completed');
      return admitted;
    };
    await outbox.submit(prompt('Hello'));
    expect(chats.directory.get(CHAT.id)?.state).toBe('idle');
  });

  // Here the end of the earlier run is reported while the new send is under way. If that end were
  // taken for the end of the new run, the chat would look idle and "One more thing" would be
  // stored instead of held back.
  test('a prompt that is sent before the last run is reported as finished leaves the chat running', async () => {
    const { runtime, chats, outbox, stored } = await openPage();
    runtime.answers['messages.send'] = (request) => {
      runtime.finish('completed');
      return runtime.admit(request);
    };
    await outbox.submit(prompt('Hello'));
    expect(chats.directory.get(CHAT.id)?.state).toBe('running');
    await outbox.submit(prompt('One more thing'));
    expect(stored()).toEqual(['Hello']);
  });
});

describe('follow-ups', () => {
  // The first prompt starts a run, so the other two wait: "First" is stored, "Second" and "Third"
  // are queued.
  async function busyChat() {
    const page = await openPage();
    for (const text of ['First', 'Second', 'Third']) await page.outbox.submit(prompt(text));
    return page;
  }

  test('tell the agent what was open when they were written', async () => {
    const { runtime, outbox } = await openPage();
    // A note goes with the prompt that is submitted next. "Hello" has none, "Delete this mail" is
    // queued with the offer, and attaching the lease afterwards must not change that queued note.
    const open = (text: string) => outbox.attachNote({ label: 'Open view', text });
    await outbox.submit(prompt('Hello'));
    open('the offer');
    await outbox.submit(prompt('Delete this mail'));
    open('the lease');
    // This end releases the queued mail prompt. The second one ends that prompt's run, so the last
    // submit meets an idle chat and goes out at once with the lease.
    runtime.finish('completed');
    await settled();
    runtime.finish('completed');
    await settled();
    await outbox.submit(prompt('Answer this mail'));
    expect(runtime.sends.map(({ note }) => note?.text)).toEqual([undefined, 'the offer', 'the lease']);
  });

  test('go one at a time, each when the answer before it is complete, also after a restart', async () => {
    const { runtime, stored, close } = await busyChat();
    expect(stored()).toEqual(['First']);
    runtime.finish('completed');
    await settled();
    expect(stored()).toEqual(['First', 'Second']);
    close();
    // The answer is stored and the run ends while no page listens. The next page has to find this
    // out by reading, and only then may it send "Third".
    runtime.messages.push(message('msg_answer', {}));
    runtime.finish('completed');
    expect((await openPage(runtime)).queued()).toEqual([]);
    expect(stored()).toEqual(['First', 'Second', 'Third']);
  });

  // Such an end pauses the queue, so even the explicit drain sends nothing. resume then sends
  // "Second" alone, since "Third" has to wait for the end of that run.
  test.each(['cancelled', 'failed'] as const)('wait for the member after a run that %s', async (status) => {
    const { runtime, outbox, stored, queued } = await busyChat();
    runtime.finish(status);
    await outbox.drain();
    expect(queued()).toEqual(['Second', 'Third']);
    await outbox.resume();
    expect(stored()).toEqual(['First', 'Second']);
  });

  // The last column is what stands after "First" in the store when the page comes back: a broken
  // answer, one whose last step asked for tools, or nothing. None of them is a complete answer, so
  // the queue comes back paused instead of going on by itself.
  test.each([
    ['interrupted', [{ state: 'interrupted' }]],
    ['cut off between two steps', [{ finishReason: 'tool-calls' }]],
    ['never begun', []],
  ])('wait for the member after an answer that was %s while the page was away', async (_case, answers) => {
    const { runtime, stored, close } = await busyChat();
    close();
    runtime.messages.push(...answers.map((fields) => message('msg_answer', fields)));
    // Set directly instead of through finish, as no run reports its end in this case; the page
    // sees an idle chat and must judge by the messages.
    runtime.session = { ...runtime.session, state: 'idle' };
    const { outbox, queued } = await openPage(runtime);
    expect([queued(), outbox.record.get().queuePaused]).toEqual([['Second', 'Third'], true]);
    await outbox.resume();
    expect(stored()).toEqual(['First', 'Second']);
  });

  // The page stays open this time, but the test never calls finish. How the run ended can be told
  // from the interrupted answer, which is in the store before the engine is ready again.
  test('wait for the member after an answer that ended with its engine', async () => {
    const { runtime, outbox, stored } = await busyChat();
    runtime.setEngine('starting');
    runtime.messages.push(message('msg_answer', { state: 'interrupted' }));
    runtime.setEngine('ready');
    await settled();
    expect([stored(), outbox.record.get().queuePaused]).toEqual([['First'], true]);
  });

  // The stopped answer was already there when this prompt was written, so it is no reason to hold
  // the prompt back. In the tests above the prompts were queued before the run broke off.
  test('one written offline goes out although the answer before it was stopped', async () => {
    const runtime = new TestRuntime();
    runtime.messages.push(message('msg_answer', { state: 'cancelled' }));
    const { chats, outbox, stored } = await openPage(runtime);
    chats.setOnline(false);
    await outbox.submit(prompt('Something else'));
    chats.setOnline(true);
    await settled();
    expect(stored()).toEqual(['Something else']);
  });

  test('one sent out of turn steers the run, whose end does not pause the rest', async () => {
    const { runtime, outbox } = await busyChat();
    // Index 1 is "Third", which overtakes "Second" and joins the current run as a steer.
    await outbox.sendFollowUp(outbox.record.get().followUps[1]!.id);
    expect(runtime.sends.at(-1)).toMatchObject({ text: 'Third', delivery: 'steer' });
    // Two ends arrive after the steer, first a cancelled one and then a completed one. Without the
    // steer the cancelled one would pause the queue; here "Second" must still go out in its turn.
    runtime.publish({ kind: 'execution.finished', sessionId: CHAT.id, status: 'cancelled', error: null });
    runtime.finish('completed');
    await settled();
    expect(runtime.sends.at(-1)).toMatchObject({ text: 'Second', delivery: 'queue' });
  });

  test('one sent out of turn is not held up by a question of the agent', async () => {
    const { runtime, outbox } = await busyChat();
    const rejected: string[] = [];
    runtime.answers['questions.reject'] = ({ questionId }) => {
      rejected.push(questionId);
      return null;
    };
    const options = [{ label: 'Hall 4', description: '' }];
    const asked = {
      header: 'Hall',
      question: 'Which hall?',
      options,
      multiple: false,
      allowCustomAnswer: true,
    };
    const question = {
      schemaVersion: 1,
      questionId: 'que_1',
      sessionId: CHAT.id,
      messageId: null,
      toolCallId: null,
      questions: [asked],
      createdAt: CHAT.createdAt,
    };
    runtime.publish({ kind: 'question.requested', question });
    // A steer makes the client dismiss the chat's open questions. The recorded id shows that the
    // rejection reached the runtime.
    await outbox.sendFollowUp(outbox.record.get().followUps[0]!.id);
    await settled();
    expect(rejected).toEqual(['que_1']);
  });

  test('a run that ended with its engine takes none, although the index still lists it as running', async () => {
    const runtime = new TestRuntime();
    // The index says running while the engine is only starting, so that run cannot be alive. The
    // directory must show it as failed, or the prompt below would be queued behind a run that
    // never ends.
    runtime.session = { ...CHAT, state: 'running' };
    runtime.setEngine('starting');
    const { chats, outbox, stored } = await openPage(runtime);
    expect(chats.directory.get(CHAT.id)?.state).toBe('failed');
    runtime.setEngine('ready');
    await settled();
    await outbox.submit(prompt('Once more'));
    expect(stored()).toEqual(['Once more']);
    // This run was begun under the ready engine, so rereading the index must leave it running and
    // not mark it failed like the old one.
    await chats.readLocal();
    expect(chats.directory.get(CHAT.id)?.state).toBe('running');
  });

  test('a prompt that meets an unnoticed outage waits for the network', async () => {
    const { runtime, outbox, stored, queued } = await openPage();
    // The link breaks without a call to setOnline, so the client still believes it is online when
    // it sends. The refusal makes it ask the cloud again, and the prompt then moves to the queue
    // instead of back into the draft with a failure.
    runtime.connected = false;
    runtime.answers['messages.send'] = (request) =>
      runtime.connected ? runtime.admit(request) : refuse('prompt-not-admitted');
    await outbox.submit(prompt('Later'));
    expect([queued(), outbox.record.get().draft.text, outbox.sending.get().failure]).toEqual([
      ['Later'],
      '',
      null,
    ]);
    runtime.connected = true;
    // The refresh lets the client notice that the cloud is reachable again, and that change drains
    // the queues.
    await runtime.cloud.refresh();
    await settled();
    expect([queued(), stored()]).toEqual([[], ['Later']]);
  });

  test('offline a prompt waits, and a secret in the draft does not keep it from being saved', async () => {
    const { runtime, chats, outbox, close, stored } = await openPage();
    chats.setOnline(false);
    await outbox.submit(prompt('Later'));
    // The text has the shape of a credential, 48 characters after the scheme. The next page finds
    // the draft empty but still sends "Later", so the draft alone is left out of what is saved,
    // not the whole record.
    editDraft(outbox.record, () => prompt(`Authorization: Bearer ${'a1B2'.repeat(12)}`));
    close();
    await settled();
    expect(stored()).toEqual([]);
    const next = await openPage(runtime);
    expect(stored()).toEqual(['Later']);
    expect(next.outbox.record.get().draft.text).toBe('');
  });
});

describe('a streamed answer', () => {
  const answer = (text: string, done = false) =>
    message('msg_a', { state: done ? 'complete' : 'streaming', parts: [textPart('prt_a', text, done)] });
  const address = { sessionId: CHAT.id, messageId: 'msg_a', partId: 'prt_a', channel: 'text' };
  // The sequence is given by hand, so a test can place a piece before, during or after a read.
  const delta = (sequence: number, text: string) => ({
    kind: 'message.delta',
    ...address,
    sequence,
    delta: text,
  });

  // Piece 0 arrives before the read, piece 1 during it and piece 2 after it, while the stored text
  // lags behind, is level with piece 0 or is already whole. With "One " stored, "two " and "three"
  // have to be added; with "One two three" stored, neither may be added again.
  test.each(['', 'One ', 'One two three'])(
    'is whole when the chat is opened with %j of it stored',
    async (storedText) => {
      const { runtime, chats } = await openPage();
      runtime.publish({ kind: 'message.upserted', message: answer('') });
      runtime.publish(delta(0, 'One '));
      runtime.answers['messages.list'] = () => {
        runtime.publish(delta(1, 'two '));
        return [answer(storedText)];
      };
      chats.view(CHAT.id);
      await settled();
      runtime.publish(delta(2, 'three'));
      expect(textOf(chats.conversation(CHAT.id).history.get().messages)).toBe('One two three');
    },
  );

  test('keeps its final text against a late delta and an older read', async () => {
    const { runtime, chats } = await openPage();
    runtime.answers['messages.list'] = () => {
      // The final text arrives during a read that still answers "One". The read must not replace
      // it, and the delta after it must not append a second "two".
      runtime.publish({ kind: 'message.upserted', message: answer('One two', true) });
      runtime.publish(delta(7, 'two'));
      return [answer('One')];
    };
    chats.view(CHAT.id);
    await settled();
    const { messages } = chats.conversation(CHAT.id).history.get();
    expect([textOf(messages), messages[0]?.state]).toEqual(['One two', 'complete']);
  });
});

describe('what waits for the member', () => {
  test('is there after a reload, and a card that was settled during the read does not come back', async () => {
    const runtime = new TestRuntime();
    runtime.session = { ...CHAT, state: 'awaiting_approval' };
    let open = [approval({ approvalId: 'policy_1' }), approval({ approvalId: 'policy_2' })];
    runtime.answers['approvals.list'] = () => {
      // Taken before policy_1 is settled, so this answer still names both cards although the event
      // has removed one. Storing the answer as it is would bring policy_1 back.
      const value = open;
      if (open.length === 2) {
        open = open.slice(1);
        runtime.publish({
          kind: 'approval.resolved',
          sessionId: CHAT.id,
          approvalId: 'policy_1',
          decision: 'deny',
        });
      }
      return { ok: true, value };
    };
    const { chats } = await openPage(runtime);
    expect(chats.waits.state.get()).toEqual(open);
  });

  test('is there in a chat that was too old to be asked about when the page loaded', async () => {
    const { runtime, chats } = await openPage();
    // Put straight into the directory, so the client knows that the chat waits but has not read
    // for what. Opening the chat has to do that read.
    chats.directory.put({ ...CHAT, state: 'awaiting_approval' });
    const open = [approval()];
    runtime.answers['approvals.list'] = () => ({ ok: true, value: open });
    chats.view(CHAT.id);
    await settled();
    expect(chats.waits.state.get()).toEqual(open);
  });

  test('a decision that met a new engine is offered again only if the card still waits', async () => {
    const { runtime, chats } = await openPage();
    const card = approval();
    runtime.publish({ kind: 'approval.requested', approval: card });
    runtime.answers['approvals.respond'] = () => refuse('runtime-rotated');
    await chats.waits.decide(card, 'allow_once');
    expect(chats.waits.state.get()).toEqual([]);
  });

  test('each new wait and each end has its sound, and an answer that nobody watched is unread', async () => {
    const { runtime, chats, outbox } = await openPage();
    const cues: string[] = [];
    chats.cues.add((cue) => cues.push(cue));
    const card = approval();
    runtime.publish({ kind: 'approval.requested', approval: card });
    // The same card again makes no sound, and neither does the cancelled run: five events give
    // three cues.
    runtime.publish({ kind: 'approval.requested', approval: card });
    for (const status of ['cancelled', 'completed', 'failed'] as const) runtime.finish(status);
    await settled();
    expect(cues).toEqual(['permissions', 'agent', 'errors']);
    expect(outbox.record.get().unread).toBe(true);
    // The returned function is not called, so the chat stays in view and the next completed run
    // leaves it read.
    chats.view(CHAT.id);
    runtime.finish('completed');
    await settled();
    expect(outbox.record.get().unread).toBe(false);
  });
});

// The draft is saved by a first page, and the second one then finds a session without messages.
// With an empty draft it asks for one deletion; with half a thought it asks for none, so no typed
// text is lost with the chat.
test.each([
  ['', 1],
  ['Half a thought', 0],
])('an old chat without messages and with the draft %j is deleted %i times', async (draft, deletions) => {
  const { runtime, outbox, close } = await openPage();
  editDraft(outbox.record, () => prompt(draft));
  close();
  await settled();
  const requests: unknown[] = [];
  runtime.session = { ...CHAT, title: 'New chat', hasMessages: false };
  runtime.answers['sessions.delete'] = (request) => (requests.push(request), null);
  await openPage(runtime);
  expect(requests).toEqual(Array(deletions).fill(expect.objectContaining({ onlyIfEmpty: true })));
});

// In the first case the refusal comes before anything was made, so a second call has to make the
// chat. In the second the chat exists although its answer was an error, and it must be found
// instead of made again.
test.each([
  ['before', 2],
  ['after', 1],
])('a new chat that a restart cuts %s it exists is made once and gets its prompt', async (when, calls) => {
  const runtime = new TestRuntime();
  const unused = { ...CHAT, title: 'New chat', hasMessages: false };
  const { chats, stored } = await openPage(runtime);
  // An older empty chat may lie in another folder.
  runtime.session = HarnessSessionSchema.parse({ ...unused, id: 'ses_older' });
  let count = 0;
  runtime.answers['sessions.create'] = () => {
    count += 1;
    if (when === 'after' || count > 1) {
      // The present time marks this chat as made by the call. After a refusal that made nothing
      // only ses_older is there, and taking that one would put the prompt into the wrong chat.
      runtime.session = HarnessSessionSchema.parse({ ...unused, createdAt: new Date().toISOString() });
    }
    return count > 1 ? runtime.session : refuse('runtime-rotated');
  };
  expect(await chats.newChat.begin(prompt('Hello'))).toMatchObject({ value: { id: CHAT.id } });
  await settled();
  expect([count, stored()]).toEqual([calls, ['Hello']]);
});

test('a refused first message is back in the box for a new chat, and the next try makes no second one', async () => {
  const runtime = new TestRuntime();
  const { chats, stored } = await openPage(runtime);
  const made = HarnessSessionSchema.parse({ ...CHAT, id: 'ses_new', title: 'New chat', hasMessages: false });
  let creations = 0;
  runtime.answers['sessions.create'] = () => ((creations += 1), made);
  runtime.answers['messages.send'] = () => refuse('prompt-not-admitted');
  const isListed = () => chats.directory.get(made.id) !== undefined;
  await chats.newChat.begin(prompt('Hello'));
  chats.select(made.id);
  expect(isListed()).toBe(true);
  // Until here the send is still under way and the chat is listed. Its refusal then puts the text
  // back into the box for a new chat and takes the chat out of the list and the selection.
  await settled();
  expect(chats.newChat.record.get().draft.text).toBe('Hello');
  expect(chats.newChat.failure.get()?.code).toBe('prompt-not-admitted');
  expect([isListed(), chats.navigation.get().selectedSessionId]).toEqual([false, null]);
  // An event about the hidden chat must not list it again while its first message is still unsent.
  runtime.publish({ kind: 'session.upserted', session: made });
  expect(isListed()).toBe(false);

  runtime.answers['messages.send'] = (request) => runtime.admit(request);
  // This try uses the chat made before, so creations stays at 1, and the admitted message brings
  // the chat back into the list.
  await chats.newChat.begin(prompt('Hello'));
  await settled();
  expect([creations, stored(), isListed()]).toEqual([1, ['Hello'], true]);
});

test('a second chat in a folder leaves its project to the runtime', async () => {
  const runtime = new TestRuntime();
  const workspaceHandleId = OpaqueWorkspaceHandleIdSchema.parse('workspace_folder');
  // The chat already in this folder has a project. A second one must name the folder alone and not
  // copy that project into its request.
  runtime.session = HarnessSessionSchema.parse({ ...CHAT, workspaceHandleId, projectId: ORGANIZATION });
  const { chats } = await openPage(runtime);
  let request: unknown;
  runtime.answers['sessions.create'] = (sent) => ((request = sent), runtime.session);
  chats.newChat.placeIn(workspaceHandleId);
  await chats.newChat.begin(prompt('Hello'));
  expect(request).toMatchObject({ workspaceHandleId });
  expect(request).not.toHaveProperty('projectId');
});

test('the context in use is known again once messages that were taken back are restored', async () => {
  const { runtime, chats } = await openPage();
  const { progress } = chats.conversation(CHAT.id);
  const publish = (occupancy: number | null, messageCount: number) =>
    runtime.publish({
      kind: 'context.updated',
      usage: { ...NO_USAGE, contextOccupancyTokens: occupancy, messageCount },
    });
  publish(22_000, 4);
  // Without messages the runtime gives no figure. The known 22,000 must stay, since messages that
  // were taken back can return; a message that is really removed makes the figure void.
  publish(null, 0);
  expect(progress.get().usage?.contextOccupancyTokens).toBe(22_000);
  runtime.publish({ kind: 'message.removed', sessionId: CHAT.id, messageId: 'msg_1' });
  expect(progress.get().usage).toBeNull();
});

test('many calls at once stay within what the runtime admits', async () => {
  const runtime = new TestRuntime();
  let inFlight = 0;
  let peak = 0;
  runtime.answers['questions.list'] = async () => {
    // Each call stays open for one turn of the event loop, so calls that overlap are counted
    // together. Of the 50 at most 16 may run at once; the others wait in the relay and still
    // succeed.
    peak = Math.max(peak, (inFlight += 1));
    await settled();
    inFlight -= 1;
    return [];
  };
  const relay = new Relay(runtime.desktop, ORGANIZATION);
  const request = { schemaVersion: 1, sessionId: CHAT.id } as const;
  const results = await Promise.all(Array.from({ length: 50 }, () => relay.call('questions.list', request)));
  expect([peak, results.every(({ ok }) => ok)]).toEqual([16, true]);
});
