import { Forward, Reply, ReplyAll } from 'lucide-react';
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { MAIL_CALENDAR_LIMITS as LIMITS } from '../../../../main/contracts/mail/fields.ts';
import type { MailAccount, MailMessage, MailThread } from '../../../../main/contracts/mail/mail-records.ts';
import { useDraft } from '../../../app/drafts.tsx';
import { Cell, useCell } from '../../../data/cell.ts';
import { useKept } from '../../../data/kept.tsx';
import { useTexts } from '../../../i18n/context.tsx';
import { Button } from '../../../parts/button.tsx';
import { focusIfLost } from '../../../parts/focus.ts';
import { useCall } from '../../mail-calendar/calls.ts';
import { Composer, Note } from './composer.tsx';
import { answerTo, LetterSchema, needsAttachments, type Letter } from './letter.ts';
import css from './writing.module.css';

const MODES = [
  ['reply', Reply],
  ['reply_all', ReplyAll],
  ['forward', Forward],
] as const;
const AnswerSchema = LetterSchema.nullable();

/** The answer at a conversation's lower edge. It keeps its place until it is sent or discarded. */
export function Answer({ account, thread }: { readonly account: MailAccount; readonly thread: MailThread }) {
  const { t, region } = useTexts();
  const draftKey = `mail:answer:${account.id}:${thread.summary.id}`;
  const {
    draft: letter,
    setDraft,
    changeDraft,
    clearDraft,
    draftWarning,
  } = useDraft(draftKey, AnswerSchema, () => null);
  const source = thread.messages.find(({ id }) => id === letter?.sourceMessageId);
  const isFetching = useForwardedFiles(draftKey, account, letter, source, (change) =>
    changeDraft((current) => current && change(current)),
  );
  const [wasBegunHere, setBegunHere] = useState(false);
  const buttons = useRef<HTMLDivElement>(null);
  const newest = thread.messages.findLast((message) => !message.draft);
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
  const missing = letter.forwarded?.missing ?? [];
  return (
    <div role="group" aria-label={t(`mail.modes.${letter.mode}`)} className={css.answer}>
      <Composer
        draftKey={draftKey}
        provider={account.provider}
        letter={letter}
        autoFocus={wasBegunHere}
        isWaiting={isFetching}
        onChange={setDraft}
        onDone={() => {
          clearDraft();
          focusIfLost(() => buttons.current?.querySelector('button'));
        }}
      >
        {!source && <Note>{t('mail.sourceGone')}</Note>}
        {isFetching && <Note>{t('mail.fetchingAttachments')}</Note>}
        {missing.length > 0 && (
          <Note>{t('mail.attachmentsMissing', { names: new Intl.ListFormat(region).format(missing) })}</Note>
        )}
        {draftWarning}
      </Composer>
    </div>
  );
}

/** Lists the original's files among those of a forward, once no service takes them along by itself. */
function useForwardedFiles(
  draftKey: string,
  account: MailAccount,
  letter: Letter | null,
  source: MailMessage | undefined,
  change: (change: (letter: Letter) => Letter) => void,
): boolean {
  const call = useCall();
  const fetching = useKept(`${draftKey}:fetching`, () => new Cell(false));
  const isNeeded = letter !== null && source !== undefined && needsAttachments(letter, account, source);
  const fetchFiles = useEffectEvent(async () => {
    if (!source || fetching.get()) return;
    fetching.set(true);
    const copied = await call('copyAttachments', { accountId: account.id, messageId: source.id });
    const { paths, missing } = copied.ok
      ? copied.value
      : { paths: [], missing: source.attachments.map(({ name }) => name) };
    change((current) => ({
      ...current,
      attachmentPaths: [...current.attachmentPaths, ...paths].slice(0, LIMITS.attachmentPaths),
      forwarded: { missing },
    }));
    fetching.set(false);
  });
  useEffect(() => {
    if (isNeeded) void fetchFiles();
  }, [isNeeded]);
  return useCell(fetching) || isNeeded;
}
