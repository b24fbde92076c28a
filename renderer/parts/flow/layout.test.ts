/*
 * Checks the layout by how places relate, such as above, beside or inside a lane, and not by fixed
 * coordinates. Small drawings are built from lists of lanes and edges, laid out by `layoutFlow`,
 * and the places are then compared or handed on to `neighbourOf`.
 */
import { expect, test } from 'vitest';
import { layoutFlow, neighbourOf, type Flow } from './layout.ts';

const flow = (lanes: Record<string, string[]>, edges: [string, string][]): Flow => ({
  lanes: Object.keys(lanes).map((id) => ({ id })),
  nodes: Object.entries(lanes).flatMap(([laneId, ids]) =>
    ids.map((id) => ({ id, laneId, width: 100, height: 50 })),
  ),
  edges: edges.map(([from, to]) => ({ id: `${from}${to}`, from, to })),
});

/**
 * The way from d to a closes a circle, e leads to itself and y leads into the other lane, and none
 * of them may push a node down. Lane one gets the rows a and e, then b and c, then d.
 */
const looping = flow({ one: ['a', 'b', 'c', 'd', 'e'], two: ['x', 'y'] }, [
  ['a', 'b'],
  ['a', 'c'],
  ['b', 'd'],
  ['c', 'd'],
  ['a', 'd'],
  ['d', 'a'],
  ['e', 'e'],
  ['x', 'y'],
  ['y', 'c'],
]);

test('work runs downwards, nothing lies on anything else, and a way back ends the drawing too', () => {
  const { places, lanes, width } = layoutFlow(looping);
  const y = (id: string) => places.get(id)!.y;
  expect([y('a') < y('b'), y('b') === y('c'), y('c') < y('d'), y('x') < y('y')]).toEqual([
    true,
    true,
    true,
    true,
  ]);
  const boxes = [...places.values()];
  for (const [index, one] of boxes.entries()) {
    for (const other of boxes.slice(index + 1)) {
      const apart = one.x + one.width <= other.x || other.x + other.width <= one.x || one.y !== other.y;
      expect(apart).toBe(true);
    }
  }
  for (const { id, laneId } of looping.nodes) {
    const lane = lanes.find((candidate) => candidate.id === laneId)!;
    expect(places.get(id)!.x).toBeGreaterThanOrEqual(lane.x);
    expect(places.get(id)!.x + 100).toBeLessThanOrEqual(lane.x + lane.width);
  }
  expect(width).toBe(lanes.reduce((sum, lane) => sum + lane.width, 0));
});

test('a way that leaves out a task runs beside it', () => {
  const { places } = layoutFlow(
    flow({ one: ['a', 'b', 'c'] }, [
      ['a', 'b'],
      ['b', 'c'],
      ['a', 'c'],
    ]),
  );
  // The long line comes down at the middle of c, so that middle has to be right of b.
  const [passed, end] = [places.get('b')!, places.get('c')!];
  expect(end.x + end.width / 2).toBeGreaterThan(passed.x + passed.width);
});

test('arrow keys go to the next row of the lane, and across to the next lane', () => {
  const { places } = layoutFlow(looping);
  const next = (id: string, key: string) => neighbourOf(places, looping.nodes, id, key);
  expect(next('b', 'ArrowRight')).toBe('c');
  // The middle of d lies exactly between b and c, so either is a right answer.
  expect(next('d', 'ArrowUp')).toMatch(/[bc]/);
  expect(next('c', 'ArrowLeft')).toBe('b');
  expect(next('x', 'ArrowDown')).toBe('y');
  expect(next('y', 'ArrowRight')).toBeNull();
});

test('a thousand steps in a row are drawn without running out of stack', () => {
  // A chain is the deepest walk there is: the path in `forwardEdges` holds all 1000 nodes at once.
  const ids = Array.from({ length: 1000 }, (_, index) => `n${index}`);
  const chain = flow(
    { one: ids },
    ids.slice(1).map((id, index) => [`n${index}`, id]),
  );
  expect(layoutFlow(chain).places.size).toBe(1000);
});
