/*
 * Lists the chats that belong to a task, oldest first, with the agent's last reply under the
 * newest one. A row opens its chat when clicked and shows either what the chat is doing or when it
 * was created. The reply comes from the conversation's history, which is loaded on demand once the
 * chat engine is ready.
 */
import { MessagesSquare } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { HarnessSession } from '../../../../main/contracts/harness/sessions.ts';
import { useCell, useCellValue } from '../../../data/cell.ts';
import { useNow } from '../../../data/now.ts';
import { useTexts } from '../../../i18n/context.tsx';
import { classes } from '../../../parts/classes.ts';
import { Fold } from '../../../parts/fold.tsx';
import { lastAssistantText } from '../../../rules/chats.ts';
import { momentText } from '../../../rules/days.ts';
import { useChats, useOpenChat } from '../../chats/state/context.tsx';
import { chatTitle } from '../../chats/titles.ts';
import css from './agent.module.css';
import { AgentReply } from './last-words.tsx';
import { useTaskChats } from './use-task-chats.ts';

/**
 * Several states share a label and a style. Null stands for nothing to report, and the row then
 * shows a time instead. The satisfies clause makes a state without an entry here a type error.
 */
const STATES = {
  running: 'working',
  retrying: 'working',
  awaiting_approval: 'waiting',
  awaiting_question: 'waiting',
  failed: 'failed',
  idle: null,
} as const satisfies Record<HarnessSession['state'], string | null>;

/** The chats of a task, in the order in which they began. */
export function ChatTimeline({ taskId }: { readonly taskId: string }) {
  const { t } = useTexts();
  // The newest chat comes first in this list. The timeline turns a copy of it around, so chats[0]
  // is the last row, and that row alone gets the reply.
  const chats = useTaskChats([taskId]);
  if (chats.length === 0) return null;
  return (
    <Fold label={t('chats.title')}>
      <ol className={css.timeline}>
        {chats.toReversed().map((chat) => (
          <li key={chat.id}>
            <ChatButton chat={chat} />
            {chat === chats[0] && <LastReply key={chat.id} session={chat} />}
          </li>
        ))}
      </ol>
    </Fold>
  );
}

export function ChatButton({ chat }: { readonly chat: HarnessSession }) {
  const texts = useTexts();
  const { t } = texts;
  const now = useNow();
  const openChat = useOpenChat();
  const state = STATES[chat.state];
  return (
    <button type="button" className={css.chat} onClick={() => openChat(chat.id)}>
      <MessagesSquare size={16} strokeWidth={1.75} aria-hidden="true" />
      <span className={css.title} title={chatTitle(chat, t)}>
        {chatTitle(chat, t)}
      </span>
      <small className={classes(state && css[state])}>
        {state ? t(`taskAgent.chatStates.${state}`) : momentText(new Date(chat.createdAt), now, texts)}
      </small>
    </button>
  );
}

function LastReply({ session }: { readonly session: HarnessSession }) {
  const chats = useChats();
  // Taken once per mount, so a changed session prop would go unnoticed. The keys in ChatTimeline
  // give another chat a fresh mount.
  const [conversation] = useState(() => chats.conversation(session.id));
  const text = useCellValue(conversation.history, ({ messages }) => lastAssistantText(messages));
  const isReady = useCell(chats.engine) === 'ready';
  // Runs again when the engine becomes ready, since nothing is requested before that. A history
  // that is already loaded is not fetched a second time.
  useEffect(() => {
    if (isReady && !conversation.history.get().loaded) void conversation.reload();
  }, [isReady, conversation]);
  // Nothing is drawn until the history yields a text, and AgentReply needs a task id, which a
  // session may lack.
  return (
    text !== null &&
    session.taskId !== null && (
      <div className={css.reply}>
        <AgentReply taskId={session.taskId} text={text} />
      </div>
    )
  );
}
