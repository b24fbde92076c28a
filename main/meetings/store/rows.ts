/*
 * Turns database rows into meetings, transcript lines and batches, and lines back into JSON.
 * Columns are read strictly, so one of the wrong type fails the whole row, while entries inside a
 * JSON column are checked one by one and bad ones dropped.
 */
import { z } from 'zod';
import { meetingSummaryPath } from '../../contracts/meetings/folder-path.ts';
import { MEETING_SOURCES, MEETING_STATUSES } from '../../contracts/meetings/records.ts';
import {
  expectNullableSqliteString,
  expectSqliteNumber,
  expectSqliteString,
  type SqliteRow,
} from '../../local-data/sqlite.ts';
import { BATCH_OUTCOMES, type Meeting, type TranscriptionBatch, type TranscriptLine } from './meeting.ts';

/**
 * A name of the wrong type becomes null, but without a text address the attendee is dropped: a
 * name of 7 beside a good address is kept as a nameless attendee.
 */
const AttendeeSchema = z.object({ name: z.string().nullable().catch(null), address: z.string() });
const LineSchema = z.object({
  source: z.enum(MEETING_SOURCES),
  startSeconds: z.number(),
  endSeconds: z.number(),
  text: z.string(),
});

/** One damaged entry must not hide the rest of a meeting. */
function validEntries<Entry>(json: string, schema: z.ZodType<Entry>): Entry[] {
  // Text that isn't JSON would throw here. The `json_valid` checks on the tables keep it out of
  // these columns.
  const entries: unknown = JSON.parse(json);
  if (!Array.isArray(entries)) return [];
  return entries.flatMap((entry) => schema.safeParse(entry).data ?? []);
}

export function toMeeting(row: SqliteRow): Meeting {
  const status = MEETING_STATUSES.find((known) => known === row['status']);
  // Unlike a bad entry, an unknown status fails the read, and with it any list that contains the
  // row.
  if (status === undefined) throw new TypeError('Unknown meeting status');
  // A scope needs both ids. A row with just one of them reads as having no scope.
  const accountId = expectNullableSqliteString(row, 'account_id');
  const organizationId = expectNullableSqliteString(row, 'organization_id');
  // Gathered first because the fallback summary path for older rows is built from these same
  // fields.
  const named = {
    id: expectSqliteString(row, 'id'),
    eventId: expectNullableSqliteString(row, 'event_id'),
    title: expectSqliteString(row, 'title'),
    startedAt: expectSqliteString(row, 'started_at'),
  };
  return {
    ...named,
    endedAt: expectNullableSqliteString(row, 'ended_at'),
    scheduledEndAt: expectNullableSqliteString(row, 'scheduled_end_at'),
    attendees: validEntries(expectSqliteString(row, 'attendees_json'), AttendeeSchema),
    status,
    summarySessionId: expectNullableSqliteString(row, 'summary_session_id'),
    failure: expectNullableSqliteString(row, 'failure'),
    // Before the path was stored, summaries were filed under the UTC day.
    summaryPath: expectNullableSqliteString(row, 'summary_path') ?? meetingSummaryPath(named, 'UTC'),
    scope: accountId === null || organizationId === null ? null : { accountId, organizationId },
    transcriptionStalls: expectSqliteNumber(row, 'transcription_stalls'),
  };
}

export function parseLines(row: SqliteRow): TranscriptLine[] {
  return validEntries(expectSqliteString(row, 'lines_json'), LineSchema);
}

/**
 * The key list fixes the order of the fields and leaves out any others, so the stored text and its
 * measured size depend on these four alone.
 */
export function linesJson(lines: readonly TranscriptLine[]): string {
  return JSON.stringify(lines, ['source', 'startSeconds', 'endSeconds', 'text']);
}

export function toBatch(row: SqliteRow): TranscriptionBatch | null {
  const source = MEETING_SOURCES.find((known) => known === row['source']);
  const outcome = BATCH_OUTCOMES.find((known) => known === row['outcome']);
  // Null lets the caller leave out one unreadable batch and still use the others.
  if (source === undefined || outcome === undefined) return null;
  return { source, index: expectSqliteNumber(row, 'batch_index'), outcome, lines: parseLines(row) };
}
