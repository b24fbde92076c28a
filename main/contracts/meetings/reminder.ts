// What crosses between the main process and the reminder card's bridge script.
import { z } from 'zod';

export const MEETING_REMINDER_CHANNELS = {
  load: 'meeting-reminder:load',
  action: 'meeting-reminder:action',
  changed: 'meeting-reminder:changed',
} as const;

const MEETING_REMINDER_ACTIONS = [
  'join_and_record',
  'join',
  'record',
  'snooze',
  'dismiss',
  'pause',
  'resume',
  'stop',
  'keep',
] as const;
export type MeetingReminderAction = (typeof MEETING_REMINDER_ACTIONS)[number];

export function parseMeetingReminderAction(value: unknown): MeetingReminderAction {
  const action = MEETING_REMINDER_ACTIONS.find((known) => known === value);
  if (!action) throw new TypeError('Invalid meeting reminder action');
  return action;
}

const CardTextsSchema = z.record(
  z.enum([
    'startsIn',
    'startsNow',
    'localOnly',
    'tellGuests',
    'cannotRecord',
    'joinAndRecord',
    'join',
    'record',
    'snooze',
    'close',
    'starting',
    'startFailed',
    'joinFailed',
    'microphoneDenied',
    'microphoneDeniedWindows',
    'screenRecordingDenied',
    'recording',
    'paused',
    'keepsRecording',
    'pause',
    'resume',
    'stop',
    'keepRecording',
    'quiet',
    'waitingForComputerAudio',
    'waitingForMicrophone',
    'microphoneOnly',
    'computerAudioOnly',
    'moreGuests',
  ]),
  z.string(),
);
export type MeetingReminderTexts = Readonly<z.infer<typeof CardTextsSchema>>;

export const MeetingReminderViewSchema = z.object({
  reminderId: z.string(),
  /** The language of the texts, for screen readers. */
  locale: z.string(),
  title: z.string(),
  time: z.string(),
  startsAt: z.string(),
  provider: z.string().nullable(),
  guests: z.string(),
  /** False for a meeting without a video link, which can only be recorded. */
  canJoin: z.boolean(),
  canRecord: z.boolean(),
  joined: z.boolean(),
  /** Null in the view of a reminder. */
  recording: z
    .object({
      paused: z.boolean(),
      elapsedSeconds: z.number(),
      /** The member is being asked whether the meeting has ended. */
      quiet: z.boolean(),
      stopsAt: z.string().nullable(),
    })
    .nullable(),
  notice: z.string(),
  text: CardTextsSchema,
});
export type MeetingReminderView = z.infer<typeof MeetingReminderViewSchema>;
