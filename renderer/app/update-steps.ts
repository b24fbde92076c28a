/*
 * Turns the updater's view into one button's label, busy flag and action, and into a notice once a
 * version can be installed. Both paths install through the same callback, which shows a toast on
 * failure. View and requests come from `useUpdates`, so a look started here also changes what
 * other readers of that context see.
 */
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
  const warning = useRef<AbortController | null>(null);
  // A download that runs or has finished makes the warning pointless, whoever began it, so the
  // effect below aborts its signal and the toast goes.
  const isOnItsWay = view?.state === 'downloading' || view?.canInstall === true;
  useEffect(() => {
    if (isOnItsWay) warning.current?.abort();
  }, [isOnItsWay]);
  if (!view) return null;
  if (view.canInstall) return { label: t('updates.install'), busy: false, run: installNow };

  const fetchYourself = async () => {
    if (!(await openInstaller())) toast({ tone: 'critical', text: t('updates.faults.installer') });
  };
  const lookNow = async () => {
    // Takes away the warning of the last attempt, so that two failures in a row leave one notice.
    warning.current?.abort();
    const found = await look();
    // What can be installed tells of itself, and a download that runs already will.
    if (found?.canInstall || found?.state === 'downloading') return;
    if (found?.state === 'idle') toast({ tone: 'success', text: t('updates.newest') });
    else {
      warning.current = new AbortController();
      toast({
        tone: 'warning',
        text: t(found?.availableVersion ? 'updates.faults.download' : 'updates.faults.look'),
        action: { label: t('updates.fetchYourself'), run: () => void fetchYourself() },
        until: warning.current.signal,
      });
    }
  };
  const busy = looking || (view.state !== 'idle' && view.state !== 'error');
  const label = t(view.state === 'downloading' ? 'updates.downloading' : 'updates.look');
  return { label, busy, run: () => void lookNow() };
}

/** Tells once that a newer version can be installed. */
export function useUpdateNotice(): void {
  const { t } = useTexts();
  const toast = useToast();
  const { view } = useUpdates();
  const installNow = useInstallNow();
  const told = useRef<string | null>(null);
  // An installable version without a number becomes '', which stays distinct from null, the sign
  // for nothing to install.
  const ready = view?.canInstall ? (view.availableVersion ?? '') : null;
  useEffect(() => {
    // The effect also runs when a callback changes. After '2.0.0' was told it stays silent for
    // '2.0.0', but would tell of '2.1.0'.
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
