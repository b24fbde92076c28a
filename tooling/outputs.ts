import { createHash } from 'node:crypto';
import { existsSync, linkSync, mkdirSync, readdirSync, renameSync, rmSync, statSync } from 'node:fs';
import path from 'node:path';
import process from 'node:process';

const KEEP_CHUNKS_MS = 60 * 60 * 1000;

/** Changes when a file below these paths is changed, added, removed or renamed. Tests are no part of a build. */
export function fingerprint(root: string, sources: readonly string[]): string {
  const hash = createHash('sha256');
  for (const source of sources) {
    const start = path.join(root, source);
    if (!existsSync(start)) continue;
    const files = statSync(start).isFile()
      ? [start]
      : readdirSync(start, { recursive: true, withFileTypes: true })
          .filter((entry) => entry.isFile() && !/\.test\.tsx?$/.test(entry.name))
          .map((entry) => path.join(entry.parentPath, entry.name))
          .toSorted();
    for (const file of files) {
      const { size, mtimeMs } = statSync(file);
      hash.update(`${path.relative(root, file)} ${size} ${mtimeMs}\n`);
    }
  }
  return hash.digest('hex');
}

/** Fills a new folder and puts it in the old one's place, so that nobody meets a half-built one. */
export async function replaceFolder(folder: string, fill: (draft: string) => Promise<void>): Promise<void> {
  const draft = `${folder}.${process.pid}`;
  const old = `${draft}.old`;
  try {
    mkdirSync(draft, { recursive: true });
    await fill(draft);
    while (!movesTo(draft, folder)) {
      rmSync(old, { recursive: true, force: true });
      movesTo(folder, old);
    }
  } finally {
    for (const rest of [draft, old]) rmSync(rest, { recursive: true, force: true });
  }
}

/** False when another build is there already, or has just taken the folder away. */
function movesTo(from: string, to: string): boolean {
  try {
    renameSync(from, to);
    return true;
  } catch (error) {
    if (['ENOTEMPTY', 'EEXIST', 'ENOENT'].includes((error as NodeJS.ErrnoException).code ?? '')) return false;
    throw error;
  }
}

/**
 * A program that was started from an earlier build loads some of its chunks late. They are named after their content,
 * so those of the latest builds can stay beside the new ones.
 */
export function keepChunks(earlier: string, draft: string): void {
  while (existsSync(earlier)) {
    try {
      const builtAt = statSync(earlier).mtimeMs;
      for (const name of readdirSync(earlier)) {
        const [chunk, kept] = [path.join(earlier, name), path.join(draft, name)];
        if (!/-[\w-]{8}\.js$/.test(name) || existsSync(kept)) continue;
        if (builtAt - statSync(chunk).mtimeMs < KEEP_CHUNKS_MS) linkSync(chunk, kept);
      }
      return;
    } catch (error) {
      // Another build has just taken its place, and has kept the same chunks.
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
    }
  }
}
