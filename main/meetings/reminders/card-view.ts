// The two views of the card, as its page gets them.
import type { CalendarEvent } from '../../contracts/mail/calendar.ts';
import { meetingProvider, safeMeetingUrl } from '../../contracts/meetings/links.ts';
import type { RecordingState } from '../../contracts/meetings/records.ts';
import type { MeetingReminderTexts, MeetingReminderView } from '../../contracts/meetings/reminder.ts';
import type { MeetingReminder } from './planner.ts';

/**
 * Up to this many guests are named in full. Beyond it, the last place goes to the count of the
 * others.
 */
const MAX_NAMED_GUESTS = 3;

export type LiveRecording = Exclude<RecordingState, { kind: 'idle' }>;

/** Whether the meeting has ended; unanswered, the recording stops at this time. */
export interface QuietQuestion {
  /**
   * Epoch milliseconds, or null when the question stands without a time at which the recording
   * stops.
   */
  readonly stopsAt: number | null;
}

interface Wording {
  readonly locale: string;
  readonly text: MeetingReminderTexts;
}

interface ReminderState {
  readonly canRecord: boolean;
  readonly joined: boolean;
  readonly notice: string;
  readonly remindToTellGuests: boolean;
}

/**
 * The remindToTellGuests flag is taken out of the state so that the spread does not carry it into
 * the view. It takes effect by emptying the tellGuests text, and the page hides an empty note.
 */
export function reminderView(
  { key, event }: MeetingReminder,
  { remindToTellGuests, ...state }: ReminderState,
  { locale, text }: Wording,
): MeetingReminderView {
  const clock = new Intl.DateTimeFormat(locale, { timeStyle: 'short' });
  return {
    ...state,
    reminderId: key,
    locale,
    title: event.title,
    time: [event.startsAt, event.endsAt].map((time) => clock.format(new Date(time))).join(' – '),
    startsAt: event.startsAt,
    provider: meetingProvider(event.videoUrl),
    canJoin: safeMeetingUrl(event.videoUrl) !== null,
    guests: summarizeGuests(event.attendees, locale, text.moreGuests),
    recording: null,
    text: remindToTellGuests ? text : { ...text, tellGuests: '' },
  };
}

/**
 * The prefix in reminderId marks the view as one of a recording, where a reminder's view has the
 * reminder's key. An open question takes the place of any notice about the audio sources.
 */
export function recordingView(
  recording: LiveRecording,
  question: QuietQuestion | null,
  { locale, text }: Wording,
): MeetingReminderView {
  // No question and a question without a time both give null here; the quiet flag in the view
  // tells them apart.
  const stopsAt = question?.stopsAt ?? null;
  return {
    reminderId: `recording:${recording.meetingId}`,
    locale,
    title: recording.title,
    time: '',
    startsAt: recording.startedAt,
    provider: null,
    guests: '',
    canJoin: false,
    canRecord: false,
    joined: false,
    recording: {
      paused: recording.kind === 'paused',
      elapsedSeconds: recording.elapsedSeconds,
      quiet: question !== null,
      stopsAt: stopsAt === null ? null : new Date(stopsAt).toISOString(),
    },
    notice: question ? text.quiet : sourceNotice(recording, text),
    text,
  };
}

/**
 * The first match wins, so only one problem is shown: a source still waited for comes before a
 * missing one, and the meeting's sound before the microphone. With nothing wrong the text is empty
 * and the page hides the notice.
 */
function sourceNotice({ waiting, missing }: LiveRecording, text: MeetingReminderTexts): string {
  if (waiting.includes('meeting')) return text.waitingForComputerAudio;
  if (waiting.includes('you')) return text.waitingForMicrophone;
  if (missing.includes('meeting')) return text.microphoneOnly;
  return missing.includes('you') ? text.computerAudioOnly : '';
}

function summarizeGuests(attendees: CalendarEvent['attendees'], locale: string, moreGuests: string): string {
  // The organizer is not counted as a guest. A name that is missing or blank after trimming gives
  // way to the address.
  const names = attendees
    .filter(({ organizer }) => !organizer)
    .map(({ name, address }) => name?.trim() || address);
  if (names.length > MAX_NAMED_GUESTS) {
    // With five guests, splice(2) leaves two names and removes three, so the count reads 3. Four
    // guests give two names and 2 others, so the count is at least 2.
    const others = names.splice(MAX_NAMED_GUESTS - 1);
    names.push(moreGuests.replace('%count%', String(others.length)));
  }
  return new Intl.ListFormat(locale, { style: 'long', type: 'conjunction' }).format(names);
}
