import { readFile, rm, stat, statfs } from 'node:fs/promises';
import path from 'node:path';
import { replacePrivateFile } from '../../support/private-file.ts';
import { downloadTag, PREPARE_EXIT, PREPARED_FILES, prepareRequest } from '../../updates/helper-protocol.ts';
import { unpack, type Update, verifiedBundle } from './bundle.ts';
import { takeLock } from './lock.ts';
import type { HelperTools } from './system-tools.ts';

const COPY_FOLDER = 'copy';
/** An unpacked application is about three times its archive. */
const SPACE_FACTOR = 4;

/** Unpacks and verifies the requested download ahead of its install. Returns the exit code. */
export async function prepare(folder: string, tools: HelperTools, signal: AbortSignal): Promise<number> {
  await using lock = await takeLock();
  if (!lock) return PREPARE_EXIT.BUSY;
  const write = (name: string, record: object) =>
    replacePrivateFile(path.join(folder, name), JSON.stringify(record));
  await removeCopy(folder);
  try {
    const request = prepareRequest.parse(
      JSON.parse(await readFile(path.join(folder, PREPARED_FILES.request), 'utf8')),
    );
    const { bavail, bsize } = await statfs(folder);
    if (bavail * bsize < (await stat(request.archive)).size * SPACE_FACTOR) return PREPARE_EXIT.NO_SPACE;
    const { version, tag } = request;
    await write(PREPARED_FILES.claim, { version });
    await unpack(request, path.join(folder, COPY_FOLDER), tools, signal);
    await verifiedBundle(request, path.join(folder, COPY_FOLDER), tools, signal);
    await write(PREPARED_FILES.prepared, { version, tag });
    await rm(path.join(folder, PREPARED_FILES.claim));
    return PREPARE_EXIT.PREPARED;
  } catch (error) {
    await removeCopy(folder);
    if (signal.aborted) return PREPARE_EXIT.CANCELLED;
    const { code, message } = error as NodeJS.ErrnoException;
    await write(PREPARED_FILES.failure, { reason: code ?? message });
    throw error;
  }
}

export async function discard(folder: string): Promise<number> {
  await using lock = await takeLock();
  if (!lock) return PREPARE_EXIT.BUSY;
  await removeCopy(folder);
  return PREPARE_EXIT.PREPARED;
}

/** Takes the copy of this very download out of the prepared folder. Returns where it lies, or null. */
export async function claimPreparedCopy(
  folder: string,
  { archive, version }: Update,
): Promise<string | null> {
  const record = path.join(folder, PREPARED_FILES.prepared);
  try {
    const prepared = JSON.parse(await readFile(record, 'utf8'));
    if (prepared.version !== version || prepared.tag !== downloadTag(await stat(archive))) return null;
    await rm(record);
    return path.join(folder, COPY_FOLDER);
  } catch {
    return null;
  }
}

/** The record goes first and the claim last, so that a kill leaves nothing that passes for a whole copy. */
async function removeCopy(folder: string): Promise<void> {
  for (const name of [PREPARED_FILES.prepared, PREPARED_FILES.failure, COPY_FOLDER, PREPARED_FILES.claim]) {
    await rm(path.join(folder, name), { recursive: true, force: true });
  }
}
