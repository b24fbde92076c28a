import { useIsOffline, useRuntime } from '../data/context.tsx';
import { useDelayed } from '../data/delayed.ts';
import { useNow } from '../data/now.ts';
import { useTexts } from '../i18n/context.tsx';
import { OfflineStrip } from '../parts/states.tsx';
import { localDay } from '../rules/days.ts';

/** A refresh may take a moment; a copy that stays behind for longer has lost the cloud. */
const PATIENCE_MS = 10_000;

/** Over a view whose content may have changed elsewhere since the connection was lost. */
export function OfflineNotice() {
  const texts = useTexts();
  const now = useNow();
  const { freshAt: updatedAt, health } = useRuntime();
  const staysBehind = useDelayed(health?.cache === 'stale', PATIENCE_MS) && health?.cache === 'stale';
  const offline = useIsOffline();
  if (!offline && !staysBehind) return null;
  if (!updatedAt) return <OfflineStrip>{texts.t('shell.offlineUnknown')}</OfflineStrip>;
  const moment = new Date(updatedAt);
  const day = localDay(moment);
  const clock = texts.date(moment, 'time');
  const time = day === localDay(now) ? clock : `${texts.date(moment, 'day')}, ${clock}`;
  return <OfflineStrip>{texts.t(offline ? 'shell.offline' : 'shell.behind', { time })}</OfflineStrip>;
}
