/*
 * Checks how stored rows become tasks and projects, and what the project directory and the task
 * update state answer from them. Small builders make valid rows, and each case overrides only the
 * columns it is about. The later tests open those rows in a local data double and publish phases
 * on it, so the same objects must change their answers as the data goes fresh, stale or empty.
 */
import { expect, test, vi } from 'vitest';
import { ACME, BOLT, MEMBER, STRANGER, sessionFixture } from '../../cloud/testing/session-fixture.ts';
import { SCOPE, taskRow, workflowRow } from '../../product/testing/application.ts';
import { TestLocalData, UPDATED, type Row } from '../../product/testing/local-data.ts';
import { uuid } from '../../support/testing/uuid.ts';
import { taskFromCache } from './mappers.ts';
import { createMirrorProjectDirectory } from './project-directory.ts';
import { projectFromCache, readMirrorProjects } from './projects.ts';
import { taskUpdateLocalState } from './task-updates.ts';

/**
 * The cast lets a case hand over columns of the wrong type, which the parsers have to deal with at
 * run time.
 */
const stored = (row: Row) => ({ id: row.id, payload: row as never });
const task = (columns: Partial<Row>) => taskFromCache(stored(taskRow(1, columns)));

// Each case gives the changed columns and then the fields they must lead to. One stored status can
// set two fields: sharing reads as not_started with a pending assignment. An array is not taken as
// result data and reads as null.
test.each<[Partial<Row>, object]>([
  [{ status: 'sharing' }, { status: 'not_started', assignmentStatus: 'pending' }],
  [{ status: 'in_progress' }, { assignmentStatus: 'assigned', feedbackRequired: true, reviewScore: null }],
  [
    { execution_type: 'human', result_data: [] },
    { executionType: 'user', resultData: null },
  ],
])('a stored task of %o reads %o', (columns, fields) => {
  expect(task(columns)).toMatchObject(fields);
  // The key itself has to be absent; a projectId of null would fail here.
  expect(task(columns)).not.toHaveProperty('projectId');
});

const link = { id: 'c', from_task_id: uuid(2), outcome_key: 'completed', required: true };
// These columns must throw and not fall back to a default, and the message shows which check
// refused them.
test.each<[Partial<Row>, string]>([
  [{ input_connections: null }, 'Task dependency data is malformed.'],
  [{ input_connections: Array(2001).fill(link) }, 'Task dependency data is malformed.'],
  [{ canvas_position: { x: 1, y: '2' } }, 'Task position is malformed.'],
  [{ review_score: -1 }, 'task data is malformed.'],
  [{ project_id: 'abc' }, 'task project is malformed.'],
  [{ execution_type: 'robot' }, 'execution type is invalid'],
  [{ archived_at: 'May 5' }, 'task archive date is malformed.'],
])('a stored task of %o is refused', (columns, message) => {
  expect(() => task(columns)).toThrow(message);
});

const workspace = { id: 'folder', label: 'Beans', owner_id: MEMBER, device_id: 'mac' };
/**
 * The base row is a shared project with a folder, made by somebody else. The overrides are spread
 * last, so they win.
 */
function projectRow(number: number, columns: Partial<Row> = {}): Row {
  const row = workflowRow(number);
  return { ...row, kind: 'shared', name: `Project ${number}`, created_by: STRANGER, workspace, ...columns };
}
/**
 * The id is built from the arguments, so it fits the project and user columns as
 * projectMemberFromCache demands. Overriding either column alone would make the row malformed.
 */
function memberRow(number: number, userId: string, columns: Partial<Row> = {}): Row {
  const project_id = uuid(number);
  const id = `${project_id}:${userId}`;
  return {
    id,
    organization_id: ACME,
    project_id,
    user_id: userId,
    role: 'editor',
    created_at: UPDATED,
    ...columns,
  };
}

test('a project has a folder exactly when it is shared, and names each workflow once', () => {
  const project = (columns: Partial<Row>) => projectFromCache(stored(projectRow(1, columns)));
  expect(() => project({ workspace: null })).toThrow('project workspace is malformed.');
  // Only the kind changes here, so the private project still carries the folder of the base row
  // and is refused for it.
  expect(() => project({ kind: 'private' })).toThrow('project workspace is malformed.');
  expect(() => project({ memory_enabled: 'yes' })).toThrow('project memory_enabled must be boolean');
  expect(() => projectFromCache({ ...stored(projectRow(1)), id: uuid(2) })).toThrow(
    'project data is malformed.',
  );
  const ids = Array.from(
    { length: 12 },
    (_, index) => `aaaaaaaa-0000-4000-8000-${String(index).padStart(12, '0')}`,
  );
  // Fourteen entries go in. The one that is no id drops out and the upper-case spelling falls
  // together with the first id, which leaves twelve; the limit then keeps the first ten.
  const families = [ids[0]?.toUpperCase() ?? '', 'no id', ...ids];
  expect(project({ build_workflow_families: families })).toMatchObject({
    icon: 'folder',
    memoryEnabled: true,
    buildWorkflowFamilies: ids.slice(0, 10),
  });
});

test('the directory holds the member’s own projects, and nothing while they cannot be read', async () => {
  const { controller } = sessionFixture({ minutesLeft: 60 });
  await controller.restore();
  const localData = new TestLocalData();
  const own = {
    kind: 'private',
    workspace: null,
    created_by: MEMBER,
    updated_at: '2026-01-01T00:00:00.000Z',
  };
  // Each row stands for one case: 1 is shared, 2 is the member's own private project, 3 is a
  // private one made by somebody else, 4 has no name and cannot be parsed, and 5 has no
  // membership.
  const access = localData.open(SCOPE, {
    projects: [
      projectRow(1),
      projectRow(2, own),
      projectRow(3, { ...own, created_by: STRANGER }),
      projectRow(4, { kind: 'private', name: null }),
      projectRow(5),
    ],
    project_members: [1, 2, 3, 4].map((number) => memberRow(number, MEMBER)).concat(memberRow(1, STRANGER)),
  });
  const directory = createMirrorProjectDirectory(localData as never, controller);
  // Project 3 is private too and the member is in it, but its creator is another account, so it is
  // not the answer.
  expect(directory.privateProjectId()).toBe(uuid(2));
  // Project 4 is lost to its missing name and 5 to the missing membership, while the others stay.
  // Both private projects come before the shared one.
  expect(directory.list().map(({ id }) => id)).toEqual([2, 3, 1].map(uuid));
  expect(directory.get(uuid(5))).toBeNull();
  const { projects, members } = readMirrorProjects(access, [uuid(1)]);
  expect(projects).toHaveLength(1);
  // The directory gives only the member's own role; this read returns the other people as well.
  expect(members.get(uuid(1))?.map(({ userId }) => userId)).toEqual([MEMBER, STRANGER]);

  const listener = vi.fn();
  directory.subscribe(listener);
  // Publishing the same readable data again leaves the key equal, so nobody is called. The move to
  // empty changes readability and therefore calls once.
  localData.publish('fresh');
  expect(listener).not.toHaveBeenCalled();
  localData.publish('empty');
  expect(listener).toHaveBeenCalledTimes(1);
  expect(directory.list()).toEqual([]);
  localData.publish('fresh');
  // The data is fresh again but still belongs to the first organization, so it is the scope
  // comparison that yields null.
  await controller.selectOrganization(BOLT);
  expect(directory.privateProjectId()).toBeNull();
});

test('a tool sees only tasks that are current, and remembers what it sent', () => {
  const localData = new TestLocalData();
  localData.open(SCOPE, { tasks: [taskRow(1)] });
  const state = taskUpdateLocalState(localData as never, SCOPE);
  expect(state.freshTask(uuid(1))).toMatchObject({ title: 'Task 1' });
  expect(state.wasAttempted(uuid(9))).toBe(false);
  state.recordAttempt(uuid(9));
  expect(state.wasAttempted(uuid(9))).toBe(true);
  // The same state object must notice this, since it reads the phase on each call. Stale data is
  // enough for the project directory but not for a tool that changes a task.
  localData.publish('stale');
  expect(state.freshTask(uuid(1))).toBeNull();
  // A state made for another scope throws, so its caller cannot take the mismatch for a missing
  // task.
  const other = taskUpdateLocalState(localData as never, { ...SCOPE, organizationId: BOLT });
  expect(() => other.freshTask(uuid(1))).toThrow('Task update scope changed');
});
