import { expect, test } from 'vitest';
import { handoverOf } from './successors.ts';

test('everything goes to one person, but for what was given to somebody else', () => {
  const items = (['task', 'task', 'automation'] as const).map((kind, index) => ({
    kind,
    id: `item-${index}`,
    title: '',
  }));
  const single = { 'item-0': 'ann', 'item-2': 'ben', 'left the list': 'ann' };
  expect(handoverOf(items, 'ann', single)).toEqual({
    defaultRecipientId: 'ann',
    assignments: [{ kind: 'automation', id: 'item-2', recipientId: 'ben' }],
  });
  expect(handoverOf([], 'ann', single)).toBeNull();
});
