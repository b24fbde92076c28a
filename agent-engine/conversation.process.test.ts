import { execFileSync } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { beforeEach, describe, expect, it } from 'vitest';
import { QUOTA_RECOVERY_TEXT } from '../main/contracts/harness/prompt-text.ts';
import { GATEWAY_MODELS } from '../standins/gateway/models.ts';
import { modelChoice, outline, promptOf, toolResults } from './testing/engine.ts';
import { startSharedEngine } from './testing/shared-engine.ts';

/**
 * Several tests compare exact numbers of requests and events, so they depend on both records
 * holding nothing from earlier tests.
 */
const { gateway, engine } = await startSharedEngine();
let chat: string;

const DOT =
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg==';
/**
 * Tells the engine to wait zero seconds before it tries again, so that tests with many attempts
 * stay quick.
 */
const AT_ONCE = { 'retry-after': '0' };
/**
 * Requests for titles and summaries go to the same gateway. Filtering by purpose keeps them out of
 * the counts for the chat.
 */
const requests = async (purpose = 'chat') =>
  (await gateway.control.modelRequests()).filter((request) => request.purpose === purpose);
/** What the model read in its newest request, but for the times of the prompts. */
const lastRead = async () =>
  ((await requests()).at(-1)?.entries ?? [])
    .map((entry) => ('text' in entry ? entry.text : entry.kind))
    .filter((text) => !text.startsWith('(Sent '));

beforeEach(async () => void (chat = await engine.newChat()));

describe.each(GATEWAY_MODELS)('over the $kind route', (model) => {
  const choice = { model: modelChoice(model) };

  it('holds the same conversation', async () => {
    // The file name differs for each route because the routes share one engine folder. The content
    // has characters of two and four bytes in UTF-8, which would show an encoding mistake on the
    // way.
    const input = { filePath: `${model.kind}.txt`, content: 'Grüße 🌍' };
    // Two scripted answers for one prompt: the first ends in two tool calls, and the second is
    // asked for once their results are in. The reasoning and the text come in pieces, which must
    // each end up joined into one part.
    await gateway.control.answer(
      {
        steps: [
          { reasoning: 'A file, ' },
          { reasoning: 'then.' },
          'I will ',
          'write it.',
          { call: 'write', input },
          { call: 'greet', input: { name: 'Ann' } },
        ],
      },
      { steps: ['Done.'], usage: { input: 1_000, output: 200 } },
    );
    const image = {
      uri: 'file:///dot.png',
      dataUrl: `data:image/png;base64,${DOT}`,
      mimeType: 'image/png',
      displayName: 'dot.png',
      byteSize: 70,
    };
    const messages = await engine.ask(chat, 'Write a file', { ...choice, files: [image] });

    expect(outline(messages)).toEqual([
      'user: Write a file [file]',
      'assistant: (A file, then.) I will write it. [write completed] [greet completed]',
      'assistant: Done.',
    ]);
    // One prompt produces two assistant messages, since every request to the model gets its own.
    // The first names the prompt as its parent.
    expect(messages.map(({ info }) => info)).toMatchObject([
      { agent: 'build' },
      { finish: 'tool-calls', parentID: messages[0]?.info.id },
      { finish: 'stop', tokens: { input: 1_000, output: 200 }, cost: 0.002 },
    ]);
    const file = path.join(engine.folder, input.filePath);
    expect(readFileSync(file, 'utf8')).toBe(input.content);
    // The second request repeats the whole exchange: the time of the prompt as an entry of its
    // own, the prompt, the image, the answer, both calls and then both results in the same order.
    // The entries must match in number too, so the reasoning may not appear among them.
    expect((await requests()).at(-1)).toMatchObject({
      model: model.id,
      maxOutputTokens: 1_234,
      system: expect.stringMatching(/Today's date: .+\nFrom the plugin\.$/s),
      entries: [
        { kind: 'user', text: expect.stringMatching(/^\(Sent \w{3} \w{3} \d\d \d{4} \d\d:\d\d\)$/) },
        { kind: 'user', text: 'Write a file' },
        { kind: 'file', mime: 'image/png', base64: DOT },
        { kind: 'assistant', text: 'I will write it.' },
        { kind: 'call', name: 'write', input: JSON.stringify(input) },
        { kind: 'call', name: 'greet', input: '{"name":"Ann"}' },
        { kind: 'result', text: `Wrote ${file}` },
        { kind: 'result', text: 'Hello Ann, with name and secret.' },
      ],
    });
  });

  it('repeats a refused or cut answer, and keeps nothing of the attempts', async () => {
    // Three attempts: one is refused, one breaks off after half a text and a complete tool call,
    // and one succeeds. Only the last may leave a trace in the chat.
    await gateway.control.answer(
      { refuse: { status: 429, headers: AT_ONCE } },
      {
        steps: [
          'Half a',
          { call: 'bash', input: { command: 'touch too-early' } },
          { hold: true },
          { cut: true },
        ],
      },
      { steps: ['Whole.'] },
    );
    await engine.send(chat, 'Go', choice);
    // Without this wait, the connection could be cut before the tool call has reached the engine,
    // and the test would not show that the call is held back.
    await engine.event('message.part.updated', ({ part }) => part.type === 'tool');
    await gateway.control.release();
    expect(outline(await engine.idle(chat))).toEqual(['user: Go', 'assistant: Whole.']);
    const statuses = engine.events.flatMap((event) =>
      event.type === 'session.status' ? [event.properties.status] : [],
    );
    // A status that carries an attempt number is a pause before the next try. The two failures
    // therefore give 1 and 2, each between two busy phases.
    expect(statuses.map(({ type, attempt }) => attempt ?? type)).toEqual(['busy', 1, 'busy', 2, 'busy']);
    // The command would have created this file. Its absence shows that a tool call from a broken
    // attempt is not run.
    expect(() => readFileSync(path.join(engine.folder, 'too-early'))).toThrow('ENOENT');
  });

  it('tells the model which half call its length limit cut, so that it sends less', async () => {
    // The input stops inside a JSON string, so it cannot be parsed. The first answer gives length
    // as its reason and must lead to a message about the limit. The second gives no such reason
    // and gets the general message about its arguments.
    const half = [{ call: 'write', input: '{"filePath":"long.txt","content":"# Rep' }];
    await gateway.control.answer({ steps: half, reason: 'length' }, { steps: half }, { steps: ['Done.'] });
    expect(toolResults(await engine.ask(chat, 'Go', choice))).toEqual([
      expect.stringContaining('length limit'),
      expect.stringMatching(/not complete JSON|Invalid arguments/),
    ]);
  });
});

it('publishes a turn in order, and shows a reader the text that has streamed so far', async () => {
  await gateway.control.answer({ steps: ['One ', 'two', { hold: true }, '.'] });
  await engine.send(chat, 'Count');
  // The text arrives in the engine at its own pace, so the test asks repeatedly until both pieces
  // are there. The full stop waits behind the hold and must not show yet.
  await expect
    .poll(async () => outline(await engine.client.call('session.messages', { sessionID: chat })))
    .toEqual(['user: Count', 'assistant: One two']);
  expect(await engine.transport.sessionState(chat)).toBe('running');
  await gateway.control.release();
  await engine.idle(chat);
  // The three deltas are the three text steps. The part is published once before them and once
  // after them, and the message itself is updated at the start and at the end of the answer.
  expect(engine.events.map(({ type }) => type).join(' ')).toBe(
    'session.created session.status message.updated message.part.updated session.updated message.updated message.part.updated ' +
      'message.part.delta message.part.delta message.part.delta message.part.updated message.updated',
  );
});

/**
 * Marks a refusal as a broken connection to the gateway, as opposed to an answer from the
 * provider. The engine is then far more patient: 91 attempts where a plain 500 gets 5.
 */
const DISCONNECTED = {
  'x-ostrel-failure-origin': 'desktop',
  'x-ostrel-gateway-error-code': 'gateway_connection_failed',
  'x-ostrel-gateway-request-id': randomUUID(),
};

// The attempts include the first request, so 1 means that a refusal with 401 is not repeated at
// all.
it.each([
  { status: 500, attempts: 5, code: 'model_unavailable' },
  { status: 401, attempts: 1, code: 'provider_authorization_rejected' },
  { status: 503, headers: DISCONNECTED, attempts: 91, code: 'gateway_connection_failed' },
])(
  'gives up on $code after $attempts attempts and can go on afterwards',
  async ({ status, headers, attempts, code }) => {
    // The refusals are exactly as many as the attempts. One attempt more would already receive
    // 'Back.' and the first prompt would not fail.
    await gateway.control.answer(
      { refuse: { status, headers: { ...AT_ONCE, ...headers } }, times: attempts },
      { steps: ['Back.'] },
    );
    await engine.ask(chat, 'First');
    expect(await requests()).toHaveLength(attempts);
    const [, failed] = await engine.transport.listMessages({
      sessionId: chat,
      limit: 10,
      beforeMessageId: null,
    });
    expect(failed).toMatchObject({ state: 'failed', error: { code }, parts: [] });
    expect(outline(await engine.ask(chat, 'Second')).at(-1)).toBe('assistant: Back.');
  },
);

it('keeps what was said when the connection breaks and no later attempt says anything', async () => {
  // One cut answer and four refusals make five attempts, the number after which the engine gives
  // up on a 500.
  await gateway.control.answer(
    { steps: ['Half an answer', { hold: true }, { cut: true }] },
    { refuse: { status: 500, headers: AT_ONCE }, times: 4 },
  );
  await engine.send(chat, 'Go');
  // At least one piece of text must have arrived before the cut, or there would be nothing to
  // keep.
  await engine.event('message.part.delta');
  await gateway.control.release();
  expect(outline(await engine.idle(chat))).toEqual(['user: Go', 'assistant: Half an answer !APIError']);
});

it('answers a failure before the first step with a failed message', async () => {
  expect(outline(await engine.ask(chat, 'unprepared'))).toEqual([
    'user: unprepared',
    'assistant: !UnknownError',
  ]);
  // The model was not asked at all, so the failure came before the request, and the chat still
  // shows it as an answer.
  expect(await requests()).toEqual([]);
});

it('takes a prompt that arrives in mid-turn into the same run, and stores a repeated one once', async () => {
  await gateway.control.answer({ steps: ['First.', { hold: true }] }, { steps: ['Second.'] });
  await engine.send(chat, 'One');
  await engine.event('message.part.delta');
  // Both sends below use the same prompt object and so the same message id, by which the engine
  // can tell a repetition from a new prompt.
  const second = promptOf(chat, 'Two');
  await Promise.all([engine.transport.sendPrompt(second), engine.transport.sendPrompt(second)]);
  await gateway.control.release();
  const expected = ['user: One', 'assistant: First.', 'user: Two', 'assistant: Second.'];
  expect(outline(await engine.idle(chat))).toEqual(expected);

  // Sending the finished prompt again, plainly or as a resume, is accepted but starts nothing: the
  // session stays idle and the chat unchanged. The same id with another text is a conflict.
  await engine.transport.sendPrompt(second);
  await engine.transport.sendPrompt({ ...second, delivery: 'resume' });
  await expect(engine.transport.sendPrompt({ ...second, text: 'Other' })).rejects.toMatchObject({
    code: 'conflict',
  });
  expect(await engine.transport.sessionState(chat)).toBe('idle');
  expect(outline(await engine.client.call('session.messages', { sessionID: chat }))).toEqual(expected);
});

it('keeps what was said before a stop, and resumes a prompt that the stop left unanswered', async () => {
  await gateway.control.answer({ steps: ['So far', { hold: true }] }, { steps: ['Resumed.'] });
  const messageId = await engine.send(chat, 'One');
  await engine.event('message.part.delta');
  const waiting = promptOf(chat, 'Two');
  // This prompt arrives while the first answer is held, so the stop hits the run before the prompt
  // has had a turn.
  await engine.transport.sendPrompt(waiting);
  await engine.transport.interrupt({ sessionId: chat, messageId });
  expect(outline(await engine.idle(chat))).toEqual([
    'user: One',
    'assistant: So far !MessageAbortedError',
    'user: Two',
  ]);

  // A resume must repeat the waiting prompt exactly. Another text, the earlier prompt that already
  // has an answer, or another model is refused, and the chat stays ready for the true resume
  // below.
  for (const change of [
    { text: 'Other' },
    { messageId, text: 'One' },
    { model: modelChoice(GATEWAY_MODELS[1]) },
  ]) {
    await expect(
      engine.transport.sendPrompt({ ...waiting, delivery: 'resume', ...change }),
    ).rejects.toMatchObject({ code: 'conflict' });
  }
  await engine.transport.sendPrompt({ ...waiting, delivery: 'resume' });
  expect(outline(await engine.idle(chat)).slice(2)).toEqual(['user: Two', 'assistant: Resumed.']);
  // The model reads the interrupted answer as ordinary text, without the error that the outline
  // shows.
  expect(await lastRead()).toEqual(['One', 'So far', 'Two']);
});

it('goes on after a used-up allowance only from the message that it cut off', async () => {
  const { organizationId, userId } = gateway;
  const allow = (allowanceUsd: string | null) =>
    gateway.control.change({ change: 'set_allowance', organizationId, userId, allowanceUsd });
  // With nothing to spend, the first prompt ends in a failed answer. Taking the limit away
  // afterwards makes room for the recovery.
  await allow('0');
  const [prompt, failed] = await engine.ask(chat, 'Work');
  await allow(null);
  // Passing undefined selects the default id. The first refusal below thus comes from a wrong id
  // with the right text, and the second from the right id with a wrong text.
  const recover = (id = failed?.info.id ?? '', text = QUOTA_RECOVERY_TEXT) =>
    engine.send(chat, text, { quotaRecoveryMessageId: id });
  await expect(recover(prompt?.info.id)).rejects.toMatchObject({ code: 'prompt_not_admitted' });
  await expect(recover(undefined, 'Something else')).rejects.toMatchObject({ code: 'prompt_not_admitted' });
  await recover();
  await engine.idle(chat);
  // The failed answer does not appear as a message of its own. The model learns of it from the
  // records in the recovery prompt, which name its id.
  expect(await lastRead()).toEqual([
    'Work',
    expect.stringContaining(`<quota-recovery-records>\n[{"messageId":"${failed?.info.id}"`),
  ]);
});

it('tells the model where an attached folder lies, and what it cannot be shown', async () => {
  // The folder comes with a path and no data, while the other file has data of a type that the
  // model cannot take. Both must still leave a text for the model in place of the file.
  const facts = { uri: pathToFileURL(engine.folder).href, displayName: 'work', byteSize: 3 };
  const unknown = { ...facts, mimeType: 'model/obj', dataUrl: 'data:model/obj;base64,AAAA' };
  await engine.ask(chat, 'Look', { files: [{ ...facts, mimeType: 'inode/directory' }, unknown] });
  expect(await lastRead()).toEqual([
    'Look',
    expect.stringContaining(engine.folder),
    expect.stringMatching(/^ERROR: Cannot read/),
  ]);
});

it('names a new chat, but never over the name that the member gave it meanwhile', async () => {
  // The first title is held back until the member has renamed the chat. The second shows the
  // clean-up: the thinking block and every line after the first are dropped, which leaves 'Coffee
  // order'.
  await gateway.control.answer(
    { for: 'title', steps: ['Too late', { hold: true }] },
    { for: 'title', steps: ['<think>Hm</think>\nCoffee order\nMore'] },
  );
  // Created without a title, since the engine is to find one. They are prompted one after the
  // other, so the first chat receives the title that is held.
  const [renamed, named] = [await engine.newChat(null), await engine.newChat(null)];
  await engine.ask(renamed, 'Hello');
  await engine.transport.renameSession({ sessionId: renamed, title: 'Mine' });
  await gateway.control.release();
  await engine.ask(named, 'Order coffee');
  // The title is made apart from the answer, so the end of the turn does not guarantee it. By the
  // time this one is stored, the first has long been released.
  await engine.event('session.updated', ({ info }) => info.id === named && info.title === 'Coffee order');
  expect((await engine.transport.readSession(renamed)).title).toBe('Mine');
});

describe('compaction', () => {
  // Queued for the summary purpose, so an ordinary chat request does not use it up.
  const summary = { for: 'summary' as const, steps: ['The gist.'] };
  const SUMMARY = expect.stringContaining('The gist.');

  it('replaces the history on request', async () => {
    await gateway.control.answer({ steps: ['Noted.'] }, summary, { steps: ['Yes.'] });
    await engine.ask(chat, 'Remember 42');
    await engine.transport.compactSession({ sessionId: chat });
    await engine.event('session.compacted');
    expect(outline(await engine.idle(chat)).at(-1)).toBe('assistant: [compaction] The gist.');
    // The summary request receives the conversation as one text with the speakers named, and not
    // as separate messages.
    expect((await requests('summary'))[0]?.entries).toMatchObject([
      { text: expect.stringContaining('User: Remember 42') },
    ]);
    await engine.ask(chat, 'Still there?');
    // The earlier prompt and answer are gone from what the model reads, and the summary stands in
    // their place.
    expect(await lastRead()).toEqual([SUMMARY, 'Still there?']);
  });

  it('keeps the history when the summary fails', async () => {
    // A refused summary must not cost the history. The next request still carries the first prompt
    // and its answer word for word.
    await gateway.control.answer({ steps: ['Noted.'] }, { for: 'summary', refuse: { status: 400 } });
    await engine.ask(chat, 'Remember 42');
    await expect(engine.transport.compactSession({ sessionId: chat })).rejects.toMatchObject({
      code: 'unavailable',
    });
    await engine.idle(chat);
    await engine.ask(chat, 'Still there?');
    expect(await lastRead()).toEqual(['Remember 42', 'Noted.', 'Still there?']);
  });

  it('happens in mid-turn when the context is nearly full', async () => {
    const call = { call: 'greet', input: { name: 'Ann' } };
    // The reported usage of 92,010 tokens leads to the compaction between the tool call and the
    // next request, although the member sent nothing new.
    await gateway.control.answer({ steps: [call], usage: { input: 92_000, output: 10 } }, summary, {
      steps: ['Done.'],
    });
    expect(outline(await engine.ask(chat, 'Long work')).slice(2)).toEqual([
      'assistant: [compaction] The gist.',
      'assistant: Done.',
    ]);
    // In mid-turn the prompt that is still being worked on stays in front of the summary, so the
    // model does not lose its task.
    expect(await lastRead()).toEqual(['Long work', SUMMARY]);
  });

  it.each([
    { overflows: 1, last: 'assistant: Fits.' },
    { overflows: 2, last: 'assistant: !ContextOverflowError' },
  ])(
    'is tried once when the provider finds the prompt too long $overflows times',
    async ({ overflows, last }) => {
      // With one refusal the order is refused, summary, 'Fits.'. With two, the request after the
      // summary is refused again and the turn ends in an error, because a second compaction is not
      // tried.
      await gateway.control.answer(
        { refuse: { status: 400, message: 'prompt is too long' }, times: overflows },
        summary,
        { steps: ['Fits.'] },
      );
      expect(outline(await engine.ask(chat, 'Much'))).toEqual([
        'user: Much',
        'assistant: [compaction] The gist.',
        last,
      ]);
    },
  );
});

describe('history', () => {
  async function threeTurns(): Promise<string[]> {
    // The fourth answer is for the prompt that a test sends after these three turns. The returned
    // ids are U1, A1, U2, A2, U3 and A3 at positions 0 to 5.
    await gateway.control.answer({ steps: ['A1'] }, { steps: ['A2'] }, { steps: ['A3'] }, { steps: ['A4'] });
    await engine.ask(chat, 'U1');
    await engine.ask(chat, 'U2');
    return (await engine.ask(chat, 'U3')).map(({ info }) => info.id);
  }
  // Keeps only the first word after the role, so 'user: U1' becomes 'U1'. This is enough as long
  // as the messages are single words.
  const texts = async (sessionID: string) =>
    outline(await engine.client.call('session.messages', { sessionID }))
      .map((line) => line.split(' ')[1])
      .join(' ');

  it('forks before a prompt and after a reply, and the fork lives on without its source', async () => {
    const ids = await threeTurns();
    const fork = async (messageId: string | null = null) =>
      (await engine.transport.forkSession({ sessionId: chat, messageId, title: 'Fork' })).id;
    // Position 2 is a prompt and the copy ends before it. Positions 5 and 3 are replies, and their
    // copies include them.
    expect(await texts(await fork(ids[2]))).toBe('U1 A1');
    expect(await texts(await fork(ids[5]))).toBe('U1 A1 U2 A2 U3 A3');
    const middle = await fork(ids[3]);
    // The source goes away before the copy is used, so anything that the copy still borrowed from
    // it would now be missing.
    await engine.transport.deleteSession({ sessionId: chat, releaseLocation: true });
    await expect(engine.transport.readSession(chat)).rejects.toMatchObject({ code: 'not_found' });
    // The whole chat comes back, so these two are the copied U1 and A1, not the new turn. The
    // checks below show that the copies refer to each other by their new ids, and that the part's
    // id follows from the message's: msg_1 would give prt_1.
    const [prompt, answer] = await engine.ask(middle, 'U4');
    expect(await texts(middle)).toBe('U1 A1 U2 A2 U4 A4');
    expect(answer?.info).toMatchObject({ parentID: prompt?.info.id });
    expect(prompt?.parts[0]?.id).toBe(prompt?.info.id.replace('msg_', 'prt_'));
  });

  it('loses reverted messages only with the next prompt', async () => {
    // The third id is U2, so the revert hides four messages, from U2 to A3.
    const [, , messageId = ''] = await threeTurns();
    const revert = () => engine.transport.revertSession({ sessionId: chat, messageId, partId: null });
    expect((await revert()).revertedMessageId).toBe(messageId);
    expect((await engine.transport.unrevertSession({ sessionId: chat })).revertedMessageId).toBeNull();
    // After the unrevert everything is back, so the first revert had only hidden the messages.
    expect(await texts(chat)).toBe('U1 A1 U2 A2 U3 A3');
    await revert();
    await engine.ask(chat, 'U4');
    // The new prompt makes the second revert final, and neither the model nor the chat has the
    // hidden messages any longer.
    expect(await lastRead()).toEqual(['U1', 'A1', 'U4']);
    expect(await texts(chat)).toBe('U1 A1 U4 A4');
    expect((await engine.transport.readSession(chat)).revertedMessageId).toBeNull();
  });

  it('undoes what the agent did in a Git work tree, also after a kill, before it admits the next prompt', async () => {
    const directory = path.join(engine.root, 'repository');
    const at = (name: string) => path.join(directory, name);
    mkdirSync(directory);
    execFileSync('git', ['init', '--quiet'], { cwd: directory });
    for (const name of ['old', 'shared']) writeFileSync(at(name), 'old');
    // A new file that nothing names may be the member's.
    writeFileSync(at('script'), 'printf someone > dur""ing');
    const location = { directory };
    const { id } = await engine.transport.createSession({ location, parentSessionId: null, title: 'Git' });
    // The script creates 'during', but splits the name with quotes so that it stands nowhere in
    // full. The loop names its three files openly: one exists, one is new, and one is later
    // changed by the member.
    const command = 'sh script; for name in old new shared; do echo agent > $name; done';
    await gateway.control.answer({ steps: [{ call: 'bash', input: { command } }] });
    // U1 uses the command and A1, U2 gets A2 and U3 gets A3.
    await gateway.control.answer(...['A1', 'A2', 'A3'].map((text) => ({ steps: [text] })));
    const [first] = await engine.ask(id, 'U1');
    // The member overwrites one file that the agent had written and adds one of their own. Neither
    // may be touched by the revert.
    for (const name of ['shared', 'own']) writeFileSync(at(name), 'member');
    // A kill leaves no time to save anything, so what the revert needs must already have been
    // stored.
    await engine.kill('SIGKILL');
    await engine.launch();
    await engine.ask(id, 'U2');

    // Deliberately not awaited. The prompt is sent as soon as the revert is announced, and once it
    // is admitted the files must already be back in their old state.
    const reverted = engine.client.call('session.revert', { sessionID: id, messageID: first!.info.id });
    await engine.event('session.updated', ({ info }) => info.revert !== undefined);
    await engine.client.call('session.promptAsync', { sessionID: id, parts: [{ type: 'text', text: 'U3' }] });
    const files = readdirSync(directory).filter((name) => name !== '.git');
    // Only 'old' is restored and only 'new' is gone. The file 'during' stays, because no call
    // named it.
    expect(files.map((name) => [name, readFileSync(at(name), 'utf8')])).toEqual([
      ['during', 'someone'],
      ['old', 'old'],
      ['own', 'member'],
      ['script', 'printf someone > dur""ing'],
      ['shared', 'member'],
    ]);
    // The agent's versions of both files end up in the trash, so even the undoing can be taken
    // back by hand.
    expect(readdirSync(path.join(engine.root, 'home/.local/share/Trash/files'))).toEqual(['new', 'old']);
    await Promise.all([reverted, engine.idle(id)]);
    expect(await texts(id)).toBe('U3 A3');
  });

  it('pages backwards', async () => {
    const ids = await threeTurns();
    const page = async (beforeMessageId: string | null = null) =>
      (await engine.transport.listMessages({ sessionId: chat, limit: 4, beforeMessageId })).map(
        ({ id }) => id,
      );
    // Six messages in pages of four: the newest page holds positions 2 to 5, and the page before
    // position 2 holds the remaining two.
    expect(await page()).toEqual(ids.slice(2));
    expect(await page(ids[2])).toEqual(ids.slice(0, 2));
  });

  it('archives, restores, and creates a chosen id only once and only in one folder', async () => {
    const lifecycle = async (archivedAtMs: number | null) =>
      (await engine.transport.setSessionLifecycle({ sessionId: chat, archivedAtMs })).archivedAtMs;
    expect([await lifecycle(5), await lifecycle(null)]).toEqual([5, null]);
    const create = (directory: string) =>
      engine.transport.createSession({
        sessionId: 'ses_chosen',
        location: { directory },
        parentSessionId: null,
        title: 'Task',
      });
    // Creating the same id again in the same folder returns the existing session, as its unchanged
    // creation time shows. In another folder the id is a conflict.
    const { createdAtMs } = await create(engine.folder);
    expect(await create(engine.folder)).toMatchObject({ id: 'ses_chosen', title: 'Task', createdAtMs });
    await expect(create(engine.root)).rejects.toMatchObject({ code: 'conflict' });
  });

  it('lists every session once, over several pages', async () => {
    const made = await Promise.all(Array.from({ length: 120 }, () => engine.newChat()));
    const listed: string[] = [];
    let cursor: string | null = null;
    do {
      const page = await engine.transport.listRecoverableSessions(cursor, new AbortController().signal);
      listed.push(...page.sessions.map(({ session }) => session.id));
      cursor = page.next;
    } while (cursor !== null);
    // The engine also lists chats from other tests, so only those made here count. Their order
    // does not matter, but a chat that is missing or listed twice makes the lists differ.
    expect(listed.filter((id) => made.includes(id)).sort()).toEqual(made.sort());
  });
});
