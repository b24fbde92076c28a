// Between instants (milliseconds since 1970) and what a clock on the wall shows in a time zone.
import { RecentMap } from './recent-map.ts';

export const DAY_MS = 86_400_000;
const MINUTE_MS = 60_000;
const MAX_CACHED_ZONES = 64;

/** Making a formatter costs far more than using one. */
const formatters = new RecentMap<Intl.DateTimeFormat>(MAX_CACHED_ZONES);

/** The local day as "YYYY-MM-DD". */
export function localParts(instant: number, timeZone: string) {
  const wall = new Date(instant + offsetAt(instant, timeZone));
  return { day: wall.toISOString().slice(0, 10), isWeekend: wall.getUTCDay() % 6 === 0 };
}

/** The earliest instant at which the clock shows that minute of the day; where a clock change skips it, the first after. */
export function wallInstant(day: string, minuteOfDay: number, timeZone: string): number {
  const wall = Date.parse(day) + minuteOfDay * MINUTE_MS;
  const shown = (instant: number) => instant + offsetAt(instant, timeZone);
  const candidates = [wall - DAY_MS, wall + DAY_MS].map((near) => wall - offsetAt(near, timeZone));
  const last = Math.max(...candidates);
  let instant = Math.min(...candidates);
  while (instant < last && shown(instant) < wall) instant += MINUTE_MS;
  return instant;
}

/** How many milliseconds the zone's clocks are ahead of UTC at that instant. */
export function offsetAt(instant: number, timeZone: string): number {
  const formatter =
    formatters.get(timeZone) ?? new Intl.DateTimeFormat('en-US', { timeZone, timeZoneName: 'longOffset' });
  formatters.touch(timeZone, formatter);
  const [, sign, hours = 0, minutes = 0] = /GMT([+-])(\d\d):(\d\d)/.exec(formatter.format(instant)) ?? [];
  return (sign === '-' ? -1 : 1) * (Number(hours) * 60 + Number(minutes)) * MINUTE_MS;
}
