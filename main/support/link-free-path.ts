import type { Stats } from 'node:fs';
import { lstat } from 'node:fs/promises';
import path from 'node:path';
import { isMissing } from './missing-file.ts';

/** Absolute, and without ".", "..", or a repeated or trailing separator. */
export function isCanonicalPath(place: string): boolean {
  return path.isAbsolute(place) && path.resolve(place) === place;
}

/** Every place on the way from the file system's root down to `place`, which is the last. */
export function pathSteps(place: string): string[] {
  const parent = path.dirname(place);
  return parent === place ? [place] : [...pathSteps(parent), place];
}

/** The status of `place`, or null when it or any folder above it is a link. Rejects when a step cannot be read. */
export async function statWithoutLinks(place: string): Promise<Stats | null> {
  let status: Stats | null = null;
  for (const step of pathSteps(place)) {
    status = await lstat(step);
    if (status.isSymbolicLink()) return null;
  }
  return status;
}

/** The status of the name itself, or null when there is none. */
export async function lstatIfPresent(place: string): Promise<Stats | null> {
  try {
    return await lstat(place);
  } catch (error) {
    if (isMissing(error)) return null;
    throw error;
  }
}
