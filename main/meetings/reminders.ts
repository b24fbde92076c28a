import { scopesEqual, type LocalDataScope } from '../contracts/cloud/local-data.ts';
import type { MeetingNotice } from '../contracts/ipc/meeting-notice.ts';
import type { CalendarEvent } from '../contracts/mail/calendar.ts';
import { safeMeetingUrl } from '../contracts/meetings/links.ts';
import { MeetingRecordingError } from '../contracts/meetings/recording-error.ts';
import type { Platform } from '../../platform/ports.ts';
import { MeetingReminderCard, type CardOptions } from './reminders/card.ts';
import { MeetingReminderScheduler, type ReminderSchedulerOptions } from './reminders/scheduler.ts';
import type { MeetingsService } from './service.ts';

export interface ReminderOptions
  extends Omit<ReminderSchedulerOptions, 'show'>, Pick<CardOptions, 'bridgeScriptPath' | 'locale' | 'text'> {
  readonly desktop: CardOptions['desktop'] & Pick<Platform, 'power'>;
  readonly scope: () => LocalDataScope | null;
  readonly service: () => Pick<
    MeetingsService,
    | 'unavailableReason'
    | 'join'
    | 'joinAndRecord'
    | 'recordEvent'
    | 'recordNow'
    | 'pause'
    | 'resume'
    | 'stop'
    | 'keepRecording'
  >;
  /** Tells the product window why a recording that was asked for on the card did not start. */
  readonly onNotice: (notice: MeetingNotice) => void;
}

export type MeetingReminders = ReturnType<typeof createMeetingReminders>;

/** The reminders of the member's calendar, and the card that shows them and the running recording. */
export function createMeetingReminders(options: ReminderOptions) {
  const { service, settings } = options;
  const scheduler = new MeetingReminderScheduler({ ...options, show: (reminder) => card.show(reminder) });
  const card: MeetingReminderCard = new MeetingReminderCard({
    ...options,
    remindToTellGuests: () => settings().remindToTellGuests,
    canRecord: async () => !service().unavailableReason(),
    snooze: (reminder) => scheduler.snooze(reminder),
    join: ({ event }) => service().join(event.id),
    record: ({ event }, action) => record(options, event, action === 'join_and_record'),
    onRecordingAction: async (action) => service()[action === 'keep' ? 'keepRecording' : action](),
  });
  const replan = () => void scheduler.replan();
  // Timers stand still while the computer sleeps.
  const stopWaking = options.desktop.power.on('resume', replan);
  let scope = options.scope();
  return {
    replan,
    /** Titles and guests of one member's meetings are not for the next one to see. */
    scopeChanged(): void {
      const before = scope;
      scope = options.scope();
      if (scopesEqual(before, scope)) return;
      scheduler.reset();
      card.dropReminders();
    },
    setRecording: card.setRecording.bind(card),
    setQuiet: card.setQuiet.bind(card),
    showRecording: card.showRecording.bind(card),
    dispose(): void {
      stopWaking();
      scheduler.dispose();
      card.dispose();
    },
  };
}

/** Returns null when the recording has started, otherwise the card's notice. */
async function record(options: ReminderOptions, { id, title, videoUrl }: CalendarEvent, join: boolean) {
  const { service, onNotice, text, desktop } = options;
  try {
    // The service takes only events with a video link.
    const result = await (safeMeetingUrl(videoUrl) === null
      ? service().recordNow(title)
      : service()[join ? 'joinAndRecord' : 'recordEvent'](id));
    if ('meetingId' in result) return null;
    const reason = result.unavailable;
    onNotice({ kind: 'unavailable', reason });
    if (reason === 'microphone_denied') {
      return desktop.host.system === 'win32' ? text().microphoneDeniedWindows : text().microphoneDenied;
    }
    if (reason === 'screen_recording_denied') return text().screenRecordingDenied;
    return reason === 'already_recording' ? text().startFailed : text().cannotRecord;
  } catch (error) {
    if (!(error instanceof MeetingRecordingError)) throw error;
    onNotice({ kind: 'failed', code: error.code });
    return text().startFailed;
  }
}
