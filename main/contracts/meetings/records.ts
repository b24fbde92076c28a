/*
 * Describes a stored meeting and the live state of a recording as strict parsers, and derives the
 * types from them, so that a type cannot differ from what is checked. Small readers for ids, times
 * and levels are combined into the two large ones. Values that fit come back as they were, and
 * others raise an error that names the part.
 */
import { nullable } from '../values/field-kit.ts';
import {
  boundedText,
  choice,
  invalid,
  listOf,
  strictRecord,
  strictVariants,
  wholeNumber,
} from '../values/strict-records.ts';

export const MEETING_STATUSES = [
  'recording',
  'paused',
  'transcribing',
  'transcribed',
  'summarizing',
  'summarized',
  'failed',
] as const;
export type MeetingStatus = (typeof MEETING_STATUSES)[number];

/** Why a recording cannot start on this computer now. */
export const MEETING_UNAVAILABLE_REASONS = [
  'system_audio_unsupported',
  'screen_recording_denied',
  'microphone_denied',
  'transcription_model_missing',
  'already_recording',
] as const;
export type MeetingUnavailableReason = (typeof MEETING_UNAVAILABLE_REASONS)[number];

/** The member's microphone, or what the computer plays. */
export const MEETING_SOURCES = ['you', 'meeting'] as const;
export type MeetingSource = (typeof MEETING_SOURCES)[number];

export const MAX_MEETING_ATTENDEES = 500;
export const MAX_ATTENDEE_TEXT_LENGTH = 512;

/**
 * From 1 to 512 characters; an empty id is refused. Event and summary chat ids follow the same
 * rule but may also be null.
 */
export const parseMeetingId = boundedText('id', 512, 1);
const optionalId = nullable(parseMeetingId);
const title = boundedText('title', 1024);

/**
 * Returns the original string, not a normalized date. Whatever Date.parse can read passes, so
 * callers should not count on one exact format.
 */
function parseTime(value: unknown): string {
  if (typeof value !== 'string' || value.length > 64 || Number.isNaN(Date.parse(value))) {
    throw invalid('timestamp');
  }
  return value;
}

export const parseMeetingRecord = strictRecord('meeting', {
  id: parseMeetingId,
  /** The calendar event that it belongs to. */
  eventId: optionalId,
  title,
  startedAt: parseTime,
  endedAt: nullable(parseTime),
  attendees: listOf(
    'attendees',
    MAX_MEETING_ATTENDEES,
    strictRecord('attendee', {
      name: nullable(boundedText('attendee name', MAX_ATTENDEE_TEXT_LENGTH)),
      address: boundedText('attendee address', MAX_ATTENDEE_TEXT_LENGTH),
    }),
  ),
  status: choice('status', MEETING_STATUSES),
  summarySessionId: optionalId,
  failure: nullable(boundedText('failure', 256)),
  /** Below the project's folder. */
  summaryPath: boundedText('summary path', 512),
});
export type MeetingRecord = ReturnType<typeof parseMeetingRecord>;

function parseLevel(value: unknown): number {
  // The range test is negated as a whole so that NaN fails too: each comparison with NaN is false,
  // while `value < 0 || value > 1` would let it through.
  if (typeof value !== 'number' || !(value >= 0 && value <= 1)) throw invalid('level');
  return value;
}

/**
 * Holds at most one entry, so a state that names both 'you' and 'meeting' is refused.
 */
const sources = listOf('missing sources', 1, choice('missing sources', MEETING_SOURCES));

/**
 * Used for the recording and the paused state alike; the two differ only in their kind.
 */
const recording = {
  meetingId: parseMeetingId,
  eventId: optionalId,
  /** The source that is not captured, if any. */
  missing: sources,
  /** The source that still starts while the other records. */
  waiting: sources,
  title,
  startedAt: parseTime,
  elapsedSeconds: wholeNumber('elapsed seconds'),
  levels: strictRecord('levels', { you: parseLevel, meeting: parseLevel }),
};

/**
 * The kind selects the fields that are allowed. Idle has none, so an idle state with a meetingId
 * is refused.
 */
export const parseRecordingState = strictVariants('recording state', {
  idle: {},
  recording,
  paused: recording,
});
export type RecordingState = ReturnType<typeof parseRecordingState>;
