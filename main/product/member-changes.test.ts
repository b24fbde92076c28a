/*
 * Checks that a command is dropped when its member signs out while the command is still reading.
 * Each case names the read at which the sign-out happens; the command must then answer
 * `auth_expired` without calling the write. The cloud is a set of stubs whose writes share one
 * mock.
 */
import { expect, test, vi } from 'vitest';
import { ACME, MEMBER } from '../cloud/testing/session-fixture.ts';
import { uuid } from '../support/testing/uuid.ts';
import { signedInApplication } from './testing/application.ts';
import { UPDATED } from './testing/local-data.ts';

const id = uuid(1);
const branch = {
  id,
  organizationId: ACME,
  componentType: 'task_template',
  branchKind: 'personal',
  ownerUserId: MEMBER,
  lineageRootId: id,
  revision: 1,
  contentHash: 'a'.repeat(64),
  createdAt: UPDATED,
  updatedAt: UPDATED,
  deletedAt: null,
};
/**
 * The template and the first command reuse the branch's revision and hash, so the expected values
 * match what is read.
 */
const { revision, contentHash, organizationId } = branch;
const template = {
  id,
  libraryBranchId: id,
  organizationId,
  revision,
  contentHash,
  title: 'Call',
  description: '',
};

test.each([
  [
    'a task from a template',
    'materializeTaskTemplate',
    {
      branchId: id,
      templateId: id,
      expectedRevision: revision,
      expectedContentHash: contentHash,
      targetWorkflowId: null,
      title: 'Call',
    },
    'loadTaskTemplateByBranch',
  ],
  ['a fork', 'executeLibrary', { kind: 'fork', branchId: id }, 'loadBranch'],
  [
    'a deletion',
    'executeLibrary',
    { kind: 'delete', branchId: id, expectedRevision: 1 },
    'loadTaskTemplatesByBranches',
  ],
  [
    'a project',
    'executeProject',
    { kind: 'leave', projectId: id, expectedRevision: 1, handover: null },
    'loadProject',
  ],
] as const)(
  'the command for %s is not sent once its member has left, and perhaps another one come',
  async (_, method, command, lastRead) => {
    const write = vi.fn(async () => ({}));
    const read = (name: string, answer: unknown) => async () => {
      // `session` is declared further down, so this read must not run before the sign-in below has
      // resolved. Signing out before returning means the command receives its data when the member
      // is already gone.
      if (name === lastRead) await session.controller.signOut();
      return answer;
    };
    const reads = {
      loadBranch: branch,
      loadTaskTemplateByBranch: template,
      loadTaskTemplatesByBranches: [template],
      loadProject: {},
    };
    const calls = Object.fromEntries(
      Object.entries(reads).map(([name, answer]) => [name, read(name, answer)]),
    );
    const cloud = {
      library: { ...calls, forkBranch: write, setBranchArchived: write, materializeTaskTemplate: write },
      projects: { ...calls, leaveProject: write },
    };
    const { application, session } = await signedInApplication({ tasks: [] }, cloud as never);
    const execute = application[method] as (command: unknown) => Promise<unknown>;
    // The method was taken off its object, so `call` gives it back its `this`.
    expect(await execute.call(application, command)).toMatchObject({ issue: 'auth_expired' });
    // The issue alone would not prove that nothing was sent.
    expect(write).not.toHaveBeenCalled();
  },
);
