import type { CalendarEvent } from '../../contracts/mail/calendar.ts';
import type { MeetingRecord, MeetingSource } from '../../contracts/meetings/records.ts';
import type { Clock } from '../../support/clock.ts';
import type { Scheduler } from '../../support/deadline.ts';
import type { MeetingDiagnostics } from '../diagnostics.ts';
import type { MeetingAudioSink } from '../recording/audio-files.ts';
import type { MeetingCapturePort } from '../recording/capture-channels.ts';
import type { MeetingScope } from '../store/meeting.ts';
import type { MeetingsStore } from '../store/meetings-store.ts';
import type { MeetingBatchTranscriber } from '../transcription/types.ts';

export type MeetingPermission = 'microphone_denied' | 'screen_recording_denied';
export type MeetingEvent = Pick<CalendarEvent, 'id' | 'title' | 'endsAt' | 'allDay' | 'videoUrl'> &
  Pick<MeetingRecord, 'attendees'>;

interface MeetingAvailability {
  readonly systemAudioSupported: boolean;
  /** The system's own words; only "denied" and "restricted" block. */
  microphoneStatus(): string;
  screenRecordingStatus(): string;
  modelReady(): Promise<boolean>;
  /** Downloads the speech model, and returns whether it is ready. */
  ensureModel(): Promise<boolean>;
}

export interface MeetingsServiceOptions {
  readonly store: MeetingsStore;
  readonly audioRoot: string;
  readonly now: Clock;
  readonly scheduler: Scheduler;
  /** Null while nobody is signed in. */
  readonly scope: () => MeetingScope | null;
  readonly microphoneId: () => string | null;
  /** The scope's own choice; null unless its settings were really loaded. */
  readonly keepDays: (scope: MeetingScope) => number | null;
  readonly findEvent: (eventId: string) => Promise<MeetingEvent | null>;
  readonly availability: MeetingAvailability;
  readonly openExternal: (url: string) => Promise<void>;
  readonly capture: MeetingCapturePort;
  readonly transcriber: MeetingBatchTranscriber;
  readonly onTranscribed: (meeting: MeetingRecord) => Promise<unknown>;
  /** Returns whether the summary chat started. */
  readonly startSummary: (meeting: MeetingRecord) => Promise<boolean>;
  readonly showRecording: () => void;
  readonly onQuiet: (quiet: boolean, stopsAtMs: number | null) => void;
  /** The recording had to stop in the middle of the meeting. */
  readonly onBrokenOff: () => void;
  readonly onPermissionNeeded: (reason: MeetingPermission) => void;
  readonly openSink?: (
    audioRoot: string,
    meetingId: string,
    source: MeetingSource,
  ) => Promise<MeetingAudioSink>;
  readonly diagnostics: MeetingDiagnostics;
  /** Fires when the application begins to quit; the transcriber takes no work from then on. */
  readonly quitSignal: AbortSignal;
}
