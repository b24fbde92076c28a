import { rm } from 'node:fs/promises';
import path from 'node:path';
import { fieldsOf } from '../../contracts/values/records.ts';
import { replacePrivateFile } from '../private-file.ts';
import { readSteadyFile } from '../steady-file.ts';

const NAME = 'installed.json';
const SCHEMA_VERSION = 1;
const MAX_RECORD_BYTES = 4096;

export interface Installation {
  readonly identity: string;
  /** The last check has passed. */
  readonly checked: boolean;
}

/** Remembers that a file was verified, so that a start need not hash it again. */
export class InstallRecord {
  readonly #file: string;
  readonly #sha256: string;
  readonly #checkedKey: string;

  constructor(folder: string, sha256: string, checkedKey: string) {
    this.#file = path.join(folder, NAME);
    this.#sha256 = sha256;
    this.#checkedKey = checkedKey;
  }

  /** Null for a record that is missing, damaged or of other bytes. */
  async read(): Promise<Installation | null> {
    const record = await readSteadyFile(this.#file, MAX_RECORD_BYTES)
      .then((bytes) => fieldsOf(JSON.parse(String(bytes))))
      .catch(() => null);
    if (record?.['schemaVersion'] !== SCHEMA_VERSION || record['sha256'] !== this.#sha256) return null;
    const { identity, [this.#checkedKey]: checked } = record;
    return typeof identity === 'string' && typeof checked === 'boolean' ? { identity, checked } : null;
  }

  write({ identity, checked }: Installation): Promise<void> {
    const record = {
      schemaVersion: SCHEMA_VERSION,
      sha256: this.#sha256,
      identity,
      [this.#checkedKey]: checked,
    };
    return replacePrivateFile(this.#file, JSON.stringify(record), { temporaryName: `${NAME}.tmp` });
  }

  remove(): Promise<void> {
    return rm(this.#file, { force: true });
  }
}
