import { expect, test } from 'vitest';
import type { WorkflowEntityDefinition } from '../../contracts/boards/definition.ts';
import { itemTitle } from './item-title.ts';

const field = (id: string, more: object = {}) => ({ id, visible: true, identity: false, ...more });

test.each([
  ['its identity', [field('a'), field('b', { identity: true })], { a: 'A', b: 'B' }, 'B'],
  ['what its card shows', [field('a'), field('b', { identity: true })], { a: ['x', 'y'], b: ' ' }, 'x, y'],
  ['any value when its card shows none', [field('a', { visible: false })], { a: 0 }, '0'],
  ['its workflow', [field('a')], { a: null }, 'Workflow'],
])('an item is named by %s', (_name, fields, data, expected) => {
  const entity = { name: 'Item', icon: 'box', fields } as unknown as WorkflowEntityDefinition;
  expect(itemTitle({ title: 'Workflow', data, entity })).toBe(expected);
});
