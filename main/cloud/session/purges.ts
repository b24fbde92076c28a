/*
 * Calls the supplied removal callbacks side by side and reports failures as codes instead of
 * throwing. Both kinds of purge go through one private run, which marks itself as running, tells
 * the listeners and waits until the slowest callback has ended. A set that lacks the method in
 * question counts as a success.
 */
import { ListenerSet } from '../../contracts/values/listeners.ts';
import type { SessionErrorCode } from './session-errors.ts';

const MAX_PURGE_CALLBACKS = 16;

/** Removes data of this device that the next member or organization must not find. */
export interface DesktopSessionPurgeCallbacks {
  organizationSwitch?(scope: { readonly accountId: string; readonly organizationId: string }): Promise<void>;
  signOut?(accountId: string): Promise<void>;
}

/** Runs the purges. While one runs, nobody gets an access token. */
export class SessionPurges {
  readonly #callbacks: readonly DesktopSessionPurgeCallbacks[];
  readonly #started = new ListenerSet<void>();
  #running = 0;

  constructor(callbacks: readonly DesktopSessionPurgeCallbacks[]) {
    if (callbacks.length > MAX_PURGE_CALLBACKS) {
      throw new TypeError('Desktop session purge callback count exceeds its bound.');
    }
    this.#callbacks = callbacks;
  }

  get running(): boolean {
    return this.#running > 0;
  }

  onStarted(listener: () => void): () => void {
    return this.#started.add(listener);
  }

  organizationSwitch(accountId: string, organizationId: string): Promise<readonly SessionErrorCode[]> {
    return this.#run((callbacks) => callbacks.organizationSwitch?.({ accountId, organizationId }));
  }

  signOut(accountId: string): Promise<readonly SessionErrorCode[]> {
    return this.#run((callbacks) => callbacks.signOut?.(accountId));
  }

  async #run(
    purge: (callbacks: DesktopSessionPurgeCallbacks) => Promise<void> | undefined,
  ): Promise<readonly SessionErrorCode[]> {
    // A count and not a flag, since purges can overlap: with two under way the first to end leaves
    // 1, and running stays true. It rises before the notice, so a listener that reads running
    // already sees true.
    this.#running += 1;
    this.#started.notify();
    try {
      return await settleAll(
        this.#callbacks.map((callbacks) => settleCleanup(async () => purge(callbacks), 'local_purge_failed')),
      );
    } finally {
      this.#running -= 1;
    }
  }
}

/** Runs a step whose failure must not stop the others, and answers its code if it failed. */
export async function settleCleanup(
  step: () => Promise<unknown>,
  code: SessionErrorCode,
): Promise<readonly SessionErrorCode[]> {
  try {
    await step();
    return [];
  } catch {
    return [code];
  }
}

/**
 * Expects steps that never reject, as settleCleanup makes them: Promise.all would fail at the
 * first rejection and lose the other codes. Codes follow the order of the steps and repeat when
 * several fail alike.
 */
export async function settleAll(
  steps: readonly Promise<readonly SessionErrorCode[]>[],
): Promise<readonly SessionErrorCode[]> {
  return (await Promise.all(steps)).flat();
}
