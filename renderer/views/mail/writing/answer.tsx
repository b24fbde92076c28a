/*
 * Offers the ways to answer a conversation and, once one is chosen, puts the composer in their
 * place. The draft under the key decides which of the two is seen: null shows the buttons, a
 * letter shows the composer. Choosing a mode fills the draft, the composer writes its changes back
 * to it, and being done clears it, which brings the buttons back.
 */
import { Forward, Reply, ReplyAll } from 'lucide-react';
import { useRef, useState } from 'react';
import type { MailAccount, MailThread } from '../../../../main/contracts/mail/mail-records.ts';
import { useDraft } from '../../../app/drafts.tsx';
import { useTexts } from '../../../i18n/context.tsx';
import { Button } from '../../../parts/button.tsx';
import { focusIfLost } from '../../../parts/focus.ts';
import { Composer, Note } from './composer.tsx';
import { useForwardedFiles } from './forwarded-files.tsx';
import { answerTo, LetterSchema, type Letter } from './letter.ts';
import css from './writing.module.css';

const MODES = [
  ['reply', Reply],
  ['reply_all', ReplyAll],
  ['forward', Forward],
] as const;
const AnswerSchema = LetterSchema.nullable();

/** The answer at a conversation's lower edge. It keeps its place until it is sent or discarded. */
export function Answer({ account, thread }: { readonly account: MailAccount; readonly thread: MailThread }) {
  const { t } = useTexts();
  // One answer for each conversation and account. The same key names the composer's progress, so a
  // send is found again under it.
  const draftKey = `mail:answer:${account.id}:${thread.summary.id}`;
  const {
    draft: letter,
    setDraft,
    changeDraft,
    clearDraft,
    draftWarning,
  } = useDraft(draftKey, AnswerSchema, () => null);
  // Undefined while no letter is begun, and also if the message being answered has left the
  // conversation; the composer then carries a note about it.
  const source = thread.messages.find(({ id }) => id === letter?.sourceMessageId);
  const writing = {
    draftKey,
    account,
    letter,
    // Edits the draft as it is at that moment, and leaves null alone, so that a file arriving
    // after the letter was discarded does not bring it back.
    change: (edit: (current: Letter) => Letter) => changeDraft((current) => current && edit(current)),
  };
  const { isWaiting, notes } = useForwardedFiles(writing, source);
  // Set by a press of a button here. A draft found on opening the conversation leaves it false and
  // so does not pull the focus into the composer.
  const [wasBegunHere, setBegunHere] = useState(false);
  const buttons = useRef<HTMLDivElement>(null);
  // Drafts are passed over, as an answer goes to a message that was sent or received. A
  // conversation of drafts alone offers no answer.
  const newest = thread.messages.findLast((message) => !message.draft);
  if (!newest) return null;

  if (!letter) {
    // Replying to all is offered if it reaches more people than a plain reply. One in To and one
    // in Cc make 2 against 1, so the button shows; 1 against 1 hides it.
    const { to, cc } = answerTo(account, newest, 'reply_all');
    const hasOthers =
      to.people.length + cc.people.length > answerTo(account, newest, 'reply').to.people.length;
    return (
      <div ref={buttons} className={css.modes}>
        {MODES.filter(([mode]) => mode !== 'reply_all' || hasOthers).map(([mode, Icon]) => (
          <Button
            key={mode}
            onClick={() => {
              setBegunHere(true);
              setDraft(answerTo(account, newest, mode));
            }}
          >
            <Icon size={16} strokeWidth={1.75} aria-hidden="true" />
            {t(`mail.modes.${mode}`)}
          </Button>
        ))}
      </div>
    );
  }
  return (
    <div role="group" aria-label={t(`mail.modes.${letter.mode}`)} className={css.answer}>
      <Composer
        draftKey={draftKey}
        provider={account.provider}
        letter={letter}
        autoFocus={wasBegunHere}
        isWaiting={isWaiting}
        onChange={setDraft}
        onDone={() => {
          clearDraft();
          // The buttons are not on the page while the composer is, so they are looked up by a
          // function and not passed as an element.
          focusIfLost(() => buttons.current?.querySelector('button'));
        }}
      >
        {!source && <Note>{t('mail.sourceGone')}</Note>}
        {notes}
        {draftWarning}
      </Composer>
    </div>
  );
}
