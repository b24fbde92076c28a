/*
 * Follows one key through a launch that ends while its prompt is still being sent.
 */
import { expect, test, vi } from 'vitest';
import { JournalKeys } from './keys.ts';

test('an urgent key is recovered as soon as it is free, also of a prompt that has outlasted its launch', async () => {
  const wake = vi.fn<() => void>();
  const recovery = vi.fn<() => Promise<void>>(async () => {});
  const keys = new JournalKeys(wake);
  const endLaunch = keys.begin('task', 'launching');
  keys.markUrgent('task');
  await keys.recover('task', recovery);
  const endSending = keys.beginSending('task');
  endLaunch?.();
  await keys.recover('task', recovery);
  expect([keys.begin('task', 'launching'), recovery.mock.calls, wake.mock.calls]).toEqual([null, [], []]);

  // The last use ends here. Both refused recoveries noted the key in one set, so wake is called
  // once, and the next recovery clears the urgent mark.
  endSending();
  await keys.recover('task', recovery);
  expect([keys.urgent, recovery.mock.calls.length, wake.mock.calls.length]).toEqual([[], 1, 1]);
});
