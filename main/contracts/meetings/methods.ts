/*
 * Defines the calls that can be made to the meeting recorder as one table, with a parser for the
 * input and one for the result of each method. The call types and the invocation parser are both
 * derived from that table, so a new entry extends them too. Shapes of meetings and recording
 * states come from the records module, while join results and titles are read here.
 */
import { methodCall, parseNoResult, type MethodCall } from '../values/method-tables.ts';
import { isPlainRecord } from '../values/records.ts';
import { boundedText, choice, invalid, listOf, strictRecord, wholeNumber } from '../values/strict-records.ts';
import {
  MEETING_UNAVAILABLE_REASONS,
  parseMeetingId,
  parseMeetingRecord,
  parseRecordingState,
} from './records.ts';

/**
 * Bounds the limit that a caller may ask for as well as the length of the lists that come back, so
 * the two cannot drift apart.
 */
export const MAX_LISTED_MEETINGS = 200;
export const MAX_MEETING_TITLE_LENGTH = 200;

const readJoined = strictRecord('join result', { meetingId: parseMeetingId });
const readUnavailable = strictRecord('join result', {
  unavailable: choice('reason', MEETING_UNAVAILABLE_REASONS),
});
export type MeetingJoinResult = ReturnType<typeof readJoined> | ReturnType<typeof readUnavailable>;

/** The meeting that is now recorded, or why there is none. */
export function parseMeetingJoinResult(value: unknown): MeetingJoinResult {
  // The presence of meetingId picks the reader. A value with both keys goes to the first one,
  // which refuses the extra key, and a value that is no record fails in the second.
  return isPlainRecord(value) && 'meetingId' in value ? readJoined(value) : readUnavailable(value);
}

const readTitle = boundedText('title', MAX_MEETING_TITLE_LENGTH);

/**
 * The length is checked before trimming, so surrounding spaces count towards the 200. A title of
 * spaces alone is refused here, whereas recordNow uses readTitle directly and accepts an empty
 * one.
 */
function parseNewTitle(value: unknown): string {
  const title = readTitle(value).trim();
  if (title === '') throw invalid('title');
  return title;
}

function oneMeeting(what: string) {
  return strictRecord(what, { meetingId: parseMeetingId });
}

/**
 * Shared by the methods that neither take nor return anything.
 */
const command = { input: parseNoResult, result: parseNoResult };

/** Everything that the window asks of the meeting recorder. */
export const MEETING_METHODS = {
  joinAndRecord: { input: strictRecord('join', { eventId: parseMeetingId }), result: parseMeetingJoinResult },
  recordNow: { input: strictRecord('record now', { title: readTitle }), result: parseMeetingJoinResult },
  pause: command,
  resume: command,
  stop: command,
  showRecording: command,
  rename: {
    input: strictRecord('rename', { meetingId: parseMeetingId, title: parseNewTitle }),
    result: parseNoResult,
  },
  writeSummary: { input: oneMeeting('write summary'), result: parseNoResult },
  transcribingNow: {
    input: parseNoResult,
    result: listOf('meeting ids', MAX_LISTED_MEETINGS, parseMeetingId),
  },
  retryTranscription: { input: oneMeeting('retry transcription'), result: parseNoResult },
  state: { input: parseNoResult, result: parseRecordingState },
  list: {
    input: strictRecord('list', { limit: wholeNumber('limit', 1, MAX_LISTED_MEETINGS) }),
    result: listOf('meetings', MAX_LISTED_MEETINGS, parseMeetingRecord),
  },
  deleteAll: { input: parseNoResult, result: strictRecord('deleted', { deleted: wholeNumber('deleted') }) },
  storageSummary: {
    input: parseNoResult,
    result: strictRecord('storage', { meetings: wholeNumber('meetings'), bytes: wholeNumber('bytes') }),
  },
} as const;

export type MeetingMethods = typeof MEETING_METHODS;
export type MeetingInvocation = MethodCall<MeetingMethods>;

/**
 * Names are looked up as methods of the table only: 'constructor', which plain objects inherit, is
 * refused as an unknown operation.
 */
export const parseMeetingInvocation = methodCall(MEETING_METHODS, {
  request: 'meetings request',
  service: 'meetings',
});
