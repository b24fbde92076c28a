/*
 * Checks where a click on a row's finishing button leads: straight to the command, to a question
 * first, or to the opened task. Each case draws one row with canned answers and collects what
 * happened in `seen`.
 */
import { expect, test } from 'vitest';
import { click, showPage, value } from '../../testing/page.tsx';
import { useQuickSteps } from './quick-steps.tsx';
import type { Task } from './task.ts';

/**
 * Only `complete` is allowed, so the row offers a single button.
 */
const TASK = {
  id: 't1',
  revision: 1,
  execution: 'user',
  allowedActions: ['complete'],
} as unknown as Task;

function Row({ task, onOpen }: { readonly task: Task; readonly onOpen: () => void }) {
  const { quick, question } = useQuickSteps(onOpen);
  return (
    <>
      {quick(task)}
      {question}
    </>
  );
}

test.each([
  ['a task of its own', null, null, 'finished'],
  ['a step without a board', 'w1', null, 'finished'],
  ['a step of a board', 'w1', 'none', 'asked'],
  ['a deciding step', 'w1', 'switch', 'opened'],
])(
  '%s is finished from its row as far as that can be taken back',
  async (_, workflowId, decision, expected) => {
    const seen: string[] = [];
    const outputs = [{ id: 'o1', name: 'Approve', outcome: 'completed' }];
    const definition = { nodes: [{ id: 'n1', kind: 'task', decision, outputs }], edges: [], states: [] };
    // A null `decision` stands for a task without a board and gives a null context. The text
    // 'none' is truthy, so it still builds a board, with a step that decides nothing.
    const context = decision && { definition, taskIds: { n1: TASK.id }, selectedTasks: {} };
    await showPage(
      <Row
        task={{ ...TASK, workflowId, workflowBoard: decision !== null }}
        onOpen={() => void seen.push('opened')}
      />,
      {
        'workflowBoards.request': () => value({ context }),
        'tasks.execute': () => {
          seen.push('finished');
          return value(TASK);
        },
      },
    );
    await click('Mark as done');
    // The question has no handler to record it, so it is looked for on the page. Comparing the
    // whole list also proves that an asked task was not finished as well.
    if (document.querySelector('[role=dialog]')) seen.push('asked');
    expect(seen).toEqual([expected]);
  },
);
