/*
 * Tests linking and sharing a project's folder through a signed-in application, with the folder
 * service and the cloud's project calls replaced by fakes. The fixture sets up two projects: the
 * first has the workspace under test, and the second holds the folder `taken`. One fake serves
 * both linking and sharing, so `send` records either call.
 */
import { expect, test, vi } from 'vitest';
import { ACME, MEMBER } from '../../cloud/testing/session-fixture.ts';
import type { ProjectEntry } from '../../local-data/records.ts';
import type { DesktopProjectWorkspaces } from '../../projects/folders.ts';
import type { ProjectsRepository } from '../../repositories/projects.ts';
import { uuid } from '../../support/testing/uuid.ts';
import { projectRows, signedInApplication } from '../testing/application.ts';
import { UPDATED } from '../testing/local-data.ts';

/**
 * Recorded by another device and without a `shared_id`, so its owner may link it here. `prepared`
 * adds the shared id and stands for a finished preparation.
 */
const recorded = { id: 'recorded', label: 'Launch', owner_id: MEMBER, device_id: 'another-device' };
const prepared = { ...recorded, id: 'chosen', shared_id: 'shared-1' };

/**
 * A null workspace makes the first project private, which covers the case without any folder.
 */
async function fixture(workspace: object | null) {
  const kind = workspace ? 'shared' : 'private';
  // Echoes the chosen handle and keeps the member as owner with a shared id. `prepareSharedFolder`
  // needs both of these, or it would return null and the link would fail.
  const prepareShared = vi.fn<DesktopProjectWorkspaces['choices']['prepareShared']>(async ({ source }) => ({
    ...prepared,
    id: source.workspaceHandleId,
  }));
  const folders = {
    folder: async () => null,
    folderHandle: (project: ProjectEntry) => project.workspace?.id ?? null,
    choices: {
      prepareShared,
      // Six suggestions, one more than the five that the first test expects, so the cut to the
      // maximum shows.
      folderSuggestions: async () =>
        Array.from({ length: 6 }, (_, index) => ({
          workspaceHandleId: `folder-${index}`,
          match: 'same_name',
        })),
    },
  } as unknown as DesktopProjectWorkspaces;
  const project = {
    id: uuid(1),
    organizationId: ACME,
    kind: 'shared',
    name: 'Launch',
    brief: '',
    workspace: prepared,
    createdBy: MEMBER,
    revision: 2,
    createdAt: UPDATED,
    updatedAt: UPDATED,
    members: [{ userId: MEMBER, role: 'manager', name: ' ' }],
  };
  const send = vi.fn(async (_input: object) => ({ project, replayed: false, auditEventId: null }));
  const projects = { linkProjectFolder: send, shareProjectFolder: send } as unknown as ProjectsRepository;
  const own = projectRows(1, { kind, workspace: workspace as never });
  const other = projectRows(2, { kind: 'shared', workspace: { ...recorded, id: 'taken' } });
  const rows = {
    projects: [...own.projects, ...other.projects],
    project_members: [...own.project_members, ...other.project_members],
  };
  const { application } = await signedInApplication(
    rows,
    { projects },
    { projectFolders: async () => folders },
  );
  const link = (workspaceHandleId = 'chosen') =>
    application.executeProject({
      kind: 'link_folder',
      projectId: uuid(1),
      expectedRevision: 1,
      workspace: { kind: 'existing_folder', workspaceHandleId },
    } as never);
  return { application, link, prepareShared, send };
}

test('the owner of a folder that another device recorded links it here', async () => {
  const { application, link, prepareShared, send } = await fixture(recorded);
  const found = await application.loadProjectFolderLink(uuid(1));
  expect(found).toMatchObject({ value: { recordedHere: false, suggestions: { length: 5 } } });
  // The fake cloud names the member with a single blank, so the view is expected to fall back to
  // "Member" and "?".
  expect(await link()).toMatchObject({
    value: { workspace: { sharedId: 'shared-1' }, members: [{ name: 'Member', initials: '?' }] },
  });
  // A folder chosen now is named after the one that it stands for.
  expect(prepareShared).toHaveBeenCalledWith(expect.objectContaining({ projectName: 'Launch' }));
  expect(send).toHaveBeenCalledWith(expect.objectContaining({ expectedRevision: 1, sharedId: 'shared-1' }));
});

test('the folder of another project is not linked, since that could not be taken back', async () => {
  const { link, prepareShared } = await fixture(recorded);
  expect(await link('taken')).toMatchObject({
    ok: false,
    message: expect.stringContaining('already another project'),
  });
  // Preparing would already share the folder, so the refusal has to come before it.
  expect(prepareShared).not.toHaveBeenCalled();
  // The project's own recorded handle is no conflict, because `linkFolder` gives the project's id
  // to the check along with the handle.
  expect(await link('recorded')).toMatchObject({ ok: true });
});

// The last column is the issue that sharing reports, which can differ from the result of linking.
// For the folder that is shared already it is undefined: `shareFolder` returns null as a success
// there, while linking is refused.
test.each([
  ['of the Private project', null, "This project's folder is already on this computer.", 'forbidden'],
  [
    "of somebody else's",
    { ...recorded, owner_id: uuid(5) },
    "Only the folder's owner can link it on this computer.",
    'forbidden',
  ],
  [
    'that is shared',
    { ...recorded, shared_id: 'shared-1' },
    "This project's folder is already shared. Locate it from the project's Files page.",
    undefined,
  ],
])('a folder %s is neither linked nor shared again', async (_, workspace, message, shareIssue) => {
  const { application, link, prepareShared } = await fixture(workspace);
  // Loading the link reports the same refusals as a successful null, so the window sees no error.
  expect(await application.loadProjectFolderLink(uuid(1))).toEqual({ ok: true, value: null });
  expect(await link()).toMatchObject({ ok: false, message });
  const shared = await application.shareProjectFolder(uuid(1));
  expect(shared.ok ? undefined : shared.issue).toBe(shareIssue);
  expect(prepareShared).not.toHaveBeenCalled();
});
