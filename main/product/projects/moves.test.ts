/*
 * Tests moving a part of a project into a new one: the order of the steps, the refusals before
 * anything is copied, and what becomes of the copied files when the cloud command fails. The
 * fixture's `copied` set plays the destination folder, and the fake destination check reports its
 * content as clashes. A leftover copy therefore shows both in the set and in the refusal of a
 * fresh move into that folder.
 */
import { randomUUID } from 'node:crypto';
import { expect, test, vi } from 'vitest';
import { CloudSupabaseError } from '../../cloud/errors.ts';
import { ACME, MEMBER } from '../../cloud/testing/session-fixture.ts';
import type { DesktopProjectWorkspaces } from '../../projects/folders.ts';
import type { ProjectsRepository } from '../../repositories/projects.ts';
import { uuid } from '../../support/testing/uuid.ts';
import { UPDATED } from '../testing/local-data.ts';
import { projectRows, signedInApplication } from '../testing/application.ts';

const workspace = {
  id: 'source',
  label: 'Launch',
  owner_id: MEMBER,
  device_id: 'device-1',
  shared_id: 'shared-1',
};
const rows = projectRows(1, { kind: 'shared', name: 'Launch', workspace });
const made = {
  id: uuid(2),
  organizationId: ACME,
  createdBy: MEMBER,
  kind: 'shared',
  name: 'Posters',
  brief: '',
  workspace: { ...workspace, id: 'destination' },
  revision: 1,
  createdAt: UPDATED,
  updatedAt: UPDATED,
  members: [{ userId: MEMBER, role: 'manager', name: 'Ann' }],
};
/**
 * The move's id is left out, so each test supplies its own. Tests that repeat a move pass the same
 * id twice, which is what lets the kept copy be found.
 */
const command = {
  kind: 'move',
  projectId: uuid(1),
  expectedRevision: 1,
  name: 'Posters',
  icon: 'folder',
  memoryEnabled: true,
  brief: '',
  workspace: { kind: 'existing_folder', workspaceHandleId: 'destination' },
  members: [],
  entries: ['posters'],
  templates: [uuid(7)],
  automations: [uuid(8)],
} as const;

/** Two folders of which one belongs to a project. What was copied stays in `copied` until it is removed. */
async function fixture(moveToNewProject: () => Promise<unknown>) {
  const copied = new Set<string>();
  const remember = vi.fn(async () => undefined);
  // Stands for a file that was at the destination beforehand. `clash()` sets it to 1, which makes
  // `clashCount` positive although nothing was copied.
  let clashes = 0;
  const moves: Partial<DesktopProjectWorkspaces['moves']> = {
    checkMoveDestination: async () => ({
      folderName: 'Posters',
      existingItems: copied.size,
      clashes: [...copied],
      clashCount: copied.size + clashes,
    }),
    // Reports 0 of 1 and then 1 of 1. Both get through the progress filter: the step is 1, 0
    // leaves no remainder, and 1 equals the total.
    copyForMove: async (_project, destination, entries, { onProgress }) => {
      onProgress(0, 1);
      for (const name of entries) copied.add(name);
      onProgress(1, 1);
      return { destination, created: new Map(entries.map((name) => [name, 0])), versions: new Map() };
    },
    // `forEach` on a Map passes the value first and the key second, so the name is the second
    // parameter.
    removeMoveCopy: async ({ created }) => created.forEach((_time, name) => copied.delete(name)),
    copyMoveMemory: remember,
  };
  const folders = {
    folderHandle: (project) => project.workspace?.id ?? null,
    choices: { prepareShared: async () => ({ ...workspace, id: 'destination' }) } as never,
    moves: moves as never,
  } as Partial<DesktopProjectWorkspaces> as DesktopProjectWorkspaces;
  const send = vi.fn(moveToNewProject);
  const projects = {
    listAutomations: async () => [{ id: uuid(8), templateBranchId: uuid(9) }],
    moveToNewProject: send,
  } as unknown as ProjectsRepository;
  const { application } = await signedInApplication(
    rows,
    { projects },
    { projectFolders: async () => folders },
  );
  const progress: unknown[] = [];
  application.subscribeProjectMoveProgress((step) => progress.push(step));
  // `more` is spread last, so a test can replace single fields of the command, such as its
  // workspace.
  const move = (moveId: string, more: object = {}) =>
    application.executeProject({ ...command, moveId, ...more } as never);
  return { application, copied, move, progress, remember, send, clash: () => (clashes = 1) };
}

const result = { project: made, replayed: false, auditEventId: null };
/**
 * No answer arrived at all, so the project may or may not have been made.
 */
const lost = () => new CloudSupabaseError('unavailable', 'x', { cause: new TypeError('fetch failed') });

test('files go first, then the project, then its memory', async () => {
  const { move, progress, copied, remember, send } = await fixture(async () => result);
  const moveId = randomUUID();
  expect(await move(moveId)).toMatchObject({ ok: true, value: { id: uuid(2), role: 'manager' } });
  expect(progress).toEqual([0, 1].map((count) => ({ moveId, copied: count, total: 1 })));
  // The move's id doubles as the idempotency key, so a repeat under the same id sends the same
  // key.
  expect(send).toHaveBeenCalledWith(expect.objectContaining({ idempotencyKey: moveId, projectId: uuid(1) }));
  expect([...copied]).toEqual(['posters']);
  // The old project is shared, so its whole memory goes along, although the command names single
  // templates.
  expect(remember).toHaveBeenCalledWith(expect.anything(), expect.anything(), uuid(2), 'all');
});

test.each([
  [
    'the folder of a project',
    { workspace: { ...command.workspace, workspaceHandleId: 'source' } },
    'already another',
  ],
  ['a folder that holds such a file', {}, 'Some files already exist'],
])('%s is no place to move to', async (_, more, message) => {
  const { move, send, copied, clash } = await fixture(async () => result);
  // The clash is set in both cases. The first one still gets the message about the project's
  // folder, which shows that this check runs before the one for clashes.
  clash();
  expect(await move(randomUUID(), more)).toMatchObject({
    issue: 'failed_precondition',
    message: expect.stringContaining(message),
  });
  expect([send.mock.calls.length, copied.size]).toEqual([0, 0]);
});

// The last column tells whether the files stay. `stale_revision` is a clear refusal, so they are
// removed; the other codes leave open whether the project was made.
test.each([
  ['refused', new CloudSupabaseError('stale_revision', 'project_move_items_changed'), 'conflict', false],
  ['unanswered', lost(), 'offline', true],
  [
    'answered with nonsense',
    new CloudSupabaseError('unavailable', 'Project data is malformed.'),
    'offline',
    true,
  ],
  ['met by an expired sign-in', new CloudSupabaseError('unauthenticated', 'x'), 'auth_expired', true],
])(
  'a move whose command is %s keeps its files only if the project may exist',
  async (_, error, issue, keeps) => {
    const { move, copied, send } = await fixture(() => Promise.reject(error));
    const moveId = randomUUID();
    expect(await move(moveId)).toMatchObject({ ok: false, issue });
    expect(copied.size > 0).toBe(keeps);
    send.mockImplementation(async () => result);
    // The repeat succeeds in each case, but by two routes. Removed files are copied again, while
    // kept ones are taken over without a new destination check, which would find `posters` there
    // and refuse.
    expect(await move(moveId)).toMatchObject({ ok: true });
    expect(copied.size).toBe(1);
  },
);

test('a cancelled repeat leaves the files, which the project may need', async () => {
  const { application, move, copied, send } = await fixture(() => Promise.reject(lost()));
  const moveId = randomUUID();
  await move(moveId);
  // The cancel arrives while the repeated command is under way. It aborts the signal and drops the
  // kept copy, and the failure that follows must neither delete the files nor keep the copy again.
  send.mockImplementation(async () => {
    await application.cancelProjectMove(moveId);
    throw lost();
  });
  expect(await move(moveId)).toMatchObject({ ok: false });
  expect([...copied]).toEqual(['posters']);
  // Nothing is kept of it any more, so the folder is checked anew.
  expect(await move(moveId)).toMatchObject({ message: expect.stringContaining('Some files already exist') });
});
