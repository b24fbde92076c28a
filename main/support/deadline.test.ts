/*
 * Drives `deadlineSignal` with callbacks fired by hand, so no real time passes; the set holds the
 * timers that were not given up.
 */
import { expect, test } from 'vitest';
import { deadlineSignal, type Scheduler } from './deadline.ts';

test('a deadline signal ends with the first of its causes and lets go of the others', () => {
  const timers = new Set<() => void>();
  const scheduler: Scheduler = {
    schedule(_, callback) {
      timers.add(callback);
      return () => void timers.delete(callback);
    },
  };
  const caller = new AbortController();
  const late = deadlineSignal(10, [caller.signal], scheduler);
  // Firing does not remove a callback here: it goes only because `end` calls `cancel`.
  for (const callback of timers) callback();
  expect(late.reason).toMatchObject({ name: 'TimeoutError' });

  const cancelled = deadlineSignal(10, [new AbortController().signal, caller.signal], scheduler);
  caller.abort('changed my mind');
  expect([late.reason.name, cancelled.reason]).toEqual(['TimeoutError', 'changed my mind']);
  // This signal has already aborted and fires no event, so the reason comes from the direct
  // `follow()` call.
  expect(deadlineSignal(10, [caller.signal], scheduler).reason).toBe('changed my mind');
  expect(timers.size).toBe(0);
});
