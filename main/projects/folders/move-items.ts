// What a move takes along, and what of it is in the destination already.
import { lstat, readdir, readFile, readlink } from 'node:fs/promises';
import path from 'node:path';
import { folderRefusal } from '../../contracts/product-api/projects/refusals.ts';
import { fileSha256 } from '../../support/digest.ts';
import { isPathMissing } from '../../support/missing-file.ts';
import { PRIVATE_PROJECT_AGENTS_MD } from '../private/agents-text.ts';
import { isWorkspaceMarkerName } from '../markers/marker.ts';
import { MEMORY_ROOT } from '../memory/layout.ts';
import { OWNER_MARKER } from '../private/claim.ts';
import { isAddressableName } from './names.ts';

const MAX_MOVE_ITEMS = 200_000;
const MAX_MOVE_CLASHES = 200;
const FOLDER_RULES_FILE = 'AGENTS.md';
/** FAT keeps file times in steps of two seconds. */
const TIME_TOLERANCE_MS = 2000;
/** A listing has this for each byte that is not UTF-8, and no file is found under the listed name. */
const UNDECODABLE = '\uFFFD';

export interface MoveEnds {
  readonly source: string;
  readonly destination: string;
}

export interface MoveEntry {
  readonly name: string;
  readonly kind: 'file' | 'folder';
}

export interface MoveItem {
  /** Relative to the source folder. */
  readonly path: string;
  readonly kind: 'folder' | 'file' | 'link';
}

/** A marker gives a folder its identity, which a copy must not inherit. */
export function isMarker(name: string): boolean {
  return name === OWNER_MARKER || isWorkspaceMarkerName(name);
}

export function isMovableName(name: string): boolean {
  return isAddressableName(name) && !isMarker(name) && name !== MEMORY_ROOT;
}

/** The top-level entries that can move. The Private folder's own rules stay unless the member has changed them. */
export async function moveEntries(directory: string, isPrivate: boolean): Promise<MoveEntry[]> {
  const entries: MoveEntry[] = [];
  for (const entry of await readdir(directory, { withFileTypes: true })) {
    const { name } = entry;
    if (!isMovableName(name)) continue;
    if (entry.isDirectory()) entries.push({ name, kind: 'folder' });
    else if (entry.isFile() || entry.isSymbolicLink()) entries.push({ name, kind: 'file' });
  }
  const rules =
    isPrivate && (await readFile(path.join(directory, FOLDER_RULES_FILE), 'utf8').catch(() => null));
  return entries.filter(({ name }) => name !== FOLDER_RULES_FILE || rules !== PRIVATE_PROJECT_AGENTS_MD);
}

/** Everything in the chosen entries, each folder before its content. Links are items, and are never followed. */
export async function moveItems(
  directory: string,
  names: readonly string[],
  signal?: AbortSignal,
): Promise<MoveItem[]> {
  const items: MoveItem[] = [];
  const visit = async (relative: string): Promise<void> => {
    signal?.throwIfAborted();
    if (isMarker(path.basename(relative))) return;
    if (items.length >= MAX_MOVE_ITEMS) throw folderRefusal('tooMany');
    const found = await lstat(path.join(directory, relative)).catch((error: unknown) => {
      if (!isPathMissing(error)) throw error;
      throw folderRefusal(path.basename(relative).includes(UNDECODABLE) ? 'unreadableName' : 'gone');
    });
    if (found.isSymbolicLink()) items.push({ path: relative, kind: 'link' });
    else if (found.isFile()) items.push({ path: relative, kind: 'file' });
    else if (found.isDirectory()) {
      items.push({ path: relative, kind: 'folder' });
      for (const name of await readdir(path.join(directory, relative)))
        await visit(path.join(relative, name));
    }
  };
  for (const name of names) await visit(name);
  return items;
}

export function isSameTime(left: number, right: number): boolean {
  return Math.abs(left - right) <= TIME_TOLERANCE_MS;
}

/** True when the destination holds the item with its time and content, as a move that was killed leaves it. */
export async function isCopiedAlready({ source, destination }: MoveEnds, item: MoveItem): Promise<boolean> {
  const [from, to] = [path.join(source, item.path), path.join(destination, item.path)];
  const copy = await lstat(to).catch(() => null);
  if (item.kind === 'link' && copy?.isSymbolicLink()) return (await readlink(from)) === (await readlink(to));
  if (item.kind !== 'file' || !copy?.isFile()) return false;
  const { size, mtimeMs } = await lstat(from);
  if (size !== copy.size || !isSameTime(mtimeMs, copy.mtimeMs)) return false;
  return (await fileSha256(from)) === (await fileSha256(to).catch(() => null));
}

/** Two real folders merge; anything else that stands at an item's path, except its own copy, clashes with it. */
export async function findClashes(items: readonly MoveItem[], ends: MoveEnds) {
  const clashes: string[] = [];
  const merged = new Set(['.']);
  for (const item of items) {
    // Below a folder that is new, or clashes itself, there is nothing to compare.
    if (!merged.has(path.dirname(item.path))) continue;
    const found = await lstat(path.join(ends.destination, item.path)).catch((error: unknown) => {
      if (isPathMissing(error)) return null;
      throw error;
    });
    if (item.kind === 'folder' && found?.isDirectory()) merged.add(item.path);
    else if (found && !(await isCopiedAlready(ends, item))) clashes.push(item.path.split(path.sep).join('/'));
  }
  return { clashes: clashes.slice(0, MAX_MOVE_CLASHES), clashCount: clashes.length };
}
