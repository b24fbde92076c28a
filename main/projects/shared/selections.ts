import path from 'node:path';
import { cutWhole } from '../../contracts/values/text.ts';
import type { WorkspaceSelection } from '../../contracts/work-items/execution-preferences.ts';
import { errorCode, isLocalWorkspaceFailure, WorkspaceFileError } from '../markers/failures.ts';
import { discover } from './discovery.ts';
import { FolderNeeded } from './folder-needed.ts';
import { linkFolder, shareFolder } from './linking.ts';
import type { Member } from './member.ts';
import { MAX_LABEL_LENGTH } from './state.ts';

export const identityOf = (selection: WorkspaceSelection) => selection.shared_id ?? selection.id;

export function isOfThisDevice(member: Member, selection: WorkspaceSelection): boolean {
  return selection.owner_id === member.scope.accountId && selection.device_id === member.deviceId;
}

/** How a task or a project names a folder of this device's catalogue. */
export async function localSelection(member: Member, handle: string): Promise<WorkspaceSelection> {
  const folder = await member.folderOf(handle);
  await member.assertUsable(folder);
  const link = member.state.linkOfHandle(handle);
  return {
    id: handle,
    label: link?.label ?? cutWhole(path.basename(folder), MAX_LABEL_LENGTH),
    owner_id: member.scope.accountId,
    device_id: member.deviceId,
    ...(link && { shared_id: link.marker.workspaceId }),
  };
}

/** Returns the selection if its folder is usable here and still is the shared folder that it names. */
export async function validated(member: Member, selection: WorkspaceSelection): Promise<WorkspaceSelection> {
  const folder = await member.folderOf(selection.id);
  await member.assertUsable(folder);
  if (selection.shared_id !== undefined) await member.readMarker(folder, selection.shared_id);
  return selection;
}

/** This device's folder for a selection of any device, if one is linked and sound. */
export async function linkedSelection(member: Member, selection: WorkspaceSelection) {
  const link = member.state.link(identityOf(selection));
  if (!link) return null;
  return localSelection(member, link.localId)
    .then((local) => validated(member, local))
    .catch(nullIfGone);
}

/** Never discovers or asks: null means that the member still has to link the folder. */
export async function linkedWorkspace(member: Member, selection: WorkspaceSelection) {
  const linked = await linkedSelection(member, selection);
  return (
    linked ?? (isOfThisDevice(member, selection) ? validated(member, selection).catch(nullIfGone) : null)
  );
}

export async function linkSelection(member: Member, folder: string, selection: WorkspaceSelection) {
  const { localId } = await linkFolder(member, folder, identityOf(selection));
  return localSelection(member, localId);
}

/** Shares the folder behind a selection of this device. */
export async function ensureLocalMarker(member: Member, { id, shared_id: sharedId }: WorkspaceSelection) {
  return shareFolder(member, { folder: await member.folderOf(id), handle: id, sharedId });
}

/** This device's folder for a received item. With `locate`, the member shows where it is. */
export async function resolveDependency(
  member: Member,
  selection: WorkspaceSelection,
  locate: boolean,
  picked?: string,
): Promise<WorkspaceSelection | FolderNeeded> {
  if (locate && picked === undefined) return new FolderNeeded();
  if (!locate) {
    const here = await linkedWorkspace(member, selection);
    if (here) return here;
    if (isOfThisDevice(member, selection) && !selection.shared_id) throw new WorkspaceFileError('missing');
    await discover(member);
  }
  const folder = picked ?? member.state.entry(identityOf(selection))?.directory;
  if (!folder) throw new WorkspaceFileError('missing');
  return linkSelection(member, folder, selection);
}

function nullIfGone(error: unknown): null {
  if (isLocalWorkspaceFailure(error) || errorCode(error) === 'not_found') return null;
  throw error;
}
