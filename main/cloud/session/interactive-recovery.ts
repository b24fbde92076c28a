import { AsyncLocalStorage } from 'node:async_hooks';
import { ListenerSet } from '../../contracts/values/listeners.ts';
import { systemScheduler, type Scheduler } from '../../support/deadline.ts';
import { CloudSupabaseError } from '../errors.ts';

const INTERACTIVE_AUTH_WAIT_MS = 30_000;

/** One cloud call of a member's action that waits for a token. */
interface InteractiveAuthWait {
  /** Aborts when the wait has taken too long or the member cancelled it. */
  readonly signal: AbortSignal;
  /** A first attempt has failed: the window now shows that the sign-in is being recovered. */
  recovering(): void;
  finish(): void;
}

/**
 * Holds the cloud calls behind a member's action for a while when no access token can be had, instead of failing them.
 * Background work never waits this way.
 */
export class InteractiveAuthRecovery {
  readonly #scheduler: Scheduler;
  readonly #scope = new AsyncLocalStorage<{ active: boolean }>();
  readonly #waits = new Map<AbortController, boolean>();
  readonly #listeners = new ListenerSet<boolean>();
  #published = false;

  constructor(scheduler: Scheduler = systemScheduler) {
    this.#scheduler = scheduler;
  }

  /** Marks all that the operation starts as the member's action. What outlives it is background work again. */
  async withInteractiveAuthRecovery<Result>(operation: () => Promise<Result>): Promise<Result> {
    const scope = { active: true };
    try {
      return await this.#scope.run(scope, operation);
    } finally {
      scope.active = false;
    }
  }

  /** Hears each change; at once only when some call is being recovered already. */
  subscribeInteractiveAuthRecovery(listener: (recovering: boolean) => void): () => void {
    const remove = this.#listeners.add(listener);
    if (this.#isRecovering()) listener(true);
    return remove;
  }

  cancelInteractiveAuthRecovery(): void {
    for (const [wait, recovering] of this.#waits) {
      if (recovering) {
        wait.abort(
          unavailable('Authentication waiting was cancelled. The pending cloud action was not sent.'),
        );
      }
    }
  }

  /** Null outside a member's action. */
  interactiveAuthWait(): InteractiveAuthWait | null {
    if (!this.#scope.getStore()?.active) return null;
    const wait = new AbortController();
    this.#waits.set(wait, false);
    const cancelDeadline = this.#scheduler.schedule(INTERACTIVE_AUTH_WAIT_MS, () => {
      wait.abort(
        unavailable(
          'Authentication recovery timed out. The pending cloud action was not sent. Try again when connected.',
        ),
      );
    });
    return {
      signal: wait.signal,
      recovering: () => {
        this.#waits.set(wait, true);
        this.#publish();
      },
      finish: () => {
        cancelDeadline();
        this.#waits.delete(wait);
        this.#publish();
      },
    };
  }

  #isRecovering(): boolean {
    return [...this.#waits.values()].includes(true);
  }

  #publish(): void {
    const recovering = this.#isRecovering();
    if (recovering === this.#published) return;
    this.#published = recovering;
    this.#listeners.notify(recovering);
  }
}

function unavailable(message: string): CloudSupabaseError {
  return new CloudSupabaseError('unavailable', message);
}
