/*
 * Lists and downloads the files of a chat's cloud copy that are not yet on this computer. Listing
 * and fetching both pass through heldCopy, which fails with 'unavailable' unless the copy is held
 * here, while available merely asks whether the chat works in such a copy.
 */
import type { ChatCapabilityPorts } from '../chat/capabilities.ts';
import { CapabilityFailure } from '../contracts/agents/failures.ts';
import type { LocalDataScope } from '../contracts/cloud/local-data.ts';
import { projectCopyWorkspaceHandleId } from '../projects/cloud.ts';
import type { ProjectServices } from './projects.ts';

/** Gives the agent of a chat in a cloud copy the files that are still only in the cloud. */
export function projectFilesPort(projects: ProjectServices): ChatCapabilityPorts['projectFiles'] {
  const { chats, projectDirectory, projectWorkspaces } = projects;
  const { cloudCopies } = projects.sharing;
  // Belonging to the project is not enough: the chat's folder must be the very handle derived from
  // the scope and the project's id. A chat of the same project in another folder gives null.
  const copiedProjectId = async (scope: LocalDataScope, sessionId: string) => {
    const projectId = await chats.chatUsageProject(scope, sessionId);
    const folder = (await chats.chatBinding(scope, sessionId))?.workspaceHandleId;
    return projectId !== null && folder === projectCopyWorkspaceHandleId(scope, projectId) ? projectId : null;
  };
  /** Brings the copy up to date, and returns its project's id. */
  const heldCopy = async (scope: LocalDataScope, sessionId: string) => {
    const project = projectDirectory.get((await copiedProjectId(scope, sessionId)) ?? '');
    // The status is read only after the folder call has finished, since that call may change it.
    if (project && (await projectWorkspaces.folder(project, true)) && cloudCopies.status(project.id))
      return project.id;
    throw new CapabilityFailure('unavailable');
  };
  // Folders are left out. For the rest, has tells whether the copy knows a path, and get whether
  // the file is local.
  const isOnDisk = (projectId: string) =>
    new Map(
      cloudCopies
        .items(projectId)
        .flatMap(({ path, folder, local }) => (folder ? [] : [[path, Boolean(local)]])),
    );
  return {
    available: async (scope, sessionId) => (await copiedProjectId(scope, sessionId)) !== null,
    list: async (scope, sessionId) => cloudCopies.status(await heldCopy(scope, sessionId))?.cloudOnly ?? [],
    async fetch(scope, sessionId, paths, signal) {
      const projectId = await heldCopy(scope, sessionId);
      const before = isOnDisk(projectId);
      const known = paths.filter((path) => before.has(path));
      // With no known path left, nothing is requested and every path ends up as missing.
      if (known.length > 0 && !(await cloudCopies.fetch(projectId, known, signal))) {
        throw new CapabilityFailure('unavailable');
      }
      const after = isOnDisk(projectId);
      // Say a, b and c are asked for, the copy knows a and b, and only a arrives: a is downloaded,
      // b failed and c missing. A path that leaves the copy during the fetch is missing too, as
      // get then gives undefined, which is neither true nor false.
      return {
        downloaded: known.filter((path) => after.get(path) === true),
        failed: known.filter((path) => after.get(path) === false),
        missing: paths.filter((path) => !before.has(path) || !after.has(path)),
      };
    },
  };
}
