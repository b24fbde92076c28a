// A locked dependency beside an empty, read-only package folder: the engine finds nothing to install.
import { chmod, lstat, mkdir, readdir, readFile, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { OPENCODE_PINNED_VERSION } from '../../contracts/agents/engine-names.ts';
import { PRIVATE_FOLDER_MODE } from '../../support/private-file.ts';
import { removeSealedTree } from '../../support/remove-tree.ts';
import { entryAt, isSealed } from './entries.ts';
import { refuseUnless } from './errors.ts';
import { SEALED_FILE_MODE, SEALED_FOLDER_MODE, type PrivateRuntimeLayout } from './names.ts';

const PACKAGES = 'node_modules';
const IGNORE_FILE = '.gitignore';
const LOCK = {
  lockfileVersion: 3,
  packages: { '': { dependencies: { '@opencode-ai/plugin': OPENCODE_PINNED_VERSION } } },
};
/**
 * These exact texts are written and later compared. The lock contains the pinned version, so a
 * guard laid for another version fails with guard-changed.
 */
const GUARD_FILES = {
  [IGNORE_FILE]: [PACKAGES, 'package.json', 'package-lock.json', 'bun.lock', IGNORE_FILE].join('\n'),
  'package-lock.json': `${JSON.stringify(LOCK, null, 2)}\n`,
};

/**
 * Derived from the files above, so a file added there also enters the name check, the entry count
 * and the scrub.
 */
export const DEPENDENCY_GUARD_ENTRIES: readonly string[] = [PACKAGES, ...Object.keys(GUARD_FILES)];

/** The folder must be empty and writable. */
export async function layDependencyInstallGuard(folder: string): Promise<void> {
  // Created without write permission from the start, so there is no moment at which it is open.
  await mkdir(path.join(folder, PACKAGES), { mode: SEALED_FOLDER_MODE });
  for (const [name, text] of Object.entries(GUARD_FILES)) {
    // The wx flag fails when the name exists, so nothing already there is overwritten.
    await writeFile(path.join(folder, name), text, { flag: 'wx', mode: SEALED_FILE_MODE });
  }
}

/** `mayStandBeside` names the other entries that the folder may hold. */
export async function verifyDependencyInstallGuard(
  folder: string,
  mayStandBeside: (name: string) => boolean,
): Promise<void> {
  const names = (await readdir(folder)).filter((name) => !mayStandBeside(name));
  const isComplete = DEPENDENCY_GUARD_ENTRIES.every((name) => names.includes(name));
  // All guard names are present and the count is equal, so there is no other name, since a folder
  // cannot hold a name twice.
  refuseUnless(isComplete && names.length === DEPENDENCY_GUARD_ENTRIES.length, 'guard-contaminated');
  // Type and mode are checked for all entries before any content is read, so a link is refused and
  // not followed.
  for (const name of names) {
    const entry = await lstat(path.join(folder, name));
    refuseUnless(
      (name === PACKAGES ? entry.isDirectory() : entry.isFile()) && isSealed(entry),
      'guard-invalid',
    );
  }
  for (const [name, text] of Object.entries(GUARD_FILES)) {
    refuseUnless((await readFile(path.join(folder, name), 'utf8')) === text, 'guard-changed');
  }
  // A sealed mode does not prove emptiness: something may have been added before the mode was put
  // back.
  refuseUnless((await readdir(path.join(folder, PACKAGES))).length === 0, 'guard-changed');
}

/** Runs once the engine has started, which may have left its own ignore file there and nothing else. */
export async function sealGlobalDependencyInstallGuard({
  globalConfigDirectory: folder,
}: PrivateRuntimeLayout): Promise<void> {
  if (await globalFolderExists(folder)) {
    // An empty folder passes. Otherwise each entry must be the ignore file with exactly the
    // guard's text, or the sealing is refused before anything is removed.
    for (const name of await readdir(folder)) {
      const file = path.join(folder, name);
      refuseUnless(name === IGNORE_FILE && (await lstat(file)).isFile(), 'global-config-early');
      refuseUnless((await readFile(file, 'utf8')) === GUARD_FILES[IGNORE_FILE], 'global-config-early');
    }
    // The mkdir below is not recursive and would fail on an existing folder.
    await removeSealedTree(folder);
  }
  await mkdir(folder, { mode: PRIVATE_FOLDER_MODE });
  await layDependencyInstallGuard(folder);
  // Comes last, because no entry can be created in a folder without write permission.
  await chmod(folder, SEALED_FOLDER_MODE);
}

export async function verifyGlobalDependencyInstallGuard({
  globalConfigDirectory: folder,
}: PrivateRuntimeLayout): Promise<void> {
  const entry = await lstat(folder);
  refuseUnless(entry.isDirectory() && isSealed(entry), 'guard-not-sealed');
  // Unlike the configuration folder, this one may hold nothing beside the guard.
  await verifyDependencyInstallGuard(folder, () => false);
}

export async function resetGlobalConfiguration({
  globalConfigDirectory: folder,
}: PrivateRuntimeLayout): Promise<void> {
  if (await globalFolderExists(folder)) await removeSealedTree(folder);
}

async function globalFolderExists(folder: string): Promise<boolean> {
  const entry = await entryAt(folder);
  // A file or a link in the folder's place is refused here, before the callers remove anything.
  refuseUnless(entry === null || entry.isDirectory(), 'global-config-location');
  return entry !== null;
}
