import { realpath, stat } from 'node:fs/promises';
import path from 'node:path';
import { mediaMimeForFile } from '../../contracts/media/types.ts';
import { HarnessResourceRegistryError } from './registry-error.ts';

const LONGEST_PATH = 4096;
const LONGEST_NAME = 255;
const MIME_TYPE_PATTERN = /^[A-Za-z0-9][A-Za-z0-9!#$&^_.+-]*\/[A-Za-z0-9][A-Za-z0-9!#$&^_.+-]*$/;

export interface LocalFile {
  /** The file's real place, with every link on the way followed. */
  readonly canonicalPath: string;
  readonly byteSize: number;
  /** Differs as soon as the file was replaced, resized or written to. */
  readonly fileIdentity: string;
}

function invalid(cause?: unknown): HarnessResourceRegistryError {
  return new HarnessResourceRegistryError('invalid_resource', cause);
}

/** An absolute path without detours that names more than a whole drive. */
export function safeNonRootAbsolutePath(place: string): string {
  if (!path.isAbsolute(place) || place.includes('\0') || place.length > LONGEST_PATH) throw invalid();
  const resolved = path.resolve(place);
  if (resolved === path.parse(resolved).root) throw invalid();
  return resolved;
}

export async function inspectFile(place: string): Promise<LocalFile> {
  const safe = safeNonRootAbsolutePath(place);
  try {
    const canonicalPath = await realpath(safe);
    const facts = await stat(canonicalPath, { bigint: true });
    if (!facts.isFile()) throw invalid();
    if (facts.size > Number.MAX_SAFE_INTEGER) throw new HarnessResourceRegistryError('attachment_too_large');
    const fileIdentity = [facts.dev, facts.ino, facts.size, facts.mtimeNs].join(':');
    return { canonicalPath, byteSize: Number(facts.size), fileIdentity };
  } catch (error) {
    throw error instanceof HarnessResourceRegistryError ? error : invalid(error);
  }
}

export function parseDisplayName(name: string): string {
  const trimmed = name.trim();
  if (trimmed === '' || trimmed.length > LONGEST_NAME || trimmed.includes('\0')) throw invalid();
  return trimmed;
}

/** The declared type, unless the file's name knows better. */
export function parseMimeType(declared: string, displayName: string): string {
  if (declared.length > 128 || !MIME_TYPE_PATTERN.test(declared)) throw invalid();
  return mediaMimeForFile(declared, displayName) ?? declared.toLowerCase();
}
