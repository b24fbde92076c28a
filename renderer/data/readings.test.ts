/*
 * Runs `Readings` against hand-made desktop methods and checks what it shows and how often it
 * asks. Watching starts the first read, and `refresh`, `reload` or a followed health report may
 * start more, so expected call counts include that first one. Replies carry two envelopes, the
 * outer for the call and the inner for the product result, and both must be ok before a value
 * shows. Some tests hold answers back to settle them out of order, others poll until the prepared
 * replies have come through.
 */
import { expect, test, vi } from 'vitest';
import type { ProductMethods } from '../../bridge/desktop-api.ts';
import type { RuntimeHealth } from '../../main/contracts/product-api/system/runtime-health.ts';
import { Readings } from './readings.ts';

const TASK = { taskId: 't1' };

/** A watched task whose reads are answered by hand. */
function setUp() {
  // One entry for each call of `load`, in the order of the calls, so `answers[1]` settles the
  // second read whether or not the first has been answered.
  const answers: ((title: string) => Promise<void>)[] = [];
  const load = vi.fn(() => {
    const { promise, resolve } = Promise.withResolvers<unknown>();
    answers.push(async (title) => {
      resolve({ schemaVersion: 1, ok: true, value: { ok: true, value: { title } } });
      // Waits for a timer so that the promise steps between the reply and the stored value have
      // run before the test looks at the title.
      await new Promise((settled) => setTimeout(settled));
    });
    return promise;
  });
  const readings = new Readings({ 'tasks.load': load } as never as ProductMethods);
  const stop = readings.watch('tasks.load', TASK, () => undefined);
  const title = () => readings.get('tasks.load', TASK).value?.title;
  return { answers, load, readings, stop, title };
}

test('a late answer replaces neither a later one nor what a command answered', async () => {
  const { answers, readings, title } = setUp();
  readings.refresh();
  // The read begun by `refresh` is answered before the one begun by `watch`. The order in which
  // reads started must decide, not the order in which their answers arrive.
  await answers[1]?.('second');
  await answers[0]?.('first');
  expect(title()).toBe('second');

  readings.refresh();
  // The third read is already under way here, so its answer may predate the saved value and must
  // be dropped.
  readings.put('tasks.load', TASK, { title: 'saved' } as never);
  await answers[2]?.('before the save');
  expect(title()).toBe('saved');
});

test('what shows says how many entries are missing from it, each counted once', async () => {
  const answer = (...unreadable: string[]) => ({
    ok: true,
    value: { ok: true, value: [], missing: { unreadable, cut: 0 } },
  });
  const methods = {
    'projects.list': answer('tasks a'),
    'tasks.list': answer('tasks a', 'tasks b'),
    'tasks.recurrences': answer('automations a'),
  };
  const readings = new Readings(
    Object.fromEntries(
      Object.entries(methods).map(([name, reply]) => [name, async () => reply]),
    ) as never as ProductMethods,
  );
  readings.watch('projects.list', {}, () => undefined);
  const leave = readings.watch('tasks.list', {} as never, () => undefined);
  readings.watch('tasks.recurrences', { taskId: null }, () => undefined);
  // 'tasks a' is missing from two readings but counts once, so with 'tasks b' that makes 2.
  // 'automations a' goes into a count of its own.
  await expect.poll(() => readings.missing.get()).toEqual({ unreadable: 2, automations: 1, cut: 0 });
  leave();
  // Leaving the task list takes 'tasks b' away, while 'tasks a' still counts because the watched
  // project list lacks it too.
  expect(readings.missing.get()).toEqual({ unreadable: 1, automations: 1, cut: 0 });
});

test('a list that fell between two states of the local copy is read again, once', async () => {
  const stale = { ok: true, value: { ok: false, issue: 'stale', message: '', retryable: true } };
  const load = vi.fn(async () => stale as unknown);
  const readings = new Readings({ 'library.list': load } as never as ProductMethods);
  const page = { page: { cursor: null, limit: 50 } };
  // These two replies serve the first read and its automatic repeat. Later calls fall back to the
  // stale reply.
  load.mockResolvedValueOnce(stale).mockResolvedValueOnce({ ok: true, value: { ok: true, value: 'items' } });
  readings.watch('library.list', page, () => undefined);
  await expect.poll(() => readings.get('library.list', page)).toMatchObject({ value: 'items', fault: null });
  readings.refresh();
  await expect.poll(() => readings.get('library.list', page).fault).toBe('stale');
  // Two calls for the first round and two for the refresh: a repeat that is stale as well shows
  // its fault instead of starting a third try.
  expect(load).toHaveBeenCalledTimes(4);
});

test('what shows again does not say why it failed the last time', async () => {
  const offline = { ok: true, value: { ok: false, issue: 'offline', message: '', retryable: true } };
  // After the one offline reply, calls stay pending for good, which holds the reading in its
  // loading state while the test looks at it.
  const load = vi
    .fn<() => Promise<unknown>>(() => new Promise(() => undefined))
    .mockResolvedValueOnce(offline);
  const readings = new Readings({ 'projects.list': load } as never as ProductMethods);
  const leave = readings.watch('projects.list', {}, () => undefined);
  await expect.poll(() => readings.get('projects.list', {}).fault).toBe('offline');
  leave();
  readings.watch('projects.list', {}, () => undefined);
  expect(readings.get('projects.list', {})).toMatchObject({ fault: null, loading: true });
});

test.each(['shown', 'left'])(
  'nothing that was %s outlasts the account, nor an answer on its way',
  async (how) => {
    const { answers, readings, stop, title } = setUp();
    await answers[0]?.("Mara's");
    readings.refresh();
    // In this case nobody watches the reading when `clear` runs, yet its value and its pending
    // answer must go as well.
    if (how === 'left') stop();
    readings.clear();
    expect(title()).toBeUndefined();
    await answers[1]?.("Mara's, late");
    // The count of 2 covers the first read and the refresh, so `clear` itself must not have asked
    // again.
    expect([title(), answers.length]).toEqual([undefined, 2]);
  },
);

/**
 * `complete: true` says that the records are the whole change, so a task with another id and no
 * workflow can be ruled out.
 */
const changed = (sequence: number, id: string, workflowId: string | null = null) => ({
  cacheChanges: { sequence, collections: { tasks: { complete: true, records: [{ id, workflowId }] } } },
});
/**
 * A revision names no records, so whether the task is read depends only on the collection being
 * among its sources.
 */
const noticed = (name: string, revision: number) => ({ cacheCollectionRevisions: { [name]: revision } });

// Every report is followed while the first read is still unanswered. A repeated sequence or
// revision must not count twice, and a report with pending authentication starts no read even
// though it names the task.
test.each<[string, number, readonly object[]]>([
  ['a change of the task', 1, [changed(1, 't1')]],
  ['a change of another task', 0, [changed(1, 't2')]],
  ['a change of a step that it may wait for', 1, [changed(1, 't2', 'w1')]],
  ['a change that later reports repeat', 1, [changed(1, 't1'), changed(1, 't1')]],
  ['a new name', 1, [noticed('local_people', 0), noticed('local_people', 1), noticed('local_people', 1)]],
  ["an automation's task", 1, [noticed('local_automations', 1)]],
  ['new usage counts', 0, [noticed('local_library_usage', 1)]],
  ['the end of a sign-out', 0, [{ ...changed(1, 't1'), authentication: 'pending' }]],
])('%s reads a task %i more times', (_name, reads, reports) => {
  const { load, readings } = setUp();
  for (const report of reports) readings.follow(report as RuntimeHealth);
  // The 1 is the read that `watch` started. Nothing is awaited before this check, so `follow` has
  // to start its reads at once.
  expect(load).toHaveBeenCalledTimes(1 + reads);
});

test('a long template is read again only when its card tells of another version', async () => {
  // Long enough for the template to be compared by its card first; a short one would be loaded
  // again on each reload.
  const instructions = 'x'.repeat(1_000_001);
  const view = {
    branchId: 'b',
    revision: 3,
    contentHash: 'c',
    editable: true,
    nodes: [{ title: 'Roast', description: '', instructions }],
  };
  const card = { revision: 3, contentHash: 'c', allowedActions: ['edit'] };
  const answer = (value: object) => async () => ({ ok: true, value: { ok: true, value } });
  const load = vi.fn(answer(view));
  const readings = new Readings({
    'library.workflowTemplate.load': load,
    'library.load': answer(card),
  } as never as ProductMethods);
  const read = () => readings.get('library.workflowTemplate.load', { branchId: 'b' });
  readings.watch('library.workflowTemplate.load', { branchId: 'b' }, () => undefined);
  await expect.poll(read).toMatchObject({ value: view, loading: false });
  // The loaded view stays at revision 3 and editable. An unchanged card costs no load, revision 4
  // differs and brings the second, and revision 3 without 'edit' contradicts `editable` and brings
  // the third.
  for (const [change, reads] of [
    [{}, 1],
    [{ revision: 4 }, 2],
    [{ revision: 3, allowedActions: [] }, 3],
  ] as const) {
    // Changes the very object that `library.load` answers with, so the next comparison sees it.
    Object.assign(card, change);
    await readings.reload('library.workflowTemplate.load', { branchId: 'b' });
    expect(read()).toEqual({ value: view, fault: null, loading: false });
    expect(load).toHaveBeenCalledTimes(reads);
  }
});
