/*
 * Lists the chats that wait for the member, each as a button that opens the chat and shows the
 * heading of its first wait, the chat's title and the number of waits; waits and sessions are
 * joined here by session id.
 */
import { Hand } from 'lucide-react';
import { useCellValue } from '../../../data/cell.ts';
import { useTexts } from '../../../i18n/context.tsx';
import { Attention } from '../../../parts/marks.tsx';
import { approvalHeading } from '../dock/approval-texts.ts';
import { useChats, useOpenChat, usePendingChats } from '../state/context.tsx';
import { isApproval } from '../state/waits.ts';
import { chatTitle } from '../titles.ts';
import css from './waiting-chats.module.css';

/** The chats in Pending. A row leads to the chat's card: a decision needs the whole action in view. */
export function WaitingChats() {
  const { t } = useTexts();
  const openChat = useOpenChat();
  const sessions = useCellValue(useChats().directory.state, (state) => state.sessions);
  const chats = usePendingChats();
  // With nothing pending the whole section goes, heading included. The hooks stand above this
  // return because React needs the same hooks in each render.
  if (chats.length === 0) return null;
  return (
    <section className={css.waiting} aria-label={t('chats.title')}>
      <h2>{t('chats.title')}</h2>
      <ul>
        {chats.map(([sessionId, waits]) => {
          // The directory may not hold this session. The title is then blank, but the row still
          // opens the chat by its id.
          const session = sessions.get(sessionId);
          const [first] = waits;
          return (
            <li key={sessionId}>
              <button type="button" onClick={() => openChat(sessionId)}>
                <Hand size={16} strokeWidth={1.75} color="var(--warning)" aria-hidden="true" />
                <span className={css.what}>
                  {first && (isApproval(first) ? approvalHeading(first, t) : first.questions[0]?.question)}
                </span>
                <span className={css.where}>{session && chatTitle(session, t)}</span>
                <Attention count={waits.length} label={t('shell.waiting', { count: waits.length })} />
              </button>
            </li>
          );
        })}
      </ul>
    </section>
  );
}
