/*
 * Plays agent calls, member actions and run endings against the real service and member control,
 * with a fake driver and a fake authority. Approvals stay open until a test answers them, and slow
 * driver results are promises that the test settles, so each test decides the order of events. The
 * agent calls from the session "helper", whose root is "chat"; the task, its mode and the member's
 * actions all belong to "chat".
 */
import { expect, test, vi } from 'vitest';
import type { ToolApprovalWaitResult } from '../../contracts/agents/approval-requests.ts';
import type { BrowserOperation } from '../../contracts/agents/browser.ts';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { BrowserMemberControl } from './member-control.ts';
import type { BrowserDriver } from './ports.ts';
import { ManagedBrowserService } from './service.ts';

const SCOPE = { accountId: 'mara', organizationId: 'acme' } as LocalDataScope;
const OPEN = { kind: 'open', url: 'https://example.com/' } as const;
const BACK = { kind: 'back', tabId: 'site' } as const;
const DENIED = { code: 'browser_permission_denied' };

function world() {
  const lifetime = new AbortController();
  // One entry for each approval asked, so its length tells how often the member was bothered.
  const questions: PromiseWithResolvers<ToolApprovalWaitResult>[] = [];
  // Changing the prompt is how a test begins the next run.
  const chat = { prompt: 'first' };
  const driver = {
    state: () => [],
    downloads: () => [],
    isPreviewTab: (_owner: string, tabId: string) => tabId === 'preview',
    execute: vi.fn(async (): Promise<object> => ({ done: true })),
    preview: async () => ({ done: true }),
    setMode() {},
    stop: vi.fn(),
    clearData: vi.fn(async () => {}),
    destroy: vi.fn(async () => {}),
  };
  const service = new ManagedBrowserService(
    {
      endpoints: () => [],
      assertSession: async () => {},
      // Each session leads to the same root, which is why a call from "helper" works on the task
      // of "chat".
      run: async () => ({ rootSessionId: 'chat', promptMessageId: chat.prompt }),
      approve(_scope, _sessionId, _callId, signal) {
        const question = Promise.withResolvers<ToolApprovalWaitResult>();
        // As the harness does it: a withdrawn card counts as not allowed.
        signal.addEventListener('abort', () => question.resolve({ allowed: false }));
        questions.push(question);
        return question.promise;
      },
      approveDownload: async () => true,
      // The path spells out who asks and who holds the file, so a mix-up of the two would show in
      // the result.
      downloadedFile: async (_scope, sessionId, owner, handle) => {
        if (handle === 'lost') throw new Error('The copy is missing.');
        return `/${sessionId}/${owner}/${handle}`;
      },
      previewSource: async () => ({ path: '/work/page.html' }) as never,
    },
    () => driver as unknown as BrowserDriver,
  );
  service.activate(SCOPE, lifetime.signal, []);
  const call = (operation: BrowserOperation = OPEN, signal = new AbortController().signal) => {
    const result = service.execute(SCOPE, { sessionId: 'helper', callId: 'call', operation }, signal);
    // Keeps a rejection that a test looks at late, or not at all, from counting as unhandled. The
    // caller still gets the original promise.
    result.catch(() => {});
    return result;
  };
  // Polls, because a call passes several waits before its question is asked.
  const asked = (count: number) => expect.poll(() => questions).toHaveLength(count);
  /** Answers the question with this number, once it has been asked. */
  const answer = async (number: number, result: ToolApprovalWaitResult = { allowed: true }) => {
    await asked(number);
    questions[number - 1]!.resolve(result);
  };
  const member = new BrowserMemberControl(service);
  const mode = () => service.state('chat').mode;
  return { service, member, driver, chat, lifetime, questions, call, asked, answer, mode };
}

/**
 * A world where the agent is in control: question 1 is answered and the driver has executed once,
 * so later counts start from there.
 */
async function driving(result?: ToolApprovalWaitResult) {
  const now = world();
  await Promise.all([now.call(), now.answer(1, result)]);
  return now;
}

test('calls of one run share one question; a refusal lasts for the run, and the next run asks again', async () => {
  const { call, answer, chat, driver, mode } = world();
  const both = [call(), call()];
  await answer(1, { allowed: false });
  // The third call is made after the refusal and has to fail without a card of its own.
  for (const refused of [...both, call()]) await expect(refused).rejects.toMatchObject(DENIED);
  expect([mode(), driver.execute.mock.calls]).toEqual(['stopped', []]);
  chat.prompt = 'second';
  // Waits for exactly two questions in all: one from the refused run and one that both new calls
  // share.
  await Promise.all([call(), call(), answer(2)]);
  expect(mode()).toBe('agent');
});

test('a question withdrawn with its call is no refusal: the call that still waits asks anew', async () => {
  const { call, asked, answer } = world();
  const first = new AbortController();
  const [cancelled, waiting] = [call(OPEN, first.signal), call()];
  await asked(1);
  // Withdrawing the card resolves it as not allowed, the same value as a refusal. The service has
  // to tell the two apart by the signal.
  first.abort();
  await expect(cancelled).rejects.toMatchObject({ name: 'AbortError' });
  await answer(2);
  expect(await waiting).toEqual({ done: true });
});

test('previews need no consent, but moving files through one does', async () => {
  const { call, questions, asked } = world();
  await call({ kind: 'preview', path: 'page.html' });
  await call({ kind: 'snapshot', tabId: 'preview' });
  await call({ kind: 'tabs' });
  expect(questions).toEqual([]);
  // Not awaited, since nobody answers the question and the call stays open.
  void call({ kind: 'download', tabId: 'preview', ref: 'a' });
  await asked(1);
});

test('after Stop the agent is refused, and must ask again once the member has navigated by hand', async () => {
  // The grant covers the whole chat, so the second question below shows that Stop took it away.
  const { call, member, asked, driver, mode } = await driving({ allowed: true, browserSession: true });
  await member.control('chat', 'stop');
  await expect(call()).rejects.toThrow('paused or stopped');
  await expect(member.control('chat', 'continue')).rejects.toThrow('Start a new run');
  await member.human('chat', BACK);
  void call();
  await asked(2);
  // The two executions are the agent's first call and the member's step back. The new call waits
  // at its question and has not reached the driver.
  expect([mode(), driver.execute.mock.calls.length]).toEqual(['idle', 2]);
});

test('taking over discards the result under way and holds the next call until the hand-back', async () => {
  const { call, member, driver, questions, mode } = await driving();
  const slow = Promise.withResolvers<object>();
  driver.execute.mockReturnValueOnce(slow.promise);
  const running = call();
  await expect.poll(() => driver.execute).toHaveBeenCalledTimes(2);
  const taken = member.control('chat', 'take');
  // The mode changes at once, although the takeover itself still waits for the slow operation.
  await expect.poll(() => mode()).toBe('human');
  // While that operation is unsettled a new call is turned away; once the takeover is complete,
  // calls are held instead.
  await expect(call()).rejects.toMatchObject({ code: 'cancelled' });
  // The driver does deliver a result, but the agent must get the takeover failure and never this
  // content.
  slow.resolve({ password: 'seen too late' });
  await expect(running).rejects.toMatchObject({ code: 'browser_taken_over' });
  await taken;

  const held = call();
  // Lets all pending promise steps run, so a call that was not held would have reached the driver
  // by now.
  await new Promise(setImmediate);
  expect(driver.execute).toHaveBeenCalledTimes(2);
  await member.control('chat', 'continue');
  // Still one question: the hand-back resumes the same run with the consent it had.
  expect([await held, questions.length]).toEqual([{ done: true }, 1]);
  await member.human('chat', BACK);
  // Here the agent was in control before the click, so control returns to it without a hand-back.
  expect(mode()).toBe('agent');
});

test('a member who has taken over can navigate, and the agent waits on until the hand-back', async () => {
  const { call, member, mode } = await driving();
  await member.control('chat', 'take');
  const held = call();
  await new Promise(setImmediate);
  await member.human('chat', BACK);
  // The click came after an explicit takeover, so it returns to "human" and the held call goes on
  // waiting.
  expect(mode()).toBe('human');
  await member.control('chat', 'continue');
  expect(await held).toEqual({ done: true });
});

test.each(['agent', 'idle'])('two operations by hand at once give control back to "%s"', async (before) => {
  const { member, driver, mode } = before === 'agent' ? await driving() : world();
  // Ends only when its signal is aborted, so the first operation cannot finish unless the second
  // one replaces it.
  driver.execute.mockImplementationOnce(
    (...[, , signal]: unknown[]) =>
      new Promise((_, reject) => (signal as AbortSignal).addEventListener('abort', reject)),
  );
  const first = member.human('chat', BACK);
  first.catch(() => {});
  await expect.poll(() => mode()).toBe('human');
  // The mode changes before the driver is called. This wait lets the first operation use up the
  // special answer, so the second gets the ordinary one.
  await new Promise(setImmediate);
  await member.human('chat', BACK);
  await expect(first).rejects.toBeDefined();
  // The second operation started in "human" mode but has to restore what the first one found.
  expect(mode()).toBe(before);
});

test("a page that the member loads by hand outlasts the agent's run", async () => {
  const { member, driver, service, mode } = await driving();
  const loaded = Promise.withResolvers<object>();
  driver.execute.mockReturnValueOnce(loaded.promise);
  const loading = member.human('chat', BACK);
  await expect.poll(() => driver.execute).toHaveBeenCalledTimes(2);
  // Names the prompt that holds the task, so the run really ends.
  service.end('chat', 'first');
  const [, , signal] = driver.execute.mock.lastCall as unknown as [string, object, AbortSignal];
  // The run is over, yet the signal of the member's own load is untouched.
  expect([mode(), signal.aborted]).toEqual(['idle', false]);
  const next = member.human('chat', BACK);
  loaded.resolve({});
  await Promise.all([loading, next]);
  // The next operation must remember the "idle" that the end of the run left, not the "agent" from
  // before the first load.
  expect(mode()).toBe('idle');
});

test("what the member does by hand stops only an agent at work, and withdraws no question of the agent's", async () => {
  const { member, driver, call, asked, answer, questions } = world();
  const waiting = call();
  await asked(1);
  await member.human('chat', BACK);
  // The agent was only waiting for consent, so there was no work to stop.
  expect(driver.stop).not.toHaveBeenCalled();
  await answer(1);
  expect([await waiting, questions.length]).toEqual([{ done: true }, 1]);
  await member.human('chat', BACK);
  // Now the agent is in control and is stopped, without the option that would also stop page
  // loads.
  expect(driver.stop.mock.calls).toEqual([['chat']]);
});

test("consent that is given while the member's own page loads counts once that has ended", async () => {
  const { member, driver, call, asked, answer, mode } = world();
  const waiting = call();
  await asked(1);
  const loaded = Promise.withResolvers<object>();
  driver.execute.mockReturnValueOnce(loaded.promise);
  const loading = member.human('chat', BACK);
  await expect.poll(() => driver.execute).toHaveBeenCalledTimes(1);
  await answer(1);
  // Gives the consent time to arrive while the member's load still occupies the browser.
  await new Promise(setImmediate);
  loaded.resolve({});
  await loading;
  // The answer was not lost: the call completes and the agent gets control after the load.
  expect([await waiting, mode()]).toEqual([{ done: true }, 'agent']);
});

type World = ReturnType<typeof world>;

// Each row gives the total of questions after a second run: 1 means that the chat's grant carried
// over, 2 that the step in between ended it.
test.each<[string, number, (now: World) => unknown]>([
  ['nothing', 1, () => {}],
  ['a block', 2, ({ member }) => member.control('chat', 'block')],
  ['a reset of permissions', 2, ({ service }) => service.revokeSessionGrants()],
  ['a new engine', 2, ({ service, lifetime }) => service.activate(SCOPE, lifetime.signal, [])],
  ['cleared website data', 2, ({ service }) => service.clearData()],
])('a grant for the chat, then %s: the next run makes it %i questions', async (_name, count, between) => {
  const now = await driving({ allowed: true, browserSession: true });
  await between(now);
  now.service.end('chat', 'first');
  now.chat.prompt = 'second';
  // With a count of 1 this answers the question that is already settled, which has no effect; the
  // new call must then pass on the old grant.
  await Promise.all([now.call(), now.answer(count)]);
  expect(now.questions).toHaveLength(count);
});

// Each way to end a wait has its own message, which tells the agent's side why control never came.
test.each<[string, (now: World) => unknown]>([
  ['Browser run ended.', ({ service }) => service.end('chat', 'first')],
  ['Browser access stopped.', ({ member }) => member.control('chat', 'stop')],
  ['Browser scope ended.', ({ lifetime }) => lifetime.abort()],
])('a call that waits for control fails with "%s"', async (message, end) => {
  const now = await driving();
  await now.member.control('chat', 'take');
  const held = now.call();
  await new Promise(setImmediate);
  // This prompt does not hold the task, so nothing may change and the call goes on waiting.
  now.service.end('chat', 'another prompt');
  expect(now.mode()).toBe('human');
  await end(now);
  await expect(held).rejects.toThrow(message);
});

const [CSV, LOST] = ['csv', 'lost'].map((attachmentHandleId) => ({ attachmentHandleId }));

// Rows hold the operation, the driver's answer and what the agent gets. A path is added to a
// single download and to the list that "downloads" asks for; a list in the answer to another
// operation stays as it is. A copy that cannot be found leaves its entry without a path and does
// not fail the call.
test.each<[BrowserOperation, object, object]>([
  [BACK, { download: CSV }, { download: { ...CSV, path: '/helper/chat/csv' } }],
  [BACK, { download: { status: 'cancelled' } }, { download: { status: 'cancelled' } }],
  [
    { kind: 'downloads' },
    { downloads: [LOST, CSV] },
    { downloads: [LOST, { ...CSV, path: '/helper/chat/csv' }] },
  ],
  [BACK, { downloads: [CSV] }, { downloads: [CSV] }],
])('%j answers %j with the paths that the agent may read', async (operation, answer, expected) => {
  const { driver, call } = await driving();
  driver.execute.mockResolvedValueOnce(answer);
  expect(await call(operation)).toEqual(expected);
});

test('a scope that ends while its data is cleared does not come back', async () => {
  const { service, driver, lifetime, call } = await driving();
  // Clearing takes a turn of the event loop, so the abort below falls in the middle of it.
  driver.clearData.mockImplementation(() => new Promise(setImmediate));
  const cleared = service.clearData();
  lifetime.abort();
  await cleared;
  // Clearing puts the scope back at once, before it waits. A restore after the wait would revive
  // the ended scope and let this call through.
  await expect(call()).rejects.toThrow('Browser scope is unavailable.');
  // Clearing has already let go of the driver, so the end of the scope finds none to destroy a
  // second time.
  expect(driver.destroy).toHaveBeenCalledOnce();
});
