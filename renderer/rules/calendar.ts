import type { CalendarEvent } from '../../main/contracts/mail/calendar.ts';
import type { MeetingRecord } from '../../main/contracts/meetings/records.ts';

type Meeting = Pick<MeetingRecord, 'id' | 'title' | 'startedAt' | 'attendees'> & {
  /** Absent while the meeting is being recorded. */
  readonly endedAt?: string | null;
};

/** Shows a recorded meeting where calendar events are shown. */
export function meetingAsCalendarEvent(meeting: Meeting, now: Date): CalendarEvent {
  return {
    id: `meeting:${meeting.id}`,
    calendarId: '',
    title: meeting.title,
    startsAt: meeting.startedAt,
    endsAt: meeting.endedAt ?? now.toISOString(),
    allDay: false,
    location: null,
    description: null,
    videoUrl: null,
    recurrence: null,
    attendees: meeting.attendees.map(({ name, address }) => ({
      name,
      address,
      response: 'accepted',
      organizer: false,
      external: false,
    })),
    myResponse: null,
  };
}
