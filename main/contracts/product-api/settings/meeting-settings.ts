/*
 * Holds the allowed values and defaults of the meeting settings and checks stored ones against
 * them. A value passes as a whole or throws a TypeError: missing fields are not filled in from the
 * defaults, which serve the check only as its list of keys.
 */
import { hasExactKeys, isPlainRecord } from '../../values/records.ts';

export const REMINDER_MINUTES = [0, 1, 2, 5, 10] as const;
export const LONGEST_KEEP_DAYS = 365;
export const MEETING_KEEP_DAYS = [30, 90, 180, LONGEST_KEEP_DAYS] as const;

export interface MeetingSettings {
  /** How long before a meeting its reminder shows; 0 shows none. */
  readonly reminderMinutes: (typeof REMINDER_MINUTES)[number];
  readonly onlyWithVideoLink: boolean;
  readonly microphoneId: string | null;
  readonly remindToTellGuests: boolean;
  readonly keepDays: (typeof MEETING_KEEP_DAYS)[number];
}

export const DEFAULT_MEETING_SETTINGS: MeetingSettings = {
  reminderMinutes: 1,
  onlyWithVideoLink: true,
  microphoneId: null,
  remindToTellGuests: true,
  keepDays: 90,
};

export function parseMeetingSettings(value: unknown): MeetingSettings {
  // An extra key is refused just like a missing one, so a new setting must also be added to the
  // defaults.
  if (!isPlainRecord(value) || !hasExactKeys(value, Object.keys(DEFAULT_MEETING_SETTINGS))) {
    throw new TypeError('Invalid meeting settings');
  }
  const { onlyWithVideoLink, microphoneId, remindToTellGuests } = value;
  // Finding the entry in the list gives its literal type without a cast. Since 0 is a valid match,
  // the result is compared with undefined below and not tested for truth.
  const reminderMinutes = REMINDER_MINUTES.find((minutes) => minutes === value.reminderMinutes);
  const keepDays = MEETING_KEEP_DAYS.find((days) => days === value.keepDays);
  if (reminderMinutes === undefined) throw new TypeError('Invalid reminder minutes');
  if (keepDays === undefined) throw new TypeError('Invalid keep days');
  if (typeof onlyWithVideoLink !== 'boolean' || typeof remindToTellGuests !== 'boolean') {
    throw new TypeError('Invalid meeting settings');
  }
  // Null is the one way to name no microphone; an empty string is refused, and so is an id of 513
  // characters.
  if (
    microphoneId !== null &&
    (typeof microphoneId !== 'string' || microphoneId === '' || microphoneId.length > 512)
  ) {
    throw new TypeError('Invalid microphone');
  }
  return { reminderMinutes, onlyWithVideoLink, microphoneId, remindToTellGuests, keepDays };
}
