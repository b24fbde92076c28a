import { compareCodeUnits } from '../../contracts/values/text.ts';
import { WorkspaceFileError } from '../markers/failures.ts';
import { sameDirectoryIdentity, type DirectoryIdentity } from '../markers/folder-identity.ts';
import { isSameWorkspace } from '../markers/marker.ts';
import type { Member } from './member.ts';
import type { LinkedEntry } from './state.ts';

/** A folder that carries a shared identity's marker. */
export interface Candidate {
  readonly folder: string;
  readonly identity: DirectoryIdentity | null;
  readonly createdAt: bigint | null;
  /** The very folder that is linked, wherever it lies now, and not a copy of it. */
  readonly isLinkedFolder: boolean;
}

export async function inspectCandidate(
  member: Member,
  folder: string,
  sharedId: string,
  link: LinkedEntry | undefined,
): Promise<Candidate> {
  const { files } = member.options;
  const marker = await member.readMarker(folder, sharedId);
  if (link && !isSameWorkspace(link.marker, marker)) throw new WorkspaceFileError('invalid_marker');
  const [identity, createdAt] = await member.wait(
    Promise.all([files.identity(folder), files.createdAt(folder)]),
  );
  const recorded = link?.directoryIdentity;
  return {
    folder,
    identity,
    createdAt,
    isLinkedFolder: recorded ? sameDirectoryIdentity(recorded, identity) : false,
  };
}

/** The oldest folder is taken for the original. Without creation times nobody can tell, so none is. */
export function chooseOriginal(
  candidates: readonly Candidate[],
  recordedFolder?: string,
): Candidate | undefined {
  if (candidates.length > 1 && candidates.some(({ createdAt }) => createdAt === null)) return undefined;
  return candidates.toSorted(
    (left, right) =>
      Number((left.createdAt ?? 0n) - (right.createdAt ?? 0n)) ||
      Number(right.folder === recordedFolder) - Number(left.folder === recordedFolder) ||
      Number(right.isLinkedFolder) - Number(left.isLinkedFolder) ||
      compareCodeUnits(left.folder, right.folder),
  )[0];
}
