/*
 * Checks which actions a person may take on workflows and tasks, who may edit or delete a Library
 * branch, and which usage events are accepted. For workflows and tasks, each case filters a list
 * of actions through the permission check and compares what is left, so an action too many fails
 * it just as a missing one does. The fixtures describe one actor, me, and each case overrides the
 * fields that matter to it.
 */
import { expect, test } from 'vitest';
import {
  canDeleteLibraryBranch,
  canEditLibraryBranch,
  validateLibraryUsageEvent,
  type LibraryBranchRecord,
} from './library.ts';
import {
  canPerformTaskAction,
  canPerformWorkflowAction,
  type PermissionTask,
  type TaskAction,
  type WorkflowAction,
} from './permissions.ts';
import type { AccessRole, Actor, WorkflowRecord } from './records.ts';

/**
 * The expected strings follow the order of this list, so moving an entry changes them, and an
 * action left out of it is not tested.
 */
const WORKFLOW_ACTIONS: WorkflowAction[] = [
  'read',
  'archive',
  'restore',
  'complete',
  'manage_members',
  'update_structure',
  'update_metadata',
  'create_task',
  'delete_task',
];
const TASK_ACTIONS: TaskAction[] = [
  'read',
  'comment',
  'edit',
  'edit_due_date',
  'reassign',
  'cancel',
  'complete',
  'start',
  'reset',
  'submit_review',
  'replace_review',
  'direct_reopen',
  'cascade_reopen',
  'cancel_share',
];

interface Person {
  readonly user?: string;
  readonly organization?: string;
  readonly status?: string;
  readonly role?: string;
  readonly workflow?: AccessRole;
  readonly project?: AccessRole;
}
/**
 * The actor id stays me whatever user is set to. Another user therefore yields a membership that
 * belongs to somebody else, which must grant nothing.
 */
const person = ({
  user = 'me',
  organization = 'org',
  status = 'active',
  role = 'member',
  workflow,
  project,
}: Person = {}): Actor => ({
  actorUserId: 'me',
  organizationMembership: { organizationId: organization, userId: user, status, role },
  workflowMembership: workflow === undefined ? null : { workflowId: 'flow', userId: user, role: workflow },
  projectRole: project,
});

/**
 * The id matches the workflow membership that person builds; a workflow with another id makes that
 * membership foreign.
 */
const open: WorkflowRecord = { id: 'flow', organizationId: 'org', archivedAt: null, completedAt: null };
const archived = { ...open, archivedAt: '2026-01-01' };
const completed = { ...open, completedAt: '2026-01-01' };

// Roles in the organization and in the workflow are separate sources of rights. An administrator
// without a workflow role gets four actions, but none that change structure or tasks, and a
// suspended owner gets nothing. Archiving takes a manager down to reading and restoring.
test.each<[string, WorkflowRecord, Person, string]>([
  [
    'an administrator without workflow membership',
    open,
    { role: 'administrator' },
    'read archive complete manage_members',
  ],
  ['an administrator elsewhere', open, { role: 'owner', organization: 'other' }, ''],
  ['an owner who left', open, { role: 'owner', status: 'suspended' }, ''],
  ["somebody else's membership", open, { role: 'owner', user: 'other' }, ''],
  ['a collaborator', open, { workflow: 'collaborator' }, 'read'],
  ['an editor of a completed workflow', completed, { workflow: 'editor' }, 'read archive'],
  ['a manager of an archived workflow', archived, { workflow: 'manager' }, 'read restore'],
])('a workflow allows %s: %s', (_, workflow, who, expected) => {
  const allowed = WORKFLOW_ACTIONS.filter((action) =>
    canPerformWorkflowAction(workflow, person(who), action),
  );
  expect(allowed.join(' ')).toBe(expected);
});

/**
 * Owned by somebody else, so that a right seen in a case does not come from ownership unless the
 * case sets it.
 */
const standalone: PermissionTask = {
  organizationId: 'org',
  workflowId: null,
  status: 'not_started',
  assignmentStatus: 'assigned',
  sharingRecipientId: null,
  executionType: 'user',
  ownerId: 'other',
  reviewerId: null,
};
const mine = { ...standalone, ownerId: 'me' };
const inFlow = { ...standalone, workflowId: 'flow' };

// The third column is the workflow passed with the task, null when none is at hand. It must fit
// the task: an owner loses even reading when a workflow is passed for a standalone task or has
// another id. While a share is pending, the owner can withdraw it but not start or complete the
// task, and the recipient can just read and comment. The reviewer gets the review actions although
// the workflow role is viewer.
test.each<[string, PermissionTask, WorkflowRecord | null, Person, string]>([
  [
    'its owner',
    mine,
    null,
    {},
    'read comment edit edit_due_date reassign cancel complete start direct_reopen',
  ],
  ['its owner once archived', { ...mine, archivedAt: '2026-01-01' }, null, {}, 'read'],
  [
    'its owner once completed',
    { ...mine, status: 'completed' },
    null,
    {},
    'read comment cancel complete start direct_reopen',
  ],
  [
    'a project editor, who may not start it',
    { ...standalone, status: 'error' },
    null,
    { project: 'editor' },
    'read comment edit cancel complete reset direct_reopen',
  ],
  ['a project collaborator', standalone, null, { project: 'collaborator' }, 'read comment'],
  ['its owner when a workflow is passed along', mine, open, {}, ''],
  [
    'the owner who shared it',
    { ...mine, assignmentStatus: 'pending', sharingRecipientId: 'you' },
    null,
    {},
    'read comment edit edit_due_date cancel_share',
  ],
  [
    'the recipient of a pending share',
    { ...mine, assignmentStatus: 'pending', sharingRecipientId: 'me' },
    null,
    {},
    'read comment',
  ],
  ['its owner in a workflow that is not at hand', { ...inFlow, ownerId: 'me' }, null, {}, 'read comment'],
  ['its owner in an archived workflow', { ...inFlow, ownerId: 'me' }, archived, {}, 'read'],
  [
    'its owner in another workflow',
    { ...inFlow, ownerId: 'me' },
    { ...open, id: 'x' },
    { workflow: 'manager' },
    '',
  ],
  [
    'a workflow collaborator who owns it',
    { ...inFlow, ownerId: 'me' },
    open,
    { workflow: 'collaborator' },
    'read comment edit_due_date cancel complete start direct_reopen',
  ],
  [
    'a workflow manager who does not own an agent task',
    { ...inFlow, executionType: 'agent' },
    open,
    { workflow: 'manager' },
    'read comment reassign cancel complete direct_reopen cascade_reopen',
  ],
  [
    'the reviewer of an agent task',
    { ...inFlow, executionType: 'agent_review', reviewerId: 'me', status: 'needs_review' },
    open,
    { workflow: 'viewer' },
    'read comment submit_review replace_review',
  ],
])('a task allows %s', (_, task, workflow, who, expected) => {
  const allowed = TASK_ACTIONS.filter((action) => canPerformTaskAction(task, workflow, person(who), action));
  expect(allowed.join(' ')).toBe(expected);
});

/**
 * There is no owner by default, so the rights come from the container unless a case sets one.
 */
const branch = (id: string, fields: Partial<LibraryBranchRecord> = {}): LibraryBranchRecord => ({
  id,
  organizationId: 'org',
  branchKind: 'personal',
  ownerUserId: null,
  ownerOrganizationId: null,
  containerBranchId: null,
  deletedAt: null,
  ...fields,
});
/**
 * loop and pool contain each other. A walk up the containers that did not remember where it had
 * been would not end.
 */
const library = new Map(
  [
    branch('mine', { ownerUserId: 'me' }),
    branch('loop', { containerBranchId: 'pool' }),
    branch('pool', { containerBranchId: 'loop' }),
  ].map((entry) => [entry.id, entry]),
);
const standard = branch('s', { branchKind: 'standard', ownerOrganizationId: 'org' });

// The last two columns are editing and deleting, which can differ both ways: an administrator may
// delete the standard without being able to edit it, and the owner of a built-in branch may edit
// but not delete it.
test.each<[string, LibraryBranchRecord, Person, boolean, boolean]>([
  ['inside my template', branch('a', { containerBranchId: 'mine' }), {}, true, true],
  ['inside a template that is not at hand', branch('a', { containerBranchId: 'gone' }), {}, false, false],
  ['in a loop of containers', branch('a', { containerBranchId: 'loop' }), {}, false, false],
  ['deleted', branch('a', { ownerUserId: 'me', deletedAt: '2026-01-01' }), {}, false, false],
  ["the organization's standard, for its administrator", standard, { role: 'administrator' }, false, true],
  ["the organization's standard, for a member", standard, {}, false, false],
  ['built in', branch('a', { ownerUserId: 'me', branchKind: 'built_in' }), {}, true, false],
])('a Library branch %s', (_, entry, who, editable, deletable) => {
  expect(canEditLibraryBranch(entry, person(who), library)).toBe(editable);
  expect(canDeleteLibraryBranch(entry, person(who), library)).toBe(deletable);
});

// The last column is the expected code, undefined when the event is accepted. The template rows
// that fail for a missing id carry the other kind's id, which must not stand in for it.
test.each([
  ['skill', 'activated', null, null, undefined],
  ['skill', 'started', 't', 'w', 'invalid_skill_usage_event'],
  ['task_template', 'activated', 't', null, 'invalid_template_usage_event'],
  ['task_template', 'started', null, 'w', 'task_template_correlation_required'],
  ['workflow_template', 'started', 't', null, 'workflow_template_correlation_required'],
] as const)('usage of a %s, %s', (componentType, eventType, taskId, workflowId, code) => {
  const event = { componentType, eventType, taskId, workflowId };
  const result = validateLibraryUsageEvent(event);
  expect(result.ok ? undefined : result.violations[0]?.code).toBe(code);
});
