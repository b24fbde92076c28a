import { createContext, use, useCallback, useEffect, useMemo, useState, type ReactNode } from 'react';
import type { HarnessSessionId } from '../../../../main/contracts/harness/identifiers.ts';
import { useAccount } from '../../../app/account.tsx';
import { useNavigation, type ViewId } from '../../../app/route.tsx';
import { useCell } from '../../../data/cell.ts';
import { useIsOffline, useRuntime } from '../../../data/context.tsx';
import { useSound } from '../../../sounds/use-sound.ts';
import { ChatClient } from './chat-client.ts';
import type { Wait } from './waits.ts';

const VIEWS_WITH_CHAT: readonly ViewId[] = ['map', 'monitor', 'email', 'calendar'];

const ChatsContext = createContext<ChatClient | null>(null);

export function useChats(): ChatClient {
  const chats = use(ChatsContext);
  if (!chats) throw new Error('Nobody is signed in.');
  return chats;
}

/** Lives as long as the account: queues move on and agents' events arrive whatever view is open. */
export function ChatsProvider({ children }: { readonly children: ReactNode }) {
  const { desktop, cloud, health, readings } = useRuntime();
  const { organizationId } = useAccount();
  const [chats] = useState(() => new ChatClient(desktop, cloud, organizationId));
  const offline = useIsOffline();
  const play = useSound();
  useEffect(() => chats.start(), [chats]);
  useEffect(() => chats.setOnline(!offline), [chats, offline]);
  useEffect(() => chats.cues.add(play), [chats, play]);
  // A new engine may have other models.
  const generation = health?.harnessGeneration;
  useEffect(() => void readings.reloadAll('chat.catalog'), [readings, generation]);
  // Right after a sign-in the organization's local data is not open yet.
  useEffect(() => {
    if (chats.directory.state.get().status === 'failed') void chats.readLocal();
  }, [chats, health]);
  useEffect(() => {
    const flush = () => chats.flush();
    addEventListener('blur', flush);
    return () => removeEventListener('blur', flush);
  }, [chats]);
  return <ChatsContext value={chats}>{children}</ChatsContext>;
}

/** Shows a chat, or with null a new one, from anywhere in the window. */
export function useOpenChat(): (sessionId: HarnessSessionId | null) => void {
  const chats = useChats();
  const { route, go } = useNavigation();
  const origin = VIEWS_WITH_CHAT.includes(route.view) ? route : undefined;
  return useCallback(
    (sessionId) => {
      chats.select(sessionId);
      go({ view: 'chat', conversation: true, ...(origin && { origin }) });
    },
    [chats, go, origin],
  );
}

/** What waits for the member, by the chat in which it is answered; the longest wait comes first. */
export function useWaitsByChat(): ReadonlyMap<HarnessSessionId, readonly Wait[]> {
  const chats = useChats();
  const waits = useCell(chats.waits.state);
  return useMemo(() => Map.groupBy(waits, ({ sessionId }) => chats.rootOf(sessionId)), [chats, waits]);
}

/** The chats that Pending lists. One that belongs to a task is there as that task. */
export function usePendingChats(): readonly (readonly [HarnessSessionId, readonly Wait[]])[] {
  const { directory } = useChats();
  return [...useWaitsByChat()].filter(([sessionId]) => !directory.get(sessionId)?.taskId);
}
