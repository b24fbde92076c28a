/*
 * Turns a command word and a folder into an exit code, making the folder the working directory
 * before a command runs, because the lock is found through it. SIGTERM only aborts the signal that
 * prepare and install share, which leaves them time to clean up and report. An error from a
 * command is printed and ends in 1.
 */
import path from 'node:path';
import process from 'node:process';
import { HELPER_COMMANDS } from '../../updates/helper-protocol.ts';
import { install } from './install.ts';
import { isLocked } from './lock.ts';
import { discard, prepare } from './prepare.ts';
import type { HelperTools } from './system-tools.ts';

const FAILED = 1;

/** Returns the exit code. */
export async function runHelper([command, given]: readonly string[], tools: HelperTools): Promise<number> {
  const stopped = new AbortController();
  process.on('SIGTERM', () => stopped.abort());
  try {
    const folder = path.resolve(given ?? '');
    // The lock is a socket, and the whole path would be too long for a socket's name.
    process.chdir(folder);
    // Exit code 0 means that a helper holds this folder's lock.
    if (command === HELPER_COMMANDS.probe) return (await isLocked()) ? 0 : FAILED;
    if (command === HELPER_COMMANDS.prepare) return await prepare(folder, tools, stopped.signal);
    if (command === HELPER_COMMANDS.discard) return await discard(folder);
    if (command === HELPER_COMMANDS.run) return (await install(folder, tools, stopped.signal)) ? 0 : FAILED;
    return FAILED;
  } catch (error) {
    console.error(error instanceof Error ? error.message : error);
    return FAILED;
  }
}
