/*
 * Checks how routeLines spreads ways over lanes, reading the y of each line as a depth below the
 * stages.
 */
import { expect, test } from 'vitest';
import { STAGE, routeLines } from './routes.ts';

/**
 * 'ab' stands for a way from a to b.
 */
const route = (way: string) => ({ from: way[0]!, to: way[1]!, label: null });

test('ways that would cross each other below the stages get lanes of their own', () => {
  const stages = ['a', 'b', 'c', 'd', 'e'];
  // Of these, 'xb' starts at no known stage and 'bb' leads to itself, so neither gives a line.
  const { lines, height } = routeLines(stages, ['ab', 'ca', 'bd', 'ec', 'xb', 'bb'].map(route));
  const depths = Object.fromEntries(lines.map(({ key, y }) => [key, y - STAGE.height]));
  expect(Object.keys(depths)).toEqual(['a>b', 'c>a', 'b>d', 'e>c']);
  expect(depths['a>b']).toBeLessThan(0);
  // c>a covers stages 0 to 2 and e>c covers 2 to 4. They only touch, so they share a lane, while
  // b>d from 1 to 3 overlaps both and goes deeper.
  expect(depths['c>a']).toBe(depths['e>c']);
  expect(depths['b>d']).toBeGreaterThan(depths['c>a']!);
  expect(height).toBeGreaterThan(STAGE.height + depths['b>d']!);
  expect(routeLines(stages, [route('ab')]).height).toBe(STAGE.height);
});
