import { lstatSync, mkdirSync } from 'node:fs';
import path from 'node:path';
import process from 'node:process';
import { PRIVATE_FOLDER_MODE } from './private-file.ts';

/**
 * Where the application keeps the profiles of its own windows and the socket by which agents operate other programs.
 * Whoever writes there acts in those, so agents' commands find nothing of it.
 */
export function browserFolders(temporary: string): string {
  return path.join(temporary, `ostrel-${process.getuid?.()}`);
}

/** Makes that folder. Another user of the computer may have made it first, and Windows has no user ids. */
export function ownBrowserFolders(temporary: string): string {
  const folder = browserFolders(temporary);
  try {
    mkdirSync(folder, { recursive: true, mode: PRIVATE_FOLDER_MODE });
    const facts = lstatSync(folder);
    return facts.isDirectory() && facts.uid === process.getuid?.() ? folder : temporary;
  } catch {
    return temporary;
  }
}
