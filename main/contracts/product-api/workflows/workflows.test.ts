/*
 * Checks the parsers for list items, full views and commands of a workflow. Each part starts from
 * one valid sample, and the refused cases spread a single change over it, so the expected message
 * can be traced to that change.
 */
import { expect, test } from 'vitest';
import { ids, person } from '../testing/samples.ts';
import { parseWorkflowCommand } from './commands.ts';
import { parseWorkflowListItem, parseWorkflowView, serializeWorkflowView } from './views.ts';

/**
 * Leaves out the collaborators, their count and the workspace, so that the first test can see the
 * defaults.
 */
const item = {
  id: ids.workflow,
  title: 'Quarterly close',
  description: '',
  completedAt: null,
  archivedAt: null,
  revision: 1,
  totalTaskCount: 2,
  finalTaskCount: 2,
  allowedActions: ['archive'],
};

test('a list item counts at least the members that it shows', () => {
  expect(parseWorkflowListItem(item)).toMatchObject({
    collaborators: [],
    collaboratorCount: 0,
    unifiedWorkspace: null,
  });
  // The same person twice counts as two; the list is not checked for repeats.
  const shown = { ...item, collaborators: [person, person] };
  expect(parseWorkflowListItem({ ...shown, collaboratorCount: 40 }).collaboratorCount).toBe(40);
  expect(() => parseWorkflowListItem({ ...shown, collaboratorCount: 1 })).toThrow('collaborator count');
  expect(() => parseWorkflowListItem({ ...item, finalTaskCount: 3 })).toThrow('Invalid workflow task counts');
});

/**
 * Revision 0, a negative limit and a fractional coordinate are all valid and placed here to prove
 * it.
 */
const node = {
  id: ids.task,
  revision: 0,
  title: 'Close the books',
  description: '',
  instructions: '',
  status: 'completed',
  execution: 'user',
  priority: 'medium',
  owner: person,
  reviewer: null,
  scheduledFor: null,
  dueOn: null,
  position: { x: -1_000_000, y: 0.5 },
  ready: true,
};
/**
 * The target is the user's id, which belongs to no node, and still the view accepts it.
 */
const connection = { id: 'c', fromTaskId: ids.task, toTaskId: ids.user, required: true, outcomeKey: 'error' };
/**
 * A view has no task counts and refuses fields that it does not know, so both are taken out before
 * the rest is reused.
 */
const { totalTaskCount: _total, finalTaskCount: _final, ...common } = item;
const view = {
  ...common,
  revision: 0,
  graphRevision: 0,
  members: [{ id: ids.user, name: 'Ann Lee', initials: 'AL', role: 'manager' }],
  nodes: [node],
  connections: [connection],
};

test('a workflow passes without defaults and leaves with a list of actions', () => {
  // Equality with the input shows two things: no optional field was filled in, and the actions are
  // a list again.
  expect(serializeWorkflowView(parseWorkflowView(view))).toEqual(view);
});

// The first row fails because `person` has an email, which a member may not carry.
test.each<[Record<string, unknown>, string]>([
  [{ members: [{ ...person, role: 'viewer' }] }, 'Unexpected field: email'],
  [{ nodes: [{ ...node, position: { x: 1_000_001, y: 0 } }] }, 'position.x is invalid'],
  [{ nodes: [{ ...node, handoff: { summary: null, files: [''] } }] }, 'handoff file is invalid'],
  [{ connections: [{ ...connection, outcomeKey: 'skipped' }] }, 'Workflow outcome is invalid'],
])('%# is no workflow', (change, message) => {
  expect(() => parseWorkflowView({ ...view, ...change })).toThrow(message);
});

test('a member is taken out by a null role', () => {
  const command = {
    kind: 'replace_member',
    workflowId: ids.workflow,
    expectedRevision: 1,
    memberUserId: ids.user,
    role: null,
  };
  // The null has to survive parsing, because it is what tells removal from a new role.
  expect(parseWorkflowCommand(command)).toEqual(command);
  expect(() => parseWorkflowCommand({ ...command, role: 'owner' })).toThrow('role is invalid');
  expect(() => parseWorkflowCommand({ ...command, kind: 'rename' })).toThrow('workflow command is invalid');
});
