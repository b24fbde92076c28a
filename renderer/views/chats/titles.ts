/*
 * Works out the name a chat is shown by. A session with a real title shows that title, an untitled
 * one shows its first message, and no session at all gives the text for a new chat.
 */
import type { HarnessSession } from '../../../main/contracts/harness/sessions.ts';
import { cutText } from '../../../main/contracts/values/text.ts';
import { useCellValue } from '../../data/cell.ts';
import { useTexts } from '../../i18n/context.tsx';
import type { Translate } from '../../i18n/texts.ts';
import { useChats } from './state/context.tsx';
import { isUntitled } from './state/new-chat.ts';

export const MAX_TITLE_LENGTH = 240;

export function chatTitle(session: HarnessSession, t: Translate): string {
  return isUntitled(session) ? t('chats.untitled') : session.title;
}

/** Until the engine has named a chat, which takes a connection, its first message stands for the name. */
export function useChatTitle(session: HarnessSession | undefined): string {
  const { t } = useTexts();
  const chats = useChats();
  // Hooks must run on each render, so without a session the new chat's record is read, though its
  // text then goes unused.
  const { record } = session ? chats.outbox(session.id) : chats.newChat;
  // A first message of blanks trims to an empty string, which counts as no message below and leads
  // to the untitled text.
  const first = useCellValue(record, ({ history }) => history[0]?.text.trim());
  if (!session) return t('chats.newChat');
  return isUntitled(session) && first ? cutText(first, MAX_TITLE_LENGTH) : chatTitle(session, t);
}
