/*
 * Renders one open chat: its messages above a foot with the dock, a note while messages are taken
 * back, and either the composer or, for an archived chat, a note that offers to unarchive it.
 * Messages, dock and composer share one conversation object from the chat client. The first two
 * hand the focus to the composer's text box through a shared ref.
 */
import { Archive, Undo2 } from 'lucide-react';
import { use, useEffect, useRef, useState } from 'react';
import type { HarnessSession } from '../../../main/contracts/harness/sessions.ts';
import { Boundary } from '../../app/boundary.tsx';
import { ReportsContext } from '../../app/reports.tsx';
import { useTexts } from '../../i18n/context.tsx';
import { Button } from '../../parts/button.tsx';
import css from './chats.module.css';
import { useChatCommands } from './commands.ts';
import { ChatComposer } from './composer/chat-composer.tsx';
import { Note } from './composer/notes.tsx';
import { Messages } from './conversation/messages.tsx';
import { Dock } from './dock/dock.tsx';
import { useChats } from './state/context.tsx';

interface OpenChatProps {
  readonly session: HarnessSession;
  /** The names of what the view around the chat shows. */
  readonly resources?: readonly string[];
}

export function OpenChat({ session, resources }: OpenChatProps) {
  const { t } = useTexts();
  const reports = use(ReportsContext);
  const chats = useChats();
  const commands = useChatCommands(session);
  // The initializer does not run again on a later render, so the conversation stays that of the
  // first session; showing another chat needs a new mount.
  const [conversation] = useState(() => chats.conversation(session.id));
  // Stays null without a composer, as in an archived chat, hence the optional calls to focus.
  const input = useRef<HTMLTextAreaElement>(null);
  // The function that view returns serves as the effect's cleanup, so leaving the chat ends the
  // viewing.
  useEffect(() => chats.view(session.id), [chats, session.id]);
  return (
    <>
      {/* The open chat is remembered, so a message that cannot be rendered must leave the list and the menu. */}
      <Boundary onError={(error) => reports?.error('boundary', error)}>
        <Messages session={session} conversation={conversation} onRestored={() => input.current?.focus()} />
      </Boundary>
      <div className={css.foot} data-dock>
        <Dock session={session} conversation={conversation} onAnswered={() => input.current?.focus()} />
        {session.revertedMessageId && (
          <Note icon={Undo2} text={t('chats.reverted')}>
            <Button small onClick={() => void commands.unrevert()}>
              {t('chats.unrevert')}
            </Button>
          </Note>
        )}
        {session.lifecycle === 'archived' ? (
          <Note icon={Archive} text={t('chats.isArchived')}>
            <Button small onClick={() => void commands.setLifecycle('active')}>
              {t('chats.unarchive')}
            </Button>
          </Note>
        ) : (
          <ChatComposer session={session} conversation={conversation} input={input} resources={resources} />
        )}
      </div>
    </>
  );
}
