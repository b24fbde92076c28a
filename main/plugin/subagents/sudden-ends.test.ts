import { expect, test } from 'vitest';
import { atEveryEnd, outside } from '../../support/testing/sudden-ends.ts';
import { subagentWorld } from './testing/world.ts';

test('a subagent that has begun works once and reports once, wherever the runtime ends', () =>
  atEveryEnd(async (live, moment) => {
    const world = await subagentWorld();
    const { hooks, delegate } = world.start(outside);
    let answer = 'none';
    await live(
      async () => {
        const call = delegate({ background: true });
        answer = await call.then(
          () => 'running',
          () => 'failed',
        );
        await world.settled(300);
      },
      async () => hooks.dispose?.(),
    );
    const hadBegun = world.prompts('child1').length > 0;

    world.start();
    await world.settled();
    const reports = world.prompts('parent');
    const isOwed = hadBegun || answer === 'running';
    expect(reports.length, moment).toBeGreaterThanOrEqual(isOwed ? 1 : 0);
    expect(reports.length, moment).toBeLessThanOrEqual(answer === 'failed' ? 0 : 1);
    expect([moment, world.answers('child1')]).toEqual([moment, reports.length]);
  }));
