/*
 * Shows one chat of the timeline as a button with a fold below it. Unfolding mounts the part that
 * fetches the conversation, loads its history once the engine is ready and turns the messages into
 * bubbles. Folding unmounts that part again, while the fold state stays with the outer component.
 */
import { ChevronDown, ChevronUp } from 'lucide-react';
import { useEffect, useMemo, useState } from 'react';
import type { HarnessSession } from '../../../../main/contracts/harness/sessions.ts';
import { useCell } from '../../../data/cell.ts';
import { useTexts } from '../../../i18n/context.tsx';
import { IconButton, LinkButton } from '../../../parts/button.tsx';
import { MarkdownTargetsContext } from '../../../parts/markdown/links.tsx';
import { Markdown } from '../../../parts/markdown/markdown.tsx';
import { useChatTargets } from '../../chats/conversation/targets.ts';
import { useChats } from '../../chats/state/context.tsx';
import { chatTitle } from '../../chats/titles.ts';
import { ChatButton } from '../../tasks/agent/chats.tsx';
import { toBubbles } from './bubbles.ts';
import css from './timeline.module.css';

/**
 * Counts lines as well as bubbles, taken from the end of the chat.
 */
const MAX_BUBBLES = 6;

/** Only the newest chat starts unfolded: each unfolded one loads its history. */
export function TimelineChat({ chat, newest }: { readonly chat: HarnessSession; readonly newest: boolean }) {
  const { t } = useTexts();
  // `newest` matters at the first render alone: a chat that is overtaken by a newer one stays as
  // the member left it.
  const [open, setOpen] = useState(newest);
  const Chevron = open ? ChevronUp : ChevronDown;
  return (
    <>
      <div className={css.chat}>
        <ChatButton chat={chat} />
        <IconButton
          small
          label={t('boards.timeline.messages', { title: chatTitle(chat, t) })}
          aria-expanded={open}
          onClick={() => setOpen(!open)}
        >
          <Chevron size={14} strokeWidth={1.75} aria-hidden="true" />
        </IconButton>
      </div>
      {open && <Bubbles chat={chat} />}
    </>
  );
}

function Bubbles({ chat }: { readonly chat: HarnessSession }) {
  const { t } = useTexts();
  const chats = useChats();
  // The conversation is looked up once per mount and does not follow a changed chat id, so the
  // parent has to give every chat its own key.
  const [conversation] = useState(() => chats.conversation(chat.id));
  const { messages, loaded, failure, older } = useCell(conversation.history);
  const isReady = useCell(chats.engine) === 'ready';
  const targets = useChatTargets(chat.id);
  const bubbles = useMemo(() => toBubbles(messages, chat), [messages, chat]);
  // Loading waits for the engine and is skipped when the history is there already. `loaded` is
  // read from the cell and is no dependency, so a failed load does not start itself again; the
  // retry link does that.
  useEffect(() => {
    if (isReady && !conversation.history.get().loaded) void conversation.reload();
  }, [isReady, conversation]);
  // No bubbles can mean an empty chat or one that is not loaded yet, hence the two texts.
  if (bubbles.length === 0) {
    return (
      <p className={css.line}>
        {t(loaded ? 'boards.timeline.empty' : 'boards.timeline.notLoaded')}{' '}
        {failure && <LinkButton onClick={() => void conversation.reload()}>{t('common.retry')}</LinkButton>}
      </p>
    );
  }
  // The hint about more appears when bubbles are cut off here, say 6 of 9 shown, or when the
  // history itself has older messages.
  return (
    <MarkdownTargetsContext value={targets}>
      {(bubbles.length > MAX_BUBBLES || older !== 'none') && (
        <p className={css.line}>{t('boards.timeline.more')}</p>
      )}
      {bubbles.slice(-MAX_BUBBLES).map((bubble) =>
        bubble.kind === 'line' ? (
          <p key={bubble.key} className={css.line}>
            {t(bubble.label)}
          </p>
        ) : (
          <div key={bubble.key} className={css[bubble.kind]}>
            <span className="visually-hidden">
              {t(bubble.kind === 'in' ? 'boards.timeline.agent' : 'chats.you')}
            </span>
            {bubble.kind === 'in' ? <Markdown text={bubble.text} /> : <p>{bubble.text}</p>}
          </div>
        ),
      )}
    </MarkdownTargetsContext>
  );
}
