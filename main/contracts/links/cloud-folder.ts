/*
 * Describes a project folder in a cloud drive by its container and the folder names below it, and
 * checks such descriptions when they arrive as unknown data. Parsing rebuilds the value from known
 * fields; the validity test relies on that parser, and comparison works on values already parsed.
 * Library, drive and folder names share one rule, which keeps each name a single path segment.
 */
import { isPlainRecord } from '../values/records.ts';

export const CLOUD_FOLDER_LOCATION_MAX_SEGMENTS = 64;
const MAX_NAME_LENGTH = 255;

/** The local backend's practice drive hands out links to this origin, and serves them under this path. */
export const PRACTICE_DOWNLOAD_ORIGIN = 'https://ostrel-practice.sharepoint.com';
export const PRACTICE_DOWNLOAD_PATH = '/practice-drive/';

type CloudFolderContainer =
  | { readonly kind: 'onedrive' | 'google-drive' }
  | { readonly kind: 'sharepoint'; readonly library: string }
  | { readonly kind: 'google-shared-drive'; readonly drive: string };

/** A shared project folder in a cloud drive, named so that every device finds it in its own copy. */
export interface CloudFolderLocation {
  readonly container: CloudFolderContainer;
  /** Folder names below the container's root, outermost first. */
  readonly path: readonly string[];
  readonly itemId?: string;
  readonly driveId?: string;
}

/** The location with nothing but its own fields, or null for anything that is none. */
export function parseCloudFolderLocation(value: unknown): CloudFolderLocation | null {
  if (!isPlainRecord(value)) return null;
  const container = parseContainer(value['container']);
  const { path, itemId, driveId } = value;
  // An empty path passes and means the container's root. The length is checked before the names,
  // so an overlong list is refused without reading them.
  if (container === null || !Array.isArray(path) || path.length > CLOUD_FOLDER_LOCATION_MAX_SEGMENTS)
    return null;
  if (!path.every(isFolderName)) return null;
  if (itemId !== undefined && !matches(itemId, /^[A-Za-z0-9_-]{1,256}$/)) return null;
  if (driveId !== undefined && !matches(driveId, /^[A-Za-z0-9!_-]{1,256}$/)) return null;
  // Optional ids are spread in when present, so an absent id leaves no key with an undefined
  // value. The path is copied, so later changes to the input array do not reach the result.
  return {
    container,
    path: [...path],
    ...(itemId === undefined ? {} : { itemId }),
    ...(driveId === undefined ? {} : { driveId }),
  };
}

/**
 * Additional fields do not make a value invalid. They stay on the value itself, whereas the
 * parser's result lacks them.
 */
export function validCloudFolderLocation(value: unknown): value is CloudFolderLocation {
  return parseCloudFolderLocation(value) !== null;
}

/**
 * Names are compared exactly, so "Plans" and "plans" differ, and a location with an item id
 * differs from the same path without one.
 */
export function sameCloudFolderLocation(left: CloudFolderLocation, right: CloudFolderLocation): boolean {
  return (
    left.container.kind === right.container.kind &&
    containerName(left.container) === containerName(right.container) &&
    left.path.length === right.path.length &&
    left.path.every((name, index) => name === right.path[index]) &&
    left.itemId === right.itemId &&
    left.driveId === right.driveId
  );
}

function parseContainer(value: unknown): CloudFolderContainer | null {
  if (!isPlainRecord(value)) return null;
  const { kind, library, drive } = value;
  // Returns a new object, so a stray library or drive field on these kinds is dropped.
  if (kind === 'onedrive' || kind === 'google-drive') return { kind };
  if (kind === 'sharepoint' && isFolderName(library)) return { kind, library };
  if (kind === 'google-shared-drive' && isFolderName(drive)) return { kind, drive };
  return null;
}

function containerName(container: CloudFolderContainer): string | null {
  if (container.kind === 'sharepoint') return container.library;
  return container.kind === 'google-shared-drive' ? container.drive : null;
}

/**
 * Refuses separators and the two dot names, so a name cannot climb or add a level when joined into
 * a path: "a/b" and ".." fail, "a..b" passes.
 */
function isFolderName(value: unknown): value is string {
  return (
    typeof value === 'string' &&
    value !== '' &&
    value.length <= MAX_NAME_LENGTH &&
    value !== '.' &&
    value !== '..' &&
    !['/', '\\', '\0'].some((separator) => value.includes(separator))
  );
}

function matches(value: unknown, pattern: RegExp): value is string {
  return typeof value === 'string' && pattern.test(value);
}
