// The local files that a completed call read or wrote.
import {
  frontMatterField,
  isProjectMemoryPath,
  MAX_MEMORY_FACT_DESCRIPTION_LENGTH,
  MemoryFactCardSchema,
  projectMemorySegments,
  type MemoryFactCard,
} from '../../contracts/agents/memory-facts.ts';
import { publicSummary } from '../../contracts/safety/public-text.ts';
import type { PlainRecord } from '../../contracts/values/records.ts';
import { recordsOf, textOf } from './fields.ts';
import type { AttachmentDirection, ToolFile } from './records.ts';

const DIRECTIONS: ReadonlyMap<string, AttachmentDirection> = new Map([
  ['read', 'input'],
  ['lsp', 'input'],
  ['write', 'output'],
  ['edit', 'output'],
]);
/**
 * Typed as unknown so that unchecked metadata values can be tested directly. A change of any other
 * type is skipped by `touchedFiles`.
 */
const WRITING_CHANGES: ReadonlySet<unknown> = new Set(['add', 'update', 'move']);

/** What an agent needs on its way is no result. */
function isScratch(path: string): boolean {
  return /(?:^|[\\/])\.ostrel[\\/]temp[\\/]/.test(path);
}

function isPlainPath(path: unknown): path is string {
  // Refuses an empty path, one over 4096 characters, and any control character, line breaks
  // included.
  return typeof path === 'string' && /^\P{Cc}{1,4096}$/u.test(path);
}

/**
 * Project memory and scratch files are dropped here and not in `touchedFiles`, because
 * `memoryFactCard` has to see the memory paths that this list hides.
 */
export function projectToolFiles(tool: string, input: PlainRecord, metadata: PlainRecord): ToolFile[] {
  return touchedFiles(tool, input, metadata).filter(
    ({ path }) => !isProjectMemoryPath(path) && !isScratch(path),
  );
}

/** The card of the memory fact that a call wrote, from which the member can reject it. */
export function memoryFactCard(
  tool: string,
  input: PlainRecord,
  metadata: PlainRecord,
): MemoryFactCard | undefined {
  for (const { path, direction } of touchedFiles(tool, input, metadata)) {
    const place = direction === 'output' ? projectMemorySegments(path)?.join('/') : undefined;
    // `p1/workflows/w1/facts/x.md` yields project p1, workflow w1 and name x, while
    // `p1/facts/x.md` leaves the workflow null. A file that was only read has no place and never
    // matches.
    const fact = /^([^/]+)\/(?:workflows\/([^/]+)\/)?facts\/([^/]+)\.md$/.exec(place ?? '');
    if (!fact) continue;
    const added = recordsOf(metadata.files).some((file) => file.type === 'add' && file.filePath === path);
    const content = textOf(input.content) ?? '';
    // The first matching fact ends the loop, and a card that the schema refuses becomes undefined
    // instead of an error. A patch counts as saved when its record for this path is an add, a
    // write unless the metadata says that the file existed.
    return MemoryFactCardSchema.safeParse({
      action: added || (tool === 'write' && metadata.exists !== true) ? 'saved' : 'updated',
      projectId: fact[1],
      workflowId: fact[2] ?? null,
      name: fact[3],
      description: publicSummary(
        frontMatterField(content, 'description'),
        MAX_MEMORY_FACT_DESCRIPTION_LENGTH,
      ),
      type: MemoryFactCardSchema.shape.type.safeParse(frontMatterField(content, 'type')).data ?? null,
    }).data;
  }
  return undefined;
}

/**
 * Tools in `DIRECTIONS` name one file in their input. A patch lists its files in the metadata, and
 * a moved file is reported at its destination.
 */
function touchedFiles(tool: string, input: PlainRecord, metadata: PlainRecord): ToolFile[] {
  const direction = DIRECTIONS.get(tool);
  if (direction) return isPlainPath(input.filePath) ? [{ path: input.filePath, direction }] : [];
  if (tool !== 'apply_patch') return [];
  return recordsOf(metadata.files, 20)
    .filter(({ type }) => WRITING_CHANGES.has(type))
    .map((file) => (file.type === 'move' ? file.movePath : file.filePath))
    .filter(isPlainPath)
    .map((path) => ({ path, direction: 'output' }));
}

/** A reference only: the attachment port authorizes it before anything is read. */
export function toolFileUri(path: string, directory: string): string | null {
  if (!isPlainPath(path) || !isPlainPath(directory)) return null;
  if (/^(?:[A-Za-z]:|[\\/])/.test(path)) return absoluteUri(path);
  const base = absoluteUri(directory);
  if (base === null || path.includes(':') || path.startsWith('~')) return null;
  // Under a POSIX directory a backslash is a legal character in a name, so it is turned into a
  // separator only for other directories.
  const relative = directory.startsWith('/') ? path : path.replaceAll('\\', '/');
  return new URL(encodeSegments(relative), base.endsWith('/') ? base : `${base}/`).href;
}

function absoluteUri(path: string): string | null {
  if (/^[A-Za-z]:[\\/]/.test(path)) {
    return `file:///${path.slice(0, 2)}/${encodeSegments(path.slice(3).replaceAll('\\', '/'))}`;
  }
  return /^\/(?!\/)/.test(path) ? `file://${encodeSegments(path)}` : null;
}

function encodeSegments(path: string): string {
  // `encodeURIComponent` throws on a lone surrogate, so those are replaced first. Encoding each
  // segment by itself keeps the slashes.
  return path.toWellFormed().split('/').map(encodeURIComponent).join('/');
}
