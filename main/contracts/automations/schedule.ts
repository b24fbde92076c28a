// From a schedule in wall-clock terms to the instants at which it runs.
import { DAY_MS, localParts, wallInstant } from '../values/wall-time.ts';
import {
  cronField,
  parseTaskRecurrenceSchedule,
  type TaskRecurrence,
  type TimedRecurrenceSchedule,
} from './recurrence.ts';

/** Eight years: the longest wait for a 29 February. */
const HORIZON_DAYS = 2928;

export type AutomationTiming = Pick<TaskRecurrence, 'schedule' | 'anchorDate' | 'timeZone'>;

interface DayRule {
  /** Minutes of the day, ascending. */
  readonly slots: readonly number[];
  /** The local day as a date at midnight UTC. */
  matches(day: Date): boolean;
}

/** The earliest run after the boundary or, backwards, the latest at or before it. Null when there is none. */
export function automationOccurrence(
  timing: AutomationTiming,
  boundary: number,
  backwards = false,
): number | null {
  const schedule = parseTaskRecurrenceSchedule(timing.schedule);
  if (schedule.kind === 'after_meeting') return null;
  const anchor = Date.parse(timing.anchorDate);
  const rule = dayRule(schedule, anchor);
  const slots = backwards ? rule.slots.toReversed() : rule.slots;
  const base = Date.parse(localParts(boundary, timing.timeZone).day);
  for (let offset = 0; offset <= HORIZON_DAYS; offset += 1) {
    const day = new Date(base + (backwards ? -offset : offset) * DAY_MS);
    if (day.getTime() < anchor) {
      if (backwards) return null;
    } else if (rule.matches(day)) {
      const date = day.toISOString().slice(0, 10);
      for (const slot of slots) {
        const instant = wallInstant(date, slot, timing.timeZone);
        if (backwards ? instant <= boundary : instant > boundary) return instant;
      }
    }
  }
  return null;
}

/** "09:30" is 570. */
export function minuteOfDay(time: string): number {
  const [hours = 0, minutes = 0] = time.split(':').map(Number);
  return hours * 60 + minutes;
}

function dayRule(schedule: TimedRecurrenceSchedule, anchor: number): DayRule {
  if (schedule.kind === 'cron') return cronRule(schedule.expression);
  const slots = [minuteOfDay(schedule.time)];
  if (schedule.kind === 'monthly')
    return { slots, matches: (day) => schedule.days.includes(day.getUTCDate()) };
  return {
    slots,
    matches: (day) =>
      schedule.days.includes(day.getUTCDay() || 7) &&
      (weekOf(day.getTime()) - weekOf(anchor)) % schedule.every === 0,
  };
}

/** Weeks begin on Monday; 1 January 1970 was a Thursday. */
function weekOf(day: number): number {
  return Math.floor((day / DAY_MS + 3) / 7);
}

function cronRule(expression: string): DayRule {
  const [minute = '', hour = '', dayOfMonth = '', month = '', dayOfWeek = ''] = expression.split(' ');
  const minutes = cronField(minute, 0, 59);
  const dates = cronField(dayOfMonth, 1, 31);
  const months = cronField(month, 1, 12);
  const weekdays = cronField(dayOfWeek, 0, 7).map((weekday) => weekday % 7);
  const needsBoth = dayOfMonth.startsWith('*') || dayOfWeek.startsWith('*');
  return {
    slots: cronField(hour, 0, 23).flatMap((value) => minutes.map((offset) => value * 60 + offset)),
    matches(day) {
      if (!months.includes(day.getUTCMonth() + 1)) return false;
      const byDate = dates.includes(day.getUTCDate());
      const byWeekday = weekdays.includes(day.getUTCDay());
      return needsBoth ? byDate && byWeekday : byDate || byWeekday;
    },
  };
}
