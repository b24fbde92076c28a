/*
 * Turns the coming and going of microphone holders into `callEnded` and `callResumed` for the
 * running recording. `update` takes each recording state and keeps at most one watch, tied to the
 * meeting id, so pausing the same meeting leaves its watch running. Within a watch, holder lists
 * go to `held` or `released`, which share the ids seen so far, the pending confirmation and the
 * `ended` flag.
 */
import type { RecordingState } from '../../contracts/meetings/records.ts';
import type { Scheduler } from '../../support/deadline.ts';
import type { MeetingDiagnostics } from '../diagnostics.ts';
import type { MicrophoneUser, MicrophoneUsers } from './microphone-users.ts';

/** Call applications let go of the microphone for a moment when the device changes. */
const MEETING_CALL_RELEASE_CONFIRM_MS = 5000;
const MAX_LABEL_LENGTH = 200;

export interface CallWatcherOptions {
  readonly users: MicrophoneUsers;
  readonly recording: { callEnded(): void; callResumed(): void };
  readonly scheduler: Scheduler;
  readonly diagnostics: MeetingDiagnostics;
}

/** Tells the recording that the call has ended, once every application that held the microphone has let go of it. */
export function createMeetingCallWatcher(options: CallWatcherOptions) {
  let watch: { readonly meetingId: string; readonly stop: () => void } | null = null;
  const dispose = () => {
    watch?.stop();
    watch = null;
  };
  return {
    update(state: RecordingState): void {
      if (state.kind !== 'idle' && state.meetingId === watch?.meetingId) return;
      dispose();
      if (state.kind !== 'idle') watch = { meetingId: state.meetingId, stop: watchCall(options) };
    },
    dispose,
  };
}

function watchCall({ users, recording, scheduler, diagnostics }: CallWatcherOptions): () => void {
  const heldBy = new Set<string>();
  let confirmation: (() => void) | null = null;
  let ended = false;
  const cancelConfirmation = () => {
    confirmation?.();
    confirmation = null;
  };
  const held = (holders: readonly MicrophoneUser[]) => {
    for (const { id } of holders) {
      // Ids stay in the set for the whole watch, so an application is logged once however often it
      // comes back.
      if (!heldBy.has(id)) diagnostics.record('meeting-call-app-holds-microphone', { app: appLabel(id) });
      heldBy.add(id);
    }
    cancelConfirmation();
    if (!ended) return;
    ended = false;
    diagnostics.record('meeting-call-resumed');
    recording.callResumed();
  };
  const released = () => {
    // An empty list means nothing until somebody has held the microphone, so a recording without a
    // call is not ended from here.
    if (heldBy.size === 0 || ended) return;
    // Further empty lists keep the first timer: reports at 0 s and 3 s still confirm at 5 s.
    confirmation ??= scheduler.schedule(MEETING_CALL_RELEASE_CONFIRM_MS, () => {
      confirmation = null;
      ended = true;
      diagnostics.record('meeting-call-ended-microphone-released');
      recording.callEnded();
    });
  };
  const stop = users.watch({
    onUsers: (holders) => (holders.length > 0 ? held(holders) : released()),
    onEnd(reason) {
      // Without reports a return of the holder would go unseen, so a pending release must not be
      // confirmed.
      cancelConfirmation();
      diagnostics.record(`meeting-call-watch-${reason}`);
    },
  });
  return () => {
    cancelConfirmation();
    stop();
  };
}

/** A program's full path would put the member's user name into the log. */
function appLabel(id: string): string {
  return (id.split(/[/\\]/).at(-1) ?? '').slice(0, MAX_LABEL_LENGTH);
}
