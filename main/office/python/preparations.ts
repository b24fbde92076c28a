import { messageOf } from '../../contracts/values/errors.ts';
import { monotonicClock, type Clock } from '../../support/clock.ts';
import { SharedRuns } from '../../support/shared-runs.ts';

export const PREPARATION_RETRY_AFTER_MS = 300_000;
const MAX_CAUSE_LENGTH = 600;

export class PythonPreparationError extends Error {
  override readonly name = 'PythonPreparationError';

  static of(cause: unknown): PythonPreparationError {
    if (cause instanceof PythonPreparationError) return cause;
    // A traceback names the reason last.
    const reason = messageOf(cause).trim().slice(-MAX_CAUSE_LENGTH);
    return new PythonPreparationError(
      `[python_preparation_failed] The workspace's Python environment could not be prepared, so the command did not run. It is tried again after 5 minutes. Report this runtime failure; do not switch to system Python. Cause: ${reason}`,
      { cause },
    );
  }
}

/** Prepares each folder once at a time, and repeats a failure for a while instead of the work. One for each process. */
export class Preparations {
  readonly #now: Clock;
  readonly #runs = new SharedRuns<void>();
  readonly #failures = new Map<string, { readonly at: number; readonly error: unknown }>();
  readonly #done = new Set<string>();

  constructor(now: Clock = monotonicClock) {
    this.#now = now;
  }

  async prepare(key: string, start: () => Promise<void>): Promise<void> {
    const failure = this.#failures.get(key);
    if (failure && this.#now() - failure.at < PREPARATION_RETRY_AFTER_MS) throw failure.error;
    try {
      await this.#runs.join(key, start);
      this.#failures.delete(key);
    } catch (error) {
      // A base's failure stays with the base, so that its chats recover as soon as it does.
      const isKnown = this.#failures.values().some((known) => known.error === error);
      if (!isKnown) this.#failures.set(key, { at: this.#now(), error });
      throw error;
    }
  }

  /** As `prepare`, for work that one success settles for the life of the process. */
  async prepareOnce(key: string, start: () => Promise<void>): Promise<void> {
    if (this.#done.has(key)) return;
    await this.prepare(key, start);
    this.#done.add(key);
  }
}
