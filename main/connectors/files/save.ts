/*
 * Writes one file for a tool call and returns its validated description. Without a named folder,
 * the file gets a new folder of its own under `results`; otherwise it goes into the named folder
 * under the first free name. The right to write and the folder's real path are checked again
 * between steps, because both can change during a wait. In `results`, a failure after the new
 * folder is made leads to an attempt to remove it.
 */
import { randomUUID } from 'node:crypto';
import { lstat, mkdir, realpath, rename, rm } from 'node:fs/promises';
import path from 'node:path';
import { SavedToolFileSchema, type SavedToolFile } from '../../contracts/agents/saved-tool-file.ts';
import { sha256 } from '../../support/digest.ts';
import { atExactPath, inExactFolder } from '../../support/exact-path.ts';
import { ignoreTaken, isTaken, ORDINARY_FILE_MODE, writeNewFile } from '../../support/new-file.ts';
import { PRIVATE_FOLDER_MODE } from '../../support/private-file.ts';
import { CONNECTOR_ATTACHMENT_MAX_BYTES } from './encoding.ts';
import { AttachmentFailure } from './failure.ts';
import { numberedFilename, safeFilename } from './names.ts';

const MAX_NAME_TRIES = 100;
const PARTIAL_NAME = '.partial';

/** Where the files of one tool call go. */
export interface AttachmentContext {
  /** The chat's temporary folder. */
  readonly directory: string;
  /** The canonical path of a folder that the member named for this call; it takes the files instead. */
  readonly folder?: string | undefined;
  readonly platform: string;
  readonly scopeKey: string;
  readonly sessionId: string;
  readonly callId: string;
  readonly signal: AbortSignal;
  /** Throws once the call may not write any more. */
  readonly authorize: () => Promise<void>;
}

export async function saveConnectorAttachment(
  context: AttachmentContext,
  bytes: Uint8Array,
  name: string | undefined,
  mimeType: string,
): Promise<SavedToolFile> {
  if (bytes.length > CONNECTOR_ATTACHMENT_MAX_BYTES) throw new AttachmentFailure('attachment_too_large');
  const filename = safeFilename(name, mimeType);
  // `safeFilename` lets ".partial" through, but under `results` that name belongs to a file still
  // being written, so a finished one gets another name. The named folder has no such stage.
  const place =
    context.folder === undefined
      ? await saveIntoResults(context, bytes, filename === PARTIAL_NAME ? 'attachment.bin' : filename)
      : await saveIntoFolder(context, context.folder, bytes, filename);
  // The name is read back from the path, since numbering may have changed it.
  return SavedToolFileSchema.parse({
    ...place,
    pathKind: 'absolute',
    platform: context.platform,
    filename: path.basename(place.path),
    mimeType,
    sizeBytes: bytes.length,
    sha256: sha256(bytes),
  });
}

/** Agents write in these folders too, so every step first makes sure that no link has taken a folder's place. */
async function saveIntoResults(context: AttachmentContext, bytes: Uint8Array, filename: string) {
  const { directory, scopeKey, sessionId, callId, signal } = context;
  // Resolved once at the start: `assertRealFolder` refuses a path with a link in it, and the given
  // folder may be reached through one. Later checks compare against this value.
  const root = await realpath(directory);
  const results = path.join(root, 'results');
  // The random part gives each file its own folder, so two files of one call can share a name. The
  // array form keeps the ids apart: "a", "bc" and "ab", "c" give different digests.
  const callName = `${sha256(JSON.stringify([scopeKey, sessionId, callId])).slice(0, 16)}-${randomUUID()}`;
  const callFolder = path.join(results, callName);
  const file = path.join(callFolder, filename);
  const check = async (folder?: string) => {
    await assertAuthorized(context);
    if ((await realpath(directory)) !== root) throw new AttachmentFailure('workspace_changed');
    if (folder !== undefined) await assertRealFolder(folder);
  };

  await check();
  // `results` may exist from an earlier file, but a link of that name also counts as taken, so the
  // check has to follow.
  await mkdir(results, PRIVATE_FOLDER_MODE).catch(ignoreTaken);
  await check(results);
  await mkdir(callFolder, PRIVATE_FOLDER_MODE);
  // Begins only after `mkdir` has made the folder, so the cleanup below does not touch a folder
  // that was there before.
  try {
    await check(callFolder);
    await atExactPath(callFolder, async (place) => {
      const partial = path.join(place, PARTIAL_NAME);
      // The bytes go under the temporary name first, and the rename follows one more check. The
      // final name thus appears only with its whole content.
      await writeNewFile(partial, bytes, signal);
      await check(callFolder);
      await rename(partial, path.join(place, filename));
    });
    await check(callFolder);
    if ((await realpath(file)) !== file) throw new AttachmentFailure('unsafe_download_directory');
  } catch (error) {
    // The folder is checked before the recursive removal, which would otherwise follow a link put
    // in its place. A failed cleanup is swallowed so that the first error reaches the caller.
    await assertRealFolder(callFolder)
      .then(() => rm(callFolder, { recursive: true, force: true }))
      .catch(() => undefined);
    throw error;
  }
  return {
    schemaVersion: 3,
    storage: 'session_temporary',
    retention: 'seven_days_after_work_ends',
    path: file,
    localPath: `results/${callName}/${filename}`,
  };
}

/** Never replaces a file of the member's. */
async function saveIntoFolder(
  context: AttachmentContext,
  folder: string,
  bytes: Uint8Array,
  filename: string,
) {
  const check = async () => {
    await assertAuthorized(context);
    await assertRealFolder(folder);
  };
  await check();
  // The names run from "report.pdf" to "report (100).pdf"; after that the save fails.
  for (let attempt = 1; attempt <= MAX_NAME_TRIES; attempt += 1) {
    const name = numberedFilename(filename, attempt);
    const file = path.join(folder, name);
    try {
      await inExactFolder(file, (place) => writeNewFile(place, bytes, context.signal, ORDINARY_FILE_MODE));
    } catch (error) {
      // A taken name is found by trying to create the file, which leaves no gap between looking
      // and writing. Only that error moves on to the next number.
      if (isTaken(error)) continue;
      throw error;
    }
    await check();
    return {
      schemaVersion: 2,
      storage: 'workspace_download',
      retention: 'workspace_managed',
      path: file,
      localPath: name,
    };
  }
  throw new AttachmentFailure('attachment_limit');
}

async function assertAuthorized({ signal, authorize }: AttachmentContext): Promise<void> {
  // Comes first so that a cancelled call does not ask for permission.
  signal.throwIfAborted();
  await authorize();
}

/** A path that resolves to itself has no link anywhere in it. */
async function assertRealFolder(folder: string): Promise<void> {
  // `lstat` does not follow a link at the end of the path, and `realpath` reveals one further up.
  // Callers must therefore pass a path that is already resolved.
  if (!(await lstat(folder)).isDirectory() || (await realpath(folder)) !== folder) {
    throw new AttachmentFailure('unsafe_download_directory');
  }
}
