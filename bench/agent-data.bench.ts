/*
 * Sets a search over 10,000 tasks against the same search over 1,000, once for the search itself
 * and once for how long it holds the event loop. Both brokers are started and searched once before
 * measuring.
 */
import { startBroker } from '../main/data-broker/testing/broker.ts';
import type { Prepared, Row } from '../tooling/bench/row.ts';
import { longestHold } from './support/longest-hold.ts';

type Search = () => Promise<void>;

/** One match, in the last task: the search must read them all. */
async function searchOver(count: number) {
  const description = 'Check the figures with the supplier and write down what was agreed. '.repeat(4);
  const tasks = Array.from({ length: count }, (_, index) => ({
    title: index === count - 1 ? 'The needle' : `Task ${index}`,
    status: 'not_started',
    priority: 'normal',
    description,
  }));
  const { run, runtime } = await startBroker({ tasks });
  const search: Search = async () => {
    const { exitCode, stderr } = await run('grep', 'needle');
    // A search that failed or was cut short would look fast, so it ends the benchmark instead of
    // counting.
    if (exitCode !== 0 || stderr.includes('truncated')) throw new Error(`The search failed: ${stderr}`);
  };
  return { search, stop: () => runtime.stop() };
}

async function compare(measured: (search: Search) => unknown): Promise<Prepared> {
  const [small, large] = [await searchOver(1_000), await searchOver(10_000)];
  // Leaves the cost of a first search out of both measurements.
  await Promise.all([small.search(), large.search()]);
  return {
    // The small set is the baseline, so the result shows how the cost grows with ten times the
    // tasks.
    plain: () => measured(small.search),
    ours: () => measured(large.search),
    end: () => small.stop().then(large.stop),
  };
}

export const rows: readonly Row[] = [
  {
    name: 'ostrel-data grep over 10,000 tasks, against 1,000',
    limit: 12,
    prepare: () => compare((search) => search()),
  },
  {
    name: 'the event loop during that grep, against 1,000',
    limit: 2,
    unit: 'ms held',
    prepare: () => compare(longestHold),
  },
];
