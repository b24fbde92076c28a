/*
 * Checks how the helpers that wait, queue and share work behave when something fails, aborts or
 * comes late. Promises that the tests settle by hand, or that stay pending, fix the order of
 * events. Real timers serve only as limits, and the short ones of 1 and 10 ms are meant to run
 * out.
 */
import { describe, expect, test, vi } from 'vitest';
import { PendingOperations } from './pending-operations.ts';
import { runEveryStep } from './run-steps.ts';
import { KeyedQueue } from './serial-queue.ts';
import { SharedRuns } from './shared-runs.ts';
import { raceSignal, settlesWithin, sleep } from './wait.ts';

const never = new Promise<never>(() => {});

test('a wait ends with its signal and leaves no listener, timer or unhandled failure behind', async () => {
  const caller = new AbortController();
  const remove = vi.spyOn(caller.signal, 'removeEventListener');
  expect(await raceSignal(Promise.resolve(1), caller.signal)).toBe(1);
  // The listener goes in a `finally` that runs just after the result arrives, so the check has to
  // poll.
  await expect.poll(() => remove).toHaveBeenCalledOnce();

  const cancel = vi.fn();
  // This scheduler never calls back, so only the abort can end the sleep. The cancel function it
  // hands out is the spy.
  const sleeping = sleep(1_000, caller.signal, { schedule: () => cancel });
  caller.abort(new Error('left'));
  await expect(sleeping).rejects.toThrow('left');
  expect(cancel).toHaveBeenCalled();
  // The signal has already aborted, so its reason wins over the rejection, which `raceSignal`
  // still handles.
  await expect(raceSignal(Promise.reject(new Error('late')), caller.signal)).rejects.toThrow('left');
});

test('a failure in time counts as settled', async () => {
  expect(await settlesWithin(Promise.reject(new Error('no')), 10_000)).toBe(true);
  expect(await settlesWithin(never, 1)).toBe(false);
});

test('a keyed queue keeps the order of one key, past a failure, and holds no other key up', async () => {
  const queue = new KeyedQueue();
  const gate = Promise.withResolvers<void>();
  const order: string[] = [];
  // Holds key `a` until the gate is rejected. Work under `b` must finish before that, or the await
  // below would hang.
  const first = queue.run('a', () => gate.promise);
  const second = queue.run('a', () => order.push('a'));
  await queue.run('b', () => order.push('b'));
  gate.reject(new Error('no'));
  await Promise.allSettled([first, second, queue.idle()]);
  expect([order, queue.isBusy('a')]).toEqual([['b', 'a'], false]);
});

describe('a shared run', () => {
  function setUp() {
    const runs = new SharedRuns<string>();
    const started: { signal: AbortSignal; resolve: (value: string) => void }[] = [];
    const join = (signal?: AbortSignal) =>
      runs.join('key', (own) => new Promise((resolve) => started.push({ signal: own, resolve })), signal);
    return { started, join };
  }

  test('goes on for the others when its first caller leaves', async () => {
    const { started, join } = setUp();
    const first = new AbortController();
    const [left, stayed] = [join(first.signal), join()];
    first.abort();
    await expect(left).rejects.toThrow('aborted');
    // One entry means that the second caller joined the run instead of starting its own.
    expect(started.map(({ signal }) => signal.aborted)).toEqual([false]);
    started[0]?.resolve('done');
    expect(await stayed).toBe('done');
    expect(started[0]?.signal.aborted).toBe(false);
  });

  test('ends with its last caller, and the next one starts anew', async () => {
    const { started, join } = setUp();
    const only = new AbortController();
    const left = join(only.signal);
    only.abort();
    await expect(left).rejects.toThrow('aborted');
    void join();
    // The second entry, with a live signal, shows that the new caller did not get the aborted run.
    expect(started.map(({ signal }) => signal.aborted)).toEqual([true, false]);
  });
});

test('a drain also waits for work that began meanwhile, and gives up with its signal', async () => {
  const pending = new PendingOperations();
  const late = Promise.withResolvers<void>();
  // Tracks `late` from inside tracked work, a microtask later, so it is not yet known when the
  // drain is called.
  void pending.track(Promise.resolve().then(() => void pending.track(late.promise)));
  expect(await pending.drain(AbortSignal.timeout(10))).toBe(false);
  // A failure ends tracked work just as a success does, so the second drain returns true.
  late.reject(new Error('no'));
  expect([await pending.drain(new AbortController().signal), pending.count]).toEqual([true, 0]);
});

test('every step runs, and the failures come together', async () => {
  const last = vi.fn();
  const failure = new Error('first');
  const run = runEveryStep('Stopping failed.', [() => Promise.reject(failure), last]);
  await expect(run).rejects.toMatchObject({ message: 'Stopping failed.', errors: [failure] });
  expect(last).toHaveBeenCalled();
});
