/** Why a meeting is not being recorded. */
export class MeetingRecordingError extends Error {
  override readonly name = 'MeetingRecordingError';
  readonly code: 'no_video_link' | 'capture_failed' | 'event_not_found';

  constructor(code: MeetingRecordingError['code'], options?: ErrorOptions) {
    super(`Meeting recording failed: ${code}`, options);
    this.code = code;
  }
}
