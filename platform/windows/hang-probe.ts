import type { ProtocolSession } from '../chromium/protocol.ts';

export interface ProbeTimes {
  readonly everyMs: number;
  readonly patienceMs: number;
}

interface HangProbeOptions {
  readonly session: ProtocolSession;
  readonly times: ProbeTimes;
  /** A page that is loading, crashed or shows a dialog is silent for a good reason. */
  readonly excused: () => boolean;
  readonly changed: (responsive: boolean) => void;
}

/** Notices a page that answers no more; the browser has no event for it. */
export class HangProbe {
  readonly #options: HangProbeOptions;
  readonly #timer: NodeJS.Timeout;
  #askedAt: number | null = null;
  #hanging = false;

  constructor(options: HangProbeOptions) {
    this.#options = options;
    this.#timer = setInterval(() => this.#look(), options.times.everyMs).unref();
  }

  stop(): void {
    clearInterval(this.#timer);
  }

  #look(): void {
    const { session, times, excused, changed } = this.#options;
    if (excused()) {
      this.#askedAt = null;
      return;
    }
    if (this.#askedAt !== null) {
      if (this.#hanging || performance.now() - this.#askedAt < times.patienceMs) return;
      this.#hanging = true;
      changed(false);
      return;
    }
    const asked = performance.now();
    this.#askedAt = asked;
    // An error is an answer too: a new document took the place of the one that was asked.
    const answered = () => {
      if (this.#askedAt === asked) this.#askedAt = null;
      if (!this.#hanging) return;
      this.#hanging = false;
      changed(true);
    };
    session.send('Runtime.evaluate', { expression: '1' }).then(answered, answered);
  }
}
