import { useCallback, useEffect, useRef } from 'react';
import { useTexts } from '../i18n/context.tsx';
import { useToast } from '../parts/toasts.tsx';
import { useUpdates } from './updates.tsx';

/** The one step that brings the member nearer to the newest version; null where the application is not updated. */
export function useUpdateSteps() {
  const { t } = useTexts();
  const toast = useToast();
  const { view, looking, look, openInstaller } = useUpdates();
  const installNow = useInstallNow();
  if (!view) return null;
  if (view.canInstall) return { label: t('updates.install'), busy: false, run: installNow };

  const fetchYourself = async () => {
    if (!(await openInstaller())) toast({ tone: 'critical', text: t('updates.faults.installer') });
  };
  const lookNow = async () => {
    const found = await look();
    // What can be installed tells of itself, and a download that runs already will.
    if (found?.canInstall || found?.state === 'downloading') return;
    if (found?.state === 'idle') toast({ tone: 'success', text: t('updates.newest') });
    else {
      const action = { label: t('updates.fetchYourself'), run: () => void fetchYourself() };
      toast({ tone: 'warning', text: t('updates.faults.look'), action });
    }
  };
  const busy = looking || (view.state !== 'idle' && view.state !== 'error');
  return { label: t('updates.look'), busy, run: () => void lookNow() };
}

/** Tells once that a newer version can be installed. */
export function useUpdateNotice(): void {
  const { t } = useTexts();
  const toast = useToast();
  const { view } = useUpdates();
  const installNow = useInstallNow();
  const told = useRef<string | null>(null);
  const ready = view?.canInstall ? (view.availableVersion ?? '') : null;
  useEffect(() => {
    if (ready === null || told.current === ready) return;
    told.current = ready;
    toast({
      tone: 'info',
      text: t('updates.ready'),
      action: { label: t('updates.install'), run: installNow },
    });
  }, [ready, installNow, toast, t]);
}

function useInstallNow(): () => void {
  const { t } = useTexts();
  const toast = useToast();
  const { install } = useUpdates();
  return useCallback(() => {
    void install().then((done) => {
      if (!done) toast({ tone: 'critical', text: t('updates.faults.install') });
    });
  }, [install, toast, t]);
}
