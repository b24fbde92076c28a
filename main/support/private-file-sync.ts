import { mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { PRIVATE_FILE_MODE, PRIVATE_FOLDER_MODE } from './private-file.ts';

/** Replaces a small file whole and at once, for records that must be there when the process dies right after. */
export function replacePrivateFileSync(file: string, content: string): void {
  const temporary = `${file}.tmp`;
  mkdirSync(path.dirname(file), { recursive: true, mode: PRIVATE_FOLDER_MODE });
  // Left from a crash, or laid there: removing a name follows no link, and "wx" writes through none.
  rmSync(temporary, { force: true });
  writeFileSync(temporary, content, { flag: 'wx', mode: PRIVATE_FILE_MODE });
  renameSync(temporary, file);
}
