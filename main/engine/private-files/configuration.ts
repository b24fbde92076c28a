/*
 * Writes the engine's configuration JSON into a folder that is kept read-only, and can verify or
 * remove it later. Writing goes through fixed stages: check the text, open the folder, lay or
 * verify the install guard, clear leftovers, replace the file, seal, then verify the result. The
 * returned record holds the paths and the SHA-256 digest, so a later verification compares the
 * disk with the text that was written. The folder's permission bits are shared state: writing and
 * scrubbing both open the folder and seal it again in a finally block.
 */
import { randomUUID } from 'node:crypto';
import { chmod, lstat, readdir, readFile } from 'node:fs/promises';
import path from 'node:path';
import { parseJson } from '../../contracts/values/json.ts';
import { isPlainRecord, isWholeNumberWithin } from '../../contracts/values/records.ts';
import { SHA256_HEX_PATTERN } from '../../contracts/values/text-forms.ts';
import { sha256 } from '../../support/digest.ts';
import { PRIVATE_FOLDER_MODE, replacePrivateFile } from '../../support/private-file.ts';
import { removeSealedTree } from '../../support/remove-tree.ts';
import { entryAt, isSealed } from './entries.ts';
import { refuseUnless } from './errors.ts';
import {
  DEPENDENCY_GUARD_ENTRIES,
  layDependencyInstallGuard,
  resetGlobalConfiguration,
  verifyDependencyInstallGuard,
} from './install-guard.ts';
import {
  CONFIG_FILE_NAME,
  SEALED_FILE_MODE,
  SEALED_FOLDER_MODE,
  type MaterializedConfiguration,
  type PrivateRuntimeLayout,
} from './names.ts';

/** The text holds the description and the schema of every tool of every connector. */
const MAX_CONFIG_BYTES = 64 * 1024 * 1024;
const MAX_FOLDER_ENTRIES = 16;
const TEMPORARY_PREFIX = '.ostrel-opencode-config-';
const TEMPORARY_SUFFIX = '.tmp';

/** Writes the engine's configuration into a folder that is left without write permission. */
export async function materializeOpenCodeConfiguration(
  { configDirectory: directory }: PrivateRuntimeLayout,
  json: string,
  signal: AbortSignal,
): Promise<MaterializedConfiguration> {
  signal.throwIfAborted();
  // Comes before the folder is opened, so refused text leaves the earlier configuration as it was.
  assertConfigurationText(json);
  const filePath = path.join(directory, CONFIG_FILE_NAME);
  await chmod(directory, PRIVATE_FOLDER_MODE);
  try {
    // The guard can only be laid in an empty folder. In a folder with anything in it the guard
    // must already stand, because the inspection on the next line verifies it.
    if ((await readdir(directory)).length === 0) await layDependencyInstallGuard(directory);
    for (const name of await inspectConfigurationDirectory(directory))
      await removeSealedTree(path.join(directory, name));
    // The name fits isConfigurationEntry, so if the write is cut short the next run recognizes the
    // remains and removes them.
    const temporaryName = `${TEMPORARY_PREFIX}${randomUUID()}${TEMPORARY_SUFFIX}`;
    await replacePrivateFile(filePath, json, { temporaryName, signal });
    await chmod(filePath, SEALED_FILE_MODE);
  } finally {
    // Runs after a failure or an abort too, so the folder does not stay writable.
    await chmod(directory, SEALED_FOLDER_MODE);
  }
  const materialized = Object.freeze({ directory, filePath, sha256: sha256(json) });
  await verifyMaterializedOpenCodeConfiguration(materialized, signal);
  return materialized;
}

function assertConfigurationText(json: string): void {
  // Counts UTF-8 bytes, not characters. Empty text has 0 bytes and is refused with the same reason
  // as text over the limit.
  refuseUnless(isWholeNumberWithin(Buffer.byteLength(json), 1, MAX_CONFIG_BYTES), 'config-size');
  // The parser's own error would quote the text, and that holds bearer tokens.
  const value = parseJson(json);
  refuseUnless(value !== undefined, 'config-json');
  refuseUnless(isPlainRecord(value), 'config-not-object');
}

/** Returns what an earlier run left beside the guard: its configuration and unfinished writes. */
export async function inspectConfigurationDirectory(directory: string): Promise<string[]> {
  // Names that belong to neither the guard nor a configuration are refused here, so only leftovers
  // can exceed the count below: 3 guard entries leave room for 13.
  await verifyDependencyInstallGuard(directory, isConfigurationEntry);
  const names = await readdir(directory);
  refuseUnless(names.length <= MAX_FOLDER_ENTRIES, 'config-excess-entries');
  const leftovers = names.filter(isConfigurationEntry);
  // lstat does not follow links, so a link or folder under a matching name is refused as well.
  for (const name of leftovers)
    refuseUnless((await lstat(path.join(directory, name))).isFile(), 'config-contaminated');
  return leftovers;
}

function isConfigurationEntry(name: string): boolean {
  return name === CONFIG_FILE_NAME || (name.startsWith(TEMPORARY_PREFIX) && name.endsWith(TEMPORARY_SUFFIX));
}

/**
 * Throws at the first broken rule. The content is read last, when the size is already known to be
 * within the limit.
 */
export async function verifyMaterializedOpenCodeConfiguration(
  { directory, filePath, sha256: digest }: MaterializedConfiguration,
  signal: AbortSignal,
): Promise<void> {
  signal.throwIfAborted();
  const isInPlace =
    path.isAbsolute(directory) && path.resolve(filePath) === path.resolve(directory, CONFIG_FILE_NAME);
  refuseUnless(isInPlace && SHA256_HEX_PATTERN.test(digest), 'config-location');
  const [folder, file] = await Promise.all([lstat(directory), lstat(filePath)]);
  const isPlain =
    folder.isDirectory() && file.isFile() && isWholeNumberWithin(file.size, 1, MAX_CONFIG_BYTES);
  refuseUnless(isPlain && isSealed(folder) && isSealed(file), 'config-not-sealed');
  // The 3 guard entries and the configuration make 4. An unfinished write beside them makes 5 and
  // is refused.
  refuseUnless(
    (await readdir(directory)).length === DEPENDENCY_GUARD_ENTRIES.length + 1,
    'config-not-authoritative',
  );
  await verifyDependencyInstallGuard(directory, (name) => name === CONFIG_FILE_NAME);
  refuseUnless(sha256(await readFile(filePath, { signal })) === digest, 'config-changed');
}

/** Leaves the configuration folder empty and sealed. */
export async function scrubOpenCodeConfiguration(layout: PrivateRuntimeLayout): Promise<void> {
  const { configDirectory: directory } = layout;
  const filePath = path.join(directory, CONFIG_FILE_NAME);
  refuseUnless((await lstat(directory)).isDirectory(), 'config-location');
  await chmod(directory, PRIVATE_FOLDER_MODE);
  try {
    // A missing file gives undefined, which counts as removable. Anything there that is not a
    // regular file stops the scrub before the first removal.
    refuseUnless((await entryAt(filePath))?.isFile() ?? true, 'config-unremovable');
    for (const name of [CONFIG_FILE_NAME, ...DEPENDENCY_GUARD_ENTRIES])
      await removeSealedTree(path.join(directory, name));
    await resetGlobalConfiguration(layout);
  } finally {
    await chmod(directory, SEALED_FOLDER_MODE);
  }
}
