import { createCipheriv, createDecipheriv, hkdfSync, randomBytes } from 'node:crypto';
import { constants, link, open, rm, writeFile } from 'node:fs/promises';
import process from 'node:process';
import { ignoreMissing } from '../../main/support/missing-file.ts';
import { ignoreTaken } from '../../main/support/new-file.ts';
import type { SecretsPort } from '../ports.ts';

const FORMAT = 1;
const KEY_BYTES = 32;
const NONCE_BYTES = 12;
const TAG_BYTES = 16;
const HEAD_BYTES = 1 + NONCE_BYTES;

interface SecretsOptions {
  /** Outside the data folder, so that a copy of that folder opens nothing. Read at the first use. */
  readonly keyFile: () => string;
  /** Secrets of one name cannot be read under another. */
  readonly name: () => string;
  readonly allowed: boolean;
}

/**
 * Authenticated encryption with a random key in an owner-only file. That guards less than a system keychain does: every
 * program that runs as this user can read the key. Packaged builds for other systems therefore refuse it.
 */
export class FileKeySecrets implements SecretsPort {
  readonly #options: SecretsOptions;
  #key: Promise<Buffer> | null = null;

  constructor(options: SecretsOptions) {
    this.#options = options;
  }

  async available(): Promise<boolean> {
    if (!this.#options.allowed) return false;
    await this.#readKey();
    return true;
  }

  async encrypt(text: string): Promise<Uint8Array> {
    const nonce = randomBytes(NONCE_BYTES);
    const cipher = createCipheriv('aes-256-gcm', await this.#readKey(), nonce);
    const body = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
    return Buffer.concat([Uint8Array.of(FORMAT), nonce, body, cipher.getAuthTag()]);
  }

  async decrypt(bytes: Uint8Array): Promise<string> {
    if (bytes.length < HEAD_BYTES + TAG_BYTES || bytes[0] !== FORMAT) {
      throw new Error('These bytes were not made by this secret store.');
    }
    const end = bytes.length - TAG_BYTES;
    const decipher = createDecipheriv('aes-256-gcm', await this.#readKey(), bytes.subarray(1, HEAD_BYTES));
    decipher.setAuthTag(bytes.subarray(end));
    const body = decipher.update(bytes.subarray(HEAD_BYTES, end));
    return Buffer.concat([body, decipher.final()]).toString('utf8');
  }

  #readKey(): Promise<Buffer> {
    if (!this.#options.allowed) return Promise.reject(new Error('This build has no secret store.'));
    this.#key ??= readOrMakeKey(this.#options.keyFile())
      .then((key) => Buffer.from(hkdfSync('sha256', key, '', this.#options.name(), KEY_BYTES)))
      .catch((error: unknown) => {
        this.#key = null;
        throw error;
      });
    return this.#key;
  }
}

async function readOrMakeKey(file: string): Promise<Buffer> {
  try {
    return await readKey(file);
  } catch (error) {
    ignoreMissing(error);
  }
  // A whole file under its final name in one step: two first starts at once agree on one key.
  const draft = `${file}.${randomBytes(8).toString('hex')}`;
  try {
    await writeFile(draft, randomBytes(KEY_BYTES), { flag: 'wx', mode: 0o600, flush: true });
    await link(draft, file).catch(ignoreTaken);
  } finally {
    await rm(draft, { force: true });
  }
  return readKey(file);
}

async function readKey(file: string): Promise<Buffer> {
  const handle = await open(file, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0));
  try {
    const facts = await handle.stat();
    const foreign = process.getuid !== undefined && facts.uid !== process.getuid();
    if (!facts.isFile() || foreign || (facts.mode & 0o077) !== 0 || facts.size !== KEY_BYTES) {
      throw new Error(
        `The key file ${file} is damaged or open to others. Set its mode to 0600 or remove it.`,
      );
    }
    return await handle.readFile();
  } finally {
    await handle.close();
  }
}
