/*
 * Reads the parts of an Office file from its ZIP bytes without trusting what the archive says of
 * itself. Opening checks the end record and the whole central directory, and keeps the entries
 * under lower-case names. A part is located, inflated and compared with its entry only when its
 * text is asked for. Structural failures come out as one invalidPackage error with the cause
 * attached, while exceeded reading limits give tooLarge.
 */
import { crc32 } from 'node:zlib';
import {
  CENTRAL_ENTRY,
  type CentralEntry,
  DEFLATE_METHOD,
  ENCRYPTED_FLAG,
  END_RECORD,
  inflateEntry,
  isSafeEntryName,
  MAX_ZIP_COMMENT_BYTES,
  readCentralEntry,
  readLocalHeader,
  STORE_METHOD,
} from '../../support/zip.ts';
import { invalidPackage, tooLarge } from './error.ts';

const MEBIBYTE = 1024 * 1024;
const MAX_ENTRIES = 10_000;
const MAX_CENTRAL_DIRECTORY_BYTES = 8 * MEBIBYTE;
export const MAX_PART_BYTES = 64 * MEBIBYTE;
const MAX_TOTAL_INFLATED_BYTES = 192 * MEBIBYTE;

/** The ZIP archive of an Office file. Any doubt about its structure refuses the whole file. Names ignore case. */
export class OfficePackage {
  readonly #bytes: Buffer;
  readonly #entries: ReadonlyMap<string, CentralEntry>;
  #inflatedBytes = 0;

  private constructor(bytes: Buffer) {
    this.#bytes = bytes;
    this.#entries = orInvalid(() => readDirectory(bytes));
  }

  /** Decompresses nothing. */
  static open(bytes: Uint8Array): OfficePackage {
    // This is a view of the caller's memory, not a copy, so the bytes must stay unchanged as long
    // as the package is in use.
    return new OfficePackage(Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength));
  }

  has(name: string | undefined): name is string {
    return name !== undefined && this.#entries.has(name.toLowerCase());
  }

  /**
   * The size is what the directory declares; only reading the part proves it.
   */
  size(name: string): number | undefined {
    return this.#entries.get(name.toLowerCase())?.size;
  }

  /** Every read counts against the package's total, a second read of the same part too. */
  text(name: string): string {
    const entry = this.#entries.get(name.toLowerCase());
    if (!entry) throw invalidPackage();
    // The declared size is tested before anything is inflated. Three parts of 64 MiB use up the
    // total of 192 MiB, and a fourth that is not empty is refused.
    if (entry.size > MAX_PART_BYTES || this.#inflatedBytes + entry.size > MAX_TOTAL_INFLATED_BYTES)
      throw tooLarge();
    // Counted before the read, so a part that turns out to be damaged uses up the budget too.
    this.#inflatedBytes += entry.size;
    return orInvalid(() => decodePart(readPart(this.#bytes, entry)));
  }
}

/** Also covers what Node.js throws: a read beyond the bytes, a broken stream, an invalid encoding. */
function orInvalid<Value>(read: () => Value): Value {
  try {
    return read();
  } catch (error) {
    throw invalidPackage(error);
  }
}

function check(holds: unknown, what: string): asserts holds {
  if (!holds) throw new Error(`Invalid ${what}`);
}

function readDirectory(bytes: Buffer): ReadonlyMap<string, CentralEntry> {
  // The last signature counts, whatever follows its record.
  const last = bytes.length - END_RECORD.bytes;
  let end = last;
  // Walks back from the last place where the record fits, over at most the longest comment. In a
  // file too short for that, the read itself throws and the file is refused.
  while (bytes.readUInt32LE(end) !== END_RECORD.signature)
    check(last - --end <= MAX_ZIP_COMMENT_BYTES, 'end record');
  const count = bytes.readUInt16LE(end + 10);
  const size = bytes.readUInt32LE(end + 12);
  const start = bytes.readUInt32LE(end + 16);
  check(bytes.readUInt32LE(end + 4) === 0 && bytes.readUInt16LE(end + 8) === count, 'disk');
  // The directory must end exactly where the end record starts, with no gap between them.
  check(
    count >= 1 && count <= MAX_ENTRIES && size <= MAX_CENTRAL_DIRECTORY_BYTES && start + size === end,
    'directory',
  );

  const entries = new Map<string, CentralEntry>();
  const names = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true });
  let at = start;
  // Each pass adds a new name or throws, so the loop ends; a name repeated in other letter case is
  // refused below.
  while (entries.size < count) {
    const entry = at + CENTRAL_ENTRY.bytes <= end && readCentralEntry(bytes, at);
    check(
      entry && entry.end <= end && entry.localHeaderOffset < start && entry.disk === 0 && !entry.isZip64,
      'entry',
    );
    check(!(entry.flags & ENCRYPTED_FLAG) && [STORE_METHOD, DEFLATE_METHOD].includes(entry.method), 'method');
    const name = names.decode(bytes.subarray(entry.nameStart, entry.nameEnd));
    check(isSafeEntryName(name) && !entries.has(name.toLowerCase()), 'name');
    entries.set(name.toLowerCase(), entry);
    at = entry.end;
  }
  check(at === end, 'directory end');
  return entries;
}

function readPart(bytes: Buffer, entry: CentralEntry): Buffer {
  const header = readLocalHeader(bytes, entry.localHeaderOffset);
  check(
    header?.method === entry.method && header.dataStart + entry.compressedSize <= bytes.length,
    'local header',
  );
  const stored = bytes.subarray(header.dataStart, header.dataStart + entry.compressedSize);
  const content = entry.method === STORE_METHOD ? stored : inflateEntry(stored, entry.size);
  check(content.length === entry.size && crc32(content) === entry.crc32, 'content');
  return content;
}

function decodePart(content: Buffer): string {
  // The mark is read big-endian: the bytes FF FE give 0xfffe and mean little-endian text. Without
  // a mark the part is taken as UTF-8.
  const mark = content.length >= 2 ? content.readUInt16BE(0) : 0;
  const encoding = mark === 0xfffe ? 'utf-16le' : mark === 0xfeff ? 'utf-16be' : 'utf-8';
  return new TextDecoder(encoding, { fatal: true }).decode(content).replace(/^\uFEFF/, '');
}
