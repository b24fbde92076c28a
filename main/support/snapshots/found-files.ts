import { realpath, stat } from 'node:fs/promises';
import path from 'node:path';
import type { FoundFiles } from '../../contracts/engine/parts.ts';

/** The files whose names stand in a command. A path alone will do, too. */
export async function filesNamedIn(command: string, folder: string): Promise<FoundFiles> {
  // A quoted name may hold spaces, and a quoted script may hold names.
  const words = new Set([...command.split(/["']/), ...command.split(/[\s"'`=:;,()<>|&]+/)]);
  const found = Array.from(words, async (word) => {
    const place = path.resolve(folder, word);
    const [file, facts] = await Promise.all([realpath(place), stat(place)]).catch(() => []);
    return file !== undefined && facts?.isFile() ? [[file, facts.ctimeMs] as const] : [];
  });
  return Object.fromEntries((await Promise.all(found)).flat());
}
