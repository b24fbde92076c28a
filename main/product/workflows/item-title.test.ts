/*
 * Pins down how an item gets its name: first from fields alone, then from cached records of a
 * finished item, where a title of its own comes before its fields.
 */
import { expect, test } from 'vitest';
import type { WorkflowEntityDefinition } from '../../contracts/boards/definition.ts';
import { itemTitle, mirroredItemTitle } from './item-title.ts';

const field = (id: string, more: object = {}) => ({ id, visible: true, identity: false, ...more });

// In the second case the identity holds only a space, which trims to nothing, so the next visible
// field wins with its values joined. In the third, 0 counts as text.
test.each([
  ['its identity', [field('a'), field('b', { identity: true })], { a: 'A', b: 'B' }, 'B'],
  ['what its card shows', [field('a'), field('b', { identity: true })], { a: ['x', 'y'], b: ' ' }, 'x, y'],
  ['any value when its card shows none', [field('a', { visible: false })], { a: 0 }, '0'],
  ['its workflow', [field('a')], { a: null }, 'Workflow'],
])('an item is named by %s', (_name, fields, data, expected) => {
  const entity = { name: 'Item', icon: 'box', fields } as unknown as WorkflowEntityDefinition;
  expect(itemTitle({ title: 'Workflow', data, entity })).toBe(expected);
});

// The first three rows leave out the organization and get 'o1', the one asked for below. The last
// sets 'o2' on the board instance, and even a given title is then withheld.
test.each([
  ['the title that it was given', { title: 'Altura' }, 'Altura'],
  ['its fields when it only has the title of its template', { title: 'Supplier onboarding' }, '2027-01-16'],
  ['its fields without a title', {}, '2027-01-16'],
  ['nothing in another organization', { title: 'Altura' }, undefined, 'o2'],
])('a finished item is named by %s', (_name, card, expected, organizationId = 'o1') => {
  const day = '6f1c2a9e-1d6b-4c53-9a57-000000000001';
  const fields = [{ ...field(day), name: 'Day', type: 'date', required: false }];
  const definition = { entity: { name: 'Supplier', icon: 'box', fields } };
  const records: Record<string, object> = {
    workflow_cards: { ...card, entity_data: { [day]: '2027-01-16' } },
    workflow_board_instances: { organization_id: organizationId, branch_id: 'b1', definition },
  };
  const cacheRecord = (collection: string) => ({ payload: records[collection] }) as never;
  const title = mirroredItemTitle({ cacheRecord }, 'w1', 'o1', () => 'Supplier onboarding');
  expect(title).toBe(expected);
});
