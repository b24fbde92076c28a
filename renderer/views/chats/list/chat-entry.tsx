/*
 * Draws one chat of the list as a button that opens it. The row brings the session and its place
 * in the list, the caller counts what waits, and the unread flag is read from the chat's outbox
 * record. The `data-row` attribute marks the button as a stop for the arrow keys of the list.
 */
import { CircleAlert, Pin } from 'lucide-react';
import { useCellValue } from '../../../data/cell.ts';
import { useNow } from '../../../data/now.ts';
import { useTexts } from '../../../i18n/context.tsx';
import { classes } from '../../../parts/classes.ts';
import { Attention } from '../../../parts/marks.tsx';
import { Spinner } from '../../../parts/spinner.tsx';
import { beginningText } from '../../../rules/days.ts';
import { useChats, useOpenChat } from '../state/context.tsx';
import { isBusy } from '../state/directory.ts';
import { useChatTitle } from '../titles.ts';
import css from './list.module.css';
import type { ChatRow } from './rows.ts';

interface ChatEntryProps {
  readonly row: ChatRow;
  readonly selected: boolean;
  /**
   * At 0 no count is shown and the state of the chat decides the mark.
   */
  readonly waiting: number;
  readonly tabIndex: number;
}

export function ChatEntry({
  row: { session, pinned, ambiguous },
  selected,
  waiting,
  tabIndex,
}: ChatEntryProps) {
  const texts = useTexts();
  const { t } = texts;
  const now = useNow();
  const openChat = useOpenChat();
  const unread = useCellValue(useChats().outbox(session.id).record, (entry) => entry.unread);
  const title = useChatTitle(session);
  const busy = isBusy(session);
  // At most one mark stands at the end, the first that applies: what waits, running, failed,
  // unread. A running chat with two waits therefore shows the count and not the spinner. Unread
  // also sets a class on the button, so it remains visible when another mark takes the place of
  // the dot. The creation day is added only where the title alone can't tell two chats apart.
  return (
    <button
      type="button"
      data-row
      tabIndex={tabIndex}
      aria-current={selected || undefined}
      className={classes(css.chat, unread && css.unread, (busy || pinned) && css.lively)}
      onClick={() => openChat(session.id)}
    >
      {pinned && <Pin size={14} strokeWidth={1.75} aria-hidden="true" className={css.pin} />}
      <span className={css.name} title={title}>
        {title}
      </span>
      {ambiguous && (
        <small className={css.day}>{beginningText(new Date(session.createdAt), now, texts)}</small>
      )}
      {waiting > 0 ? (
        <Attention count={waiting} label={t('shell.waiting', { count: waiting })} />
      ) : busy ? (
        <span role="img" aria-label={t('chats.list.running')} className={css.mark}>
          <Spinner />
        </span>
      ) : session.state === 'failed' ? (
        <span role="img" aria-label={t('chats.list.runFailed')} className={css.mark}>
          <CircleAlert size={14} strokeWidth={1.75} color="var(--critical)" aria-hidden="true" />
        </span>
      ) : (
        unread && <span role="img" aria-label={t('chats.list.unread')} className={css.dot} />
      )}
    </button>
  );
}
