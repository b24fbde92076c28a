import type { Clock } from '../../support/clock.ts';
import type { DesktopSkillPackageResolverError } from './failure.ts';

const MAX_REMEMBERED_FAILURES = 1024;
const MAX_REPAIRS = 8;
const REPAIR_WINDOW_MS = 10 * 60_000;
/** What was wrong may have been the answer of somebody on the way, such as a firewall. */
const MEMORY_MS = 10 * 60_000;

interface Remembered {
  readonly failure: DesktopSkillPackageResolverError;
  readonly since: number;
}

/** Keeps a missing or corrupt object, or a folder that is damaged again and again, from causing endless downloads. */
export class DownloadBudget {
  readonly #now: Clock;
  readonly #failures = new Map<string, Remembered>();
  #repairs: number[] = [];

  constructor(now: Clock) {
    this.#now = now;
  }

  get isFull(): boolean {
    return this.#failures.size >= MAX_REMEMBERED_FAILURES;
  }

  failureOf(identity: string): DesktopSkillPackageResolverError | undefined {
    const remembered = this.#failures.get(identity);
    if (remembered && Math.abs(this.#now() - remembered.since) >= MEMORY_MS) this.#failures.delete(identity);
    return this.#failures.get(identity)?.failure;
  }

  remember(identity: string, failure: DesktopSkillPackageResolverError): void {
    if (!this.isFull) this.#failures.set(identity, { failure, since: this.#now() });
  }

  forget(identity: string): void {
    this.#failures.delete(identity);
  }

  forgetAll(): void {
    this.#failures.clear();
  }

  /** False when the repairs of this window are used up. */
  chargeRepair(): boolean {
    const now = this.#now();
    this.#repairs = this.#repairs.filter((time) => Math.abs(now - time) < REPAIR_WINDOW_MS);
    if (this.#repairs.length >= MAX_REPAIRS) return false;
    this.#repairs.push(now);
    return true;
  }
}
