/*
 * Keeps plan chats as JSON files, with a cache in front and the previous version beside each file.
 * A read goes to the disk once and then answers from memory; if the main file is damaged, the
 * backup is used and the chat is marked. That mark makes the next save leave the backup alone,
 * since the file it replaces is not worth keeping. Cache and mark change only after the disk work
 * of a save or deletion has succeeded.
 */
import { link, lstat, readFile, rm } from 'node:fs/promises';
import path from 'node:path';
import { z } from 'zod';
import { PLAN_CLI_IDS } from '../../contracts/ipc/plan-providers.ts';
import { isMissing } from '../../support/missing-file.ts';
import { replacePrivateFile } from '../../support/private-file.ts';
import { emptyRecord, type PlanSessionRecord } from './record.ts';

const MAX_RECORD_BYTES = 256 * 1024 * 1024;
/**
 * With no slash allowed and a letter or digit in front, an id cannot lead out of the folder. At
 * most 160 characters pass.
 */
const SAFE_ID = /^[A-Za-z0-9][\w.:-]{0,159}$/;

/** Only the outline is checked: nobody but this store writes the file. */
const RecordOutlineSchema = z.looseObject({
  schemaVersion: z.literal(2),
  sessionId: z.string(),
  cli: z.enum(PLAN_CLI_IDS),
  providerId: z.string(),
  messages: z.array(z.unknown()),
  todos: z.array(z.unknown()),
});

export class PlanSessionStoreError extends Error {
  override readonly name = 'PlanSessionStoreError';
}

/**
 * Picking the methods leaves out the private fields, so a plain object with these three can serve
 * as a store.
 */
export type PlanSessionStore = Pick<FilePlanSessionStore, 'get' | 'save' | 'delete'>;

/** One file for each plan chat, and the version before it as a backup. Callers keep a chat's writes apart. */
export class FilePlanSessionStore {
  readonly #folder: string;
  readonly #maxBytes: number;
  /** Null for a chat that is known to have no file. */
  readonly #cache = new Map<string, PlanSessionRecord | null>();
  /** Chats that were read from their backup. */
  readonly #damaged = new Set<string>();

  constructor(folder: string, maxBytes = MAX_RECORD_BYTES) {
    this.#folder = folder;
    this.#maxBytes = maxBytes;
  }

  async get(sessionId: string): Promise<PlanSessionRecord | null> {
    if (!SAFE_ID.test(sessionId)) return null;
    if (!this.#cache.has(sessionId)) {
      const { record, isBackup } = await this.#load(sessionId);
      // A save or a deletion during the read is newer than what was read.
      if (!this.#cache.has(sessionId)) {
        this.#cache.set(sessionId, record);
        if (isBackup) this.#damaged.add(sessionId);
      }
    }
    return this.#cache.get(sessionId) ?? null;
  }

  async save(record: PlanSessionRecord): Promise<void> {
    const { sessionId } = record;
    if (!SAFE_ID.test(sessionId)) throw new Error('Invalid plan chat id');
    const content = Buffer.from(JSON.stringify(record));
    if (content.byteLength > this.#maxBytes) {
      throw new PlanSessionStoreError('The plan chat is too large to save.');
    }
    const { file, backup, temporary } = this.#files(sessionId);
    await replacePrivateFile(file, content, {
      temporaryName: path.basename(temporary),
      beforeReplace: async () => {
        // Without a cached record there is no version known to be good, so nothing is backed up.
        // This also holds for a chat that has a file but was not read through this store first.
        if (!this.#cache.get(sessionId) || this.#damaged.has(sessionId)) return;
        // A link cannot be made over an existing name, so the old backup has to go first.
        await rm(backup, { force: true });
        // A file system without hard links has no backup.
        await link(file, backup).catch(() => undefined);
      },
    });
    this.#damaged.delete(sessionId);
    this.#cache.set(sessionId, record);
  }

  async delete(sessionId: string): Promise<void> {
    if (!SAFE_ID.test(sessionId)) return;
    // The backup and a leftover temporary file hold the chat's content too, so they go as well.
    for (const file of Object.values(this.#files(sessionId))) await rm(file, { force: true });
    this.#damaged.delete(sessionId);
    // Null, rather than no entry, keeps a read that is still under way from bringing the old
    // record back.
    this.#cache.set(sessionId, null);
  }

  async #load(sessionId: string) {
    const { file, backup } = this.#files(sessionId);
    try {
      await this.#assertReadable(file);
    } catch (error) {
      // A missing main file means that there is no chat, even if a backup exists. The backup
      // serves only a file that is there but cannot be parsed.
      if (isMissing(error)) return { record: null, isBackup: false };
      throw error;
    }
    const read = async (name: string) => parseRecord(await readFile(name, 'utf8'), sessionId);
    try {
      return { record: await read(file), isBackup: false };
    } catch (error) {
      const record = await this.#assertReadable(backup)
        .then(() => read(backup))
        .catch(() => null);
      // When the backup fails too, the caller gets the error of the main file.
      if (!record) throw error;
      return { record, isBackup: true };
    }
  }

  async #assertReadable(file: string): Promise<void> {
    // Unlike stat, lstat does not follow a link, so a link is refused here. The size is checked
    // before the content is loaded into memory.
    const facts = await lstat(file);
    if (!facts.isFile() || facts.size > this.#maxBytes) {
      throw new PlanSessionStoreError("The plan chat's file cannot be read.");
    }
  }

  #files(sessionId: string) {
    // Windows allows no colon in a file name. As "a:b" and "a_b" then share a file, the id inside
    // the record is compared on reading.
    const file = path.join(this.#folder, `${sessionId.replaceAll(':', '_')}.json`);
    return { file, backup: `${file}.previous`, temporary: `${file}.tmp` };
  }
}

function parseRecord(text: string, sessionId: string): PlanSessionRecord {
  // A failed check leaves data undefined, so the comparison below catches a wrong outline as well
  // as a wrong id.
  const { data } = RecordOutlineSchema.safeParse(JSON.parse(text));
  if (data?.sessionId !== sessionId) throw new PlanSessionStoreError("The plan chat's file is not valid.");
  // The stored fields come last and win; the empty record only fills in those that an older file
  // lacks.
  return { ...emptyRecord(sessionId, data.cli, data.providerId), ...data } as PlanSessionRecord;
}
