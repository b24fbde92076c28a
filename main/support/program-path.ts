import { accessSync, constants, statSync } from 'node:fs';
import { homedir } from 'node:os';
import path from 'node:path';
import process from 'node:process';
import { isWithin } from './contained-path.ts';

/** npm adds such a folder for each one above a checkout. In a checkout below /tmp, anybody could make one there. */
const NPM_FOLDER = /\/node_modules\//;
/** When nothing else is left: Linux takes an empty search path for the current folder. */
const SYSTEM_PATH = '/usr/bin:/bin';

/** Root may write anywhere, which says nothing of a folder. Whoever owns one can open and lock it again. */
function mayWrite(folder: string): boolean {
  const user = process.getuid?.();
  if (user === 0) return false;
  try {
    if (statSync(folder).uid === user) return true;
  } catch {
    // No program is there yet.
    return true;
  }
  try {
    accessSync(folder, constants.W_OK);
    return true;
  } catch {
    return false;
  }
}

/**
 * Where to look for a program that the application runs by itself. An agent's command, which Linux keeps in a sandbox,
 * may have put one of that name wherever the member may write, or into the folder that a relative entry would mean.
 */
export function programPath(environment: NodeJS.ProcessEnv, isOpen = mayWrite): string | undefined {
  const { PATH } = environment;
  // oxlint-disable-next-line ostrel/real-system -- the agent engine uses it, too, and has no desktop layer to ask
  if (process.platform !== 'linux' || PATH === undefined) return PATH;
  const home = environment['HOME'] || homedir();
  const safe = PATH.split(path.delimiter)
    .filter((folder) => path.isAbsolute(folder) && !isWithin(home, folder) && !NPM_FOLDER.test(folder))
    .filter((folder) => !isOpen(folder));
  return safe.join(path.delimiter) || SYSTEM_PATH;
}

/** For a program that the application runs by itself, without a request of the member's. */
export function programEnvironment(environment: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  return { ...environment, PATH: programPath(environment) };
}
