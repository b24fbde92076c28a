import { Forward, Reply, ReplyAll } from 'lucide-react';
import { useRef, useState } from 'react';
import type { MailAccount, MailThread } from '../../../../main/contracts/mail/mail-records.ts';
import { useDraft } from '../../../app/drafts.tsx';
import { useTexts } from '../../../i18n/context.tsx';
import { Button } from '../../../parts/button.tsx';
import { focusIfLost } from '../../../parts/focus.ts';
import { Composer, Note } from './composer.tsx';
import { answerTo, dropsAttachments, LetterSchema } from './letter.ts';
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
  const draftKey = `mail:answer:${account.id}:${thread.summary.id}`;
  const { draft: letter, setDraft, clearDraft, draftWarning } = useDraft(draftKey, AnswerSchema, () => null);
  const [wasBegunHere, setBegunHere] = useState(false);
  const buttons = useRef<HTMLDivElement>(null);
  const newest = thread.messages.at(-1);
  if (!newest) return null;

  if (!letter) {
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
  const source = thread.messages.find(({ id }) => id === letter.sourceMessageId);
  return (
    <div role="group" aria-label={t(`mail.modes.${letter.mode}`)} className={css.answer}>
      <Composer
        draftKey={draftKey}
        letter={letter}
        autoFocus={wasBegunHere}
        onChange={setDraft}
        onDone={() => {
          clearDraft();
          focusIfLost(() => buttons.current?.querySelector('button'));
        }}
      >
        {!source && <Note>{t('mail.sourceGone')}</Note>}
        {source && dropsAttachments(letter, account, source) && <Note>{t('mail.attachmentsLeftOut')}</Note>}
        {draftWarning}
      </Composer>
    </div>
  );
}
