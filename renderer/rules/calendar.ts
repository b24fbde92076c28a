import type { CalendarEvent } from '../../main/contracts/mail/calendar.ts';
import type { MeetingRecord } from '../../main/contracts/meetings/records.ts';

type RecurrenceFrequency = 'daily' | 'weekly' | 'monthly' | 'none';

const FREQUENCIES = [
  ['daily', 'every day'],
  ['weekly', 'every week'],
  ['monthly', 'every month'],
] as const;

/** How often an event comes back, from an iCalendar rule or from a provider's sentence. */
export function recurrenceFrequency(recurrence: string | null | undefined): RecurrenceFrequency {
  const text = recurrence?.toLowerCase() ?? '';
  const named = /freq=(daily|weekly|monthly)/.exec(text)?.[1];
  const found = FREQUENCIES.find(([name, phrase]) =>
    named === undefined ? text.includes(name) || text.includes(phrase) : name === named,
  );
  return found?.[0] ?? 'none';
}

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
