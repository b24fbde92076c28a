import { cloudFolderCandidates, pathFor, syncedEquivalents } from '../drives/locations.ts';
import type { Member } from './member.ts';
import { isLinked } from './state.ts';

const MAX_CLOUD_LOCATION_PROBES = 400;

/** Folders that hold the marker which a record of the cloud expects there, each with that shared identity. */
export type HintedFolders = Map<string, string>;

/** Tries the paths at which other computers of this platform have their folders. */
export async function followHints(member: Member, syncFolders: readonly string[]): Promise<HintedFolders> {
  const { platform } = member.options;
  const hinted: HintedFolders = new Map();
  for (const { workspaceId, directory, platform: hintPlatform } of await member.cloud.loadHints()) {
    if (hintPlatform !== platform || !pathFor(platform).isAbsolute(directory)) continue;
    const places = [directory, ...syncedEquivalents(directory, syncFolders, platform)];
    const index = await firstHolder(member, places, workspaceId);
    if (index !== null) hinted.set(places[index] as string, workspaceId);
  }
  return hinted;
}

/** Adds the folders that members' cloud locations lead to, for the identities that have no folder yet. */
export async function followCloudLocations(member: Member, hinted: HintedFolders): Promise<void> {
  const { files, platform } = member.options;
  const roots = await member.wait(files.syncRoots());
  const linked = member.state.entries.filter(isLinked).map(({ marker }) => marker.workspaceId);
  const located = new Set([...hinted.values(), ...linked]);
  let probesLeft = MAX_CLOUD_LOCATION_PROBES;
  for (const { workspaceId, location } of await member.cloud.loadLocations()) {
    if (located.has(workspaceId)) continue;
    const places = cloudFolderCandidates(location, roots, platform).slice(0, probesLeft);
    const index = await firstHolder(member, places, workspaceId);
    probesLeft -= index === null ? places.length : index + 1;
    if (index === null) continue;
    hinted.set(places[index] as string, workspaceId);
    located.add(workspaceId);
  }
}

async function firstHolder(
  member: Member,
  places: readonly string[],
  sharedId: string,
): Promise<number | null> {
  for (const [index, place] of places.entries()) {
    if (await member.wait(member.readMarker(place, sharedId).catch(() => null))) return index;
  }
  return null;
}
