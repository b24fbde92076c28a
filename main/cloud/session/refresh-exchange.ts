import { deadlineSignal, type Scheduler } from '../../support/deadline.ts';
import type { AuthPort } from '../auth/cloud-session.ts';
import { privateSessionFromCloud, type PrivateSession } from './session-record.ts';
import { awaitSessionOperation, refreshWasNotSubmitted } from './waiting.ts';

const EXCHANGE_DEADLINE_MS = 30_000;

interface Exchange {
  readonly answer: Promise<PrivateSession>;
  readonly abort: AbortController;
  answered: boolean;
}

/**
 * Exchanges a refresh token for a new pair. Such a token serves once, so at most one exchange runs, and it outlives
 * the validation that began it: the next one waits for the same answer.
 */
export class RefreshExchange {
  readonly #scheduler: Scheduler;
  #current: Exchange | null = null;
  /** Sent without an answer: the backend may have spent it. */
  #uncertainToken: string | null = null;

  constructor(scheduler: Scheduler) {
    this.#scheduler = scheduler;
  }

  get inFlight(): boolean {
    return this.#current !== null;
  }

  /** New tokens have come that no validation has taken over yet. */
  get isAnswered(): boolean {
    return this.#current?.answered === true;
  }

  mayBeSpent(refreshToken: string): boolean {
    return this.#uncertainToken === refreshToken;
  }

  async run(port: AuthPort, session: PrivateSession, signal: AbortSignal): Promise<PrivateSession> {
    this.#current ??= this.#start(port, session);
    const renewed = await awaitSessionOperation(this.#current.answer, signal);
    this.#current = null;
    this.#uncertainToken = null;
    return renewed;
  }

  abort(): void {
    this.#current?.abort.abort();
  }

  reset(): void {
    this.abort();
    this.#current = null;
    this.#uncertainToken = null;
  }

  #start(port: AuthPort, session: PrivateSession): Exchange {
    this.#uncertainToken = session.refreshToken;
    const abort = new AbortController();
    const signal = deadlineSignal(EXCHANGE_DEADLINE_MS, [abort.signal], this.#scheduler);
    const answer = port
      .refreshSession(session.refreshToken, signal)
      .then((cloud) => privateSessionFromCloud(cloud, session.authenticationMethod));
    const exchange = { answer, abort, answered: false };
    // Also when it fails while nobody waits for it: the next validation must not find an old failure.
    answer.then(
      () => {
        exchange.answered = true;
      },
      (error: unknown) => {
        if (this.#current !== exchange) return;
        this.#current = null;
        if (refreshWasNotSubmitted(error)) this.#uncertainToken = null;
      },
    );
    return exchange;
  }
}
