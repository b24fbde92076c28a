/*
 * Checks the order in which tasks stop and the time limits that keep one that hangs from blocking
 * the others. The first test runs in real time, the second on fake timers.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { ShutdownCoordinator } from './shutdown-coordinator.ts';

test('tasks run once, last registered first, and a failing one stops no other', async () => {
  const shutdown = new ShutdownCoordinator();
  const order: string[] = [];
  shutdown.register('first', ({ reason }) => order.push(`first ${reason}`));
  shutdown.register('twice', () => Promise.reject(new Error('broken')));
  // Shares its name with the task above. Removal goes by the task itself, so the failing one
  // stays.
  const remove = shutdown.register('twice', () => order.push('removed'));
  shutdown.register('last', () => order.push('last'));
  remove();
  const run = shutdown.shutdown('app-quit');
  expect(order).toEqual([]);
  // A second call gets the same promise, and its reason is ignored.
  expect(shutdown.shutdown('fatal-error')).toBe(run);
  expect(() => shutdown.register('late', () => undefined)).toThrow(
    'Cannot register shutdown work after shutdown has started',
  );
  expect(await run).toEqual({
    reason: 'app-quit',
    failures: [{ taskName: 'twice', error: expect.any(Error) }],
  });
  expect(order).toEqual(['last', 'first app-quit']);
});

test.each([
  ['a task that hangs is given up', 1, ['hangs']],
  ['after the whole time nothing is waited for any more', 3, ['hangs', 'hangs', 'hangs']],
])('%s, and the rest still stops', async (_case, hanging, failed) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const shutdown = new ShutdownCoordinator();
  const [slow, stopped] = [vi.fn(), vi.fn()];
  shutdown.register('lock', stopped);
  for (let task = 0; task < hanging; task += 1) {
    shutdown.register('hangs', ({ enterStep }) => {
      enterStep('drive');
      return new Promise(() => undefined);
    });
  }
  // One hanging task is given up after 20 s. Of three, the first takes 20 s, the second is cut off
  // at 35 s and the third gets 200 ms, so `lock` stops after 35.2 s.
  const run = shutdown.shutdown('app-quit', slow);
  // Whoever starts next waits for 40 s.
  await vi.advanceTimersByTimeAsync(38_000);
  const { failures } = await run;
  expect(failures.map(({ taskName }) => taskName)).toEqual(failed);
  expect(slow).toHaveBeenCalledWith({ task: 'hangs', step: 'drive', waitedMs: 6_000 });
  expect(stopped).toHaveBeenCalledOnce();
});
