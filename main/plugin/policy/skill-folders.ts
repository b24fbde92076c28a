/*
 * Walks a skill folder depth first, one entry at a time, and judges each place as a read before
 * looking inside it. The set of canonical paths serves as result, size count and guard against
 * repeats. Any refusal, limit or odd file rejects the whole walk, so a partial list is never
 * returned.
 */
import { readdir, stat } from 'node:fs/promises';
import path from 'node:path';
import { OstrelToolPolicy, type ToolCaller, type ToolPolicyOptions } from '../../governance/policy.ts';
import { isWithin } from '../../support/contained-path.ts';

const MAX_ENTRIES = 500;
const MAX_DEPTH = 32;

/**
 * Passes a skill folder, and everything in it, through the read rules before it leaves for the Library.
 * Returns the canonical paths that may be sent, folders included.
 */
export async function authorizeSkillDirectory(
  options: Pick<ToolPolicyOptions, 'policy' | 'directory'>,
  caller: ToolCaller,
  folder: string,
  signal: AbortSignal,
): Promise<string[]> {
  const policy = new OstrelToolPolicy(options);
  const root = path.resolve(options.directory, folder);
  const seen = new Set<string>();

  async function visit(place: string, depth: number): Promise<void> {
    signal.throwIfAborted();
    // Checked before the current place is added, so the root comes on top of the 500 entries.
    if (seen.size > MAX_ENTRIES || depth > MAX_DEPTH) throw new Error('Skill folder exceeds package limits.');
    await policy.enforce(caller, 'read', { filePath: place });
    const { path: actual, directory } = await policy.inspectPath(place, false);
    // A link that leads out gives a canonical path outside the root, and one that leads back to a
    // listed place is already in the set. This also stops link cycles.
    if (!isWithin(root, actual) || seen.has(actual)) {
      throw new Error('Skill folder contains redirected or repeated paths.');
    }
    seen.add(actual);
    if (directory) {
      for (const name of await readdir(actual)) await visit(path.join(actual, name), depth + 1);
      return;
    }
    const stats = await stat(actual);
    // A link count above 1 means the same content has another name, which may lie outside this
    // folder.
    if (!stats.isFile() || stats.nlink !== 1)
      throw new Error('Skill folder contains a special file or hard link.');
  }

  // An abort during an approval cancels the wait, where the check at the start of a visit could
  // not run yet. The listener is removed at the end because the signal may outlive this walk.
  const cancel = () => policy.clearSession();
  signal.addEventListener('abort', cancel);
  try {
    await visit(root, 0);
    return [...seen];
  } finally {
    signal.removeEventListener('abort', cancel);
  }
}
