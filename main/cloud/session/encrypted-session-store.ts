/*
 * Keeps one auth session as encrypted bytes in a private file, with the parsed record cached in
 * memory. `load`, `save` and `clear` go through one queue because they share that cache. Saving
 * turns the parsed record into JSON, encrypts it, checks the size and writes it; loading checks
 * the file, then reads, decrypts and parses it. File and cipher failures leave as
 * `DesktopAuthSessionStoreError`, and a remembered cipher failure stops later cipher calls, while
 * clearing the file needs no cipher.
 */
import { lstat, readFile } from 'node:fs/promises';
import path from 'node:path';
import type { SecretsPort } from '../../../platform/ports.ts';
import { isDiskFull } from '../../support/disk-full.ts';
import { isMissing } from '../../support/missing-file.ts';
import type { PrivateRecordFile } from '../../support/private-record.ts';
import { parseSecretJson } from '../../support/secret-json.ts';
import { SerialQueue } from '../../support/serial-queue.ts';
import { MAX_PRIVATE_FILE_BYTES, privateSessionFile } from '../private-session-file.ts';
import { parseDesktopAuthSession, type AuthSessionStore, type DesktopAuthSession } from './session-record.ts';

type SessionStoreProblem =
  | 'unsafe_session_file'
  | 'invalid_session_file'
  | 'session_read_failed'
  | 'session_decryption_failed'
  | 'session_encryption_failed'
  | 'invalid_encrypted_session'
  | 'session_write_failed'
  | 'session_clear_failed'
  | 'encryption_unavailable';

export class DesktopAuthSessionStoreError extends Error {
  override readonly name = 'DesktopAuthSessionStoreError';
  readonly code: SessionStoreProblem;

  constructor(code: SessionStoreProblem, cause?: unknown) {
    super(code, { cause });
    this.code = code;
  }
}

/**
 * The member's session in one private file, encrypted by the system's own secret store and never written without. A file
 * that holds no readable session counts as empty: the member signs in again, and that replaces it.
 */
export class SafeStorageAuthSessionStore implements AuthSessionStore {
  readonly #path: string;
  readonly #file: PrivateRecordFile;
  readonly #cipher: SecretsPort;
  readonly #onUnreadable: (error: unknown) => void;
  readonly #queue = new SerialQueue();
  /** What the file holds; undefined while that is not known. */
  #known: DesktopAuthSession | null | undefined;
  /** Final: asking the system again and again would ask the member again and again. */
  #cipherFailure: DesktopAuthSessionStoreError | null = null;

  constructor(file: string, cipher: SecretsPort, onUnreadable: (error: unknown) => void = () => undefined) {
    // `path.resolve` also removes `..` and trailing separators, so `/data/../session` resolves to
    // `/session`, differs and is refused, as is a relative path.
    if (file === '' || path.resolve(file) !== file) {
      throw new TypeError('Desktop auth session path must be absolute and normalized.');
    }
    this.#path = file;
    this.#file = privateSessionFile(file);
    this.#cipher = cipher;
    this.#onUnreadable = onUnreadable;
  }

  load(): Promise<DesktopAuthSession | null> {
    return this.#queue.run(async () => {
      // Null is a known empty store and is not read again; a read that throws leaves `undefined`,
      // so the next load tries anew.
      if (this.#known === undefined) this.#known = await this.#read();
      return this.#known;
    });
  }

  async save(session: DesktopAuthSession): Promise<void> {
    const record = parseDesktopAuthSession(session);
    const text = JSON.stringify(record);
    await this.#queue.run(async () => {
      if (this.#known && JSON.stringify(this.#known) === text) return;
      // Forgotten before the write, because a failed write leaves the file's content uncertain;
      // the next load must then read it instead of returning the old record.
      this.#known = undefined;
      await this.#write(text);
      this.#known = record;
    });
  }

  clear(): Promise<void> {
    return this.#queue.run(async () => {
      this.#known = undefined;
      try {
        await this.#file.clear();
      } catch (error) {
        throw new DesktopAuthSessionStoreError('session_clear_failed', error);
      }
      this.#known = null;
    });
  }

  async #read(): Promise<DesktopAuthSession | null> {
    const bytes = await this.#readBytes();
    if (bytes === null) return null;
    const text = await this.#withCipher('session_decryption_failed', () => this.#decrypt(bytes));
    try {
      return text === null ? null : parseDesktopAuthSession(parseSecretJson(text));
    } catch (error) {
      this.#onUnreadable(error);
      return null;
    }
  }

  /** Null for what was encrypted with a key that is gone, as after a reset of the user's password. */
  async #decrypt(bytes: Uint8Array): Promise<string | null> {
    try {
      return await this.#cipher.decrypt(bytes);
    } catch (error) {
      // A trial encryption tells a lost key from a cipher that does not work at all. If it
      // succeeds, only these bytes are unreadable and they count as empty; if not, the first error
      // goes on to `#attempt`.
      const canEncrypt = await this.#cipher.encrypt('{}').catch(() => null);
      if (!canEncrypt) throw error;
      this.#onUnreadable(error);
      return null;
    }
  }

  async #readBytes(): Promise<Uint8Array | null> {
    try {
      // `lstat` does not follow a symbolic link, so a link at this path fails `isFile` and is
      // refused like a directory.
      const facts = await lstat(this.#path);
      if (!facts.isFile()) throw new DesktopAuthSessionStoreError('unsafe_session_file');
      return facts.size < 1 || facts.size > MAX_PRIVATE_FILE_BYTES ? null : await readFile(this.#path);
    } catch (error) {
      // Also covers a file removed between `lstat` and `readFile`.
      if (isMissing(error)) return null;
      throw error instanceof DesktopAuthSessionStoreError
        ? error
        : new DesktopAuthSessionStoreError('session_read_failed', error);
    }
  }

  async #write(text: string): Promise<void> {
    const bytes = await this.#withCipher('session_encryption_failed', () => this.#cipher.encrypt(text));
    // The bounds match those of `#readBytes`: a file outside them would be taken for empty at the
    // next read, and the session would vanish without an error.
    if (bytes.byteLength < 1 || bytes.byteLength > MAX_PRIVATE_FILE_BYTES) {
      throw new DesktopAuthSessionStoreError('invalid_encrypted_session');
    }
    try {
      await this.#file.write(bytes);
    } catch (error) {
      const unsafe = error instanceof Error && error.message === 'unsafe_session_file';
      throw new DesktopAuthSessionStoreError(unsafe ? 'unsafe_session_file' : 'session_write_failed', error);
    }
  }

  async #withCipher<Result>(problem: SessionStoreProblem, act: () => Promise<Result>): Promise<Result> {
    if (this.#cipherFailure) throw this.#cipherFailure;
    const available = await this.#attempt('encryption_unavailable', () => this.#cipher.available());
    if (!available) throw this.#remember('encryption_unavailable');
    return this.#attempt(problem, act);
  }

  /**
   * Remembers what `act` throws, except a full disk. That leaves as `session_write_failed`, so a
   * later call may try the cipher again, and the fallback store, which does not count this code as
   * a cipher problem, does not move to memory.
   */
  async #attempt<Result>(problem: SessionStoreProblem, act: () => Promise<Result>): Promise<Result> {
    try {
      return await act();
    } catch (error) {
      // A first sign-in may have to make the key, which a full disk prevents only for now.
      if (isDiskFull(error)) throw new DesktopAuthSessionStoreError('session_write_failed', error);
      throw this.#remember(problem, error);
    }
  }

  #remember(problem: SessionStoreProblem, cause?: unknown): DesktopAuthSessionStoreError {
    this.#cipherFailure = new DesktopAuthSessionStoreError(problem, cause);
    return this.#cipherFailure;
  }
}
