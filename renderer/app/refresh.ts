import { useEffect, useEffectEvent } from 'react';
import { useRuntime } from '../data/context.tsx';
import { useTexts } from '../i18n/context.tsx';
import { useToast } from '../parts/toasts.tsx';
import { useNavigation } from './route.tsx';

/** Fetches colleagues' changes when the member returns to the window or opens something. */
export function useAutoRefresh(): void {
  const { cloud, health } = useRuntime();
  const { view, taskId, workflowId } = useNavigation().route;
  const refresh = useEffectEvent(() => {
    // Otherwise the runtime is refreshing or retrying already.
    if (health?.cache === 'fresh') cloud.refreshThrottled();
  });
  useEffect(() => refresh(), [view, taskId, workflowId]);
  useEffect(() => {
    const onFocus = () => refresh();
    window.addEventListener('focus', onFocus);
    return () => window.removeEventListener('focus', onFocus);
  }, []);
}

export function useManualRefresh(): () => void {
  const { t } = useTexts();
  const { cloud } = useRuntime();
  const toast = useToast();
  return () =>
    void cloud
      .refresh()
      .then((ok) =>
        toast(
          ok
            ? { tone: 'success', text: t('shell.refreshed') }
            : { tone: 'info', text: t('shell.refreshFailed') },
        ),
      );
}
