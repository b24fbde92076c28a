/*
 * Walks the member's catalogue and compares each ready folder with what is linked. Workspaces are
 * read page by page, active ones before closed ones, and their directories resolved in turn. A
 * ready folder with a link has its marker and identity checked; one without a link is shared.
 * Folder failures are reduced to one reason beside the full list of folders, while other errors
 * end the pass.
 */
import {
  ListHarnessWorkspacesRequestSchema,
  type HarnessWorkspace,
} from '../../contracts/harness/workspaces.ts';
import {
  isLocalWorkspaceFailure,
  WorkspaceFileError,
  workspaceFileFailure,
  type WorkspaceFailureReason,
} from '../markers/failures.ts';
import { sameDirectoryIdentity } from '../markers/folder-identity.ts';
import { isSameWorkspace } from '../markers/marker.ts';
import { shareFolder } from './linking.ts';
import type { Member } from './member.ts';
import { isCatalogueConflict } from './results.ts';
import type { LinkedEntry } from './state.ts';

const PAGE_SIZE = 100;
/**
 * The walk asks for at most 10 pages of 100, so 1000 workspaces, for each lifecycle.
 */
const MAX_PAGES = 10;

export interface RegisteredFolder {
  readonly workspace: HarnessWorkspace;
  readonly directory: string;
}

export const isMissingAndActive = ({ workspace }: RegisteredFolder) =>
  workspace.availability === 'missing' && workspace.lifecycle === 'active';

/** Checks every linked folder of the catalogue, and shares and links the others. One bad folder stops nothing. */
export async function synchronizeRegistered(member: Member) {
  const folders: RegisteredFolder[] = [];
  let reason: WorkspaceFailureReason | null = null;
  for (const workspace of await shareableWorkspaces(member)) {
    const folder = { workspace, directory: await member.folderOf(workspace.id) };
    folders.push(folder);
    // The folder is already in the list by now, so the caller also sees those that are missing.
    if (workspace.availability !== 'ready') continue;
    try {
      const link = member.state.linkOfHandle(workspace.id);
      await (link ? checkLink(member, link, folder.directory) : adopt(member, folder));
    } catch (error) {
      const isConflict = isCatalogueConflict(error);
      if (!isConflict && !isLocalWorkspaceFailure(error)) throw error;
      // The first failure is the one reported; later ones do not replace it.
      reason ??= isConflict ? 'invalid_marker' : workspaceFileFailure(error);
    }
  }
  return { folders, reason };
}

async function shareableWorkspaces(member: Member): Promise<HarnessWorkspace[]> {
  const { catalogue } = member.options;
  const { organizationId } = member.scope;
  const all: HarnessWorkspace[] = [];
  for (const lifecycle of ['active', 'closed']) {
    for (let page = 0; page < MAX_PAGES; page += 1) {
      // The first page needs an explicit null: when the closed ones begin, `all` may already end
      // with an active workspace, whose id would be the wrong cursor.
      const beforeWorkspaceId = page === 0 ? null : all.at(-1)?.id;
      const request = {
        schemaVersion: 1,
        organizationId,
        lifecycle,
        query: '',
        limit: PAGE_SIZE,
        beforeWorkspaceId,
      };
      const found = await member.wait(catalogue.list(ListHarnessWorkspacesRequestSchema.parse(request)));
      all.push(...found);
      // A short page is the last one: 250 workspaces take three requests, and exactly 200 also
      // take three, the third being empty.
      if (found.length < PAGE_SIZE) break;
    }
  }
  return all.filter(({ id }) => member.isShareable(id));
}

async function checkLink(member: Member, link: LinkedEntry, directory: string): Promise<void> {
  const { files } = member.options;
  const marker = await member.readMarker(directory);
  const directoryIdentity = await member.wait(files.identity(directory));
  const isSameFolder =
    !link.directoryIdentity || sameDirectoryIdentity(link.directoryIdentity, directoryIdentity);
  if (!isSameWorkspace(link.marker, marker) || !isSameFolder) throw new WorkspaceFileError('invalid_marker');
  // The entry is matched by object identity, so one that was replaced during the awaits is not
  // overwritten. A link without a recorded identity gets its first one here.
  member.state.setEntries(
    member.state.entries.map((entry) => (entry === link ? { ...link, directoryIdentity } : entry)),
  );
  // A failed unhide is ignored, but `wait` still checks the account because the catch sits inside
  // it.
  await member.wait(files.unhide(directory, member.organizationHash).catch(() => undefined));
}

async function adopt(member: Member, { workspace, directory }: RegisteredFolder): Promise<void> {
  // The catch turns an unreadable marker into null and would also hide an account change, which
  // the outer `wait` then reports.
  const marker = await member.wait(member.readMarker(directory).catch(() => null));
  const recorded = marker && member.state.link(marker.workspaceId)?.directoryIdentity;
  // A copy must not take the link while the original is away: discovery is about to look for that one.
  if (
    recorded &&
    !sameDirectoryIdentity(recorded, await member.wait(member.options.files.identity(directory)))
  ) {
    throw new WorkspaceFileError('invalid_marker');
  }
  await shareFolder(member, {
    folder: directory,
    handle: workspace.id,
    label: workspace.displayName,
    repair: false,
  });
}
