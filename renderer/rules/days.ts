import type { Texts } from '../i18n/texts.ts';

const DAY = 86_400_000;
const HALF_A_YEAR = 183;

/** A day as due dates are written: "2026-10-14", by the clock of this computer. */
export function localDay(date: Date): string {
  const part = (value: number, length: number) => String(value).padStart(length, '0');
  return `${part(date.getFullYear(), 4)}-${part(date.getMonth() + 1, 2)}-${part(date.getDate(), 2)}`;
}

export const ownTimeZone = (): string => Intl.DateTimeFormat().resolvedOptions().timeZone;

/** The time as its fields hold it: "09:30". */
export function localClock(date: Date): string {
  return date.toTimeString().slice(0, 5);
}

/** The start of a written day. */
export function startOfDay(day: string): Date {
  return new Date(`${day}T00:00:00`);
}

export function addDays(day: string, count: number): string {
  const date = startOfDay(day);
  date.setDate(date.getDate() + count);
  return localDay(date);
}

/** The same day of another month, or that month's last. */
export function addMonths(day: string, count: number): string {
  const end = startOfDay(`${day.slice(0, 7)}-01`);
  end.setMonth(end.getMonth() + count + 1, 0);
  const last = localDay(end);
  const same = last.slice(0, 8) + day.slice(8);
  return same < last ? same : last;
}

/** Names the days around today, and the year of those that are far away. */
export function dayText(day: string, now: Date, { t, date }: Pick<Texts, 't' | 'date'>): string {
  const start = startOfDay(day);
  // A day with a change of the clock is an hour longer or shorter.
  const distance = Math.round((start.getTime() - startOfDay(localDay(now)).getTime()) / DAY);
  if (distance === 0) return t('common.today');
  if (distance === -1) return t('common.yesterday');
  if (distance === 1) return t('common.tomorrow');
  return date(start, Math.abs(distance) < HALF_A_YEAR ? 'day' : 'dayWithYear');
}

/** The day and the time, as short as they can be. */
export function momentText(moment: Date, now: Date, texts: Pick<Texts, 't' | 'date'>): string {
  return `${dayText(localDay(moment), now, texts)}, ${texts.date(moment, 'time')}`;
}

/** What tells things of the same name apart: today's by their time, others by their day. */
export function beginningText(moment: Date, now: Date, texts: Pick<Texts, 't' | 'date'>): string {
  const day = localDay(moment);
  return day === localDay(now) ? texts.date(moment, 'time') : dayText(day, now, texts);
}

export function monthHeading(day: string, region: string): string {
  const month = new Intl.DateTimeFormat(region, { month: 'long', year: 'numeric' });
  return asHeading(month.format(startOfDay(day)), region);
}

/** Many languages write days and months in lower case, but not where they stand alone. */
export function asHeading(date: string, region: string): string {
  return date.charAt(0).toLocaleUpperCase(region) + date.slice(1);
}

/** Six weeks, so that the calendar keeps its height. */
export function weeksOf(month: string, firstDay: number): readonly (readonly string[])[] {
  const first = `${month}-01`;
  const lead = (startOfDay(first).getDay() - firstDay + 7) % 7;
  return Array.from({ length: 6 }, (_, week) =>
    Array.from({ length: 7 }, (__, weekday) => addDays(first, week * 7 + weekday - lead)),
  );
}

interface WeekInfo {
  readonly firstDay: number;
}

/** 0 for Sunday. */
export function firstWeekday(region: string): number {
  const language = new Intl.Locale(region) as Intl.Locale & { readonly getWeekInfo?: () => WeekInfo };
  return (language.getWeekInfo?.().firstDay ?? 1) % 7;
}
