/*
 * Reads the coming day's events, lets the planner choose, shows what is due and sets one timer for
 * the next look. `replan` is both the entry point and what that timer calls, so planning carries
 * on by itself until `reset` or `dispose`. Snoozed reminders run on timers of their own and do not
 * pass through the planner again.
 */
import type { CalendarEvent } from '../../contracts/mail/calendar.ts';
import type { MeetingSettings } from '../../contracts/product-api/settings/meeting-settings.ts';
import type { Clock } from '../../support/clock.ts';
import type { Scheduler } from '../../support/deadline.ts';
import type { MeetingDiagnostics } from '../diagnostics.ts';
import { hasEnded, planMeetingReminders, type MeetingReminder } from './planner.ts';

const MEETING_REMINDER_HORIZON_MS = 86_400_000;
/**
 * The longest wait between two reads, so changes nobody announced are picked up within the hour.
 */
const MEETING_REMINDER_REFRESH_MS = 3_600_000;
const MEETING_SNOOZE_MS = 300_000;

export interface ReminderSchedulerOptions {
  readonly now: Clock;
  readonly scheduler: Scheduler;
  readonly settings: () => MeetingSettings;
  readonly upcomingEvents: (from: string, to: string) => Promise<readonly CalendarEvent[]>;
  readonly show: (reminder: MeetingReminder) => void;
  readonly diagnostics: MeetingDiagnostics;
}

/** Shows each reminder once when it is due, and again after a snooze. */
export class MeetingReminderScheduler {
  readonly #options: ReminderSchedulerOptions;
  /** Each with its meeting's start, after which it can be forgotten. */
  readonly #shown = new Map<string, number>();
  /**
   * The function that cancels the pending timer, by reminder key.
   */
  readonly #snoozed = new Map<string, () => void>();
  #cancelWakeUp: (() => void) | undefined;
  #generation = 0;
  #isDisposed = false;

  constructor(options: ReminderSchedulerOptions) {
    this.#options = options;
  }

  /** Of overlapping calls the last one decides. */
  async replan(): Promise<void> {
    if (this.#isDisposed) return;
    const { upcomingEvents, settings, diagnostics } = this.#options;
    const generation = ++this.#generation;
    const from = this.#options.now();
    const events = await upcomingEvents(
      new Date(from).toISOString(),
      new Date(from + MEETING_REMINDER_HORIZON_MS).toISOString(),
    ).catch(() => {
      diagnostics.record('meeting-reminder-events-failed');
      // An empty list lets the plan go on to set the timer, so the read is tried again.
      return [];
    });
    // A newer call or a `reset` came during the read. This one leaves without touching the timer.
    if (generation !== this.#generation) return;
    // Read again, because time has passed while the events were loading.
    const now = this.#options.now();
    // A started meeting is no longer planned, so forgetting its key cannot bring its reminder
    // back.
    for (const [key, start] of this.#shown) if (start <= now) this.#shown.delete(key);
    const plan = planMeetingReminders({ events, settings: settings(), now, shown: this.#shown.keys() });
    for (const reminder of plan.due) {
      // Marked before it is shown, so a failure in `show` does not repeat it at the next plan.
      this.#shown.set(reminder.key, Date.parse(reminder.event.startsAt));
      this.#show(reminder);
    }
    this.#cancelWakeUp?.();
    // A next reminder 5 minutes away gives 300,000 ms. With none the difference is Infinity, and
    // the hour applies.
    const delay = Math.min((plan.nextAt ?? Infinity) - now, MEETING_REMINDER_REFRESH_MS);
    this.#cancelWakeUp = this.#options.scheduler.schedule(delay, () => void this.replan());
  }

  snooze(reminder: MeetingReminder): void {
    if (this.#isDisposed) return;
    const { scheduler, now } = this.#options;
    this.#snoozed.get(reminder.key)?.();
    const cancel = scheduler.schedule(MEETING_SNOOZE_MS, () => {
      this.#snoozed.delete(reminder.key);
      // The meeting may have ended during the five minutes.
      if (!hasEnded(reminder, now())) this.#show(reminder);
    });
    this.#snoozed.set(reminder.key, cancel);
  }

  /** Forgets everything, a read that is under way included. Nothing is shown until the next `replan`. */
  reset(): void {
    // Makes a read in progress fail the generation check when it returns.
    this.#generation += 1;
    this.#cancelWakeUp?.();
    for (const cancel of this.#snoozed.values()) cancel();
    this.#snoozed.clear();
    this.#shown.clear();
  }

  dispose(): void {
    // Set before the reset, so that later calls to `replan` and `snooze` do nothing.
    this.#isDisposed = true;
    this.reset();
  }

  #show(reminder: MeetingReminder): void {
    try {
      this.#options.show(reminder);
    } catch {
      this.#options.diagnostics.record('meeting-reminder-show-failed');
    }
  }
}
