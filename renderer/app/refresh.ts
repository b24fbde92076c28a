import { useEffect, useEffectEvent } from 'react';
import { useRuntime } from '../data/context.tsx';
import { useTexts } from '../i18n/context.tsx';
import { useToast } from '../parts/toasts.tsx';
import { useAccountAccess } from './account.tsx';
import { useNavigation } from './route.tsx';

/** Fetches colleagues' changes when the member returns to the window or opens something. */
export function useAutoRefresh(): void {
  const { cloud, health } = useRuntime();
  const { view, taskId, workflowId } = useNavigation().route;
  const { reload } = useAccountAccess();
  const refresh = useEffectEvent(() => {
    // Otherwise the runtime is refreshing already, or retrying, which may take a minute to notice the cloud's return.
    if (health?.cache === 'fresh' || cloud.unreachable.get()) cloud.refreshThrottled();
  });
  useEffect(() => refresh(), [view, taskId, workflowId]);
  const onReturn = useEffectEvent(() => {
    refresh();
    // The member may have joined an organization elsewhere.
    if (health?.cloud === 'online') void reload();
  });
  useEffect(() => {
    const onFocus = () => onReturn();
    window.addEventListener('focus', onFocus);
    return () => window.removeEventListener('focus', onFocus);
  }, []);
  // An organization's data is closed once the member has no access to it any more.
  const hasNoData = health?.cacheUpdatedAt === null;
  useEffect(() => {
    if (hasNoData) void reload();
  }, [hasNoData, reload]);
  useEffect(() => {
    const onNetwork = () => void cloud.networkChanged();
    window.addEventListener('online', onNetwork);
    window.addEventListener('offline', onNetwork);
    return () => {
      window.removeEventListener('online', onNetwork);
      window.removeEventListener('offline', onNetwork);
    };
  }, [cloud]);
}

export function useManualRefresh(): () => void {
  const { t } = useTexts();
  const { cloud } = useRuntime();
  const toast = useToast();
  const account = useAccountAccess();
  const refresh = async () => {
    if (!(await cloud.refresh())) {
      return toast({
        tone: 'info',
        text: t(cloud.proxyRefuses.get() ? 'shell.proxyRefuses' : 'shell.refreshFailed'),
      });
    }
    await account.reload();
    toast({ tone: 'success', text: t('shell.refreshed') });
  };
  return () => void refresh();
}
