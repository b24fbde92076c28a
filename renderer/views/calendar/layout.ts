import type { CalendarEvent } from '../../../main/contracts/mail/calendar.ts';
import { addDays, localDay, startOfDay } from '../../rules/days.ts';

export const DAY_MINUTES = 1440;
/** The least that has room for a title. */
const MIN_SHOWN_MINUTES = 25;

/** The first and the last day of an event. An all-day event has the same dates in every time zone. */
export function daysOf({ allDay, startsAt, endsAt }: CalendarEvent): readonly [first: string, last: string] {
  const last = new Date(Math.max(Date.parse(startsAt), Date.parse(endsAt) - 1));
  return allDay
    ? [startsAt.slice(0, 10), last.toISOString().slice(0, 10)]
    : [localDay(new Date(startsAt)), localDay(last)];
}

export function isOnDay(event: CalendarEvent, day: string): boolean {
  const [first, last] = daysOf(event);
  return first <= day && day <= last;
}

export function isOver(event: CalendarEvent, now: Date): boolean {
  return (event.allDay ? startOfDay(addDays(daysOf(event)[1], 1)) : new Date(event.endsAt)) <= now;
}

/** By the clock on the wall, which the grid shows also on a day that is an hour shorter. */
export function minuteOn(day: string, moment: Date): number {
  if (localDay(moment) === day) return moment.getHours() * 60 + moment.getMinutes();
  return localDay(moment) < day ? 0 : DAY_MINUTES;
}

interface PlacedEvent {
  readonly event: CalendarEvent;
  /** Minutes of the day. */
  readonly start: number;
  readonly end: number;
  readonly column: number;
  readonly columns: number;
}

/** The timed events of a day. Those that overlap share its width. */
export function placeDay(events: readonly CalendarEvent[], day: string): PlacedEvent[] {
  const spans = events
    .filter((event) => !event.allDay && isOnDay(event, day))
    .map((event) => {
      const start = Math.min(minuteOn(day, new Date(event.startsAt)), DAY_MINUTES - MIN_SHOWN_MINUTES);
      return {
        event,
        start,
        end: Math.max(minuteOn(day, new Date(event.endsAt)), start + MIN_SHOWN_MINUTES),
      };
    })
    .sort((left, right) => left.start - right.start || right.end - left.end);
  const placed: (Omit<PlacedEvent, 'columns'> & { readonly columnEnds: readonly number[] })[] = [];
  let columnEnds: number[] = [];
  for (const span of spans) {
    if (columnEnds.every((end) => end <= span.start)) columnEnds = [];
    const free = columnEnds.findIndex((end) => end <= span.start);
    const column = free < 0 ? columnEnds.length : free;
    columnEnds[column] = span.end;
    placed.push({ ...span, column, columnEnds });
  }
  return placed.map(({ columnEnds: group, ...span }) => ({ ...span, columns: group.length }));
}

/** As part of an hour: so far past a line the member still means that line. */
const OVERSHOOT = 0.15;

/** The hours that lie between two places on a day, whichever was first. */
export function hoursBetween(pressed: number, released: number): { hour: number; hours: number } {
  const [from, to] = [Math.min(pressed, released), Math.max(pressed, released)];
  if (to - from <= 2 * OVERSHOOT) return { hour: Math.floor(pressed), hours: 1 };
  const hour = Math.floor(from + OVERSHOOT);
  return { hour, hours: Math.max(1, Math.ceil(to - OVERSHOOT) - hour) };
}
