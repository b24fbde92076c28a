import type { RecordingState } from '../../contracts/meetings/records.ts';
import type { PowerPort } from '../../../platform/ports.ts';
import type { Clock } from '../../support/clock.ts';
import type { MeetingDiagnostics } from '../diagnostics.ts';

/** After a longer sleep the meeting is most likely over, and the microphone must not come on by itself. */
const MEETING_LONG_SLEEP_MS = 300_000;

export interface SleepGuardOptions {
  readonly power: Pick<PowerPort, 'on' | 'preventSleep'>;
  readonly recording: {
    currentState(): RecordingState;
    pause(): Promise<void>;
    resume(): Promise<void>;
    showRecording(): void;
  };
  readonly now: Clock;
  readonly diagnostics: MeetingDiagnostics;
}

/** Keeps the computer awake during a recording, and pauses the recording when it sleeps all the same. */
export function createMeetingSleepGuard({ power, recording, now, diagnostics }: SleepGuardOptions) {
  let release: (() => void) | null = null;
  let pausedForSleepAt: number | null = null;
  const allowSleep = () => {
    release?.();
    release = null;
    pausedForSleepAt = null;
  };
  const subscriptions = [
    power.on('suspend', () => {
      if (recording.currentState().kind !== 'recording') return;
      pausedForSleepAt = now();
      diagnostics.record('meeting-recording-paused-for-sleep');
      recording.pause().catch(() => diagnostics.record('meeting-recording-sleep-pause-failed'));
    }),
    power.on('resume', () => {
      if (pausedForSleepAt === null) return;
      const sleptMs = now() - pausedForSleepAt;
      pausedForSleepAt = null;
      if (recording.currentState().kind !== 'paused') return;
      // The card offers to go on or to stop.
      if (sleptMs > MEETING_LONG_SLEEP_MS) return recording.showRecording();
      diagnostics.record('meeting-recording-resumed-after-sleep');
      recording.resume().catch(() => diagnostics.record('meeting-recording-sleep-resume-failed'));
    }),
  ];
  return {
    update(state: RecordingState): void {
      if (state.kind === 'idle') allowSleep();
      else release ??= power.preventSleep();
    },
    dispose(): void {
      for (const unsubscribe of subscriptions) unsubscribe();
      allowSleep();
    },
  };
}
