import { raceSignal, settlesWithin } from '../../support/wait.ts';
import type { SearchSlice } from './slice.ts';

const MAX_WORKING_SLICES = 2;
/** A slice that has answered and has not stopped by then is stuck in the file system. */
const SETTLE_GRACE_MS = 1000;

interface Slot {
  hangs: boolean;
  /** Resolves when the slot is free, or known to hang. */
  readonly decided: Promise<void>;
}

/** Lets two slices work at once, and one on each root: a hanging drive must not use up all file threads. */
export class SearchSlots {
  readonly #working = new Map<string, Slot>();

  /** Waits for a free place, then starts the slice. */
  async run(root: string, signal: AbortSignal, start: () => SearchSlice): SearchSlice['result'] {
    for (let blockers = this.#blockers(root); blockers.length > 0; blockers = this.#blockers(root)) {
      const live = blockers.filter(({ hangs }) => !hangs);
      if (live.length === 0 || signal.aborted) {
        throw new Error(
          'Previous file I/O is still settling. Wait for cleanup before continuing; do not start another scan.',
        );
      }
      await raceSignal(Promise.race(live.map(({ decided }) => decided)), signal).catch(() => undefined);
    }
    const { result, settled } = start();
    const freed = settled.then(() => this.#working.delete(root));
    const slot: Slot = {
      hangs: false,
      decided: Promise.allSettled([result]).then(async () => {
        slot.hangs = !(await settlesWithin(freed, SETTLE_GRACE_MS));
      }),
    };
    this.#working.set(root, slot);
    return result;
  }

  #blockers(root: string): Slot[] {
    const sameRoot = this.#working.get(root);
    if (sameRoot) return [sameRoot];
    return this.#working.size < MAX_WORKING_SLICES ? [] : [...this.#working.values()];
  }
}
