/*
 * Checks, one table row per case, which messages count as queued work when the task's own prompt
 * has the id `own`. A row holds just the fields that its case needs, and an empty follow-up list
 * is filled in where a row has none.
 */
import { expect, test } from 'vitest';
import { taskChatHasQueuedWork } from './queued-work.ts';

/**
 * Without an argument the state stays undefined, which counts as queued and is therefore held back
 * by the pause.
 */
const paused = (deliveryState?: string) => ({
  queuePaused: true,
  followUps: [{ messageId: 'other', deliveryState }],
});

test.each<[string, object, boolean]>([
  ["the task's own prompt", { ordinarySend: { messageId: 'own' }, followUps: [{ messageId: 'own' }] }, false],
  ['a message that is being sent', { ordinarySend: { messageId: 'other' } }, true],
  ['a follow-up without an id or a state yet', { followUps: [{}] }, true],
  ['a follow-up that failed', { followUps: [{ messageId: 'other', deliveryState: 'failed' }] }, false],
  ['a paused queue', paused(), false],
  ['a follow-up that left before the pause', paused('unknown'), true],
])('whether %s keeps a run open', (_case, entry, expected) => {
  expect(taskChatHasQueuedWork({ followUps: [], ...entry } as never, 'own')).toBe(expected);
});
