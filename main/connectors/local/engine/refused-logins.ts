import type { LocalConnectorStatus } from '../../../repositories/local-connectors.ts';
import type { Clock } from '../../../support/clock.ts';

/** Many organizations lock an account after five wrong passwords within half an hour. */
const MAX_REFUSALS = 3;
const REST_MS = 30 * 60_000;

/**
 * Keeps calls after which nobody is asked for another login from sending an expired password again and again. Some
 * services refuse data that the member may not see in the same way, so any success ends the count.
 */
export class RefusedLogins {
  readonly #now: Clock;
  readonly #refusals = new Map<string, { count: number; latest: number }>();

  constructor(now: Clock) {
    this.#now = now;
  }

  /** After a rest, one call tries for all. */
  mayTry(login: string): boolean {
    const refused = this.#refusals.get(login);
    if (!refused || refused.count < MAX_REFUSALS) return true;
    if (Math.abs(this.#now() - refused.latest) < REST_MS) return false;
    refused.latest = this.#now();
    return true;
  }

  record(login: string, status: LocalConnectorStatus | null): void {
    if (status === 'reachable') this.forget(login);
    if (status !== 'credentials_rejected') return;
    const count = (this.#refusals.get(login)?.count ?? 0) + 1;
    this.#refusals.set(login, { count, latest: this.#now() });
  }

  forget(login: string): void {
    this.#refusals.delete(login);
  }
}
