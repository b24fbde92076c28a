/*
 * Checks how a handover preview becomes rows, counts and at last the recipients sent with a
 * command. One fixture runs through all three functions, and the rows of the first feed the last.
 */
import { expect, test } from 'vitest';
import type { ProjectHandoverPreview } from '../../../main/contracts/product-api/projects/members.ts';
import { handoverCounts, handoverItems, handoverOf } from './successors.ts';

/**
 * The workflow title doubles as its id, so null makes a task outside any workflow.
 */
const task = (id: string, title: string, workflowTitle: string | null, status = 'not_started') =>
  ({
    id,
    title,
    workflowTitle,
    workflowId: workflowTitle,
    status,
    archived: false,
  }) as ProjectHandoverPreview['tasks'][number];

const PREVIEW: ProjectHandoverPreview = {
  tasks: [
    task('t1', 'Taste: Altura', 'Altura', 'completed'),
    task('t2', 'Taste: Lorena', 'Lorena'),
    task('t3', 'Call', null),
    task('t4', 'Call', null, 'cancelled'),
  ],
  automations: [{ id: 'a1', title: 'Taste', active: true }],
};

test('equal steps go to one person, and all else that was not given to somebody else goes to the first', () => {
  // `t1` and `t2` share a row because their step name is equal without the item. The two calls
  // belong to no workflow and stay apart despite their title.
  const items = handoverItems(PREVIEW);
  expect(items.map(({ title, ids }) => [title, ...ids])).toEqual([
    ['Taste', 't1', 't2'],
    ['Call', 't3'],
    ['Call', 't4'],
    ['Taste', 'a1'],
  ]);
  // Finished are `t1` and the cancelled `t4`; open are `t2`, `t3` and the automation.
  expect(handoverCounts(PREVIEW)).toEqual({ open: 3, finished: 2 });
  // `t3` names the default recipient and the last key fits no row, so neither yields an
  // assignment.
  const single = { t1: 'ben', t3: 'ann', 'left the list': 'ben' };
  expect(handoverOf(items, 'ann', single)).toEqual({
    defaultRecipientId: 'ann',
    assignments: [
      { kind: 'task', id: 't1', recipientId: 'ben' },
      { kind: 'task', id: 't2', recipientId: 'ben' },
    ],
  });
  expect(handoverOf([], 'ann', single)).toBeNull();
});
