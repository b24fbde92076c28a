import type { CalendarEvent, CalendarRange } from '../../../main/contracts/mail/calendar.ts';
import type { MeetingRecord } from '../../../main/contracts/meetings/records.ts';
import { meetingAsCalendarEvent } from '../../rules/calendar.ts';

/** A recording belongs to its event; one that has none (any more) is shown as an event of its own. */
export function placeRecordings<Meeting extends MeetingRecord>(
  meetings: readonly Meeting[],
  known: readonly CalendarEvent[] | undefined,
  { from, to }: CalendarRange,
  now: Date,
) {
  const events: CalendarEvent[] = [];
  const byEvent = new Map<string, Meeting[]>();
  for (const meeting of meetings) {
    let event = known?.find(({ id }) => id === meeting.eventId);
    if (!event) {
      event = meetingAsCalendarEvent(meeting, now);
      // While the events load, it is too early to say that its own is gone.
      const standsAlone = meeting.eventId === null || known !== undefined;
      if (standsAlone && event.startsAt < to && event.endsAt >= from) events.push(event);
    }
    byEvent.set(event.id, [...(byEvent.get(event.id) ?? []), meeting]);
  }
  return { events, byEvent };
}
