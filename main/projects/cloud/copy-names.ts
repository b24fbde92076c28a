import { PROJECT_MEMORY_ROOT } from '../../contracts/agents/memory-facts.ts';
import { isSystemFile } from '../../support/file-names.ts';
import { UNFINISHED_ENDING } from '../atomic-write.ts';
import { isWorkspaceMarkerName } from '../markers/marker.ts';

/** Agents' scratch files and the memory's lock concern this computer only. */
const LOCAL_PATH = /^\.ostrel\/(?:temp|(?:.+\/)?dream\.lock)$/;
/**
 * A repository's hooks and settings run programs, so a colleague's never arrive. And what a package manager installs is
 * made for one computer: its tens of thousands of files would soon be more than a copy can list.
 */
const LOCAL_FOLDERS: ReadonlySet<string> = new Set(['.git', 'node_modules']);
const MAX_NUMBERED_NAMES = 99;
const MAX_CHAT_CONTEXT_BYTES = 1024 ** 2;

/** Paths inside a copy join their names with "/"; the copy's own folder is the empty path. */
export const joinPath = (folder: string, name: string) => (folder === '' ? name : `${folder}/${name}`);
export const parentOf = (path: string) => path.slice(0, Math.max(0, path.lastIndexOf('/')));
export const nameOf = (path: string) => path.slice(path.lastIndexOf('/') + 1);

export const foldedName = (name: string) => name.normalize('NFC').toLowerCase();

/** The same for the names in a folder that only differ in their case. Most disks and clouds take these for one. */
export const spellingKey = (path: string) => joinPath(parentOf(path), foldedName(nameOf(path)));

export function isBelowAny(path: string, folders: readonly string[]): boolean {
  return folders.some((folder) => folder === '' || path.startsWith(`${folder}/`));
}

/** False for whatever would be read as a path. */
export function isPlainName(name: string): boolean {
  return !/^\.{0,2}$|[/\\]/.test(name) && !name.includes('\0');
}

/** What is never listed, downloaded or sent. */
export function isSkipped(folder: string, name: string): boolean {
  return (
    !isPlainName(name) ||
    LOCAL_FOLDERS.has(name.toLowerCase()) ||
    isWorkspaceMarkerName(name) ||
    name.endsWith(UNFINISHED_ENDING) ||
    name.startsWith('~$') ||
    name.startsWith('.~lock.') ||
    isSystemFile(name) ||
    (folder.startsWith('.ostrel') && LOCAL_PATH.test(joinPath(folder, name)))
  );
}

/** True for what an earlier version has synced and this one no longer does. */
export function isLeftAlone(path: string): boolean {
  return path
    .toLowerCase()
    .split('/')
    .some((name) => LOCAL_FOLDERS.has(name));
}

/** Every chat starts with the folder's rules and memory, so these are kept on disk however large the project is. */
export function isChatContext(path: string, size: number): boolean {
  return size <= MAX_CHAT_CONTEXT_BYTES && (path === 'AGENTS.md' || isBelowAny(path, [PROJECT_MEMORY_ROOT]));
}

/** The names for this computer's version of a file that also changed in the cloud, in order of preference. */
export function* sideBySideNames(name: string, now: number): Generator<string> {
  const dot = name.lastIndexOf('.');
  const [base, extension] = dot > 0 ? [name.slice(0, dot), name.slice(dot)] : [name, ''];
  yield `${base} (Ostrel)${extension}`;
  for (let number = 2; number <= MAX_NUMBERED_NAMES; number += 1)
    yield `${base} (Ostrel ${number})${extension}`;
  yield `${base} (Ostrel ${now})${extension}`;
}
