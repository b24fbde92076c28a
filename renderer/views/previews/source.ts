/*
 * Describes where a file was met and turns that into a name, a neighbouring file or a handle.
 * Links are first sorted by their text alone; linkedSource then builds a new source from a
 * document and a relative link, and resolveSource asks the runtime for the handle.
 */
import type { DesktopApi } from '../../../bridge/desktop-api.ts';
import type {
  HarnessSessionId,
  OpaqueAttachmentHandleId,
} from '../../../main/contracts/harness/identifiers.ts';
import type { OrganizationId, TaskId } from '../../../main/contracts/values/identifiers.ts';
import { resultOf, type Result } from '../chats/state/relay.ts';

/** Where a file was met. The page never learns its place on the disk. */
export type FileSource =
  | { readonly kind: 'attachment'; readonly handle: string; readonly name: string }
  | { readonly kind: 'chat'; readonly sessionId: HarnessSessionId; readonly href: string }
  | { readonly kind: 'task'; readonly taskId: string; readonly href: string }
  | { readonly kind: 'project'; readonly projectId: string; readonly path: readonly string[] };

/**
 * Refuses an empty link, a fragment or query, a doubled slash, and schemes other than file and
 * sandbox. A scheme needs two characters here, so the drive in C:\a.md passes.
 */
const NOT_A_FILE = /^(?:$|[#?]|[/\\]{2}|(?!file:|sandbox:)[a-z][a-z\d+.-]+:)/i;

/** Whether a link in a text may name a file on this computer; the runtime decides whether it does. */
export function isFileLink(href: string): boolean {
  return !NOT_A_FILE.test(href);
}

export function isRelativeFileLink(href: string): boolean {
  // Stricter than isFileLink: a leading slash, a drive letter or file: also rules a link out.
  return isFileLink(href) && !/^(?:[/\\]|[a-z]+:)/i.test(href);
}

function decoded(name: string): string {
  // decodeURIComponent throws on a stray percent sign, as in "100%.md"; such a name is kept as
  // written.
  try {
    return decodeURIComponent(name);
  } catch {
    return name;
  }
}

const namesOf = (href: string) => href.replace(/#.*/s, '').split(/[/\\]/);

export function sourceName(source: FileSource): string {
  if (source.kind === 'attachment') return source.name;
  if (source.kind === 'project') return source.path.at(-1) ?? '';
  // Skips empty names, so "docs/" is called "docs".
  return decoded(namesOf(source.href).findLast(Boolean) ?? source.href);
}

/** The file that a link in a document names, starting from the document's own place. */
export function linkedSource(document: FileSource, href: string): FileSource | null {
  if (document.kind === 'attachment' || !isRelativeFileLink(href)) return null;
  // Chat and task links are only joined, with any ".." left in: "notes/a.md" and "../b.md" give
  // "notes/../b.md".
  if (document.kind !== 'project') {
    return { ...document, href: [...namesOf(document.href).slice(0, -1), href].join('/') };
  }
  const path = document.path.slice(0, -1);
  for (const name of namesOf(href).map(decoded)) {
    // From notes/a.md, "../b.csv" removes "notes" and leaves b.csv. One more ".." finds nothing to
    // remove, and the link is dropped.
    if (name === '..' && path.pop() === undefined) return null;
    if (!/^\.{0,2}$/.test(name)) path.push(name);
  }
  return { ...document, path };
}

export async function resolveSource(
  files: DesktopApi['files'],
  organizationId: OrganizationId,
  source: FileSource,
): Promise<Result<OpaqueAttachmentHandleId>> {
  // An attachment already carries its handle, so the runtime is not asked.
  if (source.kind === 'attachment') return { ok: true, value: source.handle as OpaqueAttachmentHandleId };
  const found = await resultOf(
    source.kind === 'chat'
      ? files.resolveSessionFile({ organizationId, sessionId: source.sessionId, href: source.href })
      : source.kind === 'task'
        ? files.resolveTaskFile({ taskId: source.taskId as TaskId, href: source.href })
        : files.resolveProjectFile({ projectId: source.projectId, path: source.path }),
  );
  if (!found.ok) return found;
  const [file] = found.value;
  return file ? { ok: true, value: file.attachmentHandleId } : { ok: false, code: 'not-found' };
}
