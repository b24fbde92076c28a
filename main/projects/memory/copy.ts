/*
 * Carries the files of one project's memory over to another project, reading and writing through
 * link-free folders. It first settles which folders exist, then walks them breadth first and
 * copies what the target lacks.
 */
import path from 'node:path';
import type { HostSystem } from '../../../platform/ports.ts';
import { isMemoryProjectId } from '../../contracts/agents/memory-facts.ts';
import type { LinkFreeFolder } from './folder.ts';
import { DREAM_LOCK_FILE, ensureProjectMemory, sectionPath, type MemoryProject } from './layout.ts';

const MAX_COPIED_BYTES = 16 * 1024 * 1024;

/** Gives a new project the whole memory of another, or that of some processes. Files that it has already stay. */
export async function copyMemory(
  from: LinkFreeFolder,
  project: MemoryProject,
  processes: 'all' | readonly string[],
  platform: HostSystem,
): Promise<void> {
  // Ids that fail the check are dropped here, before they can become part of a path.
  const wanted =
    processes === 'all' ? [''] : processes.filter(isMemoryProjectId).map((id) => sectionPath(id));
  const folders: string[] = [];
  for (const folder of wanted) if ((await from.status(folder))?.isDirectory()) folders.push(folder);
  // Returning before ensureProjectMemory keeps a project from getting a memory folder when there
  // is nothing to copy.
  if (folders.length === 0) return;
  const to = await ensureProjectMemory(project, platform);
  for (const folder of folders) {
    const inside = (name: string) => path.posix.join(folder, name);
    // for...of also visits what is pushed during the loop, so subfolders of any depth get their
    // turn.
    folders.push(...(await from.list(folder, 'folders')).map(inside));
    for (const name of await from.list(folder, 'files')) {
      if (name === DREAM_LOCK_FILE || (await to.status(inside(name)))) continue;
      const file = await from.read(inside(name), MAX_COPIED_BYTES);
      // A file above the limit is left out, since a part of it would look like the whole.
      if (file?.isWhole) await to.write(inside(name), file.bytes, 'create');
    }
  }
}
