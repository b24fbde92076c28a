/*
 * Puts a memory copy behind the encrypted store and moves the session of an unencrypted legacy
 * file over before a load or save is served. The store's operations go through one queue, and
 * `#memory` decides their path: while it is `undefined` the encrypted store is asked, and a cipher
 * failure there puts the session, or null, in memory. `clear` resets it, so the next save tries
 * the encrypted store again. A separate wrapper around a session store reports the account and
 * organization found by the first load.
 */
import { hasExactKeys, isPlainRecord } from '../../contracts/values/records.ts';
import type { PrivateRecordFile } from '../../support/private-record.ts';
import { parseSecretJson } from '../../support/secret-json.ts';
import { SerialQueue } from '../../support/serial-queue.ts';
import { privateSessionFile } from '../private-session-file.ts';
import { DesktopAuthSessionStoreError } from './encrypted-session-store.ts';
import { parseDesktopAuthSession, type AuthSessionStore, type DesktopAuthSession } from './session-record.ts';

/**
 * Other codes, such as `session_write_failed`, are rethrown by `#holdInMemory`, so a full disk
 * reaches the caller instead of turning the session into a memory-only one.
 */
const CIPHER_PROBLEMS: readonly string[] = [
  'encryption_unavailable',
  'session_encryption_failed',
  'session_decryption_failed',
];

/**
 * Keeps a member signed in for the rest of the process when the system's secret store fails: the session then lives in
 * memory. It also takes over, once, the unencrypted file of earlier versions.
 */
export class FallbackAuthSessionStore implements AuthSessionStore {
  readonly #encrypted: AuthSessionStore;
  readonly #legacyFile: PrivateRecordFile;
  readonly #queue = new SerialQueue();
  #takenOver = false;
  /** Undefined while the encrypted store serves. */
  #memory: DesktopAuthSession | null | undefined;

  constructor(encrypted: AuthSessionStore, legacyFile: string) {
    this.#encrypted = encrypted;
    this.#legacyFile = privateSessionFile(legacyFile);
  }

  load(): Promise<DesktopAuthSession | null> {
    return this.#queue.run(async () => {
      await this.#takeOver();
      if (this.#memory !== undefined) return this.#memory;
      try {
        return await this.#encrypted.load();
      } catch (error) {
        // Null, not `undefined`: later loads answer from memory that nobody is signed in, without
        // asking the failed store again.
        this.#holdInMemory(error, null);
        return null;
      }
    });
  }

  async save(session: DesktopAuthSession): Promise<void> {
    const record = parseDesktopAuthSession(session);
    await this.#queue.run(async () => {
      await this.#takeOver();
      await this.#store(record);
      // What the secret store still holds is older, and would come back at the next start.
      if (this.#memory !== undefined) await this.#encrypted.clear();
    });
  }

  clear(): Promise<void> {
    return this.#queue.run(async () => {
      this.#memory = undefined;
      try {
        // The legacy file is removed even when this fails, or its session could be taken over by
        // the next load; this error is still thrown afterwards, unless the legacy file's own
        // clearing throws.
        await this.#encrypted.clear();
      } finally {
        await this.#legacyFile.clear();
        this.#takenOver = true;
      }
    });
  }

  async #store(record: DesktopAuthSession): Promise<void> {
    if (this.#memory !== undefined) {
      this.#memory = record;
      return;
    }
    try {
      await this.#encrypted.save(record);
    } catch (error) {
      this.#holdInMemory(error, record);
    }
  }

  #holdInMemory(error: unknown, session: DesktopAuthSession | null): void {
    if (!(error instanceof DesktopAuthSessionStoreError) || !CIPHER_PROBLEMS.includes(error.code))
      throw error;
    this.#memory = session;
  }

  async #takeOver(): Promise<void> {
    if (this.#takenOver) return;
    const bytes = await this.#legacyFile.read();
    if (bytes !== null) {
      const session = parseLegacyFile(bytes);
      // Stored before the file is removed: if storing throws, the file stays and `#takenOver`
      // stays false, so the next load or save tries again.
      if (session) await this.#store(session);
      await this.#legacyFile.clear();
    }
    this.#takenOver = true;
  }
}

function parseLegacyFile(bytes: Uint8Array): DesktopAuthSession | null {
  try {
    // `fatal` makes malformed UTF-8 throw instead of turning into replacement characters.
    const value = parseSecretJson(new TextDecoder('utf-8', { fatal: true }).decode(bytes));
    if (
      isPlainRecord(value) &&
      hasExactKeys(value, ['consentVersion', 'schemaVersion', 'session', 'storage']) &&
      value['schemaVersion'] === 1 &&
      value['storage'] === 'unencrypted_file' &&
      value['consentVersion'] === 1
    ) {
      // A null session is a valid file with nobody signed in, so it is not an error.
      return value['session'] === null ? null : parseDesktopAuthSession(value['session']);
    }
    throw new TypeError('The legacy session file has another form.');
  } catch (error) {
    throw new DesktopAuthSessionStoreError('invalid_session_file', error);
  }
}

export interface StoredSessionScope {
  readonly accountId: string;
  readonly organizationId: string;
}

/** Reports once, at the first load, whose data the stored session will need, or null when nobody's. */
export function reportStoredSessionScope(
  store: AuthSessionStore,
  report?: (scope: StoredSessionScope | null) => void,
): AuthSessionStore {
  let reported = false;
  const reportOnce = (session: DesktopAuthSession | null) => {
    if (reported) return;
    reported = true;
    const organizationId = session?.selectedOrganizationId;
    report?.(session && organizationId ? { accountId: session.userId, organizationId } : null);
  };
  return {
    async load() {
      let session: DesktopAuthSession | null;
      try {
        session = await store.load();
      } catch (error) {
        // A failed load counts as the first one: null is reported, and a later load that succeeds
        // reports nothing more.
        reportOnce(null);
        throw error;
      }
      reportOnce(session);
      return session;
    },
    save: (session) => store.save(session),
    clear: () => store.clear(),
  };
}
