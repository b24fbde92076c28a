/*
 * Runs ChatDirectory against an in-memory chat list with a cursor and a largest page, to check
 * that halved pages lose no chat and that an item's chat is reached beyond the first page.
 */
import { expect, test } from 'vitest';
import { ipcFailure, ipcSuccess } from '../../../../main/contracts/ipc/envelope.ts';
import type { ListHarnessSessionsRequest } from '../../../../main/contracts/harness/sessions.ts';
import { ChatDirectory, itemChatOf } from './directory.ts';

interface StoredChat {
  readonly id: string;
  readonly [field: string]: unknown;
}

function directoryOf(chats: readonly StoredChat[], maxPage = 100): ChatDirectory {
  const listSessions = async ({ beforeSessionId, limit }: ListHarnessSessionsRequest) => {
    if (limit > maxPage) return ipcFailure('invalid-response', 'Too large.');
    // Without a cursor findIndex gives -1, so the page starts at 0; otherwise it starts just after
    // the cursor's chat.
    const first = chats.findIndex(({ id }) => id === beforeSessionId) + 1;
    return ipcSuccess(chats.slice(first, first + limit));
  };
  return new ChatDirectory({ organizationId: 'o1', desktop: { localChats: { listSessions } } } as never);
}

test('chats whose records are too long for a whole page are read in smaller ones', async () => {
  const ids = Array.from({ length: 120 }, (_, index) => `chat-${index}`);
  // A limit of 100 is refused and halved to 50, so the chats arrive as 50, 50 and 20.
  const directory = directoryOf(
    ids.map((id) => ({ id })),
    60,
  );
  await directory.reload();
  await directory.find(ids);
  expect([...directory.state.get().sessions.keys()]).toEqual(ids);
});

test("an item's chat is found behind a hundred newer ones, and a fork does not stand in for it", async () => {
  // readItemChat reads the first page again, which compares the chats already known by these
  // fields.
  const listed = { title: 'Offers', createdAt: '2026-03-01T12:00:00.000Z', lifecycle: 'active' };
  const chat = { ...listed, parentSessionId: null, taskId: null, hasMessages: true };
  // Active, with messages and the same workflowRunId, so only isItemChat can rule it out.
  const directory = directoryOf([
    { ...chat, id: 'fork', parentSessionId: 'about-item', workflowRunId: 'item' },
    ...Array.from({ length: 120 }, (_, index) => ({ ...chat, id: `chat-${index}` })),
    { ...chat, id: 'about-item', workflowRunId: 'item' },
  ]);
  await directory.reload();
  await directory.readItemChat('item');
  expect(itemChatOf(directory.state.get(), 'item')?.id).toBe('about-item');
});
