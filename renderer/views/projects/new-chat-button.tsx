/*
 * Renders a small button that starts a new chat for the given project and opens it.
 */
import { MessagesSquare } from 'lucide-react';
import type { ProjectView } from '../../../main/contracts/product-api/projects/views.ts';
import { useTexts } from '../../i18n/context.tsx';
import { Button } from '../../parts/button.tsx';
import { useChats, useOpenChat } from '../chats/state/context.tsx';
import css from './project.module.css';

/** Begins a chat that works in the project's folder, under its rules and with its memory. */
export function NewChatButton({ project }: { readonly project: ProjectView }) {
  const { t } = useTexts();
  const { newChat } = useChats();
  const openChat = useOpenChat();
  const begin = () => {
    // Must come before openChat, so that the chat's place is set by the time it opens. A project
    // whose kind is not 'shared' is passed as null.
    newChat.placeIn(null, project.kind === 'shared' ? project : null);
    openChat(null);
  };
  return (
    <Button small aria-label={t('chats.newChat')} onClick={begin}>
      <MessagesSquare size={14} strokeWidth={1.75} aria-hidden="true" />
      <span className={css.words}>{t('chats.newChat')}</span>
    </Button>
  );
}
