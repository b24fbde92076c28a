/*
 * Checks the parsers of recording states, meeting records, join results and method calls, on both
 * sides. Two sample objects pass unchanged, and spread copies with one field altered show what is
 * refused. The last test separates two steps: checking a call and reading its input.
 */
import { expect, test } from 'vitest';
import { MEETING_METHODS, parseMeetingInvocation, parseMeetingJoinResult } from './methods.ts';
import { parseMeetingRecord, parseRecordingState } from './records.ts';

const startedAt = '2026-03-01T23:30:00.000Z';
/**
 * Valid as it stands, with a level at its upper bound of 1, so a refusal in the table below comes
 * from the altered field alone.
 */
const recording = {
  kind: 'paused',
  meetingId: 'm',
  eventId: null,
  missing: ['meeting'],
  waiting: [],
  title: '',
  startedAt,
  elapsedSeconds: 0,
  levels: { you: 0.05, meeting: 1 },
};
const meeting = {
  id: 'm',
  eventId: 'e',
  title: 'Review',
  startedAt,
  endedAt: null,
  attendees: [{ name: null, address: '' }],
  status: 'failed',
  summarySessionId: null,
  failure: 'no_audio',
  summaryPath: 'Meetings/2026-03-01 Review [e]/summary.md',
};

test('the states of a recording and its meeting pass as they came', () => {
  for (const state of [{ kind: 'idle' }, recording]) expect(parseRecordingState(state)).toEqual(state);
  expect(parseMeetingRecord(meeting)).toEqual(meeting);
  for (const result of [{ meetingId: 'm' }, { unavailable: 'microphone_denied' }]) {
    expect(parseMeetingJoinResult(result)).toEqual(result);
  }
});

// Each row holds a function instead of a value, so that the parser runs, and throws, inside the
// expectation.
test.each<[() => unknown, string]>([
  [() => parseRecordingState({ kind: 'idle', meetingId: 'm' }), 'Invalid recording state'],
  [() => parseRecordingState({ ...recording, missing: ['you', 'meeting'] }), 'Invalid missing sources'],
  [() => parseRecordingState({ ...recording, levels: { you: 1.2, meeting: 0 } }), 'Invalid level'],
  [() => parseMeetingJoinResult({ meetingId: 'm', unavailable: 'x' }), 'Invalid join result'],
  [() => parseMeetingInvocation({ method: 'pause', input: {} }), 'Expected no result'],
  [() => parseMeetingInvocation({ method: 'list', input: { limit: 201 } }), 'Invalid limit'],
  [
    () => parseMeetingInvocation({ method: 'rename', input: { meetingId: 'm', title: '  ' } }),
    'Invalid title',
  ],
  [() => parseMeetingInvocation({ method: 'constructor', input: null }), 'Unknown meetings operation'],
])('what does not fit is refused: %#', (read, message) => {
  expect(read).toThrow(new TypeError(message));
});

// The checked call keeps the input as it was sent, with ' Review ' untrimmed. The method's own
// input parser gives 'Review', so whoever carries out the call has to run that parser.
test('whoever carries out a call gets its input in good form', () => {
  const input = { meetingId: 'm', title: ' Review ' };
  expect(parseMeetingInvocation({ method: 'rename', input })).toEqual({ method: 'rename', input });
  expect(MEETING_METHODS.rename.input(input)).toEqual({ meetingId: 'm', title: 'Review' });
});
