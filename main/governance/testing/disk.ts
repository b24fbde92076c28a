/*
 * Builds a real folder tree for tests from a map of relative names to contents. `put` can be
 * called again later to add or replace entries, and `remove` deletes the whole tree.
 */
import { mkdir, mkdtemp, realpath, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';

/** A temporary folder with these files. Content that begins with "-> " makes a link; "%" stands for the folder. */
export async function createDisk(files: Readonly<Record<string, string>>) {
  // The system's temporary folder may itself lie behind a link, so it is resolved to make `root`
  // comparable with real paths.
  const root = await realpath(await mkdtemp(path.join(tmpdir(), 'ostrel-policy-')));
  const at = (name: string) => path.join(root, name);
  async function put(more: Readonly<Record<string, string>>): Promise<void> {
    for (const [name, content] of Object.entries(more)) {
      await mkdir(path.dirname(at(name)), { recursive: true });
      // Without this, `symlink` would fail on a name that exists, and `writeFile` would write
      // through an old link into its target.
      await rm(at(name), { force: true });
      // Only the first `%` is filled in. The target need not exist, so dangling links can be made.
      if (content.startsWith('-> ')) await symlink(content.slice(3).replace('%', root), at(name));
      else await writeFile(at(name), content);
    }
  }
  await put(files);
  return { root, at, put, remove: () => rm(root, { recursive: true, force: true }) };
}
export type Disk = Awaited<ReturnType<typeof createDisk>>;
