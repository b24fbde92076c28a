/*
 * Checks that a way which finishes the item waits for a confirmation, while another one is carried
 * out with the first click. The page runs against a stubbed request that records completions.
 */
import { expect, test } from 'vitest';
import { click, showPage, value } from '../../testing/page.tsx';
import type { Task } from '../tasks/task.ts';
import { WaysOut, useWaysOut } from './ways-out.tsx';

const TASK = { id: 't1', revision: 1, title: 'Sign', workflowId: 'w1', workflowTitle: 'Finca' } as Task;
const outputs = ['Stop', 'Go on'].map((name) => ({ id: name, name, outcome: 'completed' }));
/**
 * "Stop" leads to the end node and "Go on" to another task, which is the difference under test.
 */
const CONTEXT = {
  definition: {
    nodes: [
      { id: 'sign', kind: 'task', stateId: 's', decision: 'switch', outputs },
      { id: 'send', kind: 'task', stateId: 's', decision: 'none' },
      { id: 'end', kind: 'end', stateId: 's' },
    ],
    edges: [
      { id: 'e1', from: 'sign', to: 'end', outputId: 'Stop' },
      { id: 'e2', from: 'sign', to: 'send', outputId: 'Go on' },
    ],
    states: [{ id: 's', name: 'Contract' }],
  },
  stateId: 's',
  nodeStates: { sign: 'ready', send: 'pending', end: 'pending' },
  taskIds: { sign: 't1' },
  selectedTasks: {},
};

function Decision() {
  return <WaysOut task={TASK} ways={useWaysOut(TASK)} />;
}

test('a decision that finishes its item asks first, any other one is taken at once', async () => {
  const sent: unknown[] = [];
  await showPage(<Decision />, {
    'workflowBoards.request': (request: { action: string; outputId?: string }) => {
      // Readings of the context use the same method, so the action tells a completion apart.
      if (request.action === 'task.complete') sent.push(request.outputId);
      // The context never changes, so both buttons are still there after the first decision.
      return value({ context: CONTEXT });
    },
  });
  await click('Stop');
  expect(document.querySelector('[role=dialog]')?.textContent).toContain(
    '“Finca” is then finished for good.',
  );
  // At this point the click has opened the dialog and sent nothing.
  expect(sent).toEqual([]);
  await click('Mark as done');
  await click('Go on');
  expect(sent).toEqual(['Stop', 'Go on']);
});
