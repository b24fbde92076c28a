import path from 'node:path';
import { z } from 'zod';
import type { DiagnosticRequest } from '../../contracts/diagnostics/events.ts';
import {
  BLOCK_MAP,
  isPackageName,
  PENDING_UPDATE_DIRECTORY,
  publishedFileName,
  UPDATE_RECORD,
  type UpdateRelease,
} from '../../contracts/desktop/update-feed.ts';
import {
  cleanupDiagnostic,
  type CleanupFileSystem,
  type CleanupOutcome,
  folderObstacle,
  kept,
  type RemovalPlan,
  removeIfPlanned,
  sizeIfUnused,
  systemFiles,
} from './removal.ts';

const MAX_UPDATE_RECORD_BYTES = 4096;
const updateRecord = z.object({ fileName: z.string().refine(isPackageName), sha512: z.string().min(1) });

/** Deletes the downloaded package of the version that now runs. Any doubt keeps everything. */
export async function removeInstalledUpdateCopy(options: {
  readonly cacheDirectory: string;
  readonly installedVersion: string;
  readonly release: UpdateRelease;
  readonly fileSystem?: CleanupFileSystem;
}): Promise<CleanupOutcome> {
  const { cacheDirectory, installedVersion, release, fileSystem: files = systemFiles } = options;
  if (release.version !== installedVersion || !path.isAbsolute(cacheDirectory))
    return { outcome: 'not-applicable' };
  const pending = path.join(cacheDirectory, PENDING_UPDATE_DIRECTORY);
  return removeIfPlanned(files, async () => {
    const obstacle = await folderObstacle(files, pending);
    if (obstacle) return kept(obstacle);
    const name = await installedPackageName(files, pending, release);
    return name === null ? { outcome: 'other-update' } : planRemoval(files, pending, name);
  });
}

/** Every hourly check meets the same obstacle, so those records are folded. */
export function installedUpdateCopyDiagnostic(result: CleanupOutcome): DiagnosticRequest | null {
  const event = cleanupDiagnostic('installed-update-copy', result);
  return event && result.outcome !== 'removed' ? { ...event, coalesce: true } : event;
}

async function installedPackageName(files: CleanupFileSystem, pending: string, release: UpdateRelease) {
  const file = path.join(pending, UPDATE_RECORD);
  const status = await files.lstat(file);
  if (!status.isFile() || status.size > MAX_UPDATE_RECORD_BYTES) return null;
  const text = await files.readFile(file, 'utf8');
  try {
    const { fileName, sha512 } = updateRecord.parse(JSON.parse(text));
    const isPublished = release.files.some(
      (one) => one.sha512 === sha512 && publishedFileName(one.url) === fileName,
    );
    return isPublished ? fileName : null;
  } catch {
    return null;
  }
}

async function planRemoval(
  files: CleanupFileSystem,
  pending: string,
  packageName: string,
): Promise<RemovalPlan | CleanupOutcome> {
  // The record goes last, so that an interrupted removal is recognised the next time.
  const expected = [packageName, BLOCK_MAP, UPDATE_RECORD];
  const entries = await files.readdir(pending, { withFileTypes: true });
  if (entries.some((entry) => entry.isSymbolicLink())) return kept('link');
  if (entries.some((entry) => !entry.isFile() || !expected.includes(entry.name)))
    return kept('unexpected-entry');
  const present = expected.filter((name) => entries.some((entry) => entry.name === name));
  const planned = present.map((name) => path.join(pending, name));
  let bytes = 0;
  for (const file of planned) {
    const size = await sizeIfUnused(files, file);
    if (size === null) return kept('in-use');
    bytes += size;
  }
  return { files: planned, folders: [], bytes };
}
