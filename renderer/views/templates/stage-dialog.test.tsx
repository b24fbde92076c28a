/*
 * Renders the stage dialog against a faked board request and checks that a locked definition makes
 * the name read-only and takes the remove button away.
 */
import { expect, test } from 'vitest';
import { control, showPage, value } from '../../testing/page.tsx';
import { StageDialog } from './stage-dialog.tsx';

test.each([false, true])('a stage can be renamed and removed unless it is in use (%s)', async (inUse) => {
  const states = ['Known', 'Asked'].map((name) => ({ id: name, name, final: false }));
  // The stage under test has no tasks, and a second stage stands beside it.
  const board = { states, nodes: [], edges: [] } as never;
  const props = { branchId: 'b1', stageId: 'Known', store: {} as never };
  await showPage(<StageDialog {...props} board={board} onClose={() => undefined} />, {
    'workflowBoards.request': () => value({ definitionLocked: inUse }),
  });
  expect(control<HTMLInputElement>('Name').readOnly).toBe(inUse);
  expect(document.querySelectorAll('[aria-label="Remove the stage"]')).toHaveLength(inUse ? 0 : 1);
});
