/*
 * Carries out the member's commands on shared folders, from listing and sharing to finding a
 * folder that has moved. The functions work on the member's state and cloud records, and leave
 * markers and links to the linking functions. A listing is built from that state, so state is
 * brought up to date before it is taken. Commands with an expected revision check it before they
 * write. Where the member must choose a folder, a command returns a request for it and is run
 * again from the start with the answer.
 */
import type { HarnessWorkspace } from '../../contracts/harness/workspaces.ts';
import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import { cutWhole } from '../../contracts/values/text.ts';
import { emptySharedWorkspaceResult as result } from '../../contracts/workspaces/shared-workspace-results.ts';
import { WorkspaceFileError, workspaceFileFailure } from '../markers/failures.ts';
import { isSameWorkspace } from '../markers/marker.ts';
import { discover } from './discovery.ts';
import { FolderNeeded } from './folder-needed.ts';
import {
  addFolder,
  confirmMember,
  createMarker,
  initializeMarker,
  linkFolder,
  shareFolder,
  storeEntry,
} from './linking.ts';
import type { MarkerLookups } from './lookup.ts';
import type { Member } from './member.ts';
import { isMissingAndActive, synchronizeRegistered } from './registered.ts';
import { listing, workspaceChanged, type Command, type Result } from './results.ts';
import { isLinked, MAX_LABEL_LENGTH, type LinkedEntry } from './state.ts';

/**
 * Limits how many member requests run at once: 20 entries go out as 8, 8 and 4.
 */
const MEMBER_COUNT_BATCH = 8;

export async function list(member: Member, lookups: MarkerLookups): Promise<Result> {
  await member.cloud.loadCompanies();
  const { folders } = await synchronizeRegistered(member);
  // A plain listing uses the mode "continue", so repeated listings do not start the computer
  // search over for the same missing folders.
  if (folders.some(isMissingAndActive)) {
    await discover(member, { recoveryOnly: true, lookup: { lookups, mode: 'continue' } });
  }
  await refreshMembers(member);
  // Not awaited, so the listing does not wait for the locations. The catch keeps a failure here
  // from becoming an unhandled rejection.
  void member.cloud.completeLocations().catch(() => undefined);
  return listing(member);
}

export async function search(
  member: Member,
  command: Command<'search'>,
  lookups: MarkerLookups,
  root?: string,
): Promise<Result | FolderNeeded> {
  // Asked before any other work, because the command starts over once the folder is known. On that
  // second run root is set and the check passes.
  if (command.chooseFolder && root === undefined) return new FolderNeeded({ folder: command.folder });
  await member.cloud.loadCompanies();
  if (root !== undefined) member.state.addRoot(root);
  await member.wait(member.options.files.syncRoots(true));
  // The mode "restart" begins the computer search from scratch even when the same missing folders
  // were searched for before.
  const reason = await discover(member, { lookup: { lookups, mode: 'restart' } });
  return { ...listing(member), reason };
}

export async function create(member: Member, { workspaceId: handle }: Command<'create'>): Promise<Result> {
  // Repair stays at its default of true, so a damaged marker in the folder is rewritten instead of
  // refused.
  await shareFolder(member, { folder: await member.folderOf(handle), handle });
  return listing(member);
}

export async function verifyLink(member: Member, command: Command<'verify_link'>): Promise<Result> {
  const { id: handle, displayName: label } = await describeAtRevision(member, command);
  // Without repair a damaged or copied marker is refused, and a missing one is created only while
  // this computer knows no entry for the handle.
  await shareFolder(member, { folder: await member.folderOf(handle), handle, label, repair: false });
  return listing(member);
}

export async function add(member: Member, { workspaceId }: Command<'add'>): Promise<Result> {
  const entry = member.state.entry(workspaceId);
  if (!entry) throw new ProductBoundaryError('unavailable', 'Search for the shared workspace again.', true);
  const { localId } = await addFolder(member, entry);
  return { ...listing(member), workspaceHandleId: localId };
}

export async function open(member: Member, { workspaceId: handle }: Command<'open'>): Promise<Result> {
  const folder = await member.folderOf(handle);
  await member.assertUsable(folder);
  await member.options.openFolder(folder);
  return result();
}

/** The member shows where a folder is that the cloud knows of and this computer has not found. */
export async function locate(
  member: Member,
  command: Command<'locate_hint' | 'locate_company'>,
  folder?: string,
): Promise<Result | FolderNeeded> {
  const { kind, workspaceId: sharedId } = command;
  // Both permission checks come before the folder request, so nobody has to pick a folder for an
  // identity that is then refused. They run again when the command returns with the folder.
  if (
    kind === 'locate_hint' &&
    !(await member.cloud.loadHints()).some((hint) => hint.workspaceId === sharedId)
  ) {
    throw new ProductBoundaryError('forbidden', 'Workspace hint is unavailable.');
  }
  if (kind === 'locate_company' && !(await isCompanyWorkspace(member, sharedId))) {
    throw new ProductBoundaryError('forbidden', 'Workspace assignment is unavailable.');
  }
  if (folder === undefined) return new FolderNeeded({ purpose: 'recover' });
  const { localId } = await linkFolder(member, folder, sharedId);
  return { ...listing(member), workspaceHandleId: localId };
}

export async function proposeCompany(member: Member, command: Command<'propose_company'>): Promise<Result> {
  const { id: handle, displayName } = await describeAtRevision(member, command);
  const folder = await member.folderOf(handle);
  // The marker comes first because its identity decides what follows. A folder that already
  // carries one keeps that identity, which can differ from the handle.
  const { workspaceId: companyWorkspaceId } = await initializeMarker(member, { folder, handle });
  // A workspace the company already has needs no registration and no proposal, just the link.
  if (await isCompanyWorkspace(member, companyWorkspaceId)) {
    await linkFolder(member, folder, companyWorkspaceId);
    return { ...listing(member), companyWorkspaceId, companyWorkspaceState: 'approved' };
  }
  // This reads the marker again, now in place from the step above, then registers and links it.
  // The proof below is made from the resulting entry, whose marker the cloud has confirmed.
  const entry = await shareFolder(member, { folder, handle });
  const proposal = { ...member.cloud.proof(entry.marker), name: cutWhole(displayName, MAX_LABEL_LENGTH) };
  const { state } = await member.wait(member.options.cloud.proposeCompanyWorkspace(proposal));
  await member.cloud.loadCompanies();
  await member.cloud.saveHint(entry);
  return { ...listing(member), companyWorkspaceId, companyWorkspaceState: state };
}

/** The member shows where a folder of the catalogue has moved to, be it shared or not. */
export async function recover(
  member: Member,
  command: Command<'recover'>,
  directory?: string,
): Promise<Result | FolderNeeded> {
  const { id: workspaceId, displayName: label } = await describeAtRevision(member, command);
  if (directory === undefined) return new FolderNeeded({ purpose: 'recover' });
  await member.assertUsable(directory);
  const directoryIdentity = await member.wait(member.options.files.identity(directory));
  // Undefined for a folder that is not shared. Then no marker is looked at, and the move concerns
  // the catalogue alone.
  const link = member.state.linkOfHandle(workspaceId);
  const marker =
    link && (await confirmMember(member, directory, await markerAtNewPlace(member, link, directory)));
  // The marker has been checked and confirmed by now, so a wrong folder fails before the catalogue
  // changes. The entry is stored afterwards, so a refused move leaves the old directory in the
  // state.
  await member.relocate(workspaceId, directory, command.expectedRevision);
  if (link && marker) await storeEntry(member, { ...link, directory, marker, directoryIdentity });
  member.recovery.reconnected({ workspaceId, label, directory });
  return { ...result(), workspaceHandleId: workspaceId, ...member.recovery.latest };
}

export async function describeAtRevision(
  member: Member,
  { workspaceId, expectedRevision }: { readonly workspaceId: string; readonly expectedRevision: number },
): Promise<HarnessWorkspace> {
  const workspace = await member.describe(workspaceId);
  // The revision must match exactly: with 4 expected, both 3 and 5 are refused.
  if (workspace.revision === expectedRevision) return workspace;
  throw workspaceChanged();
}

/** A folder without a marker can become the workspace only while nobody else relies on it. */
async function markerAtNewPlace(member: Member, link: LinkedEntry, folder: string) {
  const sharedId = link.marker.workspaceId;
  const marker = await member.readMarker(folder).catch(async (error: unknown) => {
    // A marker that is damaged or unreadable is not replaced here; just a missing one goes on to
    // the next checks. Refusals rethrow the first error, so the caller still learns that the
    // marker is missing.
    if (workspaceFileFailure(error) !== 'missing' || (await isCompanyWorkspace(member, sharedId)))
      throw error;
    // With the member alone in the list a new marker is written; one other account is enough to
    // refuse.
    if ((await member.cloud.members(sharedId)).some((id) => id !== member.scope.accountId)) throw error;
    return createMarker(member, folder, link.marker);
  });
  // Needed after creation too, since createMarker can return a marker that another writer put
  // there first.
  if (!isSameWorkspace(link.marker, marker)) throw new WorkspaceFileError('invalid_marker');
  return marker;
}

async function isCompanyWorkspace(member: Member, sharedId: string): Promise<boolean> {
  return (await member.cloud.loadCompanies()).some(({ id }) => id === sharedId);
}

/** Changes nothing unless every entry's members could be read. */
async function refreshMembers(member: Member): Promise<void> {
  const { entries } = member.state;
  const members: (readonly string[])[] = [];
  for (let start = 0; start < entries.length; start += MEMBER_COUNT_BATCH) {
    const batch = entries.slice(start, start + MEMBER_COUNT_BATCH);
    // Promise.all keeps the order of its input and the batches run one after another, so
    // members[index] belongs to entries[index] below.
    members.push(...(await Promise.all(batch.map(({ marker }) => member.cloud.members(marker.workspaceId)))));
  }
  const refreshed = entries.map((entry, index) => ({
    ...entry,
    marker: { ...entry.marker, memberIds: [...(members[index] ?? [])] },
  }));
  // Entries without a local id have no catalogue record to count for. The state is replaced after
  // this loop, so a failing count leaves the old entries in it.
  for (const entry of refreshed) {
    if (isLinked(entry)) await member.setMemberCount(entry.localId, entry.marker.memberIds.length);
  }
  member.state.setEntries(refreshed);
}
