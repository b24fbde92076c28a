/*
 * Applies a set of file changes to the current files of a skill by comparing bytes, without
 * merging inside a file. Changes already present are skipped, and a file that matches neither side
 * becomes a conflict. The conflicts are collected and thrown together with short descriptions of
 * the three versions.
 */
import type { SkillFile } from '../package/model.ts';
import { plainText } from './editor-view.ts';

const MAX_CONFLICTS = 30;
const MAX_SHOWN_TEXT = 4096;

/** Null stands for an absent file. */
type Bytes = Uint8Array | null;

export interface SkillFileChange {
  readonly path: string;
  readonly before: Bytes;
  readonly after: Bytes;
}

type Conflict = { path: string } & Record<'before' | 'current' | 'after', ReturnType<typeof describe>>;

export class SkillFileConflict extends Error {
  override readonly name = 'SkillFileConflict';
  readonly conflicts: Conflict[];

  constructor(conflicts: readonly Conflict[]) {
    super('Skill files changed concurrently.');
    this.conflicts = conflicts.slice(0, MAX_CONFLICTS);
  }
}

/** Applies all changes or none, comparing whole files. Null when every change is already there. */
export function mergeSkillFiles(
  current: readonly SkillFile[],
  changes: readonly SkillFileChange[],
): SkillFile[] | null {
  // The changes go into a new map, so the caller's list stays as it was even when a conflict is
  // thrown.
  const files = new Map(current.map(({ path, content }) => [path, content]));
  const conflicts: Conflict[] = [];
  let hasChanged = false;
  for (const { path, before, after } of changes) {
    const now = files.get(path) ?? null;
    // Checked before the conflict test, so repeating a change that was already applied succeeds.
    if (isSame(now, after)) continue;
    hasChanged = true;
    // Creating a file has a null before, so it conflicts if other content already stands at that
    // path.
    if (!isSame(now, before)) {
      conflicts.push({ path, before: describe(before), current: describe(now), after: describe(after) });
    } else if (after) files.set(path, after);
    else files.delete(path);
  }
  if (conflicts.length > 0) throw new SkillFileConflict(conflicts);
  return hasChanged ? [...files].map(([path, content]) => ({ path, content })) : null;
}

function isSame(left: Bytes, right: Bytes): boolean {
  // An absent file equals just another absent one; an empty file is not the same as none.
  return left && right ? Buffer.compare(left, right) === 0 : left === right;
}

function describe(bytes: Bytes): null | { text: string } | { byte_length: number; content_omitted: true } {
  if (!bytes) return null;
  const text = plainText(bytes);
  if (text !== null && text.length <= MAX_SHOWN_TEXT) return { text };
  return { byte_length: bytes.byteLength, content_omitted: true };
}
