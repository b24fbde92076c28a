import type { Row, Run } from './row.ts';

export interface Measured {
  readonly name: string;
  readonly ratio: number;
  readonly limit: number | null;
  readonly plainMs: number;
  readonly oursMs: number;
  readonly rounds: number;
}

const MOST_ROUNDS = 400;
/** Quicker work runs several times in a round, since a clock reading is not free. */
const SHORTEST_ROUND_MS = 1;
/** What takes this long needs no run to warm up. */
const SLOW_MS = 100;

export interface Effort {
  readonly budgetMs: number;
  readonly fewestRounds: number;
}

export function median(values: readonly number[]): number {
  const sorted = values.toSorted((a, b) => a - b);
  const middle = sorted.length >> 1;
  return sorted.length % 2 === 1 ? sorted[middle]! : (sorted[middle - 1]! + sorted[middle]!) / 2;
}

async function time(run: Run, repeats: number): Promise<number> {
  const start = performance.now();
  for (let index = 0; index < repeats; index += 1) await run();
  return (performance.now() - start) / repeats;
}

/** Both ways take turns, so that whatever else the machine does meanwhile burdens both alike. */
export async function measure(row: Row, { budgetMs, fewestRounds }: Effort): Promise<Measured> {
  const prepared = await row.prepare();
  const { plain, ours } = prepared;
  try {
    const first = [await time(plain, 1), await time(ours, 1)] as const;
    const slow = Math.min(...first) >= SLOW_MS;
    const quickest = slow ? SLOW_MS : Math.min(await time(plain, 1), await time(ours, 1));
    const repeats = Math.max(1, Math.ceil(SHORTEST_ROUND_MS / Math.max(quickest, 0.000_1)));
    const plainTimes = slow ? [first[0]] : [];
    const ourTimes = slow ? [first[1]] : [];
    const deadline = performance.now() + budgetMs;
    while (
      plainTimes.length < fewestRounds ||
      (performance.now() < deadline && plainTimes.length < MOST_ROUNDS)
    ) {
      plainTimes.push(await time(plain, repeats));
      ourTimes.push(await time(ours, repeats));
    }
    const plainMs = median(plainTimes);
    const oursMs = median(ourTimes);
    return {
      name: row.name,
      ratio: oursMs / plainMs,
      limit: row.limit ?? null,
      plainMs,
      oursMs,
      rounds: plainTimes.length,
    };
  } finally {
    await prepared.end?.();
  }
}
