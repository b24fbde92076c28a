import { crc32, createInflateRaw } from 'node:zlib';
import {
  CENTRAL_ENTRY,
  DEFLATE_METHOD,
  ENCRYPTED_FLAG,
  END_RECORD,
  findEndRecord,
  inflateEntry,
  isSafeEntryName,
  LOCAL_HEADER,
  MAX_ZIP_COMMENT_BYTES,
  readCentralEntry,
  readLocalHeader,
  STORE_METHOD,
  type CentralEntry,
} from '../../../support/zip.ts';
import { decodeUtf8, type ReadableFile } from '../source.ts';

const MAX_CENTRAL_DIRECTORY_BYTES = 4 * 1024 * 1024;
const MAX_ARCHIVE_ENTRIES = 2048;
const MAX_COMPRESSED_ENTRY_BYTES = 16 * 1024 * 1024;

export class BoundedZipReaderError extends Error {
  override readonly name = 'BoundedZipReaderError';

  constructor(options?: ErrorOptions) {
    super('The archive is not a supported bounded ZIP document.', options);
  }
}

/** Reads single entries of an untrusted archive, and nothing that the limits have not cleared first. */
export class BoundedZipReader {
  readonly #file: ReadableFile;
  readonly #entries: ReadonlyMap<string, CentralEntry>;

  private constructor(file: ReadableFile, entries: ReadonlyMap<string, CentralEntry>) {
    this.#file = file;
    this.#entries = entries;
  }

  static async open(file: ReadableFile): Promise<BoundedZipReader> {
    const tailStart = Math.max(0, file.size - END_RECORD.bytes - MAX_ZIP_COMMENT_BYTES);
    const end = findEndRecord(await readExactly(file, tailStart, file.size - tailStart));
    check(end && !end.isZip64 && !end.isMultiDisk && end.count >= 1 && end.count <= MAX_ARCHIVE_ENTRIES);
    const { directoryOffset, directorySize } = end;
    check(
      directorySize <= MAX_CENTRAL_DIRECTORY_BYTES && directoryOffset + directorySize === tailStart + end.at,
    );
    const directory = await readExactly(file, directoryOffset, directorySize);

    const entries = new Map<string, CentralEntry>();
    let at = 0;
    while (entries.size < end.count) {
      const entry = at + CENTRAL_ENTRY.bytes <= directorySize && readCentralEntry(directory, at);
      check(entry && entry.end <= directorySize && entry.localHeaderOffset < directoryOffset);
      check(entry.disk === 0 && !entry.isZip64 && !(entry.flags & ENCRYPTED_FLAG));
      check(entry.method === STORE_METHOD || entry.method === DEFLATE_METHOD);
      const name = decodeUtf8(directory.subarray(entry.nameStart, entry.nameEnd));
      check(name !== null && isSafeEntryName(name) && !entries.has(name));
      entries.set(name, entry);
      at = entry.end;
    }
    check(at === directorySize);
    return new BoundedZipReader(file, entries);
  }

  has(name: string): boolean {
    return this.#entries.has(name);
  }

  /** "sheet9" comes before "sheet10". */
  list(prefix: string): string[] {
    const { compare } = new Intl.Collator('en', { numeric: true, sensitivity: 'base' });
    return [...this.#entries.keys()].filter((name) => name.startsWith(prefix)).sort(compare);
  }

  isLarger(name: string, maxBytes: number): boolean {
    return (this.#entries.get(name)?.size ?? 0) > maxBytes;
  }

  async read(name: string, maxBytes: number): Promise<Buffer> {
    const entry = this.#entries.get(name);
    check(entry && entry.size <= maxBytes && entry.compressedSize <= MAX_COMPRESSED_ENTRY_BYTES);
    const stored = await this.#readStored(name, entry);
    const content = entry.method === STORE_METHOD ? stored : inflate(stored, entry.size);
    check(content.length === entry.size && crc32(content) === entry.crc32);
    return content;
  }

  /** The beginning of an entry. Only the whole of it could be held against its checksum. */
  async readHead(name: string, maxBytes: number): Promise<Buffer> {
    const entry = this.#entries.get(name);
    check(entry);
    const stored = await this.#readStored(name, entry);
    if (entry.method === STORE_METHOD) return stored.subarray(0, maxBytes);
    const inflater = createInflateRaw();
    inflater.end(stored);
    const pieces: Buffer[] = [];
    let size = 0;
    try {
      for await (const piece of inflater) {
        pieces.push(piece);
        size += piece.length;
        if (size >= maxBytes) break;
      }
    } catch (cause) {
      throw new BoundedZipReaderError({ cause });
    }
    return Buffer.concat(pieces).subarray(0, maxBytes);
  }

  async #readStored(name: string, entry: CentralEntry): Promise<Buffer> {
    const read = (at: number, length: number) =>
      readExactly(this.#file, entry.localHeaderOffset + at, length);
    const header = readLocalHeader(await read(0, LOCAL_HEADER.bytes), 0);
    check(header?.flags === entry.flags && header.method === entry.method);
    check(decodeUtf8(await read(header.nameStart, header.nameEnd - header.nameStart)) === name);
    return read(header.dataStart, entry.compressedSize);
  }
}

function check(holds: unknown): asserts holds {
  if (!holds) throw new BoundedZipReaderError();
}

async function readExactly(file: ReadableFile, position: number, length: number): Promise<Buffer> {
  check(position + length <= file.size);
  return Buffer.from((await file.read(position, length)).buffer);
}

function inflate(data: Buffer, size: number): Buffer {
  try {
    return inflateEntry(data, size);
  } catch (cause) {
    throw new BoundedZipReaderError({ cause });
  }
}
