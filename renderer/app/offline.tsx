import { FileX, RefreshCw, Scissors } from 'lucide-react';
import { useCell } from '../data/cell.ts';
import { useIsCloudUnreachable, useRuntime } from '../data/context.tsx';
import { useLasting } from '../data/delayed.ts';
import { useNow } from '../data/now.ts';
import { useTexts } from '../i18n/context.tsx';
import { LinkButton } from '../parts/button.tsx';
import { RecoveryStrip } from '../parts/recovery.tsx';
import { OfflineStrip } from '../parts/states.tsx';
import { localDay } from '../rules/days.ts';
import { useManualRefresh } from './refresh.ts';

/** A refresh may take a moment; a copy that stays behind for longer has lost the cloud. */
const PATIENCE_MS = 10_000;

/** The state of the connection and of the data, above a view. */
export function OfflineNotice() {
  return (
    <>
      <OutdatedNotice />
      <MissingNotice />
      <RecoveryStrip />
    </>
  );
}

/** Nobody should look in vain for what a list leaves out. */
function MissingNotice() {
  const { t } = useTexts();
  const { unreadable, automations, cut } = useCell(useRuntime().readings.missing);
  return (
    <>
      {unreadable > 0 && (
        <OfflineStrip icon={FileX}>{t('shell.unreadable', { count: unreadable })}</OfflineStrip>
      )}
      {automations > 0 && (
        <OfflineStrip icon={FileX}>{t('shell.unreadableAutomations', { count: automations })}</OfflineStrip>
      )}
      {cut > 0 && <OfflineStrip icon={Scissors}>{t('shell.cut', { count: cut })}</OfflineStrip>}
    </>
  );
}

/** The view's content may have changed elsewhere since it was saved. */
function OutdatedNotice() {
  const texts = useTexts();
  const { t } = texts;
  const now = useNow();
  const { cloud, freshAt, health, missingCopy } = useRuntime();
  const proxyRefuses = useCell(cloud.proxyRefuses);
  const staysBehind = useLasting(health?.cache === 'stale', PATIENCE_MS);
  const offline = useIsCloudUnreachable();
  const refresh = useManualRefresh();
  // Nothing was saved yet. Each list says itself what it waits for.
  if (missingCopy !== null || (!offline && !staysBehind)) return null;
  if (health?.cacheArriving) return <OfflineStrip icon={RefreshCw}>{t('shell.arriving')}</OfflineStrip>;
  const timeOf = (moment: Date) => {
    const clock = texts.date(moment, 'time');
    return localDay(moment) === localDay(now) ? clock : `${texts.date(moment, 'day')}, ${clock}`;
  };
  const reason = () => {
    if (proxyRefuses) return t('shell.proxyRefuses');
    if (health?.cacheObstacle) return t(`common.faults.${health.cacheObstacle}`);
    if (freshAt) return t(offline ? 'shell.offline' : 'shell.behind', { time: timeOf(new Date(freshAt)) });
    return t(offline ? 'shell.offlineUnknown' : 'shell.behindUnknown');
  };
  return (
    <OfflineStrip>
      {reason()}
      <LinkButton onClick={refresh}>{t('shell.refresh')}</LinkButton>
    </OfflineStrip>
  );
}
