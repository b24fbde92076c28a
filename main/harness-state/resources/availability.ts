/*
 * Tells in one word whether a folder can be worked in, by asking first whether its drive answers
 * and then looking at the folder under a time limit. Every failure of the file system calls
 * becomes a result.
 */
import { access, constants, lstat, realpath } from 'node:fs/promises';
import type { HarnessWorkspace } from '../../contracts/harness/workspaces.ts';
import { systemScheduler, type Scheduler } from '../../support/deadline.ts';
import { driveAnswers } from '../../support/drive-answers.ts';
import { settlesWithin } from '../../support/wait.ts';

export type WorkspaceAvailability = NonNullable<HarnessWorkspace['availability']>;

const PROBE_TIMEOUT_MS = 2000;

const BY_ERROR_CODE: ReadonlyMap<unknown, WorkspaceAvailability> = new Map([
  ['ENOENT', 'missing'],
  ['ENOTDIR', 'missing'],
  ['EACCES', 'permission_denied'],
  ['EPERM', 'permission_denied'],
  ['EROFS', 'permission_denied'],
]);

/** Whether a chat can work in the folder now. Never rejects, and does not wait for a hung network volume. */
export async function workspaceAvailability(
  folder: string,
  scheduler: Scheduler = systemScheduler,
): Promise<WorkspaceAvailability> {
  // Asked first, so that the folder itself is not touched on a drive that gives no answer.
  if (!(await driveAnswers(folder, scheduler))) return 'unavailable';
  const probe = inspectWorkspace(folder);
  // A probe that comes too late runs on, but its result is ignored. It cannot leave an unhandled
  // rejection, since it catches its own errors.
  return (await settlesWithin(probe, PROBE_TIMEOUT_MS, scheduler)) ? probe : 'unavailable';
}

async function inspectWorkspace(folder: string): Promise<WorkspaceAvailability> {
  try {
    const [facts, real] = await Promise.all([lstat(folder), realpath(folder)]);
    // A link in the folder's place, or anywhere along its path, makes the real path differ and
    // counts as `unavailable`.
    if (!facts.isDirectory() || real !== folder) return 'unavailable';
    await access(folder, constants.R_OK | constants.W_OK | constants.X_OK);
    return 'ready';
  } catch (error) {
    return BY_ERROR_CODE.get((error as NodeJS.ErrnoException).code) ?? 'unavailable';
  }
}
