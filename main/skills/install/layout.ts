// <root>/<branch id>/<revision>-<package hash>/<slug>, with what a repair needs beside the package folder.
import { mkdir, readdir } from 'node:fs/promises';
import path from 'node:path';
import { SHA256_HEX_PATTERN } from '../../contracts/values/text-forms.ts';
import { isUuidShaped } from '../../contracts/values/uuid-shape.ts';
import { lstatIfPresent, pathSteps } from '../../support/link-free-path.ts';
import { PRIVATE_FOLDER_MODE } from '../../support/private-file.ts';
import { isValidSkillPackageName } from '../package/paths.ts';
import { fail } from './failure.ts';
import type { GovernedSkillPackageRequest } from './request.ts';

/**
 * The dot keeps this name, like `.repair` and `.rejected`, apart from the package folder that
 * shares the generation folder.
 */
export const JOURNAL_NAME = '.repair.json';
export const DOWNLOAD_PREFIX = '.download-';

/**
 * The revision takes no leading zero, so one revision and hash have a single folder name: `12-`
 * and 64 lowercase hex digits match, `012-` and the same digits do not.
 */
const GENERATION_PATTERN = /^[1-9]\d*-[0-9a-f]{64}$/;

export type SkillPlaces = ReturnType<typeof placesFor>;

export function safeRoot(root: string): string {
  // `path.resolve` would turn a relative root into one under the working directory, so the root is
  // tested as it was given. A filesystem root such as `/` is its own parent and is refused too.
  const resolved = path.resolve(root);
  const isUsable = path.isAbsolute(root) && path.dirname(resolved) !== resolved;
  return isUsable ? resolved : fail('storage_configuration_invalid');
}

/** Every name here comes from the backend, and is checked before it becomes part of a path. */
export function placesFor(root: string, request: GovernedSkillPackageRequest) {
  const { libraryBranchId, revision, packageHash, slug } = request;
  // A safe integer prints as plain digits, so the folder built below matches `GENERATION_PATTERN`
  // and `installedGenerations` can find it again.
  const isWellFormed =
    isUuidShaped(libraryBranchId) &&
    Number.isSafeInteger(revision) &&
    revision >= 1 &&
    SHA256_HEX_PATTERN.test(packageHash) &&
    isValidSkillPackageName(slug);
  if (!isWellFormed) fail('storage_configuration_invalid');
  // Two spellings of one id must share a folder, and with it the queue that the resolver keys by
  // this path.
  const branch = path.join(root, libraryBranchId.toLowerCase());
  const generation = path.join(branch, `${revision}-${packageHash}`);
  return {
    root,
    branch,
    generation,
    directory: path.join(generation, slug),
    journal: path.join(generation, JOURNAL_NAME),
    repairArea: path.join(generation, '.repair'),
    candidate: path.join(generation, '.repair', slug),
    rejected: path.join(generation, '.rejected'),
  };
}

/** Creates the folder and those above it, and refuses a link or a file anywhere on the way. */
export async function ensureSafeFolder(folder: string): Promise<void> {
  for (const step of pathSteps(folder)) {
    if (await folderExists(step)) continue;
    // With `recursive`, a folder that appeared since the check is no error.
    await mkdir(step, { mode: PRIVATE_FOLDER_MODE, recursive: true });
    // `mkdir` also accepts a link to a folder at that name, so what is there now is checked again.
    await folderExists(step);
  }
}

/** Rejects when something else than a real folder has the name. */
export async function folderExists(folder: string): Promise<boolean> {
  const status = await lstatIfPresent(folder);
  return status !== null && (status.isDirectory() || fail('storage_configuration_invalid'));
}

export async function installedGenerations(branch: string) {
  // `parseInt` stops at the hyphen, so `12-ab…` gives 12. The pattern sets no limit on digits, and
  // a number too large to be exact is dropped rather than mistaken for a neighbouring revision.
  return (await subfolders(branch, (name) => GENERATION_PATTERN.test(name)))
    .map((folder) => ({ folder, revision: Number.parseInt(path.basename(folder), 10) }))
    .filter(({ revision }) => Number.isSafeInteger(revision));
}

export async function subfolders(folder: string, isWanted: (name: string) => boolean): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true });
  // Entries are not followed, so a link to a folder does not count as a folder here.
  return entries
    .filter((entry) => entry.isDirectory() && isWanted(entry.name))
    .map(({ name }) => path.join(folder, name));
}
