import { expect, test } from 'vitest';
import { ipcFailure, ipcSuccess } from '../../../../main/contracts/ipc/envelope.ts';
import type { ListHarnessSessionsRequest } from '../../../../main/contracts/harness/sessions.ts';
import { ChatDirectory } from './directory.ts';

test('chats whose records are too long for a whole page are read in smaller ones', async () => {
  const ids = Array.from({ length: 120 }, (_, index) => `chat-${index}`);
  const listSessions = async ({ beforeSessionId, limit }: ListHarnessSessionsRequest) => {
    if (limit > 60) return ipcFailure('invalid-response', 'Too large.');
    const first = beforeSessionId === null ? 0 : ids.indexOf(beforeSessionId) + 1;
    return ipcSuccess(ids.slice(first, first + limit).map((id) => ({ id })));
  };
  const directory = new ChatDirectory({
    organizationId: 'o1',
    desktop: { localChats: { listSessions } },
  } as never);
  await directory.reload();
  await directory.find(ids);
  expect([...directory.state.get().sessions.keys()]).toEqual(ids);
});
