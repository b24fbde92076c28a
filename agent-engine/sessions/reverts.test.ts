/*
 * Reverts a chat twice and goes back once, with fakes that keep the session in memory and record
 * the steps of each restore. The fakes number their snapshots by the restores so far, so the
 * expected names show which revert made which step.
 */
import { expect, test } from 'vitest';
import type { EngineSession } from '../../main/contracts/engine/parts.ts';
import type { RestoreRange } from '../../main/support/snapshots/restore-files.ts';
import type { WorkTreeSnapshots } from '../../main/support/snapshots/snapshots.ts';
import type { Chat } from './chat.ts';
import { Reverts } from './reverts.ts';
import type { Sessions } from './sessions.ts';

test('a second revert and the way back undo each turn and each revert by itself', async () => {
  const session = { id: 'chat' } as EngineSession;
  const sessions = {
    get: () => session,
    update: (_: string, change: (one: object) => void) => (change(session), session),
  };
  const messages = ['one', 'two'].map((id, created) => ({
    info: { id, role: 'user', time: { created }, steps: [{ before: `before ${id}`, after: `after ${id}` }] },
    parts: [],
  }));
  const chat = {
    id: 'chat',
    directory: '/work',
    message: (id: string) => messages.find(({ info }) => info.id === id),
    find: () => undefined,
    // The creation times are 0 and 1, the same as the indexes, so slicing stands in for selecting
    // by time.
    messages: ({ from }: { from: number }) => messages.slice(from),
  } as unknown as Chat;
  const ranges: RestoreRange[] = [];
  let isFailing = false;
  const snapshots = {
    track: async () => `now ${ranges.length}`,
    async restore(_: string, range: RestoreRange) {
      if (isFailing) throw new Error('disk full');
      // `push` returns the new length, so the first restore yields `restored 1`.
      return `restored ${ranges.push(range)}`;
    },
  };
  const store = { messages: () => [] };
  const reverts = new Reverts(
    sessions as unknown as Sessions,
    snapshots as unknown as WorkTreeSnapshots,
    store,
  );
  for (const messageID of ['two', 'one']) await reverts.revert(chat, { sessionID: 'chat', messageID });
  // The failed way back must keep the revert mark, or the second attempt would find no steps.
  isFailing = true;
  await expect(reverts.unrevert(chat)).rejects.toThrow('could not be put back');
  isFailing = false;
  await reverts.unrevert(chat);
  const names = ranges.map(({ steps }) => steps.map(({ before, after }) => `${before} > ${after}`));
  // The second revert undoes both turns and the first revert's own step, `now 0 > restored 1`. The
  // way back undoes only the two reverts.
  expect(names).toEqual([
    ['before two > after two'],
    ['before one > after one', 'before two > after two', 'now 0 > restored 1'],
    ['now 0 > restored 1', 'now 1 > restored 2'],
  ]);
  expect(session.revert).toBeUndefined();
});
