/*
 * Checks which choices a task's workflow step offers and what earlier tasks hand over to a later
 * one, using small cache objects built in place. The choices tests go through one helper that
 * makes a board with a single node and a task row pointing at it. The case file test feeds a board
 * of three stages and eight task rows through selection, ordering and redaction in one go.
 */
import { expect, test } from 'vitest';
import { taskRow } from '../../product/testing/application.ts';
import { uuid } from '../../support/testing/uuid.ts';
import { taskCaseFile, taskDecisionChoices } from './case-file.ts';

const yes = { id: 'yes', name: 'Accept' };
/**
 * The blank name makes the choice fall back to its id, and the explicit outcome counts the same as
 * the missing one on `yes`.
 */
const no = { id: 'no', name: ' ', outcome: 'completed' };
const timeout = { id: 'late', outcome: 'error' };

function choicesOf(node: object | null, organizationId = 'o') {
  // The node is 'N' here and 'n' on the task row, so a match depends on both ids being put in
  // canonical form first.
  const definition = {
    states: [],
    entity: { fields: [] },
    nodes: [{ id: 'N', kind: 'task', stateId: 's', ...node }],
  };
  // A null node leaves out the board row, and there is no workflows row either: that is the gap
  // which must come out as 'unknown'.
  const rows: Record<string, object | null> = {
    tasks: { workflow_node_id: 'n' },
    workflow_board_instances: node && {
      organization_id: organizationId,
      workflow_id: 'w',
      definition,
      node_states: {},
    },
  };
  const cache = {
    getRecord: (_: unknown, collection: string) => rows[collection] && { payload: rows[collection] },
  };
  return taskDecisionChoices(
    { cache, scope: { organizationId: 'o' } } as never,
    { id: 't', workflowId: 'w' } as never,
  );
}

// The outputs `yes` and `timeout` give nothing for feedback but one choice for a switch, because a
// single way on is left once the error outcome is filtered out.
test.each([
  [{ decision: 'none' }, undefined],
  [{ decision: 'feedback', outputs: [yes, timeout] }, undefined],
  [{ decision: 'feedback', outputs: [yes, no] }, [yes, { id: 'no', name: 'no' }]],
  [{ decision: 'switch', outputs: [yes, timeout] }, [yes]],
  [{ decision: 'switch' }, 'unknown'],
  [null, 'unknown'],
])('the step %j offers %j', (node, choices) => {
  expect(choicesOf(node)).toEqual(choices);
});

test("another organization's board is refused, not taken for a gap", () => {
  expect(() => choicesOf({}, 'other')).toThrow('Workflow access is unavailable.');
});

test('the case file lists handoffs newest first without keys, and marks those that no longer hold', () => {
  const stages = ['Ask', 'Check', 'Pay'];
  // The number also sets the day of the last update, so a higher number is a later handoff.
  const finished = (number: number, stage: string, more = {}) =>
    taskRow(number, {
      status: 'completed',
      workflow_node_id: `in${stage}`,
      result_text: 'Done.',
      updated_at: `2026-04-0${number}T00:00:00Z`,
      ...more,
    });
  const own = finished(9, 'Check');
  // Tasks 1 to 4 are expected back. Task 5 failed, 6 is archived, 7 has only a blank result and
  // the last is the task itself.
  const tasks = [
    finished(1, 'Ask', { result_text: `The key is sk-${'a1B2'.repeat(10)}.` }),
    finished(2, 'Check'),
    finished(3, 'Pay'),
    finished(4, 'Pay', { superseded_by_task_id: uuid(3) }),
    finished(5, 'Ask', { status: 'error' }),
    finished(6, 'Ask', { archived_at: '2026-04-06T00:00:00Z' }),
    finished(7, 'Ask', { result_text: ' ' }),
    own,
  ];
  const organizationId = own['organization_id'];
  const definition = {
    states: stages.map((name) => ({ id: name.toLowerCase(), name })),
    entity: { fields: [] },
    nodes: stages.map((name) => ({ id: `in${name}`, kind: 'task', stateId: name.toLowerCase() })),
  };
  const board = { organization_id: organizationId, workflow_id: 'w', definition, node_states: {} };
  const cache = {
    getRecord: (_: unknown, collection: string) => ({ payload: collection === 'tasks' ? own : board }),
    recordsForWorkflow: () => tasks.map((payload) => ({ payload })),
  };
  const task = { id: uuid(9), organizationId, workflowId: 'w', rerunFromStateId: 'pay' };
  const caseFile = taskCaseFile({ cache, scope: { organizationId } } as never, task as never);
  expect(caseFile?.rerun).toEqual({ fromStage: 'Pay' });
  // The task stands in Check, index 1, so the Pay tasks at index 2 lie ahead of it. Task 4 lies
  // there too, but being superseded is tested first.
  expect(caseFile?.finishedTasks.map(({ title, outdated }) => [title, outdated])).toEqual([
    ['Task 4', 'earlier_run'],
    ['Task 3', 'before_going_back'],
    ['Task 2', undefined],
    ['Task 1', undefined],
  ]);
  expect(caseFile?.finishedTasks.at(-1)?.handoff.summary).toBe('The key is [credential redacted].');
});
