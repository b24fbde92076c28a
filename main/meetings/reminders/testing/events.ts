/*
 * Builds calendar events on one fixed UTC day, so that a test states only the times and fields it
 * cares about.
 */
import type { CalendarEvent } from '../../../contracts/mail/calendar.ts';

export const at = (time: string) => Date.parse(`2026-10-14T${time}:00Z`);

/** A video meeting of half an hour, named after its id. */
export function event(id: string, start: number, fields: Partial<CalendarEvent> = {}): CalendarEvent {
  // The given fields are spread last and override the defaults, as `{ videoUrl: null }` does.
  return {
    id,
    calendarId: 'work',
    title: id,
    startsAt: new Date(start).toISOString(),
    endsAt: new Date(start + 30 * 60_000).toISOString(),
    allDay: false,
    location: null,
    description: null,
    videoUrl: 'https://northfold.zoom.us/j/1',
    recurrence: null,
    attendees: [],
    myResponse: 'accepted',
    ...fields,
  };
}
