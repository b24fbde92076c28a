/*
 * Compares the two ways of a row and reduces them to their medians and a ratio. `measure` prepares
 * the row, then lets `timeBoth` clock it or `askBoth` collect the amounts its runs answer,
 * depending on the unit. Both fill the arrays of a `Series` in pairs, so the two stay equally
 * long.
 */
import type { Prepared, Row, Run } from './row.ts';

export interface Measured {
  readonly name: string;
  readonly ratio: number;
  readonly limit: number | null;
  readonly unit: 'ms' | NonNullable<Row['unit']>;
  readonly plain: number;
  readonly ours: number;
  readonly rounds: number;
}

const MAX_ROUNDS = 400;
/** Quicker work runs several times in a round, since a clock reading is not free. */
const MIN_ROUND_MS = 1;
/** What takes this long needs no run to warm up. */
const SLOW_MS = 100;

interface Effort {
  readonly brief: boolean;
  readonly budgetMs: number;
  readonly fewestRounds: number;
}

/**
 * Sorts a copy, so the series keeps its order. 3, 9, 4, 8 gives (4 + 8) / 2 = 6; an empty list
 * gives NaN.
 */
function median(values: readonly number[]): number {
  const sorted = values.toSorted((a, b) => a - b);
  const middle = sorted.length >> 1;
  return sorted.length % 2 === 1 ? sorted[middle]! : (sorted[middle - 1]! + sorted[middle]!) / 2;
}

async function time(run: Run, repeats: number): Promise<number> {
  const start = performance.now();
  for (let index = 0; index < repeats; index += 1) await run();
  return (performance.now() - start) / repeats;
}

interface Series {
  readonly plain: number[];
  readonly ours: number[];
}

/** Both ways take turns, so that whatever else the machine does meanwhile burdens both alike. */
async function timeBoth({ plain, ours }: Prepared, { budgetMs, fewestRounds }: Effort): Promise<Series> {
  const first = [await time(plain, 1), await time(ours, 1)] as const;
  // If either way is quicker, the first runs count as warm-up and both are clocked again;
  // otherwise they become the first round.
  const slow = Math.min(...first) >= SLOW_MS;
  const quickest = slow ? SLOW_MS : Math.min(await time(plain, 1), await time(ours, 1));
  // At 0.03 ms a run this gives 34 repeats; the lower bound keeps a reading of zero from dividing
  // by zero and caps the repeats at 10,000.
  const repeats = Math.max(1, Math.ceil(MIN_ROUND_MS / Math.max(quickest, 0.000_1)));
  const times: Series = slow ? { plain: [first[0]], ours: [first[1]] } : { plain: [], ours: [] };
  const deadline = performance.now() + budgetMs;
  // The fewest rounds are run even past the deadline.
  while (
    times.plain.length < fewestRounds ||
    (performance.now() < deadline && times.plain.length < MAX_ROUNDS)
  ) {
    times.plain.push(await time(plain, repeats));
    times.ours.push(await time(ours, repeats));
  }
  return times;
}

/** Amounts hardly vary, so a few answers of each will do. */
async function askBoth({ plain, ours }: Prepared, { fewestRounds }: Effort): Promise<Series> {
  const amounts: Series = { plain: [], ours: [] };
  while (amounts.plain.length < fewestRounds) {
    amounts.plain.push(Number(await plain()));
    amounts.ours.push(Number(await ours()));
  }
  return amounts;
}

export async function measure(row: Row, effort: Effort): Promise<Measured> {
  const { name, limit = null, unit = 'ms' } = row;
  // Stands before the `try`, since a failed set-up leaves nothing to call `end` on.
  const prepared = await row.prepare(effort.brief);
  try {
    const series = await (unit === 'ms' ? timeBoth(prepared, effort) : askBoth(prepared, effort));
    const plain = median(series.plain);
    const ours = median(series.ours);
    return { name, ratio: ours / plain, limit, unit, plain, ours, rounds: series.plain.length };
  } finally {
    await prepared.end?.();
  }
}
