/*
 * Compares a scheduler pass over 1,000 automations with one over 100 while nothing is due, so that
 * only the cost of looking through them is left. Each world is settled before its `pass` is handed
 * over.
 */
import { automation, schedulerWorld } from '../main/automations/testing/world.ts';
import type { Row } from '../tooling/bench/row.ts';

const ZONES = ['Europe/Berlin', 'America/St_Johns', 'Asia/Kolkata'];
const EXPRESSIONS = ['0 9 * * *', '30 7 * * 1', '0 */2 * * 1-5', '0 8 1 * *'];

/** A scheduler that has started all that was due. */
async function settledPass(count: number) {
  // Zones and expressions cycle apart, giving twelve pairs: index 5 gets Asia/Kolkata with '30 7 *
  // * 1'.
  const definitions = Array.from({ length: count }, (_, index) =>
    automation(index + 1, {
      timeZone: ZONES[index % ZONES.length] ?? 'UTC',
      schedule: { kind: 'cron', expression: EXPRESSIONS[index % EXPRESSIONS.length] ?? '' },
    }),
  );
  const world = schedulerWorld(definitions);
  world.now = Date.parse('2026-02-11T10:00Z');
  await world.pass();
  await world.pass();
  if (world.admitted.length !== count) throw new Error('The automations did not run.');
  return world.pass;
}

export const rows: readonly Row[] = [
  {
    name: 'a pass with nothing due over 1,000 automations against one over 100',
    limit: 12,
    prepare: async () => ({ plain: await settledPass(100), ours: await settledPass(1000) }),
  },
];
