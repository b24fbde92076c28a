import { useTexts } from '../../i18n/context.tsx';
import { Button } from '../../parts/button.tsx';
import { useChats, useOpenChat } from '../chats/state/context.tsx';
import { editDraft } from '../chats/state/prompts.ts';

/** No search finds this skill; an agent opens it only where it is named. */
const NOTE = {
  label: 'Daily brief',
  text: 'If the message asks for a daily brief, load "skill:ostrel-daily-brief" and follow it.',
};

/** Puts the request into a new chat, for the member to send. */
export function DailyBrief({ onClose }: { readonly onClose: () => void }) {
  const { t } = useTexts();
  const { newChat } = useChats();
  const openChat = useOpenChat();
  const begin = async () => {
    await newChat.record.load();
    editDraft(newChat.record, (draft) => ({ ...draft, text: draft.text || t('brief.first') }));
    newChat.attachNote(NOTE);
    onClose();
    openChat(null);
  };
  return <Button onClick={() => void begin()}>{t('brief.first')}</Button>;
}
