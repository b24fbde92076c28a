/*
 * Follows which histories are read, to show that tracking keeps the 20 chats heard last.
 */
import { expect, test } from 'vitest';
import { MemoryAccountingStore } from '../testing/memory-accounting.ts';
import { ScriptedChat } from '../testing/scripted-chat.ts';
import { PersistentContextAccounting } from './context-accounting.ts';

test('after a lost connection, only the chats that were heard last are read again', async () => {
  const read: string[] = [];
  const accounting = new PersistentContextAccounting({
    store: new MemoryAccountingStore(),
    load: async (sessionId) => {
      read.push(sessionId);
      return [];
    },
    loadMessage: () => Promise.reject(new Error('not expected')),
    models: async () => [],
    changed: () => undefined,
    failed: (error) => expect.fail(String(error)),
  });
  // Two more than the limit of 20, so the last two push out two others.
  const chats = Array.from({ length: 22 }, (_, index) => `ses_${index}`);
  for (const chat of chats.slice(0, 20)) accounting.reconcile(chat);
  await expect.poll(() => read.length).toBe(20);
  const spoken = new ScriptedChat();
  spoken.message('msg_1');
  // Hearing from ses_0 moves it from first place to last, which leaves ses_1 and ses_2 as the
  // oldest.
  accounting.observe('ses_0', { ...spoken.messages.get('msg_1')!, sessionId: 'ses_0' });
  for (const chat of chats.slice(20)) accounting.reconcile(chat);
  await expect.poll(() => read.length).toBe(22);
  // Emptied in place, because the load callback above holds this same array.
  read.length = 0;
  accounting.reconnect();
  await expect.poll(() => read.length).toBe(20);
  expect(new Set(read)).toEqual(new Set(chats.filter((chat) => chat !== 'ses_1' && chat !== 'ses_2')));
});
