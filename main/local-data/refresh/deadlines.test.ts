/*
 * Checks that a wrapped refresh source ends reads that hang, are cancelled or lose their remote
 * method. The remote reads here never settle, so each rejection has to come from the wrapper.
 */
import { expect, test } from 'vitest';
import { CloudSupabaseError } from '../../cloud/errors.ts';
import { scope } from '../testing/cache-fixture.ts';
import { boundedRefreshSource } from './deadlines.ts';
import type { CacheRefreshSource } from './source.ts';

const targets = { taskIds: [], workflowIds: [] };

test('a read that takes too long is stopped, a receipt sooner than the rest', async () => {
  const deadlines: number[] = [];
  const stopped: unknown[] = [];
  const endless = async (signal: AbortSignal) =>
    new Promise<never>(() => signal.addEventListener('abort', () => stopped.push(signal.reason)));
  const source = boundedRefreshSource(
    {
      checkFeedHead: (_scope, _known, signal) => endless(signal),
      readReceipt: (_scope, _targets, signal) => endless(signal),
    },
    {
      // Notes the requested deadline and fires almost at once, so the test does not wait 30
      // seconds. Calling back directly would abort before the remote read starts, and nothing
      // would be recorded as stopped.
      schedule(milliseconds, callback) {
        deadlines.push(milliseconds);
        setImmediate(callback);
        return () => undefined;
      },
    },
  );
  const { signal } = new AbortController();
  const late = { code: 'unavailable', message: 'The cache refresh read timed out.' };
  await expect(source.checkFeedHead?.(scope, null, signal)).rejects.toMatchObject(late);
  await expect(source.readReceipt?.(scope, targets, signal)).rejects.toMatchObject(late);
  expect(deadlines).toEqual([30_000, 5_000]);
  // The remote reads must see their signal abort as well, not merely be left running.
  expect(stopped).toHaveLength(2);
});

test('a cancelled read ends with its reason, and a read that was withdrawn says so', async () => {
  // The mapped type removes readonly, so the read can be withdrawn further down.
  const remote: { -readonly [Read in keyof CacheRefreshSource]: CacheRefreshSource[Read] } = {
    readReceipt: async () => new Promise<never>(() => undefined),
  };
  const source = boundedRefreshSource(remote);
  const cancelling = new AbortController();
  const reading = source.readReceipt?.(scope, targets, cancelling.signal);
  // Held from before the withdrawal: the property then reads undefined, while this older function
  // must reject.
  const { readReceipt } = source;
  cancelling.abort(new Error('left'));
  await expect(reading).rejects.toThrow('left');
  remote.readReceipt = undefined;
  expect(source.readReceipt).toBeUndefined();
  await expect(readReceipt?.(scope, targets, new AbortController().signal)).rejects.toThrow(
    new CloudSupabaseError('unavailable', 'Cache refresh protocol v5 is unavailable.'),
  );
});
