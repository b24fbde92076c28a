import { useIsOffline, useRuntime } from '../data/context.tsx';
import { useNow } from '../data/now.ts';
import { useTexts } from '../i18n/context.tsx';
import { OfflineStrip } from '../parts/states.tsx';
import { localDay } from '../rules/days.ts';

/** Over a view whose content may have changed elsewhere since the connection was lost. */
export function OfflineNotice() {
  const texts = useTexts();
  const now = useNow();
  const updatedAt = useRuntime().health?.cacheUpdatedAt;
  if (!useIsOffline()) return null;
  if (!updatedAt) return <OfflineStrip>{texts.t('shell.offlineUnknown')}</OfflineStrip>;
  const moment = new Date(updatedAt);
  const day = localDay(moment);
  const clock = texts.date(moment, 'time');
  const time = day === localDay(now) ? clock : `${texts.date(moment, 'day')}, ${clock}`;
  return <OfflineStrip>{texts.t('shell.offline', { time })}</OfflineStrip>;
}
