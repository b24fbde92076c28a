import { useEffect, useEffectEvent } from 'react';
import type { MailOutboxNotice } from '../../../main/contracts/mail/notices.ts';
import { useRuntime } from '../../data/context.tsx';
import { useTexts } from '../../i18n/context.tsx';
import { useToast } from '../../parts/toasts.tsx';
import { useCall } from '../mail-calendar/calls.ts';

/** Tells of scheduled mail that did not go out, in whatever view the member is, and also what failed without a window. */
export function useOutboxNotices(): void {
  const { t } = useTexts();
  const { desktop } = useRuntime();
  const call = useCall();
  const toast = useToast();
  const tell = useEffectEvent(({ subject, reason }: MailOutboxNotice) => {
    const values = { subject: subject.trim() || t('mail.noSubject'), reason: t(`mail.outbox.${reason}`) };
    toast({ tone: 'critical', text: t('mail.outbox.notice', values) });
  });
  useEffect(() => desktop.mail.onOutboxFailed((notice) => tell(notice)), [desktop]);
  useEffect(() => {
    void call('failedSends').then((answer) => {
      if (answer.ok) for (const notice of answer.value) tell(notice);
    });
  }, [call]);
}
