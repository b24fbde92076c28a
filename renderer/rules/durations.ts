/*
 * Words a length of time, rounded to whole seconds.
 */
import type { Translate } from '../i18n/texts.ts';

export function durationText(milliseconds: number, numbers: Intl.NumberFormat, t: Translate): string {
  if (milliseconds > 0 && milliseconds < 1000) return t('chats.durationLessThanSecond');
  // Rounding comes before the split: 59,500 ms gives 60 and reads 1 min 0 s, not 60 s.
  const seconds = Math.round(milliseconds / 1000);
  if (seconds < 60) return t('chats.durationSeconds', { seconds: numbers.format(seconds) });
  return t('chats.durationMinutesSeconds', {
    minutes: numbers.format(Math.floor(seconds / 60)),
    seconds: numbers.format(seconds % 60),
  });
}
