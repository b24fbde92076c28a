/*
 * Checks that the rights shown to a member agree with what the backend enforces, once for each
 * access role. One desktop per role is signed in up front, and all of them work in the same
 * project. The first group of tests compares project actions with `canPerformProjectAction`, the
 * second compares actions on another member's task with its `allowedActions`. Successful attempts
 * change the shared project, so revisions are read again before they are used.
 */
import { randomUUID } from 'node:crypto';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startBackend, type Backend } from '../../../standins/backend/main.ts';
import { PROJECT_ACTIONS, canPerformProjectAction } from '../../contracts/work-items/project-permissions.ts';
import { ACCESS_ROLES, type AccessRole } from '../../contracts/work-items/records.ts';
import type { ProjectView } from '../../contracts/product-api/projects/views.ts';
import { PLAIN_TASK, signedInDesktop, type TestDesktop } from '../testing/desktop.ts';

/** Who has which role in the project that has them all. */
const PEOPLE: Readonly<Record<AccessRole, string>> = {
  viewer: 'mara',
  collaborator: 'priya',
  editor: 'jonas',
  manager: 'henrik',
};

let backend: Backend;
let folder: string;
/**
 * Empty until `beforeAll` has filled it role by role; the cast covers the time before.
 */
const desktops = {} as Record<AccessRole, TestDesktop>;
let projectId: string;
beforeAll(async () => {
  backend = await startBackend();
  folder = await mkdtemp(path.join(tmpdir(), 'roles-'));
  for (const role of ACCESS_ROLES) desktops[role] = await signedInDesktop(backend, folder, PEOPLE[role]);
  const { value } = await desktops.viewer.ask('projects.list', {});
  // The project is found through the viewer, and its id then serves all roles, so the four people
  // must have their listed roles in that same project.
  projectId = value.find(({ role }: ProjectView) => role === 'viewer').id;
});
afterAll(async () => {
  // Desktops go first, because they work with both the backend and the folder that are taken away
  // next.
  for (const desktop of Object.values(desktops)) await desktop.close();
  await backend.close();
  await rm(folder, { recursive: true });
});

const accepted = (call: Promise<unknown>): Promise<boolean> =>
  call.then(
    () => true,
    (error: { readonly code?: string }) => {
      // Only a denied permission counts as a refusal. A conflict or a bad argument is thrown on,
      // so it can't pass for a correctly refused action.
      if (error.code !== 'permission_denied') throw error;
      return false;
    },
  );

test.each(ACCESS_ROLES)(
  'in the role of %s, members may do in a project what the window offers, and nothing more',
  async (role) => {
    const { cloud, ask, refresh } = desktops[role];
    for (const action of PROJECT_ACTIONS) {
      const refusal = await cloud.projects.explainRoleRefusal({ projectId, action });
      // The action's name is put on both sides so that a failed comparison says which action it
      // was.
      expect([action, refusal === null]).toEqual([action, canPerformProjectAction(role, action)]);
    }

    await refresh();
    const load = async (): Promise<ProjectView> => (await ask('projects.load', { projectId })).value;
    // Looked up for each attempt, as an earlier one that was allowed may have raised the revision,
    // and a stale number would end in a conflict instead of showing the right.
    const change = async () => {
      const { revision } = await load();
      return { projectId, expectedRevision: revision };
    };
    const settings = { name: 'Roastery move', icon: 'truck', memoryEnabled: true, brief: 'By spring.' };
    // Tomás is none of the four people under test, so making him a viewer leaves their roles
    // alone.
    const tomas = backend.members.find(({ name }) => name.startsWith('Tomás'))?.id;
    const execute = async (command: object) =>
      ask('projects.execute', { command: { ...(await change()), ...command } });
    const [automation] = (await ask('projects.automations', { projectId })).value;
    const attempts = {
      settings: () => execute({ kind: 'update', ...settings }),
      members: () => execute({ kind: 'set_member', userId: tomas, role: 'viewer', handover: null }),
      // Tried through the preview alone, which leaves the project in place for the attempts and
      // roles that follow.
      archive: () => ask('projects.archivePreview', { projectId }),
      map: async () => ask('projects.buildList.set', { ...(await change()), workflowFamilies: [] }),
      automation_runner: () =>
        ask('projects.automationRunner.set', {
          projectId,
          automationId: automation.id,
          expectedRevision: automation.revision,
          runMode: 'each_member',
          runnerId: null,
        }),
      add_work: () =>
        ask('tasks.execute', { command: { ...PLAIN_TASK, projectId, title: 'Sweep the hall' } }),
    };
    for (const [action, attempt] of Object.entries(attempts)) {
      const result = await attempt();
      const allowed = canPerformProjectAction(role, action as keyof typeof attempts);
      // Gives true for success and the issue otherwise. A refused `map` must read ['map',
      // 'forbidden'] on both sides; any other issue fails the test.
      expect([action, result.ok || result.issue]).toEqual([action, allowed || 'forbidden']);
      await refresh();
    }
    // `automation` was read before the attempts, so this judges the flag the window was given at
    // that time.
    expect(automation.editable).toBe(canPerformProjectAction(role, 'automations'));
  },
);

test.each(ACCESS_ROLES)(
  "in the role of %s, members may do with others' tasks what the window offers, and nothing more",
  async (role) => {
    // The task has to belong to somebody else: the manager is tested on the editor's task,
    // everyone else on the manager's.
    const owner = desktops[role === 'manager' ? 'editor' : 'manager'];
    const { cloud, ask, refresh, organizationId } = desktops[role];
    const own = backend.members.find(({ email }) => email.startsWith(PEOPLE[role]))?.id ?? '';
    const { collaboration } = cloud;
    // These go straight to the cloud repository, so the backend's own decision is measured. The
    // keys must be the words used in `allowedActions`, since they are looked up there.
    const attempts = {
      edit: (task: object) =>
        collaboration.updateTask(organizationId, { ...task, patch: { title: 'Sweep twice' } } as never),
      start: (task: object) => collaboration.setTaskStatus({ ...task, status: 'in_progress' } as never),
      complete: (task: object) => collaboration.setTaskStatus({ ...task, status: 'completed' } as never),
      cancel: (task: object) => collaboration.setTaskStatus({ ...task, status: 'cancelled' } as never),
      reassign: (task: object) => collaboration.reassignTask({ ...task, ownerId: own } as never),
    };
    for (const [action, attempt] of Object.entries(attempts)) {
      // A new task for each action, because one that was completed or cancelled would allow other
      // things to the next attempt.
      const task = await owner.cloud.collaboration.saveTaskDefinition({
        organizationId,
        taskId: null,
        expectedRevision: null,
        projectId,
        idempotencyKey: randomUUID(),
        patch: { title: 'Sweep the hall', execution: 'user' },
      });
      const { id: taskId, revision: expectedRevision } = task.task;
      await refresh();
      // Read before the attempt, since the attempt itself can change the task and with it what is
      // allowed.
      const { allowedActions } = (await ask('tasks.load', { taskId })).value;
      const done = await accepted(attempt({ taskId, expectedRevision, idempotencyKey: randomUUID() }));
      expect([role, action, done]).toEqual([role, action, [...allowedActions].includes(action)]);
    }
  },
);
