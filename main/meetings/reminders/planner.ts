/*
 * Picks from a list of events the reminders that are due now and works out when to look again,
 * without timers or state of its own.
 */
import type { CalendarEvent } from '../../contracts/mail/calendar.ts';
import { safeMeetingUrl } from '../../contracts/meetings/links.ts';
import type { MeetingSettings } from '../../contracts/product-api/settings/meeting-settings.ts';

export interface MeetingReminder {
  /** Holds the start too, so that a meeting that moves gets a new reminder. */
  readonly key: string;
  readonly event: CalendarEvent;
}

interface PlanInput {
  readonly events: readonly CalendarEvent[];
  readonly settings: Pick<MeetingSettings, 'reminderMinutes' | 'onlyWithVideoLink'>;
  readonly now: number;
  readonly shown: Iterable<string>;
}

export function byStart(left: MeetingReminder, right: MeetingReminder): number {
  return Date.parse(left.event.startsAt) - Date.parse(right.event.startsAt);
}

/**
 * A meeting that ends exactly now has ended.
 */
export function hasEnded({ event }: MeetingReminder, now: number): boolean {
  return Date.parse(event.endsAt) <= now;
}

/** The reminders that are due, earliest start first, and the time at which the next one will be. */
export function planMeetingReminders({ events, settings, now, shown }: PlanInput) {
  const due: MeetingReminder[] = [];
  let nextAt: number | null = null;
  const met = new Set(shown);
  // Zero minutes means reminders are off, so no event is looked at.
  for (const event of settings.reminderMinutes === 0 ? [] : events) {
    const key = `${event.id}@${event.startsAt}`;
    if (met.has(key)) continue;
    // Also catches an event that is listed twice in the same read.
    met.add(key);
    if (event.allDay || event.myResponse === 'declined') continue;
    if (settings.onlyWithVideoLink && safeMeetingUrl(event.videoUrl) === null) continue;
    const start = Date.parse(event.startsAt);
    // Written as a negation so that an unreadable start, which parses to NaN, is skipped too.
    if (!(start > now)) continue;
    // With 5 minutes, a 10:00 meeting is due from 09:55: at 09:58 it goes into `due`, at 09:50 it
    // sets `nextAt` to 09:55.
    const remindAt = start - settings.reminderMinutes * 60_000;
    if (remindAt <= now) due.push({ key, event });
    else nextAt = Math.min(nextAt ?? Infinity, remindAt);
  }
  return { due: due.toSorted(byStart), nextAt };
}
