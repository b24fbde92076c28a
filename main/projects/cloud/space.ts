import { rm } from 'node:fs/promises';
import { isChatContext } from './copy-names.ts';
import type { ProjectCopyItem } from './copy-state.ts';
import type { Operation } from './operation.ts';

/** A copy, as far as its disk space matters. */
export interface StoredCopy {
  readonly items: readonly ProjectCopyItem[];
  /** Makes files cloud-only again, except those that were changed here. Returns the bytes freed. */
  evict(paths: readonly string[]): Promise<number>;
}

export function bytesHeld({ items }: StoredCopy): number {
  return items.reduce((sum, { local }) => sum + (local?.size ?? 0), 0);
}

/**
 * Evicts files until all copies fit. The copies that this run has not opened give way first: the next pass over one in
 * use would only download its files again. Within each group those that were transferred longest ago go first.
 */
export async function enforceSpace(
  { unopened, open }: Readonly<Record<'unopened' | 'open', readonly StoredCopy[]>>,
  spaceBytes: number,
  signal?: AbortSignal,
) {
  let excess = [...unopened, ...open].reduce((sum, copy) => sum + bytesHeld(copy), -spaceBytes);
  if (excess <= 0) return;
  const files = [unopened, open].flatMap(byAge);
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

function byAge(copies: readonly StoredCopy[]) {
  return copies
    .flatMap((copy) => copy.items.flatMap(({ path, local }) => (local ? { copy, path, local } : [])))
    .filter(({ path, local }) => !isChatContext(path, local.size))
    .toSorted((left, right) => left.local.usedAt - right.local.usedAt);
}

/** What `StoredCopy.evict` does, while nothing else works in the copy. */
export async function evictFiles(
  { folder, state }: Pick<Operation, 'folder' | 'state'>,
  paths: readonly string[],
): Promise<number> {
  let freed = 0;
  for (const item of paths.flatMap((path) => state.get(path) ?? [])) {
    const { local, ...cloudOnly } = item;
    if (!local || !(await folder.isUnchanged(item.path, local))) continue;
    state.commit({ ...cloudOnly, pending: local });
    await rm(await folder.locate(item.path));
    state.set(cloudOnly);
    freed += local.size;
  }
  return freed;
}
