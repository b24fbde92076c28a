/*
 * Checks that both kinds of hold lapse when the clock jumps back.
 */
import { expect, test } from 'vitest';
import type { TaskRecord } from '../../repositories/records.ts';
import { LaunchHolds } from './holds.ts';

test('no task is held for the hours by which a wrong clock is set back', () => {
  const task = { id: 'task', projectId: 'project' } as TaskRecord;
  let now = Date.now();
  const holds = new LaunchHolds(() => now);
  const held = () => [holds.isBackingOff(task.id, 1), holds.isHeldForFolder(task)];
  holds.backOff(task.id, 1);
  holds.holdForFolder(task, holds.folderEvents);
  expect(held()).toEqual([true, true]);
  // One hour exceeds both limits: 240,000 ms left for the back-off and 300,000 ms of distance for
  // the folder.
  now -= 3_600_000;
  expect(held()).toEqual([false, false]);
});
