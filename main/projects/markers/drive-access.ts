import { lstat, readdir, realpath } from 'node:fs/promises';
import { systemScheduler, type Scheduler } from '../../support/deadline.ts';
import { driveAnswers } from '../../support/drive-answers.ts';
import { settlesWithin } from '../../support/wait.ts';
import { WorkspaceFileError } from './failures.ts';

const LISTING_TIMEOUT_MS = 2000;
/** A sync client may have to download a file before it can be read. */
const FILE_TIMEOUT_MS = 30_000;

/** Does `work` in a folder. Where the drive hangs it fails as "unavailable", so that nothing waits behind it. */
export async function onDrive<Value>(
  folder: string,
  work: () => Promise<Value>,
  timeoutMs = FILE_TIMEOUT_MS,
  scheduler: Scheduler = systemScheduler,
): Promise<Value> {
  if (await driveAnswers(folder, scheduler)) {
    const result = work();
    if (await settlesWithin(result, timeoutMs, scheduler)) return result;
  }
  throw new WorkspaceFileError('unavailable');
}

/** A folder's real path and entries; null for a file or a link. */
export function listFolder(folder: string, scheduler?: Scheduler) {
  const list = async () =>
    (await lstat(folder)).isDirectory()
      ? { real: await realpath(folder), entries: await readdir(folder, { withFileTypes: true }) }
      : null;
  return onDrive(folder, list, LISTING_TIMEOUT_MS, scheduler);
}
