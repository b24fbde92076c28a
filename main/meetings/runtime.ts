/*
 * Wires the meetings service to its store, settings, reminders, recording watchers and capture
 * page, and starts it. Each recording state from the service goes to the page watch, the watchers,
 * the reminders and the caller, in that order. Changes of settings, scope or calendar lead to the
 * reminders instead. The service and the reminders need each other, so each reaches the other
 * through a function that is called later. `dispose` takes everything down again, also when the
 * start fails.
 */
import path from 'node:path';
import type { RecordingState } from '../contracts/meetings/records.ts';
import type { MailCalendarChange } from '../contracts/mail/notices.ts';
import type { Source } from '../contracts/values/listeners.ts';
import { timestamp } from '../support/clock.ts';
import type { Page } from '../../platform/ports.ts';
import { DAY_MS } from '../contracts/values/wall-time.ts';
import {
  createWindowMeetingCapturePort,
  onCaptureLost,
  registerMeetingCaptureIpc,
} from './recording/capture-channels.ts';
import { createMeetingReminders, type ReminderOptions } from './reminders.ts';
import { MeetingsService } from './service.ts';
import type { MeetingsServiceOptions } from './service/options.ts';
import { followMeetingSettings, type SettingsFollowerOptions } from './service/settings-follower.ts';
import { MeetingsStore } from './store/meetings-store.ts';
import { createVoiceControllerMeetingTranscriber } from './transcription/voice-transcriber.ts';
import type { LocalVoiceController } from '../voice/controller.ts';
import { watchRecording, type MicrophoneUsers } from './watchers.ts';

export { runMeetingInvocation } from './service/invocation.ts';

export type MeetingsRuntimeOptions = SettingsFollowerOptions &
  Omit<ReminderOptions, 'service' | 'settings'> &
  Pick<
    MeetingsServiceOptions,
    'availability' | 'openExternal' | 'onTranscribed' | 'startSummary' | 'onPermissionNeeded' | 'quitSignal'
  > & {
    readonly userDataPath: string;
    /** The product window's page, which captures the audio. */
    readonly page: () => Page | null;
    /** Opens the window if there is none, and waits for its page. Never rejects. */
    readonly openPage: () => Promise<void>;
    readonly voiceController: LocalVoiceController;
    readonly microphoneUsers: MicrophoneUsers | undefined;
    readonly subscribeCalendarChanges: Source<MailCalendarChange>;
    readonly onRecordingState: (state: RecordingState) => void;
    readonly onListChange: () => void;
  };

export interface MeetingsRuntime {
  readonly service: MeetingsService;
  dispose(): Promise<void>;
}

/** Opens the store, picks up what the last run left, and plans the reminders. Rejects when the store cannot be opened. */
export async function startMeetingsRuntime(options: MeetingsRuntimeOptions): Promise<MeetingsRuntime> {
  const { desktop, diagnostics, now, page, scheduler, userDataPath } = options;
  const store = await MeetingsStore.open(userDataPath, () => diagnostics.record('meetings-store-damaged'));
  // The callback uses `reminders` and the retention timer, which are declared further down, so it
  // must not be called before this function has reached them.
  const settings = followMeetingSettings(options, (cause) => {
    // Also after a failed load: a change of member has dropped what was planned.
    reminders.replan();
    // Not when saved: a slip of the hand in the settings can still be taken back.
    if (cause === 'loaded') runRetention();
  });
  const service: MeetingsService = new MeetingsService({
    ...options,
    store,
    audioRoot: path.join(userDataPath, 'meetings', 'audio'),
    microphoneId: () => settings.current().microphoneId,
    // Null as long as the settings of that very scope are not loaded; the current settings are not
    // used in their place.
    keepDays: (scope) => settings.loadedFor(scope)?.keepDays ?? null,
    async findEvent(eventId) {
      // Looks a day to either side of now. An event outside that range, or one that is gone, gives
      // null.
      const from = timestamp(() => now() - DAY_MS);
      const to = timestamp(() => now() + DAY_MS);
      return (await options.upcomingEvents(from, to)).find(({ id }) => id === eventId) ?? null;
    },
    capture: createWindowMeetingCapturePort(page, options.openPage),
    transcriber: createVoiceControllerMeetingTranscriber({ controller: options.voiceController, scheduler }),
    showRecording: () => reminders.showRecording(),
    onQuiet: (quiet, stopsAtMs) => reminders.setQuiet(quiet, stopsAtMs),
    onBrokenOff: () => options.onNotice({ kind: 'failed', code: 'broken_off' }),
  });
  const reminders = createMeetingReminders({
    ...options,
    settings: settings.current,
    service: () => service,
  });
  const watchers = watchRecording({ ...options, service, power: desktop.power });

  let cancelRetention: (() => void) | undefined;
  // Runs once a day and again whenever settings are loaded. Cancelling first keeps it to one
  // pending timer.
  function runRetention(): void {
    cancelRetention?.();
    // Scheduled before the work, so a run that throws does not end the daily cycle.
    cancelRetention = scheduler.schedule(DAY_MS, runRetention);
    try {
      service.runRetention();
    } catch {
      diagnostics.record('meeting-retention-failed');
    }
  }

  let stopWatchingPage: (() => void) | null = null;
  // Watches the capturing page for as long as a recording lasts, so that the service hears when
  // the capture is lost.
  function stopWithPage(state: RecordingState): void {
    if (state.kind === 'idle') {
      stopWatchingPage?.();
      stopWatchingPage = null;
      return;
    }
    const capturing = page();
    // States arrive many times during a recording, and `??=` keeps the first watch. If there was
    // no page yet, the value stays null and the next state tries again.
    stopWatchingPage ??= capturing && onCaptureLost(capturing, () => service.captureLost());
  }

  // The first entry looks up the variable when it runs, since the watch comes and goes with each
  // recording.
  const removers = [
    () => stopWatchingPage?.(),
    registerMeetingCaptureIpc({ channels: desktop.channels, page, service, diagnostics }),
    service.onStateChange((state) => {
      stopWithPage(state);
      watchers.update(state);
      reminders.setRecording(state);
      options.onRecordingState(state);
    }),
    service.onMeetingsChanged(options.onListChange),
    options.subscribeScope(() => reminders.scopeChanged()),
    options.subscribeCalendarChanges(({ scope }) => {
      // Other scopes of the notice do not touch the plan.
      if (scope === 'calendar') reminders.replan();
    }),
  ];
  // Listeners go first, so states sent while the service shuts down no longer reach the disposed
  // watchers and reminders. The store closes last, after the service has finished with it.
  async function dispose(): Promise<void> {
    cancelRetention?.();
    for (const remove of removers) remove();
    watchers.dispose();
    settings.dispose();
    reminders.dispose();
    await service.dispose();
    store.close();
  }

  try {
    // Called once the listeners are attached, so that states reported during the start reach them.
    await service.start();
  } catch (error) {
    // Releases the store, the listeners and the settings follower before the error is passed on,
    // since the caller gets no `dispose` to call.
    await dispose();
    throw error;
  }
  runRetention();
  reminders.replan();
  return { service, dispose };
}
