import { expect, test } from 'vitest';
import { click, showPage, value } from '../../testing/page.tsx';
import { QuickSteps } from './quick-steps.tsx';
import type { Task } from './task.ts';

const TASK = {
  id: 't1',
  workflowId: 'w1',
  revision: 1,
  execution: 'user',
  allowedActions: ['complete'],
} as unknown as Task;

test.each([
  ['none', 'finished'],
  ['switch', 'opened'],
])('a step with the decision "%s" is %s from its row', async (decision, expected) => {
  const seen: string[] = [];
  const outputs = [{ id: 'o1', name: 'Approve', outcome: 'completed' }];
  const definition = { nodes: [{ id: 'n1', kind: 'task', decision, outputs }], edges: [], states: [] };
  await showPage(<QuickSteps task={TASK} onOpen={() => void seen.push('opened')} />, {
    'workflowBoards.request': () => value({ context: { definition, taskIds: { n1: TASK.id } } }),
    'tasks.execute': () => {
      seen.push('finished');
      return value(TASK);
    },
  });
  await click('Mark as done');
  expect(seen).toEqual([expected]);
});
