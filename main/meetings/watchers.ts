import type { RecordingState } from '../contracts/meetings/records.ts';
import { createMeetingCallWatcher, type CallWatcherOptions } from './recording/call-watcher.ts';
import type { MicrophoneUsers } from './recording/microphone-users.ts';
import { createMeetingSleepGuard, type SleepGuardOptions } from './recording/sleep-guard.ts';

export { createPackagedMicrophoneUsers, type MicrophoneUsers } from './recording/microphone-users.ts';

interface WatcherOptions
  extends Pick<SleepGuardOptions, 'power' | 'now' | 'diagnostics'>, Pick<CallWatcherOptions, 'scheduler'> {
  readonly service: SleepGuardOptions['recording'] & CallWatcherOptions['recording'];
  /** Only a packaged build has the monitor. */
  readonly microphoneUsers?: MicrophoneUsers | undefined;
}

/** Keeps a recording in step with what happens around it: the computer's sleep and the end of the call. */
export function watchRecording({ service: recording, microphoneUsers: users, ...shared }: WatcherOptions) {
  const sleep = createMeetingSleepGuard({ ...shared, recording });
  const call = users && createMeetingCallWatcher({ ...shared, recording, users });
  return {
    update(state: RecordingState): void {
      sleep.update(state);
      call?.update(state);
    },
    dispose(): void {
      sleep.dispose();
      call?.dispose();
    },
  };
}
