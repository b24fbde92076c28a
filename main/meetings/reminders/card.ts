/*
 * Holds the reminders that wait, the state of the current recording and any open question about
 * it, and picks which of them the one window displays. Calls from outside change that state and
 * then run `#present`, which drops ended meetings, asks whether recording is possible, and shows a
 * view or closes the window. Presses in the window come back through `#act`, which updates the
 * state before the card is presented again. Presentations can overlap, so each one checks after
 * its wait that the head of the queue is still the one it started with.
 */
import type { RecordingState } from '../../contracts/meetings/records.ts';
import type { MeetingReminderAction, MeetingReminderTexts } from '../../contracts/meetings/reminder.ts';
import { DAY_MS } from '../../contracts/values/wall-time.ts';
import type { Clock } from '../../support/clock.ts';
import type { Scheduler } from '../../support/deadline.ts';
import { recordingView, reminderView, type LiveRecording, type QuietQuestion } from './card-view.ts';
import { MeetingReminderWindow, type CardWindowOptions } from './card-window.ts';
import { byStart, hasEnded, type MeetingReminder } from './planner.ts';

export interface CardOptions extends CardWindowOptions {
  readonly now: Clock;
  readonly scheduler: Scheduler;
  readonly locale: () => string;
  readonly text: () => MeetingReminderTexts;
  readonly remindToTellGuests: () => boolean;
  readonly canRecord: () => Promise<boolean>;
  readonly snooze: (reminder: MeetingReminder) => void;
  readonly join: (reminder: MeetingReminder) => Promise<void>;
  /** Returns null when the recording has started, otherwise the notice that says why not. */
  readonly record: (
    reminder: MeetingReminder,
    action: 'join_and_record' | 'record',
  ) => Promise<string | null>;
  readonly onRecordingAction: (action: 'pause' | 'resume' | 'stop' | 'keep') => Promise<void>;
}

/**
 * `#act` and `#record` write to these two fields in place. The queue's filters keep the same
 * objects, so a notice survives when other reminders come or go.
 */
interface Waiting extends MeetingReminder {
  joined: boolean;
  notice: string;
}

/**
 * Decides what the card shows: a question about the recording, or the recording when it was asked for, before the earliest
 * waiting reminder; else the recording if it is wanted, else nothing.
 */
export class MeetingReminderCard {
  readonly #options: CardOptions;
  readonly #window: MeetingReminderWindow;
  /**
   * Sorted by start, with each key at most once. It is replaced rather than changed in place.
   */
  #queue: readonly Waiting[] = [];
  #recording: LiveRecording | null = null;
  /**
   * Lets the recording appear at all. On its own it does not put the recording ahead of a waiting
   * reminder.
   */
  #isRecordingWanted = false;
  /** Until the member has done something with it. */
  #isRecordingAskedFor = false;
  #cancelExpiry: (() => void) | undefined;
  /**
   * Null means no question. A question whose `stopsAt` is null is still a question, only without a
   * stop time.
   */
  #question: QuietQuestion | null = null;
  #isDisposed = false;

  constructor(options: CardOptions) {
    this.#options = options;
    this.#window = new MeetingReminderWindow(options, {
      // The card is presented after the action has finished, so it shows the notice, the next
      // reminder or the recording that resulted.
      action: async (reminderId, action) => {
        await this.#act(reminderId, action);
        await this.#present();
      },
      // What was closed has to leave the state first, or the following `#present` would open it
      // again.
      closed: ({ reminderId, recording }) => {
        if (recording) this.#hideRecording();
        else this.#remove(reminderId);
        void this.#present();
      },
    });
  }

  show(reminder: MeetingReminder): void {
    // A snoozed reminder can return under its old key because `#act` took it out of the queue.
    if (this.#queue.some(({ key }) => key === reminder.key)) return;
    // The sort is stable, so meetings with the same start keep the order in which they arrived.
    this.#queue = [...this.#queue, { ...reminder, joined: false, notice: '' }].toSorted(byStart);
    void this.#present();
  }

  dropReminders(): void {
    this.#queue = [];
    void this.#present();
  }

  setRecording(state: RecordingState): void {
    // Taken before the field is overwritten, to tell below whether anything but levels and time
    // has changed.
    const before = recordingIdentity(this.#recording);
    this.#recording = state.kind === 'idle' ? null : state;
    // Clears what belonged to the ended recording, so that the next one does not open the card by
    // itself or inherit a question.
    if (!this.#recording) {
      this.#hideRecording();
      this.#question = null;
    }
    if (recordingIdentity(this.#recording) === before) return;
    const eventId = this.#recording?.eventId ?? null;
    // A meeting that is being recorded needs no reminder. Without an event the id is null, which
    // matches no event, and the queue stays whole.
    this.#queue = this.#queue.filter(({ event }) => event.id !== eventId);
    void this.#present();
  }

  setQuiet(quiet: boolean, stopsAt: number | null): void {
    const question = quiet ? { stopsAt } : null;
    // No question yields undefined and a question without a stop time yields null, so going from
    // one to the other counts as a change. A repeated call with the same stop time ends here.
    if (question?.stopsAt === this.#question?.stopsAt) return;
    this.#question = question;
    // A question brings back a recording card that was dismissed earlier.
    if (quiet && this.#recording) this.#isRecordingWanted = true;
    void this.#present();
  }

  showRecording(): void {
    if (!this.#recording) return;
    this.#isRecordingWanted = true;
    this.#isRecordingAskedFor = true;
    void this.#present();
  }

  dispose(): void {
    // Set first, so that a `#present` still waiting for `canRecord` stops before it touches the
    // window.
    this.#isDisposed = true;
    this.#cancelExpiry?.();
    this.#window.dispose();
  }

  /** Never rejects. */
  async #present(): Promise<void> {
    this.#dropEnded();
    const [first] = this.#queue;
    try {
      // Asked only when a reminder waits, and a failed check counts as unable to record.
      const canRecord = first !== undefined && (await this.#options.canRecord().catch(() => false));
      // Whatever changed the queue meanwhile presents it too.
      if (this.#isDisposed || first !== this.#queue[0]) return;
      const recording = this.#isRecordingWanted ? this.#recording : null;
      if (recording && (!first || this.#question || this.#isRecordingAskedFor)) {
        await this.#window.show(recordingView(recording, this.#question, this.#wording()));
      } else if (first) await this.#showReminder(first, canRecord);
      else this.#window.close();
    } catch {
      this.#options.diagnostics.record('meeting-reminder-open-failed');
    }
  }

  /** Now, and again when the next of their meetings ends. */
  #dropEnded(): void {
    const { now, scheduler } = this.#options;
    this.#cancelExpiry?.();
    this.#queue = this.#queue.filter((waiting) => !hasEnded(waiting, now()));
    if (this.#isDisposed || this.#queue.length === 0) return;
    // The queue is not empty here; `Math.min` without arguments would give Infinity.
    const firstEnd = Math.min(...this.#queue.map(({ event }) => Date.parse(event.endsAt)));
    // At 10:00 with meetings that end at 10:30 and 11:00, the timer runs for 30 minutes. An end
    // more than a day off is reached in steps, since each run comes back here and schedules the
    // next.
    this.#cancelExpiry = scheduler.schedule(Math.min(firstEnd - now(), DAY_MS), () => void this.#present());
  }

  #hideRecording(): void {
    this.#isRecordingWanted = false;
    this.#isRecordingAskedFor = false;
  }

  #showReminder(reminder: Waiting, canRecord: boolean): Promise<void> {
    const { joined, notice } = reminder;
    const state = { canRecord, joined, notice, remindToTellGuests: this.#options.remindToTellGuests() };
    return this.#window.show(reminderView(reminder, state, this.#wording()));
  }

  #wording() {
    return { locale: this.#options.locale(), text: this.#options.text() };
  }

  async #act(reminderId: unknown, action: MeetingReminderAction): Promise<void> {
    const { view } = this.#window;
    // The recording card has its own id, so it is matched against the view on display and not
    // against the queue.
    if (view?.recording && view.reminderId === reminderId) return this.#actOnRecording(action);
    const [reminder] = this.#queue;
    // Only the head of the queue is on display, so a press that arrives for another reminder is
    // ignored.
    if (!reminder || reminder.key !== reminderId) return;
    const { snooze, join, text, diagnostics } = this.#options;
    if (action === 'join_and_record' || action === 'record') return this.#record(reminder, action);
    if (action === 'join') {
      // A joined reminder stays in the queue, so its card remains until it is dismissed, snoozed,
      // recorded or over.
      reminder.joined = await join(reminder).then(
        () => true,
        () => (diagnostics.record('meeting-reminder-join-failed'), false),
      );
      reminder.notice = reminder.joined ? '' : text().joinFailed;
    }
    // Removal comes before `snooze`, because `show` ignores a key that is still queued.
    if (action === 'snooze' || action === 'dismiss') this.#remove(reminder.key);
    if (action === 'snooze') snooze(reminder);
  }

  async #record(reminder: Waiting, action: 'join_and_record' | 'record'): Promise<void> {
    const { record, text, diagnostics } = this.#options;
    reminder.notice = text().starting;
    // Shown directly, with `canRecord` false while the start is under way; `#present` would ask
    // for the real value.
    await this.#showReminder(reminder, false);
    const notice = await record(reminder, action).catch(() => {
      diagnostics.record(`meeting-reminder-${action}-failed`);
      return text().startFailed;
    });
    // The reminder stays queued with its notice, which the `#present` after `#act` displays.
    if (notice !== null) {
      reminder.notice = notice;
      return;
    }
    this.#remove(reminder.key);
    // Not marked as asked for, so another waiting reminder still goes before the new recording.
    this.#isRecordingWanted = true;
  }

  async #actOnRecording(action: MeetingReminderAction): Promise<void> {
    const { onRecordingAction, diagnostics } = this.#options;
    // Any press ends the priority over reminders that `showRecording` gave.
    this.#isRecordingAskedFor = false;
    if (action === 'dismiss') this.#hideRecording();
    if (action === 'keep') this.#question = null;
    if (action === 'pause' || action === 'resume' || action === 'stop' || action === 'keep') {
      await onRecordingAction(action).catch(() => diagnostics.record(`meeting-recording-${action}-failed`));
    }
  }

  #remove(key: string): void {
    this.#queue = this.#queue.filter((waiting) => waiting.key !== key);
  }
}

/** Leaves out the levels and the elapsed time, which change every second; the page counts the time itself. */
function recordingIdentity(recording: LiveRecording | null): string | null {
  if (!recording) return null;
  const { meetingId, kind, title, missing, waiting } = recording;
  // A string compares by content, so a new state object with equal values does not present the
  // card again.
  return JSON.stringify([meetingId, kind, title, missing, waiting]);
}
