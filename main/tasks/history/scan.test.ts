import { expect, test } from 'vitest';
import { TaskAgentRecoveryPending } from '../access/errors.ts';
import { TaskAgentRecoveryScan } from './scan.ts';

const message = (index: number): any => ({
  id: `m${index}`,
  role: 'user',
  createdAt: new Date(index).toISOString(),
});
const chats = (from: number, count: number): any[] =>
  Array.from({ length: count }, (_, index) => ({ id: `c${from + index}` }));

test('a long history takes two calls, and what changed between them is read again', async () => {
  const history = Array.from({ length: 5000 }, (_, index) => message(index));
  const scan = new TaskAgentRecoveryScan();
  const read = () =>
    scan.messages('m0', async (cursor, limit) => {
      const end = cursor === null ? history.length : history.findIndex(({ id }) => id === cursor);
      return history.slice(Math.max(0, end - limit), end);
    });
  await expect(read()).rejects.toThrow(TaskAgentRecoveryPending);
  history.splice(-1, 1, message(5000), message(5001));
  expect((await read()).map(({ id }) => id)).toEqual(history.map(({ id }) => id));
});

test('a chat is looked for page by page, then in the archive; a listing that stands still decides nothing', async () => {
  const scan = new TaskAgentRecoveryScan();
  const find = (id: string) =>
    scan.session(id, async (lifecycle, cursor) =>
      lifecycle === 'archived' ? chats(500, 1) : cursor ? chats(100, 1) : chats(0, 100),
    );
  expect([await find('c500'), await find('c100'), await find('c7'), await find('gone')]).toEqual([
    { id: 'c500' },
    { id: 'c100' },
    { id: 'c7' },
    null,
  ]);
  await expect(scan.session('gone', async () => chats(0, 100))).rejects.toThrow(TaskAgentRecoveryPending);
});
