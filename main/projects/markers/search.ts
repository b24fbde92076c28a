/*
 * Searches from the given roots level by level and returns the folders that hold a marker name.
 * Each call has its own queue and starts afresh, unlike the locator. A folder that cannot be
 * listed leaves its failure in `reason`, and the search goes on with the next in the queue.
 */
import path from 'node:path';
import { isWholeNumberWithin } from '../../contracts/values/records.ts';
import { listFolder } from './drive-access.ts';
import { workspaceFileFailure, type WorkspaceFailureReason } from './failures.ts';
import { isWorkspaceMarkerName } from './marker.ts';

const MAX_DEPTH = 6;
const MAX_FOLDERS = 10_000;
const MAX_FOUND = 1000;
const SKIPPED_NAMES = new Set(['node_modules', 'Library', 'Windows', 'System', 'Program Files']);

export interface MarkerSearchResult {
  readonly directories: readonly string[];
  /** The first failure; the search went on after it. */
  readonly reason: WorkspaceFailureReason | null;
}

/** A bounded, breadth-first search for folders that hold a marker. Follows no link. */
export async function searchMarkers(
  roots: readonly string[],
  maxDepth = MAX_DEPTH,
): Promise<MarkerSearchResult> {
  if (!isWholeNumberWithin(maxDepth, 0, MAX_DEPTH)) throw new RangeError('Invalid workspace discovery depth');
  const queue = roots.map((folder) => ({ folder, depth: 0 }));
  const visited = new Set<string>();
  const directories: string[] = [];
  let reason: WorkspaceFailureReason | null = null;
  while (visited.size < MAX_FOLDERS && directories.length < MAX_FOUND) {
    const next = queue.shift();
    if (next === undefined) break;
    try {
      const listed = await listFolder(next.folder);
      // Compares real paths, so overlapping roots do not yield a folder twice.
      if (listed === null || visited.has(listed.real)) continue;
      const { real: folder, entries } = listed;
      visited.add(folder);
      if (entries.some(({ name }) => isWorkspaceMarkerName(name))) directories.push(folder);
      if (next.depth === maxDepth) continue;
      for (const entry of entries) {
        if (!entry.isDirectory() || isSkipped(entry.name)) continue;
        // `push` returns the new length. At 10,000 waiting folders the rest of this folder's
        // entries are dropped, and the result says so through `reason`.
        if (queue.push({ folder: path.join(folder, entry.name), depth: next.depth + 1 }) < MAX_FOLDERS)
          continue;
        reason ??= 'unavailable';
        break;
      }
    } catch (error) {
      reason ??= workspaceFileFailure(error);
    }
  }
  // Folders still waiting mean that a limit ended the loop, so the result is marked as partial.
  return { directories, reason: reason ?? (queue.length > 0 ? 'unavailable' : null) };
}

/**
 * Case matters here: `Library` is skipped, but `library` is entered.
 */
function isSkipped(name: string): boolean {
  return name.startsWith('.') || name.endsWith('.app') || SKIPPED_NAMES.has(name);
}
