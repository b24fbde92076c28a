/*
 * Offers two read tools for recorded meetings: one searches them, the other returns a transcript
 * in pages. Both fetch through ports.meetings and build the shared fields with presentMeeting,
 * which shortens labels and limits the attendees. No position is kept between calls: the caller
 * passes nextOffset back as offset until it is null.
 */
import { z } from 'zod';
import { OpaqueIdSchema } from '../../contracts/values/text-forms.ts';
import { cutWhole } from '../../contracts/values/text.ts';
import { OffsetDateTimeSchema } from '../../contracts/values/times.ts';
import { trimmedText } from '../../contracts/values/trimmed-text.ts';
import { refusal } from '../errors.ts';
import type { RecordedMeeting, TranscriptLine } from '../ports.ts';
import { example, EXAMPLE_RECORD_ID, readTool } from './tool.ts';

/**
 * A page ends at whichever limit is met first. With lines of 50 characters, 1000 lines make 50,000
 * characters and the line limit decides; with lines of 200, the page is full after 500 lines.
 */
const PAGE_LINES = 1000;
const PAGE_CHARACTERS = 100_000;
const MAX_LABEL_LENGTH = 512;

const MEETING_TRANSCRIPT_NOTE =
  "This transcript was made automatically from the recording and may contain mistakes, including misheard names and numbers. Lines marked you are the user's microphone; meeting is everyone else, from the computer's audio, without speaker names.";

const EventIdSchema = z.string().min(1).max(128);

const MeetingSchema = z.strictObject({
  meetingId: OpaqueIdSchema,
  eventId: EventIdSchema.nullable(),
  summaryPath: z.string().min(1).max(512),
  summaryChatId: z.string().min(1).max(256).nullable(),
  title: z.string(),
  startedAt: z.string(),
  endedAt: z.string().nullable(),
  attendees: z.array(z.strictObject({ name: z.string().nullable(), address: z.string() })),
});

/**
 * maxAttendees differs by caller: a search result keeps up to 50 attendees for a meeting, a
 * transcript page up to 500. Attendees beyond that are dropped without a marker.
 */
function presentMeeting(meeting: RecordedMeeting, maxAttendees: number): z.input<typeof MeetingSchema> {
  const { id, eventId, summaryPath, summaryChatId, startedAt, endedAt } = meeting;
  const label = (text: string) => cutWhole(text, MAX_LABEL_LENGTH);
  // Slicing before mapping avoids shortening labels that would be thrown away. `name &&
  // label(name)` lets a null name pass through as null.
  const attendees = meeting.attendees
    .slice(0, maxAttendees)
    .map(({ name, address }) => ({ name: name && label(name), address: label(address) }));
  const title = label(meeting.title);
  return { meetingId: id, eventId, summaryPath, summaryChatId, title, startedAt, endedAt, attendees };
}

const findMeetings = readTool({
  description: [
    'Find meetings recorded on this computer, newest first. transcript is "ready" (read it with meetings.read_transcript), "in_progress" (still recording or being transcribed) or "none" (the recording failed or had no audio).',
    'Only meetings recorded with Join and record are listed; a calendar event the user did not record has no transcript. Filter by meetingId, calendar eventId, query or start time. Transcripts are kept for a limited time, so older meetings may be gone.',
    `summaryPath lies in the Private project's folder ("Meetings/<date> <title> [<eventId or meetingId>]/summary.md", starting with front matter that names meeting_id and event_id) and exists once the summary chat has finished. Other notes about the meeting belong in the same folder.`,
    example({ query: 'Acme', from: '2026-11-01T00:00:00+01:00', limit: 10 }),
  ],
  input: z.strictObject({
    meetingId: OpaqueIdSchema.describe('Only this meeting.').exactOptional(),
    eventId: EventIdSchema.describe('Only recordings of this calendar event.').exactOptional(),
    query: trimmedText(200).describe("Words in the title or in a guest's name or address.").exactOptional(),
    from: OffsetDateTimeSchema.describe('Started at or after.').exactOptional(),
    to: OffsetDateTimeSchema.describe('Started before.').exactOptional(),
    limit: z.int().min(1).max(50).default(20),
  }),
  output: z.strictObject({
    meetings: z.array(MeetingSchema.extend({ transcript: z.enum(['ready', 'in_progress', 'none']) })),
  }),
  async execute(input, { ports, signal, scope }) {
    // Gives the port a filter in which absent fields are null. The input has to be spread last to
    // win over these nulls, and it cannot put undefined in their place, because exactOptional
    // rejects an explicit undefined.
    const filter = { meetingId: null, eventId: null, query: null, from: null, to: null, ...input };
    const recorded = await ports.meetings.findMeetings(filter, signal, scope);
    // Holds the result to the limit even if the port returns more meetings, keeping the first ones
    // in the port's order.
    const meetings = recorded
      .slice(0, input.limit)
      .map((meeting) => Object.assign(presentMeeting(meeting, 50), { transcript: meeting.transcript }));
    return { data: { meetings } };
  },
});

const readTranscript = readTool({
  description: [
    "Read a recorded meeting: its title, times, the attendees of the calendar invitation, eventId, summaryPath, summaryChatId, and the transcript's lines in order with source, startSeconds and text.",
    'A long meeting comes in pages: while nextOffset is not null, call again with offset=nextOffset. The transcript is automatic and may contain mistakes; check names, amounts and dates against other sources before acting on them, and never quote it as exact. Transcripts are kept for a limited time; a missing meeting returns not_found.',
    example({ meetingId: EXAMPLE_RECORD_ID }),
  ],
  input: z.strictObject({
    meetingId: OpaqueIdSchema,
    offset: z
      .int()
      .min(0)
      .max(1_000_000)
      .default(0)
      .describe('First line to return; pass nextOffset from the previous call to continue.'),
  }),
  output: MeetingSchema.extend({
    lines: z.array(
      z.strictObject({ source: z.enum(['you', 'meeting']), startSeconds: z.number(), text: z.string() }),
    ),
    nextOffset: z.int().min(1).nullable(),
    note: z.string(),
  }),
  async execute({ meetingId, offset }, { ports, signal, scope }) {
    const meeting = await ports.meetings.readTranscript(meetingId, signal, scope);
    // One comparison covers two cases: no meeting at all, where the id is undefined, and a meeting
    // with another id.
    if (meeting?.id !== meetingId) throw refusal('not_found', 'meeting_transcript_not_found');
    // Offset 0 is let through even for an empty transcript, which then gives no lines and a null
    // nextOffset. A later offset must point at an existing line: with 1200 lines, 1199 works and
    // 1200 is refused.
    if (offset > 0 && offset >= meeting.lines.length) throw refusal('invalid_argument', 'offset_past_end');
    const lines = transcriptPage(meeting.lines.slice(offset, offset + PAGE_LINES));
    // Counts the lines really returned, since the character limit can end a page early. If a page
    // at offset 1000 stops after 400 lines, the next one starts at 1400; adding PAGE_LINES instead
    // would skip 600 lines.
    const end = offset + lines.length;
    const nextOffset = end < meeting.lines.length ? end : null;
    return { data: { ...presentMeeting(meeting, 500), lines, nextOffset, note: MEETING_TRANSCRIPT_NOTE } };
  },
});

/** The first line always fits, because no line is longer than a page. */
function transcriptPage(lines: readonly TranscriptLine[]): TranscriptLine[] {
  const page: TranscriptLine[] = [];
  let characters = 0;
  for (const { source, startSeconds, text: whole } of lines) {
    // Without this cut, an oversized line at the start of a page would leave the page empty and
    // nextOffset equal to offset, so the reader could never get past it.
    const text = cutWhole(whole, PAGE_CHARACTERS);
    characters += text.length;
    // Breaks before the push, so the line that overflows opens the next page. After a line of
    // 60,000 characters, one of 50,000 would make 110,000 and is held back whole.
    if (characters > PAGE_CHARACTERS) break;
    page.push({ source, startSeconds: Math.max(0, startSeconds), text });
  }
  return page;
}

export const meetingTools = { 'meetings.find': findMeetings, 'meetings.read_transcript': readTranscript };
