/*
 * Renders a message that another chat sent into this one: a header naming the sender, then the
 * text as Markdown. The sender's id looks up its current title in the chat directory. With a
 * title, the name is a button that opens that chat; without one, the title carried by the message
 * stands as plain text.
 */
import { MessagesSquare } from 'lucide-react';
import type { ChatMessage } from '../../../../main/contracts/chat/chat-message.ts';
import type { HarnessSessionId } from '../../../../main/contracts/harness/identifiers.ts';
import { useCellValue } from '../../../data/cell.ts';
import { useTexts } from '../../../i18n/context.tsx';
import { LinkButton } from '../../../parts/button.tsx';
import { Markdown } from '../../../parts/markdown/markdown.tsx';
import { useChats, useOpenChat } from '../state/context.tsx';
import css from './receipts.module.css';

/** What another chat's agent wrote into this one. It must never look like the member's own words. */
export function RelayedMessage({ message }: { readonly message: ChatMessage }) {
  const { t } = useTexts();
  const { directory } = useChats();
  const openChat = useOpenChat();
  const senderId = message.fromSessionId as HarnessSessionId;
  // Only undefined falls back to fromTitle, so a title the directory holds wins over the one in
  // the message.
  const title = useCellValue(directory.state, () => directory.get(senderId)?.title);
  return (
    <article className={css.relayed} aria-label={t('receipts.fromChat')}>
      <header>
        <MessagesSquare size={14} strokeWidth={1.75} aria-hidden="true" />
        {t('receipts.fromChat')}
        {title === undefined ? (
          <span>{message.fromTitle}</span>
        ) : (
          <LinkButton onClick={() => openChat(senderId)}>{title}</LinkButton>
        )}
      </header>
      <Markdown text={message.text} />
    </article>
  );
}
