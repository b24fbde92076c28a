/*
 * Opens the retries menu with 30 looks left and checks that it offers the present number and then
 * only 5 down to 0.
 */
import { expect, test } from 'vitest';
import { click, showPage, value } from '../../testing/page.tsx';
import { RetriesProperty } from './retries.tsx';
import type { Task } from './task.ts';

test('of many waits left, only as few can be chosen as the cloud accepts', async () => {
  const task = { id: 't1', revision: 1 } as Task;
  await showPage(<RetriesProperty task={task} />, { 'tasks.retryRemaining': () => value(30) });
  await click('Looks again');
  const options = [...document.querySelectorAll('[role=option]')].map(({ textContent }) => textContent);
  // The single case of 1 also checks that the text drops its plural ending.
  expect(options).toEqual(
    [30, 5, 4, 3, 2, 1, 0].map((count) => `${count} more time${count === 1 ? '' : 's'}`),
  );
});
