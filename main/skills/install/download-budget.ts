import type { Clock } from '../../support/clock.ts';
import type { DesktopSkillPackageResolverError } from './failure.ts';

const MAX_REMEMBERED_FAILURES = 1024;
const MAX_REPAIRS = 8;
const REPAIR_WINDOW_MS = 10 * 60_000;

/** Keeps a missing or corrupt object, or a folder that is damaged again and again, from causing endless downloads. */
export class DownloadBudget {
  readonly #now: Clock;
  readonly #failures = new Map<string, DesktopSkillPackageResolverError>();
  #repairs: number[] = [];

  constructor(now: Clock) {
    this.#now = now;
  }

  get isFull(): boolean {
    return this.#failures.size >= MAX_REMEMBERED_FAILURES;
  }

  failureOf(identity: string): DesktopSkillPackageResolverError | undefined {
    return this.#failures.get(identity);
  }

  remember(identity: string, failure: DesktopSkillPackageResolverError): void {
    if (!this.isFull) this.#failures.set(identity, failure);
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
    this.#repairs = this.#repairs.filter((time) => now - time < REPAIR_WINDOW_MS);
    if (this.#repairs.length >= MAX_REPAIRS) return false;
    this.#repairs.push(now);
    return true;
  }
}
