import {
  parseHomeCalendarView,
  type HomeCalendarRange,
  type HomeMeeting,
} from '../../contracts/product-api/home/calendar.ts';
import { fieldsOf, itemsOf, type PlainRecord } from '../../contracts/values/records.ts';
import { cutWhole } from '../../contracts/values/text.ts';
import { providerInstant } from '../../mail-calendar/provider-times.ts';
import { googleVideoLink, outlookVideoLink } from '../../mail-calendar/video-links.ts';

export const MAX_MEETINGS = 100;
const MAX_EVENTS = 250;
const MAX_TITLE_LENGTH = 512;

const FIELDS = {
  google: { list: 'events', title: 'summary', link: 'htmlLink', videoLink: googleVideoLink },
  outlook: { list: 'value', title: 'subject', link: 'webLink', videoLink: outlookVideoLink },
} as const;

export type CalendarKind = keyof typeof FIELDS;

/** The meetings within the range, from the result of a calendar connector's listing tool. */
export function calendarMeetings(
  result: PlainRecord,
  connectorId: string,
  kind: CalendarKind,
  { from, to }: HomeCalendarRange,
): readonly HomeMeeting[] {
  const fields = FIELDS[kind];
  const events = providerAnswer(result)[fields.list];
  if (!Array.isArray(events) || events.length > MAX_EVENTS) throw new Error('Invalid calendar response');
  const meetings = events
    .map(fieldsOf)
    .filter(isAttended)
    .flatMap((event) => {
      const [startsAt, endsAt] = [instantOf(event['start']), instantOf(event['end'])];
      // An event without duration, such as a reminder, is no meeting and must not cost the member the others.
      if (!startsAt || !endsAt || endsAt <= from || startsAt >= to || endsAt <= startsAt) return [];
      const { id, [fields.title]: title, [fields.link]: link } = event;
      if (typeof id !== 'string') return [];
      const text = typeof title === 'string' ? cutWhole(title, MAX_TITLE_LENGTH) : '';
      return [
        {
          id: `${connectorId}:${id}`,
          title: text.trim() ? text : 'Meeting',
          startsAt,
          endsAt,
          url: fields.videoLink(event) ?? safeLink(link),
        },
      ];
    });
  return parseHomeCalendarView({ enabled: true, meetings: meetings.slice(0, MAX_MEETINGS) }).meetings;
}

function providerAnswer({ isError, structuredContent, content }: PlainRecord): PlainRecord {
  if (isError === true) throw new Error('Calendar read failed');
  const { text } = fieldsOf(itemsOf(content).find((part) => fieldsOf(part)['type'] === 'text'));
  const data = fieldsOf(structuredContent ?? (typeof text === 'string' ? JSON.parse(text) : undefined));
  return Object.hasOwn(data, 'data') ? fieldsOf(data['data']) : data;
}

function isAttended({ status, isCancelled, isAllDay, attendees, responseStatus }: PlainRecord): boolean {
  const declined =
    fieldsOf(responseStatus)['response'] === 'declined' ||
    itemsOf(attendees)
      .map(fieldsOf)
      .some((attendee) => attendee['self'] === true && attendee['responseStatus'] === 'declined');
  return status !== 'cancelled' && isCancelled !== true && isAllDay !== true && !declined;
}

function instantOf(side: unknown): string | null {
  const { dateTime, timeZone } = fieldsOf(side);
  return providerInstant(dateTime, timeZone);
}

function safeLink(link: unknown): string | null {
  const url = typeof link === 'string' ? URL.parse(link) : null;
  return url?.protocol === 'https:' && !url.username && !url.password ? url.href : null;
}
