/*
 * Clears session folders that are over, one after another. Each is claimed by a rename before its
 * removal, so a later run can finish what an interrupted one began.
 */
import { readdir, rename } from 'node:fs/promises';
import path from 'node:path';
import { removeTree } from '../../support/remove-tree.ts';
import { FINISHED_PHASES } from '../helper-protocol.ts';
import { type CleanupFileSystem, sizeIfUnused, systemFiles } from '../leftovers/removal.ts';
import { type HandoffOptions, hasPhase, readSession, SESSION_NAME } from './session.ts';

const CLAIMED = '.pruning';

/** Removes finished sessions other than the active one. Never rejects. */
export async function pruneInstallHandoffs(options: HandoffOptions, files = systemFiles): Promise<void> {
  const active = readSession(options)?.generation;
  const prune = async (name: string) => {
    const folder = path.join(options.directory, name);
    // A claimed folder needs no phase check, as it passed one before its rename.
    if (name.endsWith(CLAIMED) && SESSION_NAME.test(path.basename(name, CLAIMED))) return removeTree(folder);
    if (name === active || !SESSION_NAME.test(name) || !hasPhase(folder, FINISHED_PHASES)) return;
    if (options.platform === 'win32' && (await windowsHandoffSessionInUse(folder, files))) return;
    // Renamed first: a half-removed session would have lost the phase that marks it as finished.
    await rename(folder, folder + CLAIMED);
    await removeTree(folder + CLAIMED);
  };
  for (const entry of await readdir(options.directory, { withFileTypes: true }).catch(() => [])) {
    // A folder that fails is skipped, and the others still get their turn.
    if (entry.isDirectory()) await prune(entry.name).catch(() => undefined);
  }
}

/**
 * One file in use is enough to keep the whole session. A subfolder also counts as use, since only
 * plain files are examined.
 */
async function windowsHandoffSessionInUse(folder: string, files: CleanupFileSystem): Promise<boolean> {
  for (const entry of await readdir(folder, { withFileTypes: true })) {
    if (!entry.isFile() || (await sizeIfUnused(files, path.join(folder, entry.name))) === null) return true;
  }
  return false;
}
