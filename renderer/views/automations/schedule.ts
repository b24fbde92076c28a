/*
 * Tells a schedule in words and works out its next runs. Simple cron expressions are first turned
 * into a weekly or monthly schedule and worded as such; the rest are quoted as they are.
 */
import { cronField, type TaskRecurrenceSchedule } from '../../../main/contracts/automations/recurrence.ts';
import { automationOccurrence, type AutomationTiming } from '../../../main/contracts/automations/schedule.ts';
import type { Texts } from '../../i18n/texts.ts';
import { ownTimeZone } from '../../rules/days.ts';

/** 1 is Monday, as 1 January 2024 was. */
export function weekdayName(day: number, region: string, weekday: 'long' | 'short'): string {
  return new Date(2024, 0, day).toLocaleDateString(region, { weekday });
}

/** Names the zone where its clocks may differ from this computer's. */
export function scheduleText(
  { schedule, timeZone }: Omit<AutomationTiming, 'anchorDate'>,
  texts: Texts,
): string {
  const text = inWords(schedule, texts);
  // A schedule that follows meetings has no clock time, so its zone does not matter.
  const isPlain = schedule.kind === 'after_meeting' || timeZone === ownTimeZone();
  return isPlain ? text : `${text} (${timeZone.replaceAll('_', ' ')})`;
}

/**
 * Each run is sought from the one before it, the first from now. The list is shorter than count,
 * or empty, when the schedule has no further time.
 */
export function nextRuns(timing: AutomationTiming, now: Date, count: number): readonly Date[] {
  const runs: Date[] = [];
  while (runs.length < count) {
    const next = automationOccurrence(timing, (runs.at(-1) ?? now).getTime());
    if (next === null) break;
    runs.push(new Date(next));
  }
  return runs;
}

function inWords(schedule: TaskRecurrenceSchedule, texts: Texts): string {
  const { t, date, region } = texts;
  if (schedule.kind === 'after_meeting') return t('automations.kinds.after_meeting');
  if (schedule.kind === 'cron') {
    const { expression } = schedule;
    const minutes = /^\*\/(15|20|30) \* \* \* \*$/.exec(expression)?.[1];
    if (minutes) return t('automations.when.minutes', { count: Number(minutes) });
    const hourly = /^\d+ \*(?:\/(2|3|4|6|8|12))? \* \* \*$/.exec(expression);
    if (hourly) return t('automations.when.hours', { count: Number(hourly[1] ?? 1) });
    const plain = plainSchedule(expression);
    return plain ? inWords(plain, texts) : t('automations.when.cron', { expression });
  }
  const time = date(new Date(`2024-01-01T${schedule.time}`), 'time');
  // Sorts a copy, since the days may be in any order and the schedule is read-only.
  const sorted = schedule.days.toSorted((left, right) => left - right);
  const listed = (name: (day: number) => string) => new Intl.ListFormat(region).format(sorted.map(name));
  if (schedule.kind === 'monthly') return t('automations.when.monthly', { days: listed(String), time });
  if (schedule.every === 1 && sorted.length === 7) return t('automations.when.daily', { time });
  const days = listed((day) => weekdayName(day, region, sorted.length > 1 ? 'short' : 'long'));
  return t('automations.when.weekly', { count: schedule.every, days, time });
}

/** The same schedule without cron, where one time a day on some days is all that the expression says. */
function plainSchedule(expression: string): TaskRecurrenceSchedule | null {
  // Without a match all four parts are empty strings, which leads to null at the end.
  const [, minute = '', hour = '', dates = '', days = ''] =
    /^(\d+) (\d+) (\*|[\d,]+) \* (\*|[\d,-]+)$/.exec(expression) ?? [];
  const time = `${hour.padStart(2, '0')}:${minute.padStart(2, '0')}`;
  if (dates === '*') {
    // Cron writes Sunday as 0 or 7. Both become 7 here, and the set merges them, so `0,7` gives
    // one day.
    const weekdays = new Set(cronField(days, 0, 7).map((day) => day || 7));
    return { kind: 'weekly', every: 1, days: [...weekdays], time };
  }
  return days === '*' ? { kind: 'monthly', days: cronField(dates, 1, 31), time } : null;
}
