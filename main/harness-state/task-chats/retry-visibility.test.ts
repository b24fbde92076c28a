/*
 * Runs the class against a store with one slot and a scripted lookup, counting how often the
 * lookup is really called.
 */
import { expect, test, vi } from 'vitest';
import { CapabilityFailure } from '../../contracts/agents/failures.ts';
import { TaskRetryVisibility } from './retry-visibility.ts';

test('the answer is looked up once for each run, and a failure is never remembered', async () => {
  let stored: { launch: string; enabled: boolean } | null = null;
  const store = {
    taskRetryVisibility: () => stored,
    recordTaskRetryVisibility: (...input: any[]) => void (stored = input[2]),
  };
  const visibility = new TaskRetryVisibility(store, () => {});
  const lookup = vi.fn<() => Promise<boolean>>().mockResolvedValue(true);
  const ask = (launch: string) =>
    visibility.enabled({ accountId: 'a', organizationId: 'o' }, 'chat', launch, lookup);
  // The rejections are used up in order: the expired session is rethrown, the plain error becomes
  // false, and neither is stored.
  lookup
    .mockRejectedValueOnce(new CapabilityFailure('session_expired'))
    .mockRejectedValueOnce(new Error('Offline.'));
  await expect(ask('first')).rejects.toThrow(CapabilityFailure);
  expect(await ask('first')).toBe(false);
  expect([...(await Promise.all([ask('first'), ask('first')])), await ask('first')]).toEqual([
    true,
    true,
    true,
  ]);
  // Two failures and one success: the concurrent pair joins a single lookup, and the later call is
  // answered from the store.
  expect(lookup).toHaveBeenCalledTimes(3);
  lookup.mockResolvedValue(false);
  expect(await ask('second')).toBe(false);
});
