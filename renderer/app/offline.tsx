import { FileX, Scissors } from 'lucide-react';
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

/** The view's content may have changed elsewhere since the connection was lost. */
function OutdatedNotice() {
  const texts = useTexts();
  const now = useNow();
  const { freshAt, health } = useRuntime();
  const staysBehind = useLasting(health?.cache === 'stale', PATIENCE_MS);
  const offline = useIsCloudUnreachable();
  const refresh = useManualRefresh();
  if (!offline && !staysBehind) return null;
  const timeOf = (moment: Date) => {
    const clock = texts.date(moment, 'time');
    return localDay(moment) === localDay(now) ? clock : `${texts.date(moment, 'day')}, ${clock}`;
  };
  return (
    <OfflineStrip>
      {freshAt
        ? texts.t(offline ? 'shell.offline' : 'shell.behind', { time: timeOf(new Date(freshAt)) })
        : texts.t('shell.offlineUnknown')}
      <LinkButton onClick={refresh}>{texts.t('shell.refresh')}</LinkButton>
    </OfflineStrip>
  );
}
