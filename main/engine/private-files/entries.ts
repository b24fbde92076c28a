/*
 * Tells whether an entry lacks all write bits, and looks up an entry with absence as null instead
 * of an error.
 */
import type { Stats } from 'node:fs';
import { lstat } from 'node:fs/promises';
import { isPathMissing } from '../../support/missing-file.ts';

export function isSealed(entry: Stats): boolean {
  // The mask covers owner, group and others: 0o500 gives 0, while 0o600 leaves 0o200.
  return (entry.mode & 0o222) === 0;
}

/** Follows no link. Null when nothing is there. */
export function entryAt(file: string): Promise<Stats | null> {
  return lstat(file).catch((error: unknown) => {
    if (isPathMissing(error)) return null;
    throw error;
  });
}
