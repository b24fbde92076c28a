import { isChatContext } from './copy-names.ts';
import type { ProjectCloudCopy } from './copy.ts';

export function bytesHeld(copy: ProjectCloudCopy): number {
  return copy.items.reduce((sum, { local }) => sum + (local?.size ?? 0), 0);
}

/** Evicts the files that were transferred longest ago, of whichever copy, until all copies fit. */
export async function enforceSpace(
  copies: readonly ProjectCloudCopy[],
  spaceBytes: number,
  signal?: AbortSignal,
) {
  let excess = copies.reduce((sum, copy) => sum + bytesHeld(copy), -spaceBytes);
  if (excess <= 0) return;
  const files = copies
    .flatMap((copy) => copy.items.flatMap(({ path, local }) => (local ? { copy, path, local } : [])))
    .filter(({ path, local }) => !isChatContext(path, local.size))
    .toSorted((left, right) => left.local.usedAt - right.local.usedAt);
  while (excess > 0 && files.length > 0) {
    // Each eviction saves a copy's whole state, so it takes all that should be needed at once.
    let planned = 0;
    const last = files.findIndex(({ local }) => (planned += local.size) >= excess);
    const batch = files.splice(0, last === -1 ? files.length : last + 1);
    for (const [copy, oldest] of Map.groupBy(batch, (file) => file.copy)) {
      signal?.throwIfAborted();
      excess -= await copy.evict(oldest.map(({ path }) => path)).catch(() => 0);
    }
  }
}
