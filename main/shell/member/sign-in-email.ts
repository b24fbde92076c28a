/*
 * Stores one email address as JSON bytes in a file handed in by the caller. Reads and writes go
 * through one queue, so a load sees the saves queued before it. The address is checked both before
 * writing and after reading.
 */
import { hasExactKeys, isPlainRecord } from '../../contracts/values/records.ts';
import { trimmedEmail } from '../../contracts/values/email.ts';
import { parseJson } from '../../contracts/values/json.ts';
import { SerialQueue } from '../../support/serial-queue.ts';

const MAX_BYTES = 2048;

/** The owner-only file that keeps the address. */
interface PrivateBytesFile {
  read(): Promise<Uint8Array | null>;
  write(bytes: Uint8Array): Promise<void>;
}

/** The address that the sign-in screen offers again. */
export class FileAuthEmailPreferenceStore {
  readonly #file: PrivateBytesFile;
  readonly #queue = new SerialQueue();

  constructor(file: PrivateBytesFile) {
    this.#file = file;
  }

  load(): Promise<string | null> {
    return this.#queue.run(async () => {
      const bytes = await this.#file.read();
      return bytes === null ? null : parsePreferenceFile(bytes);
    });
  }

  async save(address: string): Promise<void> {
    const email = trimmedEmail(address);
    // Rejects before the queue is touched, so the stored address stays as it was.
    if (email === null) throw new Error('Invalid email preference');
    const bytes = new TextEncoder().encode(JSON.stringify({ schemaVersion: 1, email }));
    await this.#queue.run(() => this.#file.write(bytes));
  }

  flush(): Promise<void> {
    return this.#queue.idle();
  }
}

function parsePreferenceFile(bytes: Uint8Array): string {
  // An oversized file is not even decoded: it counts as null and ends in the error below.
  const value = bytes.byteLength <= MAX_BYTES ? parseJson(new TextDecoder().decode(bytes)) : null;
  if (
    isPlainRecord(value) &&
    hasExactKeys(value, ['email', 'schemaVersion']) &&
    value['schemaVersion'] === 1
  ) {
    // The file may have been changed by hand, so its address passes the same check as a typed one.
    const email = trimmedEmail(value['email']);
    if (email !== null) return email;
  }
  throw new Error('Invalid email preference file');
}
