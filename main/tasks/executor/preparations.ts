/*
 * Shares slow preparation calls between launches of the same task revision. A launch whose signal
 * ends stops waiting with TaskAgentPreparationPending, but the call goes on and its entry stays.
 * When it settles with nobody waiting, onUnclaimed is called, and a later join collects the
 * result.
 */
import { BoundedMap } from '../../contracts/values/recent-map.ts';
import type { TaskRecord } from '../../repositories/records.ts';
import { raceSignal } from '../../support/wait.ts';
import { TaskAgentPreparationPending } from '../access/errors.ts';

const MAX_PREPARATIONS = 200;

type PreparationKind = 'folder' | 'dependencies' | 'workspace';

interface Preparation {
  readonly kind: PreparationKind;
  readonly result: Promise<unknown>;
  waiting: number;
}

/** Calls that cannot be cancelled and may wait in a queue: each runs once, and outlives the launch that started it. */
export class Preparations {
  readonly #entries = new BoundedMap<string, Preparation>(MAX_PREPARATIONS);
  readonly #onUnclaimed: () => void;

  /** `onUnclaimed`: a preparation has ended while no launch waited for it. */
  constructor(onUnclaimed: () => void) {
    this.#onUnclaimed = onUnclaimed;
  }

  async join<Value>(
    kind: PreparationKind,
    task: TaskRecord,
    start: (task: TaskRecord) => Promise<Value>,
    signal: AbortSignal,
  ): Promise<Value> {
    // Revision 5 of a task does not reuse what was started for revision 4.
    const key = JSON.stringify([kind, task.id, task.revision]);
    const entry = this.#entries.get(key) ?? this.#add(key, { kind, result: start(task), waiting: 0 });
    entry.waiting += 1;
    try {
      // allSettled does not reject, so a failed preparation is not mistaken for an ended wait; its
      // error reaches the caller through the return below.
      await raceSignal(Promise.allSettled([entry.result]), signal);
    } catch (cause) {
      throw new TaskAgentPreparationPending({ cause });
    } finally {
      entry.waiting -= 1;
    }
    // After a forget, the same key may belong to a newer entry, which must stay.
    if (this.#entries.get(key) === entry) this.#entries.delete(key);
    return entry.result as Promise<Value>;
  }

  forget(kind?: PreparationKind): void {
    for (const [key, entry] of this.#entries) {
      if (kind === undefined || entry.kind === kind) this.#entries.delete(key);
    }
  }

  #add(key: string, entry: Preparation): Preparation {
    const settled = () => {
      if (entry.waiting === 0 && this.#entries.get(key) === entry) this.#onUnclaimed();
    };
    this.#entries.set(key, entry);
    entry.result.then(settled, settled);
    return entry;
  }
}
