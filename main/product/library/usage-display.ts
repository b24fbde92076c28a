import { isWholeNumberWithin } from '../../contracts/values/records.ts';
import { scopesEqual, type LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { deadlineSignal } from '../../support/deadline.ts';
import type { LibraryMetrics } from './usage-counts.ts';

const MAXIMUM_SERVED_BRANCHES = 500;
const RECHECK_CHUNK = 100;
/** A list of cards does not wait longer for a number. */
const PATIENCE = 5_000;

interface LibraryUsageDisplayOptions {
  readonly metrics: LibraryMetrics;
  /** Tells the window that counts it shows are out of date. */
  readonly changed?: () => void;
  /** Grows with each such notice. */
  readonly revision?: () => number;
}

interface ServedCount {
  readonly count: number | null;
  readonly revision: number;
}

type Counts = ReadonlyMap<string, number>;

/** The usage counts on Library cards. Only the cloud knows them, so it remembers what it showed and corrects it later. */
export class LibraryUsageDisplay {
  readonly #options: LibraryUsageDisplayOptions;
  #scope: LocalDataScope | null = null;
  /** The last served stand last. */
  #served = new Map<string, ServedCount>();

  constructor(options: LibraryUsageDisplayOptions) {
    this.#options = options;
  }

  /** Never fails: a count that cannot be had is null. */
  async load(
    scope: LocalDataScope,
    branchIds: readonly string[],
    mayRefresh: boolean,
  ): Promise<ReadonlyMap<string, number | null>> {
    const read = mayRefresh && branchIds.length > 0;
    const counts = read ? await this.#read(scope, branchIds) : null;
    const shown = new Map(branchIds.map((id) => [id, usageCount(counts, id)]));
    if (this.#remember(scope, shown)) this.#announce();
    return shown;
  }

  /** Asks again for counts that were not to be had, or for all that were shown. */
  async recheck(mode: 'unavailable' | 'served'): Promise<void> {
    const scope = this.#scope;
    const served = this.#served;
    if (!scope) return;
    const ids = [...served].filter(([, { count }]) => mode === 'served' || count === null).map(([id]) => id);
    let changed = false;
    for (let start = 0; start < ids.length; start += RECHECK_CHUNK) {
      const chunk = ids.slice(start, start + RECHECK_CHUNK);
      const counts = await this.#read(scope, chunk);
      // Counts of one organization never reach the cards of another.
      if (served !== this.#served) return;
      for (const id of chunk) {
        const count = usageCount(counts, id);
        const before = served.get(id);
        if (count === null || !before || before.count === count) continue;
        served.set(id, { ...before, count });
        changed = true;
      }
    }
    if (changed) this.#announce();
  }

  #read(scope: LocalDataScope, branchIds: readonly string[]): Promise<Counts | null> {
    return this.#options.metrics
      .loadUsageCounts(scope, branchIds, deadlineSignal(PATIENCE))
      .catch(() => null);
  }

  /** Returns whether an earlier view still shows another count. */
  #remember(scope: LocalDataScope, shown: ReadonlyMap<string, number | null>): boolean {
    if (!scopesEqual(this.#scope, scope)) {
      this.#scope = scope;
      this.#served = new Map();
    }
    const revision = this.#options.revision?.() ?? 0;
    let isOutdated = false;
    for (const [id, count] of shown) {
      const before = this.#served.get(id);
      isOutdated ||= count !== null && before?.revision === revision && before.count !== count;
      this.#served.delete(id);
      this.#served.set(id, { count, revision });
    }
    for (const id of this.#served.keys()) {
      if (this.#served.size <= MAXIMUM_SERVED_BRANCHES) break;
      this.#served.delete(id);
    }
    return isOutdated;
  }

  #announce(): void {
    try {
      this.#options.changed?.();
    } catch {
      // The cards show the counts at their next read.
    }
  }
}

function usageCount(counts: Counts | null, id: string): number | null {
  const count = counts?.get(id);
  return isWholeNumberWithin(count, 0, Infinity) ? count : null;
}
