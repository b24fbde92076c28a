/*
 * Draws the row of a chat that waits for the member: its first request is the title, the chat's
 * own title is the place, and a count at the end tells how many requests there are.
 */
import { Hand } from 'lucide-react';
import { useCellValue } from '../../data/cell.ts';
import { useTexts } from '../../i18n/context.tsx';
import { Attention } from '../../parts/marks.tsx';
import { approvalHeading } from '../chats/dock/approval-texts.ts';
import { useChats, useOpenChat, type usePendingChats } from '../chats/state/context.tsx';
import { isApproval } from '../chats/state/waits.ts';
import { chatTitle } from '../chats/titles.ts';
import { OtherRow } from '../tasks/row.tsx';

interface ChatRowProps {
  /**
   * A pair of the session's id and its waits, as `usePendingChats` lists them.
   */
  readonly chat: ReturnType<typeof usePendingChats>[number];
  readonly tabIndex: number;
}

/** A chat that waits. It leads to the chat's card: a decision needs the whole action in view. */
export function ChatRow({ chat: [sessionId, waits], tabIndex }: ChatRowProps) {
  const { t } = useTexts();
  const openChat = useOpenChat();
  // The directory may not hold the session, and then the place stays empty.
  const session = useCellValue(useChats().directory.state, ({ sessions }) => sessions.get(sessionId));
  const [first] = waits;
  // An approval gives its heading, any other wait the first of its questions. When neither is
  // there, the title is empty.
  const question = first && (isApproval(first) ? approvalHeading(first, t) : first.questions[0]?.question);
  return (
    <OtherRow
      icon={<Hand size={16} strokeWidth={1.75} color="var(--warning)" aria-hidden="true" />}
      title={question ?? ''}
      place={session ? chatTitle(session, t) : ''}
      end={<Attention count={waits.length} label={t('shell.waiting', { count: waits.length })} />}
      tabIndex={tabIndex}
      onOpen={() => openChat(sessionId)}
    />
  );
}
