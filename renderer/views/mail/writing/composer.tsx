/*
 * Edits one letter and sends it, schedules it, saves it as a draft or discards it. The letter
 * itself belongs to the owner and comes back through onChange; the composer keeps just the
 * progress, in a cell named after draftKey. A submission is checked, marked as running, sent to
 * the main process and then settled: a failure leaves the letter with a fault line, a success
 * keeps its details for later editing, trashes the draft it replaces and ends in onDone. While it
 * runs, the fields are inert and changes are dropped.
 */
import { CalendarClock, Paperclip, Save, Trash2, X } from 'lucide-react';
import { useId, useRef, useState, type KeyboardEvent, type ReactNode } from 'react';
import { MAIL_CALENDAR_LIMITS as LIMITS } from '../../../../main/contracts/mail/fields.ts';
import { SEND_OUTCOME_UNKNOWN } from '../../../../main/contracts/mail/failures.ts';
import type { MailAccount } from '../../../../main/contracts/mail/mail-records.ts';
import { useRuntime } from '../../../data/context.tsx';
import { useKept } from '../../../data/kept.tsx';
import { Cell, useCell } from '../../../data/cell.ts';
import { useLatest } from '../../../data/latest.ts';
import { settlePlain } from '../../../data/outcome.ts';
import { useTexts } from '../../../i18n/context.tsx';
import { Button, IconButton } from '../../../parts/button.tsx';
import { DayField } from '../../../parts/day-field.tsx';
import { TimeField } from '../../../parts/time-field.tsx';
import { Confirmation } from '../../../parts/dialog.tsx';
import { FaultLine } from '../../../parts/fault-line.tsx';
import { focusIfLost } from '../../../parts/focus.ts';
import { useToast } from '../../../parts/toasts.tsx';
import { addDays, localDay, momentText } from '../../../rules/days.ts';
import { AddressField } from '../../mail-calendar/address-field.tsx';
import { addressesOf } from '../../mail-calendar/addresses.ts';
import { failureText, useCall } from '../../mail-calendar/calls.ts';
import { Editor, useFormats } from './editor.tsx';
import { draftOf, hasContent, type Letter } from './letter.ts';
import { useLetterDetails } from './letter-details.ts';
import css from './writing.module.css';

type Purpose = 'send' | 'saveDraft';

interface ComposerProps {
  /** Names the letter for as long as it is written, so that a send outlives the view that began it. */
  readonly draftKey: string;
  readonly provider: MailAccount['provider'];
  readonly letter: Letter;
  readonly autoFocus: boolean;
  /** Something that belongs to the mail is still on its way. */
  readonly isWaiting?: boolean;
  readonly onChange: (letter: Letter) => void;
  /** It was sent, saved or discarded. */
  readonly onDone: () => void;
  /** Notes above the buttons. */
  readonly children?: ReactNode;
}

/**
 * Splits at both kinds of slash, so "/home/mara/offer.pdf" and a path with backslashes both give
 * the last part.
 */
const fileName = (path: string) => path.split(/[\\/]/).at(-1) ?? path;

export function Composer(props: ComposerProps) {
  const { draftKey, provider, letter, autoFocus, isWaiting = false, onChange, onDone, children } = props;
  const texts = useTexts();
  const { t } = texts;
  const { desktop } = useRuntime();
  const call = useCall();
  const toast = useToast();
  // Two separate collections, so that saving many drafts does not push out the details of a mail
  // that still waits to be sent.
  const scheduled = useLetterDetails('scheduled');
  const saved = useLetterDetails('saved');
  const subjectId = useId();
  const editor = useRef<HTMLDivElement>(null);
  const formats = useFormats(editor);
  // Kept outside the component's state, so that a composer opened again under the same key finds
  // the send still running, or the fault it ended with.
  const progress = useKept(
    `${draftKey}:progress`,
    () => new Cell({ working: null as Purpose | null, fault: null as string | null }),
  );
  const { working, fault } = useCell(progress);
  const [wantsAll, showAll] = useState(false);
  const [discarding, setDiscarding] = useState(false);
  // Reads the letter as it is now. A function that waited, as attach does for the file dialog,
  // would otherwise write back the older letter from its own render.
  const latest = useLatest(letter);
  const change = (changes: Partial<Letter>) => {
    // Asks the cell and not the rendered value, which may lag behind. A change let through here
    // would be missing from the mail under way and be overwritten if that mail fails.
    if (progress.get().working) return;
    // It spoke of the letter as it was.
    progress.patch({ fault: null });
    onChange({ ...latest.current, ...changes });
  };
  const finish = () => {
    // The cell may outlive this letter. If it were not cleared, the next one under the same key
    // would open with the old progress.
    progress.set({ working: null, fault: null });
    onDone();
  };

  // The one way out for the send button, the save button and the keyboard shortcut, so its first
  // line has to hold back a second press and a letter whose files are still on their way.
  const submit = async (purpose: Purpose) => {
    if (progress.get().working || isWaiting) return;
    // Gives either the draft to be sent or a problem, told apart by the field kind. A problem
    // becomes the fault line, and nothing is sent or marked.
    const draft = draftOf(letter, purpose, new Date());
    if ('kind' in draft) {
      const text =
        draft.kind === 'address' ? t('mail.problems.address', draft) : t(`mail.problems.${draft.kind}`);
      return progress.patch({ fault: text });
    }
    progress.set({ working: purpose, fault: null });
    // Marks the letter before the call goes out. If it is later found with the mark but with no
    // send running and no fault, the note about an interrupted send appears.
    if (purpose === 'send') onChange({ ...letter, isSubmitted: true });
    const outcome = await call(purpose, draft);
    if (!outcome.ok) {
      // The mark goes if the mail surely was not sent. If the outcome is unknown it stays, because
      // the mail may have gone out.
      if (purpose === 'send' && outcome.message !== SEND_OUTCOME_UNKNOWN)
        onChange({ ...letter, isSubmitted: false });
      progress.set({ working: null, fault: failureText(outcome, t) });
      // The fields were inert meanwhile, which takes the focus from them.
      focusIfLost(() => editor.current);
      // The member has gone elsewhere and would take it for sent.
      if (!progress.watched)
        toast({
          tone: 'warning',
          text: t('common.pair', { label: draft.subject, value: failureText(outcome, t) }),
        });
      return;
    }
    // The earlier draft goes to the trash after the new mail was accepted and not before, so a
    // failed send or save leaves it in place. The result is not awaited and does not hold up the
    // end.
    if (letter.replaces) {
      const { threadId, ...replaced } = letter.replaces;
      void call('applyThreadAction', { ...replaced, threadIds: [threadId], action: { kind: 'trash' } });
    }
    // Present if the mail was queued. A saved draft has none, even if a time is set, and so gets
    // the text for a saved draft and not the one with the time.
    const queuedId = 'queuedId' in outcome.value ? outcome.value.queuedId : null;
    // Bcc is taken from the draft that was accepted, so the kept details hold the addresses that
    // were really used.
    const written = { ...letter, bcc: addressesOf(draft.bcc) };
    if (queuedId) scheduled.add(queuedId, written);
    // Gmail's draft id is not that of the message, by which a draft is found again.
    if ('draftId' in outcome.value && provider !== 'gmail') saved.add(outcome.value.draftId, written);
    const time = queuedId && draft.sendAt && momentText(new Date(draft.sendAt), new Date(), texts);
    const text = time
      ? t('mail.outbox.due', { time })
      : t(purpose === 'send' ? 'mail.sent' : 'mail.draftSaved');
    toast({ tone: 'success', text });
    finish();
  };
  const attach = async () => {
    const picked = await settlePlain(desktop.mail.pickAttachments());
    // The set drops files that are attached already: with two attached, choosing one of them again
    // and one new file gives three. A failed choice adds nothing.
    const paths = [...new Set([...latest.current.attachmentPaths, ...(picked.ok ? picked.value : [])])];
    const isTooMany = paths.length > LIMITS.attachmentPaths;
    // Past the limit none of the newly chosen files are taken. The fault is set after the change,
    // which would clear it.
    if (!isTooMany) change({ attachmentPaths: paths });
    if (isTooMany || !picked.ok)
      progress.patch({ fault: t(isTooMany ? 'mail.problems.tooMany' : 'mail.faults.unknown') });
  };
  const onKeyDown = (event: KeyboardEvent) => {
    // The confirmation is rendered within this element, so its keys arrive here too. The check on
    // discarding keeps Ctrl+Enter in that dialog from sending the mail.
    if (event.key !== 'Enter' || !(event.ctrlKey || event.metaKey) || discarding) return;
    event.preventDefault();
    void submit('send');
  };

  // Typed text counts too, so that an unfinished address stays in view with the copy fields
  // folded.
  const isFilled = (field: 'cc' | 'bcc') => letter[field].people.length > 0 || letter[field].text !== '';
  const isAddressed = letter.to.people.length > 0;
  // Settled on the first render: an answer with a recipient begins in the text, a new mail in To.
  // Followed live, it would move autoFocus to the editor as soon as the first recipient is added.
  const [startsInText] = useState(isAddressed);
  const off = working !== null;
  return (
    <div className={css.composer} onKeyDown={onKeyDown}>
      <div className={css.fields} inert={off}>
        <AddressField
          label={t('mail.to')}
          value={letter.to}
          autoFocus={autoFocus && !startsInText}
          onChange={(to) => change({ to })}
          trailing={
            <Button
              small
              look="quiet"
              className={css.more}
              aria-expanded={wantsAll}
              onClick={() => showAll(!wantsAll)}
            >
              {t('mail.copies')}
            </Button>
          }
        />
        {(['cc', 'bcc'] as const)
          .filter((field) => wantsAll || isFilled(field))
          .map((field) => (
            <AddressField
              key={field}
              label={t(`mail.${field}`)}
              value={letter[field]}
              onChange={(value) => {
                // A field that shows just because it is filled would vanish once its last address
                // is removed, in the middle of editing. Opening the copy fields keeps it.
                showAll(true);
                change({ [field]: value });
              }}
            />
          ))}
        {(wantsAll || letter.mode === 'new') && (
          <div className={css.subject}>
            <label htmlFor={subjectId}>{t('mail.subject')}</label>
            <input
              id={subjectId}
              value={letter.subject}
              maxLength={LIMITS.subject}
              onChange={(event) => change({ subject: event.currentTarget.value })}
            />
          </div>
        )}
        <Editor
          ref={editor}
          html={letter.html}
          autoFocus={autoFocus && startsInText}
          onChange={(html) => change({ html })}
        />
      </div>
      {letter.attachmentPaths.length > 0 && (
        <ul className={css.files} aria-label={t('mail.attachments')}>
          {letter.attachmentPaths.map((path) => (
            <li key={path} title={fileName(path)}>
              <span>{fileName(path)}</span>
              <IconButton
                small
                label={t('mail.remove', { name: fileName(path) })}
                onClick={() => {
                  change({ attachmentPaths: letter.attachmentPaths.filter((other) => other !== path) });
                  // The pressed button disappears with its file, so the focus is given a place to
                  // go.
                  editor.current?.focus();
                }}
              >
                <X size={12} strokeWidth={2} aria-hidden="true" />
              </IconButton>
            </li>
          ))}
        </ul>
      )}
      {formats.linkField}
      {letter.sendAt !== null && <SendTime value={letter.sendAt} onChange={(sendAt) => change({ sendAt })} />}
      {letter.isSubmitted && !off && !fault && <Note>{t('mail.outbox.interrupted')}</Note>}
      {letter.isPartial && <Note>{t('mail.partial')}</Note>}
      {children}
      {fault && <FaultLine>{fault}</FaultLine>}
      <div className={css.bar}>
        <IconButton small icon={Paperclip} off={off} label={t('mail.attach')} onClick={() => void attach()} />
        {formats.buttons}
        <span className={css.gap} />
        <IconButton
          small
          icon={Trash2}
          off={off}
          label={t('mail.discard')}
          onClick={() => (hasContent(letter) ? setDiscarding(true) : finish())}
        />
        <IconButton
          small
          icon={Save}
          off={off || isWaiting}
          label={t('mail.saveDraft')}
          onClick={() => void submit('saveDraft')}
        />
        <Button
          small
          look="quiet"
          off={off}
          onClick={() =>
            change({ sendAt: letter.sendAt === null ? `${addDays(localDay(new Date()), 1)}T08:00` : null })
          }
        >
          <CalendarClock size={14} strokeWidth={1.75} aria-hidden="true" />
          {t(letter.sendAt === null ? 'mail.later' : 'mail.notLater')}
        </Button>
        <Button
          small
          look="filled"
          off={working === 'saveDraft' || isWaiting}
          working={working === 'send'}
          // The chat below has a Send of its own.
          aria-label={letter.sendAt === null ? t('mail.sendMail') : undefined}
          onClick={() => void submit('send')}
        >
          {t(letter.sendAt === null ? 'mail.send' : 'mail.schedule')}
        </Button>
      </div>
      {discarding && (
        <Confirmation
          critical
          title={t('mail.discardTitle')}
          text={t('mail.discardText')}
          action={t('mail.discard')}
          onConfirm={finish}
          onClose={() => setDiscarding(false)}
        />
      )}
    </div>
  );
}

/**
 * Has the role of a status, so that a screen reader reads the note out without moving the focus.
 */
export const Note = ({ children }: { readonly children: ReactNode }) => (
  <p role="status" className={css.note}>
    {children}
  </p>
);

/** Day and time of a scheduled mail, as "2026-10-14T08:00". */
function SendTime({
  value,
  onChange,
}: {
  readonly value: string;
  readonly onChange: (value: string) => void;
}) {
  const { t } = useTexts();
  // Either half can be changed by itself and is joined to the other again. From
  // "2026-10-14T08:00", choosing the 15th gives "2026-10-15T08:00". It is local time without a
  // zone.
  const [day = '', time = ''] = value.split('T');
  return (
    <>
      <div className={css.sendTime}>
        <DayField label={t('mail.sendAt')} value={day} onChange={(chosen) => onChange(`${chosen}T${time}`)} />
        <TimeField label={t('tasks.time')} value={time} onChange={(typed) => onChange(`${day}T${typed}`)} />
      </div>
      <p className={css.sendNote}>{t('mail.sendAtNote')}</p>
    </>
  );
}
