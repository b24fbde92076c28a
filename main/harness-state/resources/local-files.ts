/*
 * Turns paths, file URIs, ids, names and MIME types into checked values or refuses them. A path is
 * checked as text first, then followed through its links and measured, so the result describes the
 * real place. Refusals that throw use HarnessResourceRegistryError, while acceptablePath and
 * localFilePath answer null.
 */
import type { BigIntStats } from 'node:fs';
import { realpath, stat } from 'node:fs/promises';
import path from 'node:path';
import { fileURLToPath } from 'node:url';
import { plainFileUrl } from '../../contracts/harness/private-records.ts';
import { MIME_TYPE_PATTERN } from '../../contracts/ipc/fields.ts';
import { mediaMimeForFile } from '../../contracts/media/types.ts';
import { isUuid } from '../../contracts/values/identifiers.ts';
import { shownFileName } from '../../contracts/values/text.ts';
import { HarnessResourceRegistryError } from './registry-error.ts';

const MAX_PATH_LENGTH = 4096;
const MAX_NAME_LENGTH = 255;
const MAX_MIME_LENGTH = 128;

export interface LocalFile {
  /** The file's real place, with every link on the way followed. */
  readonly canonicalPath: string;
  /** 0 for a folder. */
  readonly byteSize: number;
  readonly fileIdentity: string;
  readonly isFolder: boolean;
}

function invalid(cause?: unknown): HarnessResourceRegistryError {
  return new HarnessResourceRegistryError('invalid_resource', cause);
}

/** The path without detours, when it is absolute and names more than a whole drive. */
export function acceptablePath(place: string): string | null {
  // A relative path must be refused before path.resolve, which would silently complete it from the
  // working directory. "/a/.." passes here but resolves to "/", the root, and gives null below.
  if (!path.isAbsolute(place) || place.includes('\0') || place.length > MAX_PATH_LENGTH) return null;
  const resolved = path.resolve(place);
  return resolved === path.parse(resolved).root ? null : resolved;
}

export function safeNonRootAbsolutePath(place: string): string {
  const safe = acceptablePath(place);
  if (safe === null) throw invalid();
  return safe;
}

/** Differs as soon as the file was replaced, resized or written to. */
export function fileIdentity({ dev, ino, size, mtimeNs }: BigIntStats): string {
  return [dev, ino, size, mtimeNs].join(':');
}

export async function inspectPath(place: string, kind: 'file' | 'folder' | 'either'): Promise<LocalFile> {
  const safe = safeNonRootAbsolutePath(place);
  try {
    const canonicalPath = await realpath(safe);
    const facts = await stat(canonicalPath, { bigint: true });
    const isFolder = facts.isDirectory();
    // A folder fails only when a file is wanted. Anything else fails when a folder is wanted, or
    // when it is no regular file: a socket or pipe is refused even for 'either'.
    if (isFolder ? kind === 'file' : kind === 'folder' || !facts.isFile()) throw invalid();
    // Compared while still a bigint, because Number() would round a larger size.
    if (facts.size > Number.MAX_SAFE_INTEGER) throw new HarnessResourceRegistryError('attachment_too_large');
    const byteSize = isFolder ? 0 : Number(facts.size);
    return { canonicalPath, byteSize, fileIdentity: fileIdentity(facts), isFolder };
  } catch (error) {
    // Refusals from the try block keep their own code, such as attachment_too_large. File system
    // errors, such as a missing file, become invalid_resource with the error as cause.
    throw error instanceof HarnessResourceRegistryError ? error : invalid(error);
  }
}

export async function canonicalDirectory(place: string): Promise<string> {
  return (await inspectPath(place, 'folder')).canonicalPath;
}

export async function canonicalFile(place: string): Promise<string> {
  return (await inspectPath(place, 'file')).canonicalPath;
}

export function localFilePath(uri: string): string | null {
  const url = plainFileUrl(uri);
  try {
    return url && fileURLToPath(url);
  } catch {
    return null;
  }
}

/** An organization, account or general workspace id, in the lower case that folder names use. */
export function parseId(id: string): string {
  if (!isUuid(id)) throw invalid();
  return id.toLowerCase();
}

export function parseDisplayName(name: string): string {
  const shown = shownFileName(name);
  // The limit applies to the shown form, not to the name as given.
  if (shown.length > MAX_NAME_LENGTH) throw invalid();
  return shown;
}

/** The declared type, unless the file's name knows better. */
export function parseMimeType(declared: string, displayName: string): string {
  if (declared.length > MAX_MIME_LENGTH || !MIME_TYPE_PATTERN.test(declared)) throw invalid();
  return mediaMimeForFile(declared, displayName) ?? declared.toLowerCase();
}
