import { expect, test } from 'vitest';
import type { EngineSession } from '../../main/contracts/engine/parts.ts';
import type { RestoreRange } from '../../main/support/snapshots/restore-files.ts';
import type { WorkTreeSnapshots } from '../../main/support/snapshots/snapshots.ts';
import type { Chat } from './chat.ts';
import { Reverts } from './reverts.ts';
import type { Sessions } from './sessions.ts';

test('a second revert and the way back keep what was edited after the first', async () => {
  const session = { id: 'chat' } as EngineSession;
  const sessions = {
    get: () => session,
    update: (_: string, change: (one: object) => void) => change(session),
  };
  const message = (id: string) => ({ info: { role: 'user', snapshot: `before ${id}` }, parts: [] });
  const chat = { id: 'chat', directory: '/work', message, find: message } as unknown as Chat;
  const ranges: RestoreRange[] = [];
  const snapshots = {
    track: async () => 'now',
    restore: async (_: string, range: RestoreRange) => void ranges.push(range),
  };
  const reverts = new Reverts(sessions as unknown as Sessions, snapshots as unknown as WorkTreeSnapshots);
  for (const messageID of ['two', 'one']) await reverts.revert(chat, { sessionID: 'chat', messageID });
  await reverts.unrevert(chat);
  expect(ranges.map(({ keepEditsSince }) => keepEditsSince)).toEqual([
    [],
    ['before two', 'now'],
    ['before one', 'now'],
  ]);
});
