/*
 * Hands out a folder for each chat and keeps a small state file in it that says whether the chat
 * works or when it ended. Asking for a folder marks the chat as working, observing records later
 * changes, and sweeping deletes folders whose recorded end is a week old. These operations share
 * one serial queue, so a sweep cannot remove a folder halfway through its being prepared. The
 * first scheduled sweep and the one at stop also close chats still marked as working.
 */
import { lstatSync, mkdirSync, readFileSync, realpathSync } from 'node:fs';
import { readdir, realpath } from 'node:fs/promises';
import { randomUUID } from 'node:crypto';
import path from 'node:path';
import { z } from 'zod';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { SHA256_HEX_PATTERN } from '../../contracts/values/text-forms.ts';
import { systemClock, type Clock } from '../../support/clock.ts';
import { systemScheduler, type Scheduler } from '../../support/deadline.ts';
import { sha256 } from '../../support/digest.ts';
import { ignoreMissing } from '../../support/missing-file.ts';
import { PRIVATE_FOLDER_MODE, replacePrivateFile } from '../../support/private-file.ts';
import { removeTree } from '../../support/remove-tree.ts';
import { SerialQueue } from '../../support/serial-queue.ts';
import { scopeFolderName } from '../active-access.ts';
import { acceptablePath } from '../resources/local-files.ts';
import { repeatSweep } from './sweep-timer.ts';

const HOUR_MS = 3_600_000;
export const CHAT_TEMP_RETENTION_MS = 7 * 24 * HOUR_MS;
/**
 * An expired folder may therefore outlive its week by about six hours.
 */
const CHAT_TEMP_CLEANUP_MS = 6 * HOUR_MS;
const STATE_FILE = 'state.json';
const MAX_STATE_BYTES = 1024;

/** `endedAt` is null while the chat works. */
const StateSchema = z.object({ version: z.literal(1), endedAt: z.int().min(0).nullable() });

interface TemporaryFilesOptions {
  readonly now?: Clock;
  readonly scheduler?: Scheduler;
  readonly onFailure?: () => void;
}

/** A private folder for each chat that asks for one, removed a week after the chat ended. */
export class ChatTemporaryFiles {
  readonly root: string;
  readonly #now: Clock;
  readonly #scheduler: Scheduler;
  readonly #onFailure: () => void;
  /**
   * Each operation reads the state file and then acts on it, so two of them must not interleave.
   */
  readonly #queue = new SerialQueue();
  #stopSweeps: (() => void) | null = null;

  constructor(root: string, options: TemporaryFilesOptions = {}) {
    // The root must already be in the form that acceptablePath returns; it is refused, not
    // corrected.
    if (acceptablePath(root) !== root) throw new Error('Invalid temporary root');
    this.root = root;
    this.#now = options.now ?? systemClock;
    this.#scheduler = options.scheduler ?? systemScheduler;
    this.#onFailure = options.onFailure ?? (() => undefined);
  }

  directory(
    scope: LocalDataScope,
    sessionId: string,
    assertCurrent: () => Promise<void> | void,
  ): Promise<{ readonly root: string; readonly directory: string }> {
    return this.#queue.run(async () => {
      // Checked inside the queue, since access may have changed while the call waited for its
      // turn.
      await assertCurrent();
      mkdirSync(this.root, { recursive: true, mode: PRIVATE_FOLDER_MODE });
      // Folder checks compare a path with its real path. Starting from the real root lets them
      // pass even when the root is reached through a link.
      const root = realpathSync.native(this.root);
      const chat = ensureFolder(ensureFolder(root, scopeFolderName(scope)), chatFolderName(sessionId));
      // A chat that already works needs no write, which keeps repeated requests cheap. After a
      // write the access is checked again, because time has passed.
      if (!isWorking(chat)) {
        await writeEnd(chat, null);
        await assertCurrent();
      }
      return { root, directory: ensureFolder(chat, 'files') };
    });
  }

  /** Never rejects: bookkeeping must not keep a chat from being saved or deleted. */
  observe(scope: LocalDataScope, sessionId: string, isWorking: boolean): Promise<void> {
    const update = async () => {
      // If the root or the chat's state does not exist, nothing is created: a chat that never
      // asked for a folder needs no bookkeeping.
      const chat = path.join(await realpath(this.root), scopeFolderName(scope), chatFolderName(sessionId));
      assertSafeFolder(chat);
      // Writes only on a change. A second report that a chat has ended leaves the first end time
      // alone, so it does not postpone the removal.
      if ((readEnd(chat) === null) !== isWorking) await writeEnd(chat, isWorking ? null : this.#now());
    };
    return this.#queue.run(update).catch(ignoreMissing).catch(this.#onFailure);
  }

  /** With `finishInterrupted`, chats that still count as working are taken to have ended now. */
  sweep(finishInterrupted = false): Promise<void> {
    return this.#queue.run(async () => {
      const root = await realpath(this.root).catch(ignoreMissing);
      if (root === undefined) return;
      await this.#forEachOwned(root, (scopeFolder) =>
        this.#forEachOwned(scopeFolder, async (chat) => {
          // A missing or invalid state file throws; the folder is then reported and kept.
          const endedAt = readEnd(chat);
          if (endedAt === null) {
            // The week starts now, since the real end is unknown.
            if (finishInterrupted) await writeEnd(chat, this.#now());
          } else if (this.#now() - endedAt >= CHAT_TEMP_RETENTION_MS) {
            assertSafeFolder(chat);
            await removeTree(chat);
          }
        }),
      );
    });
  }

  start(): void {
    // Chats marked as working at the first sweep were left so by an earlier run, hence the flag.
    const sweep = (isFirst: boolean) => this.sweep(isFirst);
    this.#stopSweeps ??= repeatSweep(sweep, CHAT_TEMP_CLEANUP_MS, this.#scheduler, this.#onFailure);
  }

  stop(): Promise<void> {
    this.#stopSweeps?.();
    this.#stopSweeps = null;
    // Queued behind earlier work, so a folder request made before the stop is finished and then
    // closed too.
    return this.sweep(true);
  }

  async #forEachOwned(parent: string, visit: (folder: string) => Promise<void>): Promise<void> {
    for (const name of await readdir(parent)) {
      // Anything not named like a SHA-256 digest is left alone.
      if (!SHA256_HEX_PATTERN.test(name)) continue;
      const folder = path.join(parent, name);
      // Promise.try turns a synchronous throw into a rejection, so one bad folder is reported and
      // its siblings are still visited.
      await Promise.try(() => assertSafeFolder(folder))
        .then(() => visit(folder))
        .catch(this.#onFailure);
    }
  }
}

function chatFolderName(sessionId: string): string {
  // Hashing gives a name of fixed length without separators, whatever the id contains.
  return sha256(JSON.stringify(sessionId));
}

// Synchronous, since an agent asks for its folder before each file that it reads: every await would let the main thread
// do something else first.

function ensureFolder(parent: string, name: string): string {
  const folder = path.join(parent, name);
  // With recursive set, an existing folder is no error, and neither is a link to one. The check
  // afterwards catches the link.
  mkdirSync(folder, { recursive: true, mode: PRIVATE_FOLDER_MODE });
  assertSafeFolder(folder);
  return folder;
}

function assertSafeFolder(folder: string): void {
  // The first test refuses a link at the end of the path, the second a link in any parent.
  if (!lstatSync(folder).isDirectory() || realpathSync.native(folder) !== folder) {
    throw new Error('Unsafe temporary directory');
  }
}

function isWorking(chat: string): boolean {
  try {
    return readEnd(chat) === null;
  } catch (error) {
    ignoreMissing(error);
    return false;
  }
}

function readEnd(chat: string): number | null {
  const file = path.join(chat, STATE_FILE);
  // Kept outside the try block so that a missing file reaches callers as the plain file system
  // error that ignoreMissing looks at, not wrapped as invalid state.
  const facts = lstatSync(file);
  try {
    // A second hard link would mean that the same content can be changed under another name.
    if (!facts.isFile() || facts.nlink !== 1 || facts.size > MAX_STATE_BYTES)
      throw new TypeError('Unsafe file');
    return StateSchema.parse(JSON.parse(readFileSync(file, 'utf8'))).endedAt;
  } catch (cause) {
    throw new Error('Invalid temporary state', { cause });
  }
}

function writeEnd(chat: string, endedAt: number | null): Promise<void> {
  const content = JSON.stringify({ version: 1, endedAt });
  return replacePrivateFile(path.join(chat, STATE_FILE), content, {
    temporaryName: `pending-${randomUUID()}`,
  });
}
