import type { RecordingState } from '../../contracts/meetings/records.ts';
import type { PowerPort } from '../../../platform/ports.ts';
import type { MeetingDiagnostics } from '../diagnostics.ts';

export interface SleepGuardOptions {
  readonly power: Pick<PowerPort, 'on' | 'preventSleep'>;
  readonly recording: { currentState(): RecordingState; pause(): Promise<void>; resume(): Promise<void> };
  readonly diagnostics: MeetingDiagnostics;
}

/** Keeps the computer awake during a recording, and pauses the recording when it sleeps all the same. */
export function createMeetingSleepGuard({ power, recording, diagnostics }: SleepGuardOptions) {
  let release: (() => void) | null = null;
  let pausedForSleep = false;
  const allowSleep = () => {
    release?.();
    release = null;
    pausedForSleep = false;
  };
  const subscriptions = [
    power.on('suspend', () => {
      if (recording.currentState().kind !== 'recording') return;
      pausedForSleep = true;
      diagnostics.record('meeting-recording-paused-for-sleep');
      recording.pause().catch(() => diagnostics.record('meeting-recording-sleep-pause-failed'));
    }),
    power.on('resume', () => {
      if (!pausedForSleep) return;
      pausedForSleep = false;
      if (recording.currentState().kind !== 'paused') return;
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
