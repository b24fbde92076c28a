// When the tasks of a run launch, and when they are due.
import { isPlainRecord, type PlainRecord } from '../values/records.ts';
import { DAY_MS, localParts, offsetAt, wallInstant } from '../values/wall-time.ts';
import { taskTemplateDeadline } from '../work-items/deadline.ts';
import type { TaskRecurrence } from './recurrence.ts';
import { minuteOfDay } from './schedule.ts';

const MINUTE_MS = 60_000;

/**
 * A day is the UTC midnight of its date in milliseconds, so adding DAY_MS never meets a clock
 * change.
 */
const dateOf = (day: number) => new Date(day).toISOString().slice(0, 10);
/**
 * Sunday is 0 and Saturday is 6, the two values that 6 divides.
 */
const isWeekend = (day: number) => new Date(day).getUTCDay() % 6 === 0;

/** Null when the template has no delay. Never before the run was created. */
export function templateLaunchAt(createdAt: number, configuration: PlainRecord): string | null {
  const delay = configuration['template_delay'];
  if (!isPlainRecord(delay)) return null;
  const zone = String(delay['time_zone']);
  const day = dateOf(Date.parse(localParts(createdAt, zone).day) + Number(delay['days']) * DAY_MS);
  // Without a set time, the local time of creation is kept to the millisecond. wallInstant takes
  // whole minutes, so the rest is added afterwards.
  const timeOfDay =
    delay['use_time'] === false
      ? (createdAt + offsetAt(createdAt, zone)) % DAY_MS
      : minuteOfDay(String(delay['time'])) * MINUTE_MS;
  const launch = wallInstant(day, Math.floor(timeOfDay / MINUTE_MS), zone) + (timeOfDay % MINUTE_MS);
  return new Date(Math.max(createdAt, launch)).toISOString();
}

export function automationDueDate(
  { timeZone, dueAfterDays, dueDayKind }: Pick<TaskRecurrence, 'timeZone' | 'dueAfterDays' | 'dueDayKind'>,
  nominalAt: number,
): string | null {
  // Zero is a real value, due on the day itself; null alone means no due date.
  return dueAfterDays === null ? null : dueDate(nominalAt, timeZone, dueAfterDays, dueDayKind);
}

export function templateDueDate(configuration: PlainRecord, nominalAt: number, fallbackZone: string): string {
  const deadline = taskTemplateDeadline(configuration, fallbackZone);
  return dueDate(nominalAt, deadline.time_zone, deadline.days, deadline.day_kind);
}

function dueDate(nominalAt: number, zone: string, days: number, kind: 'business' | 'calendar'): string {
  let day = Date.parse(localParts(nominalAt, zone).day);
  // Zero business days stay on the nominal day, even on a weekend.
  if (days === 0 || kind === 'calendar') return dateOf(day + days * DAY_MS);
  // A weekend start moves to Monday before counting: one business day from a Saturday is Tuesday,
  // and from a Friday it is Monday.
  while (isWeekend(day)) day += DAY_MS;
  for (let left = days; left > 0;) {
    day += DAY_MS;
    if (!isWeekend(day)) left -= 1;
  }
  return dateOf(day);
}
