import type { Clock } from '../../support/clock.ts';
import type { Scheduler } from '../../support/deadline.ts';

/** Quiet on both sources before the member is asked. */
const MEETING_ENDED_QUIET_MS = 60_000;
/** Quiet on the call after which the microphone alone no longer keeps the recording going. */
const MEETING_QUIET_EARLY_STOP_MS = 300_000;
const MEETING_END_COUNTDOWN_MS = 10_000;

interface EndQuestionOptions {
  readonly now: Clock;
  readonly scheduler: Scheduler;
  /** The question starts, with the end of its countdown, or is withdrawn. */
  readonly onQuiet: (quiet: boolean, stopsAtMs: number | null) => void;
  readonly onAutoStop: (reason: 'silence' | 'call_ended') => void;
}

/** Decides when to ask "Has the meeting ended?", and stops the recording when nobody objects. */
export class EndQuestion {
  readonly #options: EndQuestionOptions;
  /** Null while the question is not asked. */
  #stopsAt: number | null = null;
  /** Every call app has let go of the microphone. */
  #isCallReleased = false;
  #isSuspended = false;
  #lastSound: number;
  #lastCallSound: number;
  #cancelTimer: (() => void) | undefined;

  constructor(options: EndQuestionOptions) {
    this.#options = options;
    this.#lastSound = this.#lastCallSound = options.now();
    this.#arm();
  }

  heardSound(isCallAudio: boolean): void {
    if (this.#isSuspended) return;
    const now = this.#options.now();
    this.#lastSound = now;
    if (isCallAudio) this.#lastCallSound = now;
    const isCallAlive = !this.#isCallReleased && now - this.#lastCallSound < MEETING_QUIET_EARLY_STOP_MS;
    if (this.#stopsAt !== null && isCallAlive) this.#withdraw();
  }

  callEnded(): void {
    if (this.#isSuspended) return;
    this.#isCallReleased = true;
    this.#ask();
  }

  callResumed(): void {
    if (!this.#isCallReleased) return;
    this.#isCallReleased = false;
    if (!this.#isSuspended) this.startOver();
  }

  startOver(): void {
    this.#isCallReleased = false;
    this.#lastSound = this.#lastCallSound = this.#options.now();
    this.#withdraw();
  }

  /** A question that is asked stays asked, but its countdown stops nothing. */
  suspend(): void {
    this.#isSuspended = true;
    this.#cancelTimer?.();
  }

  resume(): void {
    this.#isSuspended = false;
    this.startOver();
  }

  #ask(): void {
    if (this.#stopsAt === null) {
      this.#stopsAt = this.#options.now() + MEETING_END_COUNTDOWN_MS;
      this.#options.onQuiet(true, this.#stopsAt);
    }
    this.#arm();
  }

  #withdraw(): void {
    if (this.#stopsAt !== null) {
      this.#stopsAt = null;
      this.#options.onQuiet(false, null);
    }
    this.#arm();
  }

  #remainingMs(): number {
    const askAt = Math.min(
      this.#lastSound + MEETING_ENDED_QUIET_MS,
      this.#lastCallSound + MEETING_QUIET_EARLY_STOP_MS,
    );
    return Math.max(0, (this.#stopsAt ?? askAt) - this.#options.now());
  }

  #arm(): void {
    this.#cancelTimer?.();
    if (this.#isSuspended) return;
    this.#cancelTimer = this.#options.scheduler.schedule(this.#remainingMs(), () => {
      // Sound moves the ask time on without touching the timer.
      if (this.#remainingMs() > 0) this.#arm();
      else if (this.#stopsAt === null) this.#ask();
      else this.#options.onAutoStop(this.#isCallReleased ? 'call_ended' : 'silence');
    });
  }
}
