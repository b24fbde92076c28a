/*
 * Exercises the projects repository against a transport that is given its replies in advance and
 * records the calls made on it. The shared fixtures form a valid command and a valid answer, and
 * the refusal cases spoil one part of them and expect the message of the rule that they break.
 * Where no reply is prepared, the arguments alone must cause the failure.
 */
import { expect, test } from 'vitest';
import { CloudSupabaseError } from '../cloud/errors.ts';
import { uuid } from '../support/testing/uuid.ts';
import { projectRoleRefusal, ProjectsRepository, type NewProject } from './projects.ts';
import { automationView, ORGANIZATION, OWNER } from './testing/rows.ts';
import { TableTransport } from './testing/transports.ts';

const TIME = '2025-03-01T09:30:00+00:00';
/**
 * The `shared_id` is what lets this folder pass as shared; one case below takes it away to be
 * refused.
 */
const workspace = { id: 'folder', label: 'Menu', owner_id: OWNER, device_id: 'mac', shared_id: 'shared-1' };
/**
 * `icon` and `memoryEnabled` are left out, and the first test expects both to be read as null.
 */
const view = {
  id: uuid(1),
  organizationId: ORGANIZATION,
  createdBy: OWNER,
  kind: 'shared',
  name: 'Spring menu',
  brief: '',
  workspace,
  revision: 2,
  createdAt: TIME,
  updatedAt: TIME,
  members: [{ userId: OWNER, role: 'manager', name: 'Ada' }],
};
/**
 * Has exactly the keys that the strict result schema allows; a null audit event is valid.
 */
const result = (project: object | null) => ({ project, replayed: false, auditEventId: null });
const answering = (...replies: unknown[]) => new ProjectsRepository(new TableTransport(...replies));

/**
 * The spaces around the name are there to show the trimming.
 */
const settings = { name: ' Spring menu ', icon: 'coffee', memoryEnabled: true, brief: '' };
const creation: NewProject = {
  ...settings,
  organizationId: ORGANIZATION,
  idempotencyKey: uuid(9),
  workspace,
  members: [{ userId: OWNER, role: 'manager' }],
};
/**
 * Spread over `creation`, this supplies the source project and revision that a move needs in
 * addition.
 */
const command = {
  organizationId: ORGANIZATION,
  projectId: uuid(1),
  expectedRevision: 1,
  idempotencyKey: uuid(9),
};

test('a project is made with its trimmed name and answered with its folder', async () => {
  const transport = new TableTransport(result(view));
  const { project } = await new ProjectsRepository(transport).createProject(creation);
  // The request sends the icon `coffee`, yet the result has null: the project is built from the
  // answer, not from what was asked for.
  expect(project).toMatchObject({ icon: null, memoryEnabled: null, workspace: { shared_id: 'shared-1' } });
  expect(transport.calls[0]?.input).toMatchObject({ project_name: 'Spring menu', project_icon: 'coffee' });
});

test.each([
  [{ name: ' ' }, 'Project name is invalid.'],
  [{ icon: 'lock' }, 'Project icon is invalid.'],
  [{ workspace: { ...workspace, shared_id: undefined } }, 'Project workspace must be shared.'],
  [{ workspace: { id: '' } }, 'Project workspace is invalid.'],
  [{ members: [creation.members[0], creation.members[0]] }, 'Project members are duplicated.'],
])('a new project with %j is never sent', async (changes, message) => {
  // The cast lets deliberately invalid shapes past the type check, so that the run-time checks are
  // what refuses them.
  await expect(answering().createProject({ ...creation, ...changes } as NewProject)).rejects.toThrow(message);
});

// The id contains letters, so its upper-case form is a different string for the same template.
// Without lower-casing, the repeat would go unnoticed.
test('a move names each template once, whatever the letter case', async () => {
  const template = 'abcdef00-0000-4000-8000-000000000001';
  const move = { ...creation, ...command, templates: [template, template.toUpperCase()], automations: [] };
  await expect(answering().moveToNewProject(move)).rejects.toThrow('The templates repeat an item.');
  // A single template passes the argument checks, but the prepared answer has `uuid(1)`, the id of
  // the project being left. The move is therefore refused for not returning a new one.
  const source = answering(result(view)).moveToNewProject({ ...move, templates: [template] });
  await expect(source).rejects.toThrow('did not return the new project');
});

test.each([
  ['another organization', { organizationId: uuid(5) }, 'crossed its organization scope'],
  ['another project', { id: uuid(5) }, 'crossed its project scope'],
  ['no manager', { members: [{ ...view.members[0], role: 'viewer' }] }, 'has no manager'],
  ['a member twice', { members: [view.members[0], view.members[0]] }, 'members are duplicated'],
  ['no folder', { workspace: null }, 'Project has no workspace.'],
  ['a Private folder', { kind: 'private', name: 'Private' }, 'Project has a Private workspace.'],
])('an answer with %s is refused', async (_, changes, message) => {
  // An update suits these cases because it compares the answer with both the organization and the
  // project id.
  const update = answering(result({ ...view, ...changes })).updateProject({ ...command, ...settings });
  await expect(update).rejects.toThrow(message);
});

test('a hand-over gives each item to one member', async () => {
  const task = { kind: 'task', id: uuid(3), recipientId: OWNER } as const;
  // The prepared answer has no project, as leaving requires.
  const leave = (...assignments: { kind: 'task' | 'automation'; id: string; recipientId: string }[]) =>
    answering(result(null)).leaveProject({ ...command, handover: { defaultRecipientId: null, assignments } });
  // One id may appear under both kinds, because the kind is part of what is compared. The same
  // kind and id twice is a repeat.
  expect(await leave(task, { ...task, kind: 'automation' })).toMatchObject({ project: null });
  await expect(leave(task, task)).rejects.toThrow('Project handover repeats an item.');
});

test('a project is read with all of its members, page by page', async () => {
  const row = {
    id: uuid(1),
    organization_id: ORGANIZATION,
    created_by: OWNER,
    kind: 'private',
    name: 'Private',
    icon: 'folder',
    memory_enabled: true,
    brief: '',
    workspace: null,
    revision: 1,
    created_at: TIME,
    updated_at: TIME,
  };
  // One member more than a page of 200 forces a second page. All of them share one creation time,
  // so the time alone cannot tell where the first page ended.
  const members = Array.from({ length: 201 }, (_, index) => ({
    project_id: uuid(1),
    organization_id: ORGANIZATION,
    user_id: uuid(1000 + index),
    role: 'editor',
    created_at: TIME,
  }));
  // The replies are used in order: the project row, the first 200 members, then the last one.
  const transport = new TableTransport([row], members.slice(0, 200), members.slice(200));
  const read = await new ProjectsRepository(transport).loadProject(ORGANIZATION, uuid(1));
  expect(read?.members).toHaveLength(201);
  // Call 2 is the second page of members. Its cursor is the last row of the first page, index 199,
  // hence `uuid(1000 + 199)`, with the user id to break the tie in time.
  expect(transport.calls[2]?.input.cursor).toMatchObject({
    value: TIME,
    id: uuid(1199),
    idColumn: 'user_id',
  });
  const foreign = answering([{ ...row, organization_id: uuid(5) }], []).loadProject(ORGANIZATION, uuid(1));
  await expect(foreign).rejects.toThrow('crossed their organization scope');
});

test('a refusal by role is read from the failure that carries it, and from no other', () => {
  const refusal = {
    code: 'project_role_refused',
    reason: 'role',
    action: 'archive',
    projectId: uuid(1),
    projectName: 'Spring menu',
    role: 'viewer',
    contactKind: 'manager',
    contacts: [{ userId: OWNER, name: 'Ada' }],
    moreContacts: false,
  };
  // The provider code has a default, so each case below changes either the code or the details.
  const failure = (details: string, providerCode = 'PT403') =>
    new CloudSupabaseError('permission_denied', 'No.', { details, providerCode });
  const text = JSON.stringify(refusal);
  expect(projectRoleRefusal(failure(text))).toEqual(refusal);
  // The padded text is still valid JSON, since trailing spaces are allowed, so only its length of
  // 16,385 characters can rule it out. The others have a different provider code, broken JSON, an
  // unknown role and a plain error that carries the text as its message.
  for (const other of [
    failure(text, '42501'),
    failure(text.padEnd(16_385)),
    failure('{'),
    failure(text.replace('viewer', 'king')),
    new Error(text),
  ]) {
    expect(projectRoleRefusal(other)).toBeNull();
  }
});

const automation = {
  ...automationView(uuid(4)),
  projectId: uuid(1),
  ownerName: 'Ada',
  editable: true,
  runMode: 'one_person',
  ownCopy: null,
};

test('automations belong to their project, and a runner is one person or each member', async () => {
  expect(await answering([automation]).listAutomations(uuid(1))).toMatchObject([
    { ownerName: 'Ada', ownCopy: null },
  ]);
  // `ownCopy` may be null but not absent, so removing the key makes the reply malformed.
  const { ownCopy: _, ...withoutCopy } = automation;
  for (const [reply, message] of [
    [[withoutCopy], 'Project automation is malformed.'],
    [[{ ...automation, projectId: uuid(2) }], 'crossed its project scope'],
    [[automation, automation], 'automations are duplicated'],
  ] as const) {
    await expect(answering(reply).listAutomations(uuid(1))).rejects.toThrow(message);
  }
  const choice = { ...command, automationId: uuid(4), runMode: 'each_member', runnerId: null } as const;
  // The prepared reply still says `one_person`. The result says `each_member` because the
  // requested mode is laid over the reply.
  expect(await answering(automation).setAutomationRunner(choice)).toMatchObject({ runMode: 'each_member' });
  // Each member running a copy excludes a named runner. No reply is prepared, since the call must
  // not get that far.
  await expect(answering().setAutomationRunner({ ...choice, runnerId: OWNER })).rejects.toThrow(
    'Choose one person',
  );
});
