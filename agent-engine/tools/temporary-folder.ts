import { lstatSync, readlinkSync, rmSync, symlinkSync } from 'node:fs';
import path from 'node:path';
import process from 'node:process';
import { ignoringFailure } from '../../main/contracts/values/listeners.ts';
import { sha256 } from '../../main/support/digest.ts';

/** Of about a hundred bytes that the path of a socket may have. The rest is left to the programs that open them. */
const MAX_LENGTH = 40;

/**
 * Returns a short link to the folder for temporary files, since programs also open sockets there, or the folder itself
 * where none is needed or possible. The link is removed when this process ends.
 */
export function shortWay(folder: string): string {
  if (folder.length <= MAX_LENGTH || process.platform === 'win32') return folder;
  const link = path.join('/tmp', `ostrel-${sha256(folder).slice(0, 12)}`);
  try {
    symlinkSync(folder, link);
    // A command may have put a folder in its place.
    process.once('exit', () => ignoringFailure(() => rmSync(link, { force: true })));
  } catch {
    // It is there from the last command, unless another user of the computer has taken the name.
  }
  try {
    const isOwn = lstatSync(link).uid === process.getuid?.() && readlinkSync(link) === folder;
    return isOwn ? link : folder;
  } catch {
    return folder;
  }
}
