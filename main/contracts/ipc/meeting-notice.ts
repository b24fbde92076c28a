import { MEETING_UNAVAILABLE_REASONS } from '../meetings/records.ts';
import { isPlainRecord } from '../values/records.ts';
import { choice, strictRecord } from '../values/strict-records.ts';

export const RECORDING_ERROR_CODES = ['no_video_link', 'capture_failed', 'event_not_found'] as const;

const readUnavailable = strictRecord('notice', {
  kind: choice('notice', ['unavailable']),
  reason: choice('reason', MEETING_UNAVAILABLE_REASONS),
});
const readFailed = strictRecord('notice', {
  kind: (): 'failed' => 'failed',
  code: choice('code', [...RECORDING_ERROR_CODES, 'broken_off']),
});
export type MeetingNotice = ReturnType<typeof readUnavailable> | ReturnType<typeof readFailed>;

/** Why a recording did not start that the member had asked for outside the window, or that one has stopped by itself. */
export function parseMeetingNotice(value: unknown): MeetingNotice {
  return isPlainRecord(value) && value.kind === 'unavailable' ? readUnavailable(value) : readFailed(value);
}
