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
    messages: ({ from }: { from: number }) => messages.slice(from),
  } as unknown as Chat;
  const ranges: RestoreRange[] = [];
  const snapshots = {
    track: async () => `now ${ranges.length}`,
    restore: async (_: string, range: RestoreRange) => `restored ${ranges.push(range)}`,
  };
  const reverts = new Reverts(sessions as unknown as Sessions, snapshots as unknown as WorkTreeSnapshots);
  for (const messageID of ['two', 'one']) await reverts.revert(chat, { sessionID: 'chat', messageID });
  await reverts.unrevert(chat);
  const names = ranges.map(({ steps }) => steps.map(({ before, after }) => `${before} > ${after}`));
  expect(names).toEqual([
    ['before two > after two'],
    ['before one > after one', 'before two > after two', 'now 0 > restored 1'],
    ['now 0 > restored 1', 'now 1 > restored 2'],
  ]);
  expect(session.revert).toBeUndefined();
});
