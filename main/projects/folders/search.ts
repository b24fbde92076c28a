/*
 * Walks a folder level by level for names that contain the query, then adds matching files that
 * are only in the cloud. Both share one list and one limit, so cloud files get the room that the
 * disk leaves. Too many visits or matches end the search as truncated; reaching the depth limit
 * does not.
 */
import { lstat, readdir } from 'node:fs/promises';
import path from 'node:path';
import type { ProjectFileSearchView } from '../../contracts/product-api/projects/files.ts';
import { entryFacts, type EntryPath } from './entries.ts';
import { byName, isEntryName, searchKey } from './names.ts';

const MAX_SEARCH_VISITED = 20_000;
const MAX_SEARCH_DEPTH = 16;
const MAX_SEARCH_MATCHES = 200;

/** A file of a cloud copy that is not on disk. */
export interface CloudOnlyFile {
  readonly path: string;
  readonly size: number;
}

/** Entries whose name contains the query: nearest folders first, those in the cloud last. Links are never followed. */
export async function searchFolder(directory: string, query: string, inCloud: readonly CloudOnlyFile[] = []) {
  const needle = searchKey(query);
  const matches: ProjectFileSearchView['matches'][number][] = [];
  const folders: EntryPath[] = [[]];
  let visited = 0;
  // The loop also reaches folders pushed while it runs, which makes the array a queue.
  for (const folder of folders) {
    // A folder that cannot be read counts as empty, so the search goes on.
    const entries = await readdir(path.join(directory, ...folder), { withFileTypes: true }).catch(() => []);
    for (const entry of entries.filter(({ name }) => isEntryName(name)).toSorted(byName)) {
      visited += 1;
      if (visited > MAX_SEARCH_VISITED) return { matches, truncated: true };
      if (!entry.isFile() && !entry.isDirectory()) continue;
      const names = [...folder, entry.name];
      // A folder at depth 16 can match but is not opened.
      if (entry.isDirectory() && names.length < MAX_SEARCH_DEPTH) folders.push(names);
      if (!searchKey(entry.name).includes(needle)) continue;
      // Exactly 200 matches are complete; only a further one marks the result as truncated.
      if (matches.length === MAX_SEARCH_MATCHES) return { matches, truncated: true };
      const facts = await lstat(path.join(directory, ...names)).then(entryFacts, () => null);
      if (facts) matches.push({ path: names, ...facts });
    }
  }
  const onDisk = new Set(matches.map((match) => match.path.join('/')));
  for (const file of inCloud) {
    const names = file.path.split('/');
    const isShown = names.length <= MAX_SEARCH_DEPTH && names.every(isEntryName) && !onDisk.has(file.path);
    if (!isShown || !searchKey(names.at(-1) ?? '').includes(needle)) continue;
    if (matches.length === MAX_SEARCH_MATCHES) return { matches, truncated: true };
    matches.push({ path: names, kind: 'file', size: file.size, modifiedAt: null });
  }
  return { matches, truncated: false };
}
