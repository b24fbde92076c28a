import { MessagesSquare } from 'lucide-react';
import type { HarnessSession } from '../../../../main/contracts/harness/sessions.ts';
import { useNow } from '../../../data/now.ts';
import { useTexts } from '../../../i18n/context.tsx';
import { classes } from '../../../parts/classes.ts';
import { Fold } from '../../../parts/fold.tsx';
import { momentText } from '../../../rules/days.ts';
import { useOpenChat } from '../../chats/state/context.tsx';
import { chatTitle } from '../../chats/titles.ts';
import css from './agent.module.css';
import { useTaskChats } from './use-task-chats.ts';

const STATES = {
  running: 'working',
  retrying: 'working',
  awaiting_approval: 'waiting',
  awaiting_question: 'waiting',
  failed: 'failed',
  idle: null,
} as const satisfies Record<HarnessSession['state'], string | null>;

interface ChatTimelineProps {
  readonly taskIds: readonly string[];
  readonly workflowId?: string;
}

/** The chats of a task, or of all tasks of an item, in the order in which they began. */
export function ChatTimeline({ taskIds, workflowId }: ChatTimelineProps) {
  const texts = useTexts();
  const { t } = texts;
  const now = useNow();
  const openChat = useOpenChat();
  const chats = useTaskChats(taskIds, workflowId);
  if (chats.length === 0) return null;
  return (
    <Fold label={t('chats.title')}>
      <ol className={css.timeline}>
        {chats.toReversed().map((chat) => {
          const state = STATES[chat.state];
          return (
            <li key={chat.id}>
              <button type="button" onClick={() => openChat(chat.id)}>
                <MessagesSquare size={16} strokeWidth={1.75} aria-hidden="true" />
                <span className={css.title} title={chatTitle(chat, t)}>
                  {chatTitle(chat, t)}
                </span>
                <small className={classes(state && css[state])}>
                  {state
                    ? t(`taskAgent.chatStates.${state}`)
                    : momentText(new Date(chat.createdAt), now, texts)}
                </small>
              </button>
            </li>
          );
        })}
      </ol>
    </Fold>
  );
}
