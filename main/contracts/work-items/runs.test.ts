/*
 * Tests how superseded runs are followed forwards to the current run and backwards to the first,
 * including chains that loop or point outside the list.
 */
import { expect, test } from 'vitest';
import { currentTaskResolver, earlierRunsOf, firstRunOf } from './runs.ts';

const run = (id: string, supersededByTaskId: string | null = null) => ({ id, supersededByTaskId });

test('a chain of runs leads to the current one and back', () => {
  const [first, second, third] = [run('a', 'b'), run('b', 'c'), run('c')];
  const tasks = [third, first, second];
  expect(['a', 'b', 'c', 'unknown'].map(currentTaskResolver(tasks))).toEqual(['c', 'c', 'c', 'unknown']);
  expect(earlierRunsOf(tasks, 'c')).toEqual([second, first]);
  expect(firstRunOf(tasks, third)).toBe(first);
  expect(firstRunOf(tasks, first)).toBe(first);
});

test('a loop ends, and a link out of the list leads nowhere', () => {
  const loop = [run('a', 'b'), run('b', 'a')];
  // From a the resolver steps to b, whose replacement a was already visited, so it stops at b.
  expect(currentTaskResolver(loop)('a')).toBe('b');
  expect(earlierRunsOf(loop, 'a')).toEqual([loop[1]]);
  expect(currentTaskResolver([run('a', 'elsewhere')])('a')).toBe('a');
});
