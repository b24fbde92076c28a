/*
 * Translates between folders on this computer and locations in a cloud drive that mean the same on
 * another member's computer. One direction finds the sync root that holds a folder and expresses
 * the rest as names; the other joins recorded names onto the local roots and returns guesses for
 * the caller to verify. The functions work on strings alone and take the platform as an argument,
 * so Windows paths can be handled on any system.
 */
import nodePath from 'node:path';
import {
  parseCloudFolderLocation,
  validCloudFolderLocation,
  type CloudFolderLocation,
} from '../../contracts/links/cloud-folder.ts';
import { isWithin } from '../../support/contained-path.ts';

const MAX_CANDIDATES = 200;

export interface SyncRoot {
  readonly path: string;
  /** The plural kinds hold one subfolder for each library or drive. */
  readonly kind:
    | 'onedrive'
    | 'sharepoint-libraries'
    | 'sharepoint-library'
    | 'google-drive'
    | 'google-shared-drives';
}

export function pathFor(platform: string): nodePath.PlatformPath {
  return platform === 'win32' ? nodePath.win32 : nodePath.posix;
}

/**
 * For comparison only: results keep their original spelling, because the folded form is not meant
 * to be shown or opened.
 */
export function foldPath(path: string, platform: string): string {
  return platform === 'win32' ? path.toLowerCase() : path;
}

export function isGoogleLocation({ container }: CloudFolderLocation): boolean {
  return container.kind === 'google-drive' || container.kind === 'google-shared-drive';
}

/**
 * NFC makes an accented letter equal whether it is stored as one code point or as a letter plus a
 * combining mark.
 */
const nameKey = (name: string, platform: string) => foldPath(name.normalize('NFC'), platform);
const isOwnDrive = ({ kind }: SyncRoot) => kind === 'onedrive' || kind === 'google-drive';

/** Where a local folder lies in its cloud drive; null outside every drive. */
export function cloudFolderLocation(
  directory: string,
  roots: readonly SyncRoot[],
  platform: string,
): CloudFolderLocation | null {
  const rules = pathFor(platform);
  // Roots may be nested, so several can hold the folder. Own drives come first, then the shortest
  // remaining path, which means the deepest root. With roots /s (libraries) and /s/mine
  // (onedrive), /s/mine/A becomes A in the own drive, not a library called 'mine'.
  const [nearest] = roots
    .filter((root) => isWithin(root.path, directory, rules))
    .map((root) => ({ root, path: rules.relative(root.path, directory).split(rules.sep).filter(Boolean) }))
    .toSorted(
      (left, right) =>
        Number(isOwnDrive(right.root)) - Number(isOwnDrive(left.root)) ||
        left.path.length - right.path.length,
    );
  if (nearest === undefined) return null;
  const { root, path } = nearest;
  // In the plural kinds the first name is the library or drive itself. For the root folder it is
  // undefined, and parsing then gives null: such a root belongs to no single library.
  const [first, ...rest] = path;
  const locations = {
    onedrive: { container: { kind: 'onedrive' }, path },
    'google-drive': { container: { kind: 'google-drive' }, path },
    'sharepoint-library': { container: { kind: 'sharepoint', library: rules.basename(root.path) }, path },
    'sharepoint-libraries': { container: { kind: 'sharepoint', library: first }, path: rest },
    'google-shared-drives': { container: { kind: 'google-shared-drive', drive: first }, path: rest },
  };
  return parseCloudFolderLocation(locations[root.kind]);
}

/** Where a location that another member recorded may lie on this computer. Only a folder's marker can tell. */
export function cloudFolderCandidates(
  location: CloudFolderLocation,
  roots: readonly SyncRoot[],
  platform: string,
): string[] {
  // The location comes from another member, so it is checked before its names are joined to a
  // local path; a '..' among them would lead out of the root.
  if (!validCloudFolderLocation(location)) return [];
  const candidates = new Map<string, string>();
  for (const root of roots) {
    for (const names of namesBelow(root, location, platform)) {
      const folder = pathFor(platform).join(root.path, ...names);
      // The first spelling of a folder is kept, and the map preserves the order of the roots, so
      // the cut below drops the last guesses.
      if (!candidates.has(nameKey(folder, platform))) candidates.set(nameKey(folder, platform), folder);
    }
  }
  return [...candidates.values()].slice(0, MAX_CANDIDATES);
}

function namesBelow(root: SyncRoot, location: CloudFolderLocation, platform: string): (readonly string[])[] {
  const { container, path } = location;
  if (isOwnDrive(root)) {
    // A member may have added the folder, or any parent of it, as a shortcut to their own drive.
    const isSameProvider = isGoogleLocation(location) === (root.kind === 'google-drive');
    // Path A/B gives A/B and then B, for a shortcut to A or to B's parent. An empty path gives
    // nothing, so the drive's root is not proposed.
    return isSameProvider ? path.map((_, start) => path.slice(start)) : [];
  }
  if (container.kind === 'google-shared-drive') {
    return root.kind === 'google-shared-drives' ? [[container.drive, ...path]] : [];
  }
  if (container.kind !== 'sharepoint') return [];
  if (root.kind === 'sharepoint-libraries') return [[container.library, ...path]];
  // A root of the singular kind is the library itself, so its folder name must match and the
  // library's name is not added to the path again.
  const isThatLibrary =
    root.kind === 'sharepoint-library' &&
    nameKey(pathFor(platform).basename(root.path), platform) === nameKey(container.library, platform);
  return isThatLibrary ? [path] : [];
}

/** Maps a path from another computer of the same platform onto the sync folders that have the same name here. */
export function syncedEquivalents(directory: string, folders: readonly string[], platform: string): string[] {
  const rules = pathFor(platform);
  const names = directory.split(platform === 'win32' ? /[\\/]/ : '/');
  const equivalents = folders.flatMap((folder) => {
    const folderName = foldPath(rules.basename(folder), platform);
    // The last match counts: with a local folder 'Docs', /a/Docs/b/Docs/c leaves just 'c'.
    const index = names.findLastIndex((name) => foldPath(name, platform) === folderName);
    const rest = names.slice(index + 1);
    // Empty names, '.' and '..' are refused rather than resolved, since joining '..' could leave
    // the sync folder. If nothing follows the match, the result is the sync folder itself.
    return index === -1 || rest.some((name) => /^\.{0,2}$/.test(name)) ? [] : rules.join(folder, ...rest);
  });
  return [...new Set(equivalents)].filter((folder) => folder !== directory);
}
