/*
 * Tracks running sends and clean-ups by chat and throws a conflict when the two would overlap.
 * Sends may overlap one another, so they are counted, while a clean-up also excludes a second
 * clean-up.
 */
import { OpenCodeHarnessError } from '../../../contracts/harness/failures.ts';

/** Keeps a clean-up from deleting a chat together with a message just sent. Each refuses while the other runs. */
export class SendFence {
  readonly #sends = new Map<string, number>();
  readonly #cleanups = new Set<string>();

  async sending<Value>(sessionId: string, send: () => Promise<Value>): Promise<Value> {
    if (this.#cleanups.has(sessionId)) throw new OpenCodeHarnessError('conflict');
    // No await lies between the check and this count, so a clean-up cannot slip in between them.
    this.#count(sessionId, 1);
    try {
      return await send();
    } finally {
      this.#count(sessionId, -1);
    }
  }

  async cleaningUp(sessionId: string, cleanUp: () => Promise<void>): Promise<void> {
    if (this.#cleanups.has(sessionId) || this.#sends.has(sessionId))
      throw new OpenCodeHarnessError('conflict');
    this.#cleanups.add(sessionId);
    try {
      await cleanUp();
    } finally {
      this.#cleanups.delete(sessionId);
    }
  }

  #count(sessionId: string, change: number): void {
    const count = (this.#sends.get(sessionId) ?? 0) + change;
    // An entry must go at zero because cleaningUp tests for presence: two sends count 1, 2, 1 and
    // then leave no entry.
    if (count > 0) this.#sends.set(sessionId, count);
    else this.#sends.delete(sessionId);
  }
}
