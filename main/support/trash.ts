// The Trash of Linux desktops (freedesktop.org), from which any file manager restores. An entry is only ever renamed.
import { lstat, mkdir, realpath, rename, rm, writeFile } from 'node:fs/promises';
import path from 'node:path';
import process from 'node:process';
import { truncateUtf8 } from '../contracts/values/text.ts';
import { atExactPath } from './exact-path.ts';
import { PRIVATE_FILE_MODE, PRIVATE_FOLDER_MODE } from './private-file.ts';

/** Leaves room for a number and ".trashinfo" in a name of 255 bytes. */
const MAX_NAME_BYTES = 230;

export function homeTrashFolder(home: string, environment: NodeJS.ProcessEnv): string {
  const data = environment['XDG_DATA_HOME'];
  return path.join(data && path.isAbsolute(data) ? data : path.join(home, '.local', 'share'), 'Trash');
}

/** A link goes itself, not what it leads to. The entry may lie in a folder that `atExactPath` holds. */
export async function moveToTrash(entry: string, homeTrash: string | null): Promise<void> {
  if (homeTrash === null) throw new Error('The Trash is unavailable on this system.');
  try {
    await putInto(homeTrash, entry);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EXDEV') throw error;
    await putInto(await volumeTrash(await realpath(path.dirname(entry))), entry);
  }
}

/** Each other volume has a Trash of its own at its top. */
async function volumeTrash(folder: string): Promise<string> {
  const { dev } = await lstat(folder);
  let top = folder;
  while (top !== path.dirname(top) && (await lstat(path.dirname(top))).dev === dev) top = path.dirname(top);
  const user = process.getuid?.();
  const trash = path.join(top, `.Trash-${user}`);
  await mkdir(trash, { recursive: true, mode: PRIVATE_FOLDER_MODE });
  const found = await lstat(trash);
  if (!found.isDirectory() || found.uid !== user) throw new Error("This volume's Trash is somebody else's.");
  return trash;
}

async function putInto(trash: string, entry: string): Promise<void> {
  for (const folder of [trash, path.join(trash, 'files'), path.join(trash, 'info')]) {
    await mkdir(folder, { recursive: true, mode: PRIVATE_FOLDER_MODE });
    // A link could lead to a folder whose files start by themselves.
    if (!(await lstat(folder)).isDirectory()) throw new Error('The Trash has a link in place of a folder.');
  }
  const real = await realpath(trash);
  await atExactPath(path.join(real, 'files'), (files) =>
    atExactPath(path.join(real, 'info'), (info) => moveWithNote(entry, files, info)),
  );
}

async function moveWithNote(entry: string, files: string, info: string): Promise<void> {
  const original = path.join(await realpath(path.dirname(entry)), path.basename(entry));
  const stem = truncateUtf8(path.basename(original), MAX_NAME_BYTES);
  for (let number = 1; ; number += 1) {
    const name = number === 1 ? stem : `${stem}.${number}`;
    const [place, note] = [path.join(files, name), path.join(info, `${name}.trashinfo`)];
    if (await lstat(place).catch(() => null)) continue;
    try {
      // Creating the note reserves the name against other programs.
      await writeFile(note, trashInfo(original), { flag: 'wx', mode: PRIVATE_FILE_MODE });
      return await rename(entry, place);
    } catch (error) {
      const { code, syscall } = error as NodeJS.ErrnoException;
      if (code === 'EEXIST' && syscall === 'open') continue;
      await rm(note, { force: true });
      throw error;
    }
  }
}

function trashInfo(original: string): string {
  const now = new Date();
  const localTime = new Date(now.getTime() - now.getTimezoneOffset() * 60_000).toISOString().slice(0, 19);
  const address = original.split('/').map(encodeURIComponent).join('/');
  return `[Trash Info]\nPath=${address}\nDeletionDate=${localTime}\n`;
}
