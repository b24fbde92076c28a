/*
 * Works out where an organization's cache database lies under a storage root and makes the folders
 * that lead there. checkedLocation validates the root, scope and version and derives the paths;
 * prepareOrganizationCacheLocation then creates and inspects the folders from the outside in.
 * Account and organization ids enter the path only as hashed keys that ignore case, so one scope
 * leads to one folder however its ids are written.
 */
import { lstat, mkdir } from 'node:fs/promises';
import { assertLocalDataScope, type LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { lstatIfPresent } from '../../support/link-free-path.ts';
import { PRIVATE_FOLDER_MODE } from '../../support/private-file.ts';
import { assertSafeStorageRoot, resolveContainedPath } from '../../support/storage-path.ts';
import { assertPositiveRevision } from './checks.ts';
import { localAccountStorageKey, localOrganizationStorageKey } from './keys.ts';

export interface ScopeLocation {
  readonly root: string;
  readonly scope: LocalDataScope;
  readonly schemaVersion: number;
}

export interface OrganizationCacheLocation {
  readonly databasePath: string;
  readonly directoryPath: string;
}

/**
 * Version 3 gives 'cache-v3.sqlite3'. The removal of superseded caches finds older files by this
 * same name, so a new pattern would leave them behind.
 */
export function cacheDatabaseName(schemaVersion: number): string {
  assertPositiveRevision(schemaVersion, 'schemaVersion');
  return `cache-v${schemaVersion}.sqlite3`;
}

/** The folders that lead to a scope's data, outermost first. */
export function organizationDirectories(
  root: string,
  scope: LocalDataScope,
): { readonly directories: readonly string[]; readonly directoryPath: string } {
  const segments = [
    'accounts',
    localAccountStorageKey(scope.accountId),
    'organizations',
    localOrganizationStorageKey(scope.organizationId),
  ];
  const directories = [assertSafeStorageRoot(root)];
  // Each segment is resolved inside the folder before it, which yields five entries: the root,
  // then one for each segment. The list starts with the root, so the fallback is never used.
  for (const segment of segments) directories.push(resolveContainedPath(directories.at(-1) ?? root, segment));
  return { directories, directoryPath: directories.at(-1) ?? root };
}

/** Makes a scope's folders for this user alone. A link among them could lead the member's data elsewhere and is refused. */
export async function prepareOrganizationCacheLocation(
  location: ScopeLocation,
): Promise<OrganizationCacheLocation> {
  const { directories, directoryPath, databasePath } = checkedLocation(location);
  // Goes one folder at a time, so that each is inspected before anything is made inside it.
  for (const directory of directories) {
    // With recursive, a folder that exists is no error; the mode applies only to folders made
    // here.
    await mkdir(directory, { recursive: true, mode: PRIVATE_FOLDER_MODE });
    // lstat does not follow links, so a link to a folder is not a directory here.
    if (!(await lstat(directory)).isDirectory()) {
      throw new TypeError('Local cache path contains a non-directory or symlink.');
    }
  }
  // Null means that there is no database yet, which is fine: this function does not create one.
  const database = await lstatIfPresent(databasePath);
  if (database !== null && !database.isFile()) {
    throw new TypeError('Local cache database path is not a regular file.');
  }
  return { databasePath, directoryPath };
}

export function checkedLocation({ root, scope, schemaVersion }: ScopeLocation) {
  const safeRoot = assertSafeStorageRoot(root);
  assertLocalDataScope(scope);
  const name = cacheDatabaseName(schemaVersion);
  const { directories, directoryPath } = organizationDirectories(safeRoot, scope);
  return { directories, directoryPath, databasePath: resolveContainedPath(directoryPath, name) };
}
