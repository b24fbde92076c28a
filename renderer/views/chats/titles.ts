import type { HarnessSession } from '../../../main/contracts/harness/sessions.ts';
import type { Translate } from '../../i18n/texts.ts';
import { isUntitled } from './state/new-chat.ts';

export const MAX_TITLE_LENGTH = 240;

export function chatTitle(session: HarnessSession, t: Translate): string {
  return isUntitled(session) ? t('chats.untitled') : session.title;
}
