/*
 * Keeps members' connector logins as one encrypted list, which is read, changed in memory and
 * written back whole. The public methods run their file work through one queue, so a change cannot
 * overlap another and lose its entries. The private load, remove and save steps expect to run
 * inside that queue and do not enter it themselves. Decrypted entries stay in memory for as long
 * as the file's metadata is unchanged, and a save discards them.
 */
import { lstatSync } from 'node:fs';
import { z } from 'zod';
import { isUuid, UuidSchema } from '../../../contracts/values/identifiers.ts';
import { parseJson } from '../../../contracts/values/json.ts';
import { systemClock, timestamp, type Clock } from '../../../support/clock.ts';
import { PrivateRecordFile } from '../../../support/private-record.ts';
import { SerialQueue } from '../../../support/serial-queue.ts';
import type { SecretsPort } from '../../../../platform/ports.ts';
import type { CredentialScope } from '../scope.ts';
import { CredentialSchema, type LocalConnectorCredential } from './credential.ts';

/**
 * Counts the entries of all members and organizations together.
 */
const MAX_ENTRIES = 256;
const MAX_FILE_BYTES = 262_144;

const EntrySchema = z.strictObject({
  userId: UuidSchema,
  organizationId: UuidSchema,
  serverId: UuidSchema,
  credential: CredentialSchema,
  updatedAt: z.iso.datetime(),
});
type Entry = z.infer<typeof EntrySchema>;

const EnvelopeSchema = z.strictObject({
  schemaVersion: z.literal(1),
  entries: z.array(EntrySchema).max(MAX_ENTRIES),
});

class LocalConnectorCredentialStoreError extends Error {
  override readonly name = 'LocalConnectorCredentialStoreError';
  readonly code: 'encryption_unavailable' | 'file_refused' | 'invalid_credential' | 'store_full';

  constructor(code: LocalConnectorCredentialStoreError['code'], cause?: unknown) {
    // The code is also the message, so it can be matched by text.
    super(code, cause === undefined ? undefined : { cause });
    this.code = code;
  }
}

type Cipher = Pick<SecretsPort, 'decrypt' | 'encrypt'>;

/**
 * Both ids must match: one member can hold separate logins for the same connector in two
 * organizations.
 */
const isOf = (entry: Entry, scope: CredentialScope) =>
  entry.userId === scope.userId && entry.organizationId === scope.organizationId;

/** The members' own logins for local connectors, in one file that the system's secure storage encrypts. */
export class SafeStorageLocalConnectorCredentialStore {
  readonly #path: string;
  readonly #file: PrivateRecordFile;
  readonly #cipher: Cipher;
  readonly #now: Clock;
  readonly #queue = new SerialQueue();
  /**
   * Set only after a successful decryption, and replaced as a whole so that version and entries
   * stay a pair.
   */
  #lastRead: { readonly version: string; readonly entries: readonly Entry[] } | undefined;

  constructor(file: string, cipher: Cipher, now: Clock = systemClock) {
    this.#file = new PrivateRecordFile(file, {
      maxBytes: MAX_FILE_BYTES,
      holdsSecrets: true,
      fail: (problem, cause) => new LocalConnectorCredentialStoreError('file_refused', cause ?? problem),
    });
    this.#path = file;
    this.#cipher = cipher;
    this.#now = now;
  }

  get(scope: CredentialScope, serverId: string): Promise<LocalConnectorCredential | null> {
    // Reads queue as well, so a get called after a set sees its result.
    return this.#queue.run(async () => {
      const entries = await this.#load();
      return entries.find((entry) => isOf(entry, scope) && entry.serverId === serverId)?.credential ?? null;
    });
  }

  async set(scope: CredentialScope, serverId: string, typed: LocalConnectorCredential): Promise<void> {
    // Checked before queueing, so bad input fails without touching the file.
    const { data: credential } = CredentialSchema.safeParse(typed);
    if (!credential || !isUuid(serverId)) throw new LocalConnectorCredentialStoreError('invalid_credential');
    await this.#queue.run(async () => {
      // Leaving out the old entry makes set a replacement and keeps one login per member,
      // organization and connector.
      const others = (await this.#load()).filter(
        (entry) => !isOf(entry, scope) || entry.serverId !== serverId,
      );
      // The entry being replaced is not counted. With 256 stored, updating one leaves 255 others
      // and passes, while adding a new one finds 256 and fails.
      if (others.length >= MAX_ENTRIES) throw new LocalConnectorCredentialStoreError('store_full');
      const { userId, organizationId } = scope;
      await this.#save([
        ...others,
        { userId, organizationId, serverId, credential, updatedAt: timestamp(this.#now) },
      ]);
    });
  }

  async delete(scope: CredentialScope, serverId: string): Promise<void> {
    await this.#queue.run(() => this.#remove((entry) => isOf(entry, scope) && entry.serverId === serverId));
  }

  /** Removes the scope's logins for all other connectors, and returns the ids of those. */
  retain(scope: CredentialScope, serverIds: ReadonlySet<string>): Promise<string[]> {
    return this.#queue.run(() =>
      this.#remove((entry) => isOf(entry, scope) && !serverIds.has(entry.serverId)),
    );
  }

  /** A file that cannot be edited is removed whole: the login of someone who signed out must not stay behind. */
  async purgeAccount(userId: string): Promise<void> {
    // The fallback runs inside the same queued task, so no other operation can come between the
    // failure and the removal. It takes the logins of other members with it.
    await this.#queue.run(() =>
      this.#remove((entry) => entry.userId === userId).catch(() => this.#file.clear()),
    );
  }

  async #remove(matches: (entry: Entry) => boolean): Promise<string[]> {
    const entries = await this.#load();
    const removed = entries.filter(matches).map(({ serverId }) => serverId);
    // When nothing matches, the file is not rewritten. When nothing is left, the save removes it.
    if (removed.length > 0) await this.#save(entries.filter((entry) => !matches(entry)));
    return removed;
  }

  /** Every call of a connector comes here, and reading the file anew takes longer than a call on the local network. */
  async #load(): Promise<readonly Entry[]> {
    // Taken before the read: if the file changes in between, the stored version is the older one
    // and the next call reads again. A missing file gives undefined instead of an error.
    const facts = lstatSync(this.#path, { bigint: true, throwIfNoEntry: false });
    // Mode and link count are included so that a change to them also leads to a new read, where
    // PrivateRecordFile can refuse the file. The bigint form keeps the change time in nanoseconds.
    const version = [facts?.ino, facts?.ctimeNs, facts?.size, facts?.mode, facts?.nlink].join();
    if (this.#lastRead?.version === version) return this.#lastRead.entries;
    const bytes = await this.#file.read();
    if (bytes === null) return [];
    // A failure here does not tell a locked storage from a changed key, so the trial encryption
    // below decides. If that fails too, its error keeps set from overwriting a file that may still
    // be good.
    const text = await this.#cipher.decrypt(bytes).catch(() => null);
    if (text === null) {
      // If the storage works, the file is of another key and as good as empty. It is asked again each time.
      await this.#encrypt('key-check');
      return [];
    }
    // Decrypted content that does not fit the envelope counts as no entries.
    const entries = EnvelopeSchema.safeParse(parseJson(text)).data?.entries ?? [];
    this.#lastRead = { version, entries };
    return entries;
  }

  async #save(entries: readonly Entry[]): Promise<void> {
    // Dropped before the write, so that even a failed write leads to a fresh read.
    this.#lastRead = undefined;
    if (entries.length === 0) return this.#file.clear();
    // Parsing throws before anything is written if the entries break the schema.
    const envelope = EnvelopeSchema.parse({ schemaVersion: 1, entries });
    await this.#file.write(await this.#encrypt(JSON.stringify(envelope)));
  }

  #encrypt(text: string): Promise<Uint8Array> {
    return this.#cipher.encrypt(text).catch((error: unknown) => {
      throw new LocalConnectorCredentialStoreError('encryption_unavailable', error);
    });
  }
}
