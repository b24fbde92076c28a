// What agents and checks see of recorded meetings.
import type { CheckedMeeting } from '../../automations/scripts.ts';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { MeetingRecord, MeetingStatus } from '../../contracts/meetings/records.ts';
import { refusal } from '../../product-tools/errors.ts';
import type { MeetingsPort, RecordedMeeting } from '../../product-tools/ports.ts';
import type { MeetingsService } from '../service.ts';
import type { TranscriptLine } from '../store/meeting.ts';
import { afterMeetingTriggerData } from './automations.ts';

/**
 * An `in_progress` status makes a transcript read throw, `ready` lets it through, and `none` lets
 * it through only when some lines are stored. The `satisfies` clause turns a new meeting status
 * without an entry here into a type error.
 */
const TRANSCRIPT_STATE = {
  recording: 'in_progress',
  paused: 'in_progress',
  transcribing: 'in_progress',
  transcribed: 'ready',
  summarizing: 'ready',
  summarized: 'ready',
  failed: 'none',
} as const satisfies Record<MeetingStatus, string>;

/** Null while the meetings runtime is not up. */
export type MeetingReads = () => Pick<MeetingsService, 'findMeetings' | 'meeting' | 'readTranscript'> | null;

/** The meetings that one member recorded in one organization. */
export function meetingTranscriptPort(service: MeetingReads, scope: LocalDataScope): MeetingsPort {
  // Both reads look the service up at call time, so a port made before the runtime is up starts
  // answering once it is.
  return {
    async findMeetings(filter, signal) {
      signal.throwIfAborted();
      // The store compares times as text, and an agent may give any offset.
      const [from = null, to = null] = [filter.from, filter.to].map(
        (time) => time && new Date(time).toISOString(),
      );
      // Without a service the agent gets an empty list, not an error.
      return (service()?.findMeetings(scope, { ...filter, from, to }) ?? []).map((meeting) =>
        Object.assign(presentMeeting(meeting), { transcript: TRANSCRIPT_STATE[meeting.status] }),
      );
    },
    async readTranscript(meetingId, signal) {
      signal.throwIfAborted();
      const stored = readTranscript(service, scope, meetingId);
      return stored ? { ...presentMeeting(stored.meeting), lines: stored.lines } : undefined;
    },
  };
}

/** A meeting as an after-meeting check gets it. */
export function checkedMeeting(
  service: MeetingReads,
  scope: LocalDataScope,
  meetingId: string,
): CheckedMeeting | null {
  // The lines are read here, once. A transcript that is still in progress therefore throws from
  // this call and not from `transcript()`, which hands back the same lines each time.
  const stored = readTranscript(service, scope, meetingId);
  return stored && { details: afterMeetingTriggerData(stored.meeting), transcript: async () => stored.lines };
}

function readTranscript(service: MeetingReads, scope: LocalDataScope, meetingId: string) {
  const meeting = service()?.meeting(scope, meetingId);
  if (!meeting) return null;
  const state = TRANSCRIPT_STATE[meeting.status];
  // This is thrown rather than returned as null, so that a caller can tell "not yet" from "no such
  // meeting".
  if (state === 'in_progress') throw refusal('failed_precondition', 'meeting_transcript_not_ready');
  const lines = service()?.readTranscript(scope, meetingId) ?? [];
  // A failed meeting keeps whatever lines it has; only one without any counts as absent. A ready
  // meeting without lines gives an empty list instead.
  return state === 'none' && lines.length === 0 ? null : { meeting, lines: presentLines(lines) };
}

function presentMeeting(meeting: MeetingRecord): RecordedMeeting {
  const { id, eventId, summaryPath, summarySessionId: summaryChatId, title, startedAt, endedAt } = meeting;
  // Attendees are rebuilt with two fields, so anything else stored on them does not reach the
  // agent.
  const attendees = meeting.attendees.map(({ name, address }) => ({ name, address }));
  return { id, eventId, summaryPath, summaryChatId, title, startedAt, endedAt, attendees };
}

/**
 * Sorting comes before rounding, so lines that round to the same tenth keep their true order. A
 * start of 12.36 becomes 123.6, then 124, then 12.4; a negative start becomes 0.
 */
function presentLines(lines: readonly TranscriptLine[]) {
  return lines
    .filter(({ text }) => text.trim() !== '')
    .toSorted((left, right) => left.startSeconds - right.startSeconds)
    .map(({ source, startSeconds, text }) => ({
      source,
      startSeconds: Math.max(0, Math.round(startSeconds * 10) / 10),
      text: text.trim(),
    }));
}
