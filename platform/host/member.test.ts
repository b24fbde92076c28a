/*
 * Fake timers and scripted offsets stand in for a real sleep of the computer.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { watchClockJumps } from './member.ts';

test('a jump of the clock counts as one wake, and its drift as none', () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  // Only the step from 200 to 3,600,000 reaches the limit of 10,000.
  const offsets = [0, 200, 3_600_000, 3_600_000];
  const onWake = vi.fn<() => void>();
  watchClockJumps(onWake, () => offsets.shift() ?? NaN);
  vi.advanceTimersByTime(15_000);
  expect(onWake).toHaveBeenCalledOnce();
});
