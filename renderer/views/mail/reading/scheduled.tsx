/*
 * Tells the state of a scheduled mail above two buttons, one to edit it and one to delete it. The
 * text is chosen in order: a failure first, then a send in progress, then a time that has passed,
 * and last the time still ahead. Both buttons are off while the mail is being sent, and both lead
 * to the same withdraw function, deletion by way of a confirmation and editing by handing it to
 * onWrite with the letter.
 */
import { CalendarClock, CircleAlert } from 'lucide-react';
import { useState } from 'react';
import type { MailThread } from '../../../../main/contracts/mail/mail-records.ts';
import { useNow } from '../../../data/now.ts';
import { useTexts } from '../../../i18n/context.tsx';
import { Button } from '../../../parts/button.tsx';
import { classes } from '../../../parts/classes.ts';
import { Confirmation } from '../../../parts/dialog.tsx';
import { localClock, localDay, momentText } from '../../../rules/days.ts';
import { failureText, useCall } from '../../mail-calendar/calls.ts';
import { letterFromMessage } from '../writing/letter.ts';
import type { OpenLetter } from '../writing/new-mail.tsx';
import { useLetterDetails } from '../writing/letter-details.ts';
import css from './reading.module.css';

/** When a mail goes out, or why it did not. */
export function ScheduledBar({
  thread,
  onWrite,
}: {
  readonly thread: MailThread;
  readonly onWrite: OpenLetter;
}) {
  const texts = useTexts();
  const { t } = texts;
  const now = useNow();
  const call = useCall();
  const details = useLetterDetails('scheduled');
  const [asking, setAsking] = useState(false);
  const { id, accountId, scheduled } = thread.summary;
  // The first message is taken as the scheduled mail. Hooks stand above the return, since React
  // needs them to run in the same order on each render.
  const [message] = thread.messages;
  if (!scheduled || !message) return null;

  const { failure, state, sendAt } = scheduled;
  const due = new Date(sendAt);
  // Answers null once the mail is withdrawn and otherwise the text of the failure, which is the
  // form in which both Confirmation and onWrite receive it.
  const withdraw = async () => {
    const outcome = await call('cancelScheduled', { queuedId: id });
    return outcome.ok ? null : failureText(outcome, t);
  };
  const edit = () => {
    // The kept details come last in the spread, so they win over what the message yields. If none
    // were kept under this id, isPartial marks that the letter may lack something.
    const letter = { ...letterFromMessage(accountId, message), ...(details.find(id) ?? { isPartial: true }) };
    // A time already past becomes null, so a mail due at 08:00 and opened at 09:00 is no longer a
    // scheduled one. A time ahead is turned into local day and clock.
    onWrite({ ...letter, sendAt: due > now ? `${localDay(due)}T${localClock(due)}` : null }, withdraw);
  };
  const Icon = failure ? CircleAlert : CalendarClock;
  return (
    <div className={classes(css.scheduled, failure && css.failed)}>
      <Icon size={16} strokeWidth={1.75} aria-hidden="true" />
      <p role="status">
        {failure
          ? t(`mail.outbox.${failure}`)
          : state === 'sending'
            ? t('mail.outbox.sending')
            : due < now
              ? t('mail.outbox.overdue')
              : t('mail.outbox.due', { time: momentText(due, now, texts) })}
      </p>
      <Button small off={state === 'sending'} onClick={edit}>
        {t(failure ? 'common.retry' : 'mail.outbox.edit')}
      </Button>
      <Button small look="critical" off={state === 'sending'} onClick={() => setAsking(true)}>
        {t('common.delete')}
      </Button>
      {asking && (
        <Confirmation
          critical
          title={t('mail.outbox.deleteTitle')}
          text={t('mail.discardText')}
          action={t('common.delete')}
          onConfirm={withdraw}
          onClose={() => setAsking(false)}
        />
      )}
    </div>
  );
}
