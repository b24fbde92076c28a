import { backoffDelay } from '../../support/wait.ts';
import { requestedPause } from '../errors.ts';

const FIRST_CEILING_MS = 1000;
const LAST_CEILING_MS = 30_000;

/** Paces the validations of a session while the cloud does not confirm it. */
export class ValidationBackoff {
  readonly #random: () => number;
  #failures = 0;
  #delay = 0;
  #notBefore = 0;

  constructor(random: () => number) {
    this.#random = random;
  }

  get hasFailed(): boolean {
    return this.#failures > 0;
  }

  /** Counts one more failure. A longer wait that the server asked for wins. */
  failed(error: unknown, now: number): void {
    this.#failures += 1;
    const ceiling = backoffDelay(this.#failures, FIRST_CEILING_MS, LAST_CEILING_MS);
    const random = this.#random();
    const jitter = Number.isFinite(random) ? Math.min(Math.max(random, 0), 1) : 0.5;
    const delay = Math.round(ceiling * (0.5 + 0.5 * jitter));
    this.#delay = Math.max(delay, requestedPause(error) ?? 0);
    this.#notBefore = now + this.#delay;
  }

  /** Never more than the whole delay, also when the clock was set back: a computer often gets its time with its network. */
  remaining(now: number): number {
    return Math.min(Math.max(0, this.#notBefore - now), this.#delay);
  }

  reset(): void {
    this.#failures = 0;
    this.#notBefore = 0;
  }
}
