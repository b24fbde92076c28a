/*
 * Exercises the product request channel against a product whose people searches stay open until
 * the test resolves them. The setup collects the resolver and the abort signal of each search, so
 * a test can first start requests, then navigate, cancel or close, and only then decide how each
 * one ends. Other cases send answers and notices that break their contract and look at what the
 * window and the diagnostics receive.
 */
import { expect, test } from 'vitest';
import { productOk, type ProductResult } from '../../contracts/product/result.ts';
import { DESKTOP_IPC_CHANNELS as CHANNELS } from '../../contracts/ipc/channels.ts';
import { openTestChannels, TestPage, testProduct } from '../testing/window.ts';

/**
 * The outer ok says that the channel answered; the inner one says that the product request did not
 * go through.
 */
const cancelled = { ok: true, value: { ok: false, issue: 'cancelled' } };
const invalid = {
  ok: false,
  error: { code: 'invalid-request', message: 'The product request was invalid.' },
};
const page = { organizationId: 'o', userId: 'u', policyVersion: 1, items: [], nextCursor: null };

/** A product whose searches for people go on until the test ends them. */
function setUp(change: object = {}) {
  const searches: { end: (result: ProductResult<unknown>) => void; signal: AbortSignal }[] = [];
  const product = testProduct({
    searchPeople: (_query: unknown, signal: AbortSignal) => {
      const { promise, resolve } = Promise.withResolvers<ProductResult<unknown>>();
      searches.push({ end: resolve, signal });
      return promise;
    },
    ...change,
  });
  const channels = openTestChannels({ product });
  const query = { purpose: 'member_assignment', contextId: null, search: '', cursor: null };
  const ask = (operation: string, payload: object, from?: TestPage) =>
    channels.ask(CHANNELS.productRequest, { schemaVersion: 1, operation, payload }, from);
  const search = (requestId: string, from?: TestPage) => ask('people.search', { requestId, query }, from);
  // Polls because a request passes through asynchronous steps before it reaches the product, so
  // the list may still be empty right after asking.
  const started = (count: number) => expect.poll(() => searches).toHaveLength(count);
  return { ...channels, searches, ask, search, started };
}

test('a request ends with the document that sent it, and leaves nothing behind', async () => {
  const { page: sender, searches, search, started } = setUp();
  const answer = search('a');
  await started(1);
  // Called with true, the navigation must leave the search running; only the plain one below ends
  // the document.
  sender.navigate(true);
  expect(searches[0]?.signal.aborted).toBe(false);
  sender.navigate();
  expect(searches[0]?.signal.aborted).toBe(true);
  // Aborting is only a signal. This product ignores it and answers later, and as the channel is
  // still open, that answer is passed on unchanged.
  searches[0]?.end(productOk(page));
  expect(await answer).toMatchObject({ ok: true, value: { ok: true } });
  expect(sender.listening()).toBe(0);
});

test('searches for people are known by page and id, and their number is bounded', async () => {
  const { searches, ask, search, show, started } = setUp();
  const other = new TestPage(2);
  // These 31 searches and one from the second page make up the limit of 32. Repeating id 0 on the
  // first page is refused as a duplicate while there is still room, but the same id on the other
  // page is a search of its own.
  const answers = Array.from({ length: 31 }, (_, index) => search(`${index}`));
  expect(await search('0')).toMatchObject(invalid);
  show(other);
  answers.push(search('0'));
  await started(32);
  expect(await search('new')).toMatchObject(invalid);

  // The cancel comes from the page shown last, so only the 32nd signal is aborted and the first
  // page's own search 0 goes on.
  expect(await ask('people.cancel', { requestId: '0' })).toMatchObject({ value: { ok: true, value: null } });
  expect(searches.map(({ signal }) => signal.aborted)).toEqual([...Array(31).fill(false), true]);
  for (const { end } of searches) end(productOk(page));
  await Promise.all(answers);
  // With all searches settled, id 0 is free again and starts the 33rd search, found at index 32.
  const again = search('0');
  await started(33);
  searches[32]?.end(productOk(page));
  expect(await again).toMatchObject({ ok: true });
});

test('once closed, only what was saved or went well is still told', async () => {
  const { searches, search, started, close } = setUp();
  const failure = (issue: string, more = {}) =>
    ({ ok: false, issue, message: 'x', retryable: false, ...more }) as ProductResult<never>;
  const commit = { resource: 'task', id: 't' };
  const answers = ['offline', 'saved', 'good'].map((id) => search(id));
  await started(3);
  close();
  expect(searches.every(({ signal }) => signal.aborted)).toBe(true);
  // After closing, the plain failure becomes cancelled, while the failure marked as saved keeps
  // its commit and the success stays as it is.
  searches[0]?.end(failure('offline'));
  searches[1]?.end(failure('saved', { commit }));
  searches[2]?.end(productOk(page));
  const [offline, saved, good] = await Promise.all(answers);
  expect(offline).toMatchObject(cancelled);
  expect(saved).toMatchObject({ value: { issue: 'saved', commit } });
  expect(good).toMatchObject({ value: { ok: true } });
  // Not even the sender matters any more.
  expect(await search('late', new TestPage(9))).toMatchObject(cancelled);
});

test('a broken answer of the product is told apart from a broken request', async () => {
  const { searches, search, started, records } = setUp();
  const answer = search('a');
  await started(1);
  // A string stands where the list of items belongs, so the answer fails its contract although the
  // request was read without trouble.
  searches[0]?.end(productOk({ ...page, items: 'all' }));
  expect(await answer).toMatchObject({ ok: false, error: { code: 'invalid-response' } });
  expect(records).toContainEqual(
    expect.objectContaining({ component: 'ipc', code: 'invalid-response', level: 'error' }),
  );
});

test('news that breaks its record is dropped; the next one still comes', () => {
  let tell: (value: unknown) => void = () => undefined;
  const { page: receiver, records } = setUp({
    subscribeTaskLaunchNotices: (listener: typeof tell) => {
      tell = listener;
      return () => undefined;
    },
  });
  const id = '8c0e2c6a-5a52-4f0c-9d1b-0d3d0b6f3f10';
  const notice = { organizationId: id, userId: id, taskId: id, stage: 'dispatch' };
  // The extra field makes this notice fail its parser. It leaves one record and no push, and the
  // subscription lives on for the next.
  tell({ ...notice, claimLost: true });
  tell(notice);
  expect(receiver.pushed).toEqual([[CHANNELS.productTaskLaunchNotice, notice]]);
  expect(records).toEqual([{ level: 'error', component: 'ipc', code: 'invalid-response' }]);
});
