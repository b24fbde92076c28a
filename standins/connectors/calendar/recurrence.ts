/*
 * Turns a recurrence rule into the start times that fall in a range. It walks over calendar days,
 * keeps those the rule names, and places the first start's time of day on each.
 */
import { DAY_MS, localParts, wallInstant } from '../../../main/contracts/values/wall-time.ts';
import type { CalendarEvent } from './calendar-event.ts';

/** The sample organization works where this computer stands. */
export const HOME_ZONE = Intl.DateTimeFormat().resolvedOptions().timeZone;

/**
 * Bounds the days walked in one call, so a longer range is cut off at its end.
 */
const MAX_DAYS = 800;
const WEEKDAYS = ['SU', 'MO', 'TU', 'WE', 'TH', 'FR', 'SA'];

/**
 * In "RRULE:FREQ=WEEKLY;BYDAY=MO,TU", asking for BYDAY gives "MO,TU".
 */
export const rulePart = (rule: string, name: string) => new RegExp(`[:;]${name}=([^;]+)`).exec(rule)?.[1];

/** The starts after the first one that lie in a range. Of a rule, FREQ, BYDAY and UNTIL count. */
export function occurrenceStarts({ rule, start, allDay }: CalendarEvent, from: number, to: number): number[] {
  if (rule === null) return [];
  const zone = allDay ? 'UTC' : HOME_ZONE;
  const firstDay = localParts(start, zone).day;
  // Minutes since midnight, 555 for 9:15, keep the wall time steady when the clocks change.
  const minute = (start - wallInstant(firstDay, 0, zone)) / 60_000;
  const weekday = (day: string) => WEEKDAYS[new Date(day).getUTCDay()] ?? '';
  // Monthly compares the end of the date, such as "-31", so shorter months are skipped. An unknown
  // frequency is never due.
  const isDue = (day: string) =>
    ({
      DAILY: true,
      WEEKLY: (rulePart(rule, 'BYDAY') ?? weekday(firstDay)).includes(weekday(day)),
      MONTHLY: day.endsWith(firstDay.slice(7)),
      YEARLY: day.endsWith(firstDay.slice(4)),
    })[rulePart(rule, 'FREQ') ?? ''];
  const lastDay = rulePart(rule, 'UNTIL')?.slice(0, 8) ?? '99991231';
  // A day's margin on both sides covers zones whose date differs from UTC; the last filter trims
  // it.
  const begin = Math.max(from, start) - DAY_MS;
  return Array.from({ length: Math.min(MAX_DAYS, Math.ceil((to - begin) / DAY_MS) + 2) }, (_, index) =>
    new Date(begin + index * DAY_MS).toISOString().slice(0, 10),
  )
    .filter((day) => day > firstDay && day.replaceAll('-', '') <= lastDay && isDue(day))
    .map((day) => wallInstant(day, minute, zone))
    .filter((instant) => instant >= from && instant < to);
}
