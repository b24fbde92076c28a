/*
 * Decides which of a device's folders can serve a shared project, and registers the chosen one.
 * Preparing a folder runs from refusals through saving it as a workspace to sharing it, in that
 * order, so that a refused folder leaves no record behind. Suggestions take the opposite view:
 * given a project recorded elsewhere, they search the active workspaces for the same id and then
 * for the same name. Both rest on the same exclusions, namely the Private folder and project
 * copies. The class holds no state beyond its options and the roots, from which it obtains the
 * access for an organization.
 */
import { realpath } from 'node:fs/promises';
import path from 'node:path';
import { NEW_WORKSPACE_LOOK } from '../../contracts/harness/workspace-look.ts';
import {
  ListHarnessWorkspacesRequestSchema,
  SaveHarnessWorkspaceRequestSchema,
  type HarnessWorkspace,
} from '../../contracts/harness/workspaces.ts';
import type { ProjectFolderLink } from '../../contracts/product-api/projects/members.ts';
import { folderRefusal } from '../../contracts/product-api/projects/refusals.ts';
import { MAX_PROJECT_FOLDER_SUGGESTIONS } from '../../contracts/product-api/projects/values.ts';
import { cutWhole } from '../../contracts/values/text.ts';
import type { WorkspaceSelection } from '../../contracts/work-items/execution-preferences.ts';
import type { DeviceAccess } from '../../local-data/device-records.ts';
import type { ProjectEntry } from '../../local-data/records.ts';
import { isWithin } from '../../support/contained-path.ts';
import { isProjectCopyWorkspace } from '../cloud/handle.ts';
import { nullIfUnknown } from './failures.ts';
import { searchKey } from './names.ts';
import type { ProjectWorkspacesOptions } from './options.ts';
import type { ProjectRoots } from './roots.ts';

const MAX_LABEL_LENGTH = 120;
const WORKSPACE_PAGE = 100;
/**
 * Bounds the search on a device with very many workspaces: at most ten full pages are read.
 */
const MAX_SUGGESTION_WORKSPACES = 1000;

type FolderSuggestion = NonNullable<ProjectFolderLink>['suggestions'][number];

interface SharedFolderRequest {
  readonly organizationId: string;
  readonly projectName: string;
  readonly source: { readonly workspaceHandleId: string };
}

/** Which of this device's folders may become a shared project's, and making one that. */
export class FolderChoices {
  readonly #options: ProjectWorkspacesOptions;
  readonly #roots: ProjectRoots;

  constructor(options: ProjectWorkspacesOptions, roots: ProjectRoots) {
    this.#options = options;
    this.#roots = roots;
  }

  async prepareShared({
    organizationId,
    projectName,
    source,
  }: SharedFolderRequest): Promise<WorkspaceSelection> {
    const { catalogue, shared } = this.#options;
    // Taken before the first await and handed to the later steps, so they all run under the access
    // with which the request began.
    const access = this.#roots.access(organizationId);
    const { workspaceHandleId } = source;
    const handle = { organizationId, workspaceHandleId };
    // These two refusals need nothing but the id, so they come before the picked folder is
    // resolved.
    this.assertShareable(organizationId, workspaceHandleId);
    // Before it is saved: a workspace is a folder that agents may work in, and a refused one must not become one.
    const chosen = await realPathIfPossible(await catalogue.resolvePicked(handle));
    // Refuses a folder that contains the Private folder, since sharing it would share that too.
    // Both sides are real paths where possible, so a link cannot hide the relation.
    if (isWithin(chosen, await this.privateDirectory(access))) {
      throw folderRefusal('holdsPrivate');
    }
    // A folder that is already a workspace keeps its name and look. Only an unknown handle leads
    // to saving; other catalogue errors end the request.
    if ((await catalogue.resolve(handle).catch(nullIfUnknown)) === null) {
      // Line breaks and tabs become spaces, so 'Sales\nNorth' is saved as 'Sales North'. The
      // second trim removes a space left at the end by the cut, and a name that ends up empty
      // becomes 'Project'.
      const displayName = cutWhole(projectName.replace(/[\r\n\t]/g, ' ').trim(), MAX_LABEL_LENGTH).trim();
      const look = { ...NEW_WORKSPACE_LOOK, displayName: displayName || 'Project' };
      await catalogue.save(
        SaveHarnessWorkspaceRequestSchema.parse({
          schemaVersion: 1,
          ...handle,
          ...look,
          expectedRevision: null,
        }),
      );
    }
    return this.#roots.during(access, shared.shareFolder(workspaceHandleId));
  }

  /**
   * Throws instead of returning a boolean, so a caller that goes on has passed both checks.
   */
  assertShareable(organizationId: string, workspaceHandleId: string): void {
    if (this.#roots.isPrivateFolder(organizationId, workspaceHandleId)) throw folderRefusal('isPrivate');
    if (isProjectCopyWorkspace(workspaceHandleId)) {
      throw folderRefusal('isCopy');
    }
  }

  /** The Private folder's real path; while it cannot be made, the folder in which it would lie. */
  privateDirectory(access: DeviceAccess): Promise<string> {
    const { privateFolders } = this.#options;
    const { organizationId } = access.scope;
    // The fallback keeps the containment check working when the Private folder cannot be made: a
    // folder around its intended place is still refused.
    const directory = privateFolders.ensure(organizationId).then(
      (folder) => folder.directory,
      () => privateFolders.organizationRoot(organizationId),
    );
    return this.#roots.during(access, directory.then(realPathIfPossible));
  }

  /** Local folders that may be the one which a project recorded on another device, the best first. */
  async folderSuggestions({ organizationId, kind, workspace }: ProjectEntry): Promise<FolderSuggestion[]> {
    // Without a recorded workspace there is neither an id nor a label to compare with.
    if (kind === 'private' || !workspace) return [];
    const { catalogue, shared } = this.#options;
    const access = this.#roots.access(organizationId);
    // A workspace without an availability counts as ready. Copies and the Private folder are
    // removed here because preparing them for sharing would be refused anyway.
    const candidates = (await this.#activeWorkspaces(access)).filter(
      ({ id, availability = 'ready' }) =>
        availability === 'ready' &&
        !isProjectCopyWorkspace(id) &&
        !this.#roots.isPrivateFolder(organizationId, id),
    );
    // The recorded workspace may be known on this device by its linked id or by its own, so either
    // counts as the same folder.
    const sameIds = [shared.linkedWorkspaceId(workspace), workspace.id];
    const suggestions = candidates
      .filter(({ id }) => sameIds.includes(id))
      .map(({ id }): FolderSuggestion => ({ workspaceHandleId: id, match: 'same_folder' }));
    // Both sides of the name comparison go through the same key function; comparing raw names
    // would miss what it evens out.
    const wanted = searchKey(workspace.label);
    for (const { id: workspaceHandleId, displayName } of candidates) {
      // Id matches are already in the list, so the limit cuts off name matches. Stopping here also
      // saves the remaining lookups, which run one after another.
      if (suggestions.length >= MAX_PROJECT_FOLDER_SUGGESTIONS) break;
      if (sameIds.includes(workspaceHandleId)) continue;
      const lookup = catalogue.resolve({ organizationId, workspaceHandleId }).catch(nullIfUnknown);
      // A handle that is no longer known gives an empty folder name, leaving the display name to
      // decide.
      const folderName = path.basename((await this.#roots.during(access, lookup)) ?? '');
      // Either name is enough, because a workspace can be called something other than its folder.
      if ([displayName, folderName].map(searchKey).includes(wanted)) {
        suggestions.push({ workspaceHandleId, match: 'same_name' });
      }
    }
    return suggestions;
  }

  /** Null for a closed or unknown folder. */
  async activeFolder(organizationId: string, workspaceHandleId: string) {
    const workspace = await this.#roots.during(
      this.#roots.access(organizationId),
      this.#options.catalogue.describe({ organizationId, workspaceHandleId }).catch(nullIfUnknown),
    );
    // Also covers an unknown handle: null has no lifecycle, so the comparison fails and the answer
    // is null.
    if (workspace?.lifecycle !== 'active') return null;
    return { name: workspace.displayName, availability: workspace.availability ?? 'ready' };
  }

  /**
   * Reads page by page, passing the last id as the cursor. With 250 workspaces the pages hold 100,
   * 100 and 50, and the short one ends the loop; with exactly 200, a third, empty page is needed
   * to see the end.
   */
  async #activeWorkspaces(access: DeviceAccess): Promise<HarnessWorkspace[]> {
    const workspaces: HarnessWorkspace[] = [];
    while (workspaces.length < MAX_SUGGESTION_WORKSPACES) {
      const request = ListHarnessWorkspacesRequestSchema.parse({
        schemaVersion: 1,
        organizationId: access.scope.organizationId,
        lifecycle: 'active',
        query: '',
        limit: WORKSPACE_PAGE,
        beforeWorkspaceId: workspaces.at(-1)?.id ?? null,
      });
      const page = await this.#roots.during(access, this.#options.catalogue.list(request));
      workspaces.push(...page);
      if (page.length < WORKSPACE_PAGE) break;
    }
    return workspaces;
  }
}

/**
 * For a path that cannot be resolved, such as a folder not yet made, the comparison has to work
 * with the path as given.
 */
function realPathIfPossible(directory: string): Promise<string> {
  return realpath(directory).catch(() => directory);
}
