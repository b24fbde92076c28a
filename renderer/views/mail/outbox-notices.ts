import { useEffect } from 'react';
import { useRuntime } from '../../data/context.tsx';
import { useTexts } from '../../i18n/context.tsx';
import { useToast } from '../../parts/toasts.tsx';

/** Tells of a scheduled mail that did not go out, in whatever view the member is. */
export function useOutboxNotices(): void {
  const { t } = useTexts();
  const { desktop } = useRuntime();
  const toast = useToast();
  useEffect(
    () =>
      desktop.mail.onOutboxFailed(({ subject, reason }) => {
        const values = { subject: subject.trim() || t('mail.noSubject'), reason: t(`mail.outbox.${reason}`) };
        toast({ tone: 'critical', text: t('mail.outbox.notice', values) });
      }),
    [desktop, toast, t],
  );
}
