/*
 * Checks the translation between a stored workflow template and the parts that the editor works
 * on, in both directions. One test reads a two-step document and writes it back, expecting the
 * same value. The other feeds broken documents to the reader and expects the message that belongs
 * to each fault. Both build their input from the shared constants, changing one field at a time.
 */
import { expect, test } from 'vitest';
import { workflowTemplateDefinition, workflowTemplateEditorParts } from './definition.ts';

const hash = 'a'.repeat(64);
const pin = { library_branch_id: 'b', lineage_root_id: 'r', revision: 0, content_hash: hash };
const connection = { id: 'c', from_node_id: 'one', outcome_key: 'completed', required: true };
/**
 * The spaces around the title are deliberate: the round trip must neither trim nor otherwise tidy
 * what is stored.
 */
const task = {
  node_id: 'one',
  title: ' Roast ',
  default_owner_id: null,
  description: '',
  instructions: 'Slowly.',
  execution_type: 'human',
  priority: 'medium',
  agent_configuration: null,
  guide_storage_reference: null,
  task_branch: pin,
  input_connections: [] as object[],
  canvas_position: { x: 1, y: 2 },
};
const definition = (tasks: readonly object[], more: object = {}) => ({
  schema_version: 1,
  settings: { unified_workspace: null },
  tasks,
  ...more,
});

test('a definition comes back from the editor as it was', () => {
  const stored = definition([task, { ...task, node_id: 'two', input_connections: [connection] }]);
  const parts = workflowTemplateEditorParts(stored);
  expect(parts.nodes[0]).toMatchObject({ execution: 'user', title: ' Roast ' });
  expect(parts.connections).toMatchObject([{ fromNodeId: 'one', toNodeId: 'two' }]);
  expect(workflowTemplateDefinition(parts)).toEqual(stored);
  // With only step 'one' left, the connection into 'two' has no task to be written under, so the
  // result is the first task alone.
  expect(workflowTemplateDefinition({ ...parts, nodes: parts.nodes.slice(0, 1) }).tasks).toEqual([task]);
});

/**
 * The index makes each id distinct, such as a0 to a133.
 */
const many = (count: number, id: string) =>
  Array.from({ length: count }, (_, index) => ({ ...connection, id: `${id}${index}` }));

// The last row spreads 134 connections over each of three steps: 402 in all, two more than the 400
// allowed for a document.
test.each<[string, unknown]>([
  ['workflow template definition data is malformed.', []],
  ['The workflow template schema is unsupported.', { schema_version: '1' }],
  ['workflow template settings data is malformed.', definition([], { settings: null })],
  ['Workflow template tasks are malformed.', definition(Array(201).fill(task))],
  ['workflow template task data is malformed.', definition([{ ...task, node_id: '' }])],
  ['Workflow template position is malformed.', definition([{ ...task, canvas_position: { x: '1', y: 2 } }])],
  ['workflow template task branch data is malformed.', definition([{ ...task, task_branch: null }])],
  ['workflow template default owner data is malformed.', definition([{ ...task, default_owner_id: 4 }])],
  [
    'workflow template connection required must be boolean',
    definition([{ ...task, input_connections: [{ ...connection, required: 'true' }] }]),
  ],
  [
    'Workflow template connections are malformed.',
    definition(['a', 'b', 'c'].map((id) => ({ ...task, node_id: id, input_connections: many(134, id) }))),
  ],
])('"%s"', (message, stored) => {
  expect(() => workflowTemplateEditorParts(stored)).toThrow(message);
});
