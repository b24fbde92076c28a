import path from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { OpaqueWorkspaceHandleIdSchema } from '../../contracts/harness/identifiers.ts';
import { cutWhole } from '../../contracts/values/text.ts';
import { sha256 } from '../../support/digest.ts';
import {
  errorCode,
  WorkspaceFileError,
  workspaceFileFailure,
  WorkspaceMarkerContentError,
} from '../markers/failures.ts';
import { sameDirectoryIdentity, type DirectoryIdentity } from '../markers/folder-identity.ts';
import { createWorkspaceMarker, isSameWorkspace, type WorkspaceMarker } from '../markers/marker.ts';
import type { Member } from './member.ts';
import { isLinked, MAX_LABEL_LENGTH, type LinkedEntry, type SharedEntry } from './state.ts';

interface Sharing {
  readonly folder: string;
  /** The catalogue's handle, which becomes the identity of a folder that has none yet. */
  readonly handle: string;
  readonly sharedId?: string | undefined;
  readonly label?: string;
  /** Only what the member asks for may rewrite a marker that is damaged, lost or copied. */
  readonly repair?: boolean;
}

/** The folder that discovery has chosen for a link whose folder is missing, as it saw it. */
export interface Relocation {
  readonly expectedRevision: number;
  readonly identity: DirectoryIdentity | null;
  readonly createdAt: bigint | null;
}

interface Verification {
  readonly link?: boolean;
  /** The member uses the folder already, so that colleagues may count on it. */
  readonly inUse?: boolean;
  /** Accepts another folder than the recorded one. */
  readonly rebind?: boolean;
  readonly relocation?: Relocation | undefined;
  readonly label?: string | undefined;
}

const invalidMarker = () => new WorkspaceFileError('invalid_marker');

/** Gives a folder its marker, registers it with the cloud and links it. */
export async function shareFolder(member: Member, sharing: Sharing): Promise<LinkedEntry> {
  const marker = await initializeMarker(member, sharing);
  await member.cloud.command('register', marker);
  return linkFolder(member, sharing.folder, marker.workspaceId, sharing.label);
}

export async function linkFolder(member: Member, folder: string, sharedId: string, label?: string) {
  return (await verify(member, folder, sharedId, { link: true, label })) as LinkedEntry;
}

/** Links the folder as a member's own choice, which also reopens a closed workspace. */
export async function addFolder(member: Member, { directory, marker }: SharedEntry): Promise<LinkedEntry> {
  const entry = await linkFolder(member, directory, marker.workspaceId);
  const { accountId: expectedAccountId, organizationId } = member.scope;
  await member.wait(member.options.catalogue.register({ organizationId, directory, expectedAccountId }));
  return entry;
}

export async function initializeMarker(member: Member, sharing: Sharing): Promise<WorkspaceMarker> {
  const { folder, handle, sharedId, repair = true } = sharing;
  const { accountId, organizationId } = member.scope;
  if (!member.isShareable(handle)) throw new WorkspaceFileError('unavailable');
  await member.assertUsable(folder);
  const known = member.state.linkOfHandle(handle) ?? member.state.entry(handle);
  const fresh = known?.marker ?? createWorkspaceMarker(organizationId, sharedId ?? handle, accountId);
  const marker = await member.readMarker(folder, sharedId).catch(async (error: unknown) => {
    const isMissing = workspaceFileFailure(error) === 'missing';
    if (isMissing && (repair || !known)) return createMarker(member, folder, fresh);
    if (!repair || !(error instanceof WorkspaceMarkerContentError)) throw error;
    await member.wait(member.options.files.write(folder, fresh, 'repair'));
    return fresh;
  });
  const isExpected = sharedId === undefined || marker.workspaceId === sharedId;
  if (!isExpected || (known && !isSameWorkspace(known.marker, marker))) throw invalidMarker();
  if (!(await isLinkedElsewhere(member, folder, marker))) return marker;
  // The marker was copied along with the files. One folder is one workspace, so the copy gets its own.
  if (!repair || known || sharedId !== undefined) throw invalidMarker();
  await member.wait(member.options.files.write(folder, fresh, 'replace'));
  return fresh;
}

/** Returns the marker that the folder has afterwards, which is another writer's if they came first. */
export async function createMarker(member: Member, folder: string, marker: WorkspaceMarker) {
  try {
    await member.wait(member.options.files.write(folder, marker, 'create'));
    return marker;
  } catch (error) {
    if (errorCode(error) !== 'EEXIST') throw error;
    return member.readMarker(folder);
  }
}

/** True while the marker's workspace is linked to another folder that is still in place and carries it. */
async function isLinkedElsewhere(member: Member, folder: string, marker: WorkspaceMarker): Promise<boolean> {
  const link = member.state.link(marker.workspaceId);
  if (!link || link.directory === folder) return false;
  const [original] = await Promise.allSettled([member.readMarker(link.directory, marker.workspaceId)]);
  member.assert();
  return original.status === 'fulfilled';
}

/** Checks a folder against what this device knows, confirms the member, and stores the entry. */
export async function verify(
  member: Member,
  folder: string,
  sharedId: string,
  { link = false, inUse = link, rebind = false, relocation, label: wantedLabel }: Verification = {},
): Promise<SharedEntry> {
  const { catalogue, files } = member.options;
  const found = await member.readMarker(folder, sharedId);
  const previous = member.state.entry(sharedId);
  if (previous && !isSameWorkspace(previous.marker, found)) throw invalidMarker();
  if (previous && previous.directory !== folder && !link && !rebind) throw invalidMarker();
  await member.assertUsable(folder);
  // A folder that was merely found is nobody's link yet.
  const isAgreed = inUse || (previous !== undefined && isLinked(previous));
  const marker = isAgreed ? await confirmMember(member, folder, found) : found;
  const directoryIdentity = await member.wait(files.identity(folder));
  if (relocation) {
    const { identity, createdAt, expectedRevision } = relocation;
    const isSameFolder =
      (identity === null || sameDirectoryIdentity(identity, directoryIdentity)) &&
      (createdAt === null || createdAt === (await member.wait(files.createdAt(folder))));
    if (!isLinked(previous) || !isSameFolder) throw invalidMarker();
    await member.relocate(previous.localId, folder, expectedRevision);
  }
  const label = labelFor(member, folder, sharedId, wantedLabel ?? (previous && labelAt(folder, previous)));
  const localId = link
    ? await member.wait(
        catalogue.register({
          ...member.handle(linkHandle(marker)),
          directory: folder,
          displayName: label,
          expectedAccountId: member.scope.accountId,
          preserveLifecycle: true,
        }),
      )
    : (previous?.localId ?? null);
  const entry = { directory: folder, marker, localId, label, directoryIdentity };
  await storeEntry(member, entry);
  return entry;
}

export async function storeEntry(member: Member, entry: SharedEntry): Promise<void> {
  member.state.putEntry(entry);
  if (!isLinked(entry)) return;
  await member.setMemberCount(entry.localId, entry.marker.memberIds.length);
  await member.cloud.saveHint(entry);
}

/** Returns the marker with the members that the cloud has confirmed; the file says the same afterwards. */
export async function confirmMember(member: Member, folder: string, marker: WorkspaceMarker) {
  const { accountId } = member.scope;
  let written = marker;
  const write = async (memberIds: readonly string[]) => {
    const isSame = isDeepStrictEqual(new Set(memberIds), new Set(written.memberIds));
    written = { ...marker, memberIds: [...new Set(memberIds)] };
    if (!isSame) await member.wait(member.options.files.write(folder, written, 'replace'));
  };
  // The write comes first: only who can write to the folder is confirmed.
  await write([...marker.memberIds, accountId]);
  await write(await member.cloud.command('confirm', marker));
  return written;
}

/** A folder that goes by its own name still does after a rename. */
function labelAt(folder: string, { directory, label }: SharedEntry): string {
  return label === path.basename(directory) ? path.basename(folder) : label;
}

function labelFor(member: Member, folder: string, sharedId: string, wanted: string | undefined): string {
  const hints = member.cloud.hints.filter(({ workspaceId }) => workspaceId === sharedId);
  const hint = hints.find(({ platform }) => platform === member.options.platform) ?? hints[0];
  const company = member.cloud.companies.find(({ id }) => id === sharedId);
  return cutWhole(company?.name ?? wanted ?? hint?.label ?? path.basename(folder), MAX_LABEL_LENGTH);
}

/** Every device derives the same handle, so the label must never change. */
function linkHandle({ organizationHash, workspaceId }: WorkspaceMarker): string {
  if (OpaqueWorkspaceHandleIdSchema.safeParse(workspaceId).success) return workspaceId;
  return `workspace_${sha256(JSON.stringify(['ostrel.shared-workspace.handle.v1', organizationHash, workspaceId]))}`;
}
