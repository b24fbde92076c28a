import { cutWhole } from '../values/text.ts';
import type { MeetingRecord } from './records.ts';

const MEETINGS_FOLDER = 'Meetings';
const MAX_FOLDER_TITLE_LENGTH = 60;
/** Control characters, what Windows forbids in a name, and the brackets that enclose the id. */
const RESERVED_CHARACTERS = /[^ -\u{10ffff}]|[<>:"/\\|?*[\]]/gu;

type NamedMeeting = Pick<MeetingRecord, 'id' | 'eventId' | 'title' | 'startedAt'>;

/** The meeting's date as YYYY-MM-DD, in the computer's time zone unless one is given. */
export function meetingDay(startedAt: string, timeZone?: string): string {
  const start = Date.parse(startedAt);
  if (Number.isNaN(start)) return startedAt.slice(0, 10);
  const format = new Intl.DateTimeFormat('en', {
    timeZone,
    year: 'numeric',
    month: '2-digit',
    day: '2-digit',
  });
  const parts = Object.fromEntries(format.formatToParts(start).map(({ type, value }) => [type, value]));
  return `${parts['year']?.padStart(4, '0')}-${parts['month']}-${parts['day']}`;
}

/** Relative to the project's folder. */
export function meetingSummaryPath(meeting: NamedMeeting, timeZone?: string): string {
  const plain = meeting.title.replaceAll(RESERVED_CHARACTERS, ' ').replaceAll(/\s+/g, ' ').trim();
  const title = cutWhole(plain.replace(/[. ]+$/, ''), MAX_FOLDER_TITLE_LENGTH).trim() || 'Meeting';
  const day = meetingDay(meeting.startedAt, timeZone);
  return `${MEETINGS_FOLDER}/${day} ${title} [${meeting.eventId ?? meeting.id}]/summary.md`;
}
