import { expect, test } from 'vitest';
import { defaultStageLook } from '../../main/contracts/boards/build-overview.ts';
import {
  WorkflowBoardDefinitionSchema,
  workflowOutputPorts,
  type WorkflowBoardDefinition,
} from '../../main/contracts/boards/definition.ts';
import { stageLook, waysOut } from './board.ts';

const id = (number: number) => `00000000-0000-4000-8000-${String(number).padStart(12, '0')}`;
const [first, second, last, decision, plain] = [1, 2, 3, 10, 11].map(id) as [
  string,
  string,
  string,
  string,
  string,
];

const board = (
  outputs?: { id: string; name: string; outcome: 'completed' | 'error' }[],
): WorkflowBoardDefinition =>
  WorkflowBoardDefinitionSchema.parse({
    version: 2,
    entity: {
      name: 'Supplier',
      icon: 'box',
      fields: [{ id: id(5), name: 'Origin', type: 'text', required: true, visible: true }],
    },
    states: [
      { id: first, name: 'New', final: false },
      { id: second, name: 'Tasting', final: false },
      { id: last, name: 'Approved', final: true },
    ],
    nodes: [
      { id: plain, kind: 'task', stateId: first, decision: 'none' },
      { id: decision, kind: 'task', stateId: second, decision: 'switch', ...(outputs && { outputs }) },
      { id: id(12), kind: 'change_state', stateId: second, targetStateId: last },
      { id: id(13), kind: 'end', stateId: second },
    ],
    edges: [
      { id: id(20), from: decision, to: id(12) },
      { id: id(21), from: decision, to: id(13) },
    ],
  });

// The page cannot carry the board's schema, so its own rules are held to the ones that stand beside it.
test('stages look and decisions end as the board itself has it', () => {
  const definition = board();
  for (const state of definition.states) {
    expect(stageLook(state, definition)).toEqual(defaultStageLook(definition, state.id));
  }
  expect(waysOut(definition, decision)).toEqual([
    { id: id(20), name: 'Approved', outcome: 'completed' },
    { id: id(21), name: null, outcome: 'completed' },
  ]);
  const named = board([{ id: id(30), name: 'Good', outcome: 'completed' }]);
  expect(waysOut(named, decision)).toEqual(workflowOutputPorts(named, decision));
  expect(waysOut(definition, decision).map((way) => way.id)).toEqual(
    workflowOutputPorts(definition, decision).map((port) => port.id),
  );
  expect(waysOut(definition, plain)).toEqual([]);
});
