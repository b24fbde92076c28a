/*
 * Checks which snapshot changes wake a scheduler's listener. Each row tells a first snapshot and
 * then the same changed one twice, so an expected 1 proves both that the change wakes and that its
 * repetition does not. The first snapshot must not wake either, or the rows with 0 would fail.
 */
import { expect, test, vi } from 'vitest';
import { subscribeSchedulerData } from './scheduler-data.ts';

const FIRST = {
  phase: 'fresh',
  scope: null,
  cacheGenerationId: 'g',
  collectionRevisions: { tasks: 1, task_comments: 1 },
};
const receipt = (collection: string) => ({
  cacheChanges: { sequence: 7, collections: { [collection]: { complete: true, records: [{}] } } },
});

test.each([
  [{ phase: 'refreshing' }, 0],
  [{ collectionRevisions: { task_comments: 2, tasks: 1 } }, 0],
  [receipt('task_comments'), 0],
  [{ collectionRevisions: { tasks: 2, task_comments: 1 } }, 1],
  [receipt('tasks'), 1],
  [{ phase: 'closed' }, 1],
])('%j, told twice, wakes %i times', (change, wakes) => {
  const listener = vi.fn<() => void>();
  const subscribe = (tell: (snapshot: any) => void) => {
    for (const snapshot of [FIRST, { ...FIRST, ...change }, { ...FIRST, ...change }]) tell(snapshot);
    return () => {};
  };
  subscribeSchedulerData({ subscribe }, listener);
  expect(listener).toHaveBeenCalledTimes(wakes);
});
