/*
 * Mounts two titles for one chat id, one session under the placeholder name and one with a real
 * name, and checks which of them follow the messages submitted to that chat's outbox.
 */
import { expect, test } from 'vitest';
import type { HarnessSession } from '../../../main/contracts/harness/sessions.ts';
import { after, showPage } from '../../testing/page.tsx';
import type { ChatClient } from './state/chat-client.ts';
import { ChatsProvider, useChats } from './state/context.tsx';
import { CHAT, prompt, TestRuntime } from './testing/runtime.ts';
import { useChatTitle } from './titles.ts';

test('a chat that has no name yet is called by its first message, also while that waits', async () => {
  const runtime = new TestRuntime();
  // The engine stays at "starting" throughout, so the submitted messages are still waiting when
  // the titles are read.
  runtime.setEngine('starting');
  let chats: ChatClient | undefined;
  const Title = ({ session }: { readonly session: HarnessSession }) => {
    chats = useChats();
    return <p>{useChatTitle(session)}</p>;
  };
  await showPage(
    <ChatsProvider>
      <Title session={{ ...CHAT, title: 'New chat' }} />
      <Title session={CHAT} />
    </ChatsProvider>,
    {},
    runtime.desktop,
  );
  const titles = () => Array.from(document.querySelectorAll('p'), ({ textContent }) => textContent);
  expect(titles()).toEqual(['Untitled chat', 'Offers']);
  await after(() => void chats?.outbox(CHAT.id).submit(prompt('Order the bags')));
  // A second message must change nothing, since the title comes from the oldest entry of the
  // history.
  await after(() => void chats?.outbox(CHAT.id).submit(prompt('And the lids')));
  expect(titles()).toEqual(['Order the bags', 'Offers']);
});
