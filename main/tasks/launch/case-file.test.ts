import { expect, test } from 'vitest';
import { taskDecisionChoices } from './case-file.ts';

const yes = { id: 'yes', name: 'Accept' };
const no = { id: 'no', name: ' ', outcome: 'completed' };
const timeout = { id: 'late', outcome: 'error' };

function choicesOf(node: object | null, organizationId = 'o') {
  const definition = {
    states: [],
    entity: { fields: [] },
    nodes: [{ id: 'N', kind: 'task', stateId: 's', ...node }],
  };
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
