import type { LocalConnectorStatus } from '../../../repositories/local-connectors.ts';
import type { Clock } from '../../../support/clock.ts';
import { raceSignal } from '../../../support/wait.ts';

/** Many organizations lock an account after five wrong passwords within half an hour. */
const MAX_REFUSALS = 3;
const REST_MS = 30 * 60_000;

/** A password can expire at any time. */
const PROVEN_MS = 5 * 60_000;

interface LoginRecord {
  refusals: number;
  refusedAt: number;
  workedAt: number;
  /** Resolves when the call that tries for all has ended, with whether it was refused. */
  trial?: Promise<boolean> | undefined;
}

interface LoginUse {
  readonly signal: AbortSignal;
  /** Nobody is asked for another login after a refusal. */
  readonly isUnattended: boolean;
}

/**
 * Keeps an expired password from being sent again and again. Some services refuse data that the member may not see
 * in the same way, so any success ends the count.
 */
export class RefusedLogins {
  readonly #now: Clock;
  readonly #logins = new Map<string, LoginRecord>();

  constructor(now: Clock) {
    this.#now = now;
  }

  /**
   * Runs a call. Until the login is known to work, one call at a time tries it and the others wait. Returns null
   * when the login must not be sent.
   */
  async use<Result extends { readonly status: LocalConnectorStatus | null }>(
    login: string,
    { signal, isUnattended }: LoginUse,
    call: () => Promise<Result>,
  ): Promise<Result | null> {
    let mayJoin = false;
    for (;;) {
      const known = this.#logins.get(login);
      if (!known?.trial || mayJoin || this.#works(known)) break;
      const wasRefused = await raceSignal(known.trial, signal);
      // The member is asked for another login now, once for all calls.
      if (wasRefused && !isUnattended) return null;
      // A service that does not answer would have the calls wait one after the other.
      mayJoin = known.refusals === 0;
    }
    const record = this.#logins.get(login) ?? { refusals: 0, refusedAt: 0, workedAt: -Infinity };
    this.#logins.set(login, record);
    if (isUnattended && !this.#mayTry(record)) return null;
    const ended = Promise.withResolvers<boolean>();
    if (!mayJoin && !this.#works(record)) record.trial = ended.promise;
    let status: LocalConnectorStatus | null = null;
    try {
      const result = await call();
      ({ status } = result);
      return result;
    } finally {
      this.#note(record, status);
      if (record.trial === ended.promise) record.trial = undefined;
      ended.resolve(status === 'credentials_rejected');
    }
  }

  forget(login: string): void {
    this.#logins.delete(login);
  }

  #works({ refusals, workedAt }: LoginRecord): boolean {
    return refusals === 0 && Math.abs(this.#now() - workedAt) < PROVEN_MS;
  }

  /** After a rest, one call tries for all. */
  #mayTry(record: LoginRecord): boolean {
    if (record.refusals < MAX_REFUSALS) return true;
    if (Math.abs(this.#now() - record.refusedAt) < REST_MS) return false;
    record.refusedAt = this.#now();
    return true;
  }

  #note(record: LoginRecord, status: LocalConnectorStatus | null): void {
    if (status === 'reachable') Object.assign(record, { refusals: 0, workedAt: this.#now() });
    if (status === 'credentials_rejected')
      Object.assign(record, { refusals: record.refusals + 1, refusedAt: this.#now() });
  }
}
