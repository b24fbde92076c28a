/*
 * Lets the first wait run out at once, as after a sleep, so that only the grace period can still
 * catch the answer.
 */
import { tmpdir } from 'node:os';
import { expect, test } from 'vitest';
import { systemScheduler, type Scheduler } from './deadline.ts';
import { driveAnswers } from './drive-answers.ts';

test('a drive is not taken for a silent one because the computer slept while it was asked', async () => {
  let hasSlept = false;
  const scheduler: Scheduler = {
    schedule(delay, callback) {
      const left = hasSlept ? delay : 0;
      hasSlept = true;
      return systemScheduler.schedule(left, callback);
    },
  };
  // The timer's turn comes before that of the answer.
  const asked = driveAnswers(tmpdir(), scheduler);
  const end = performance.now() + 20;
  // Blocks the event loop, so that the timer is overdue when it turns again.
  while (performance.now() < end);
  expect(await asked).toBe(true);
});
