import { closeSync, fstatSync, openSync, readSync } from 'node:fs';

const HEADER = 'SQLite format 3\0';
const HEADER_BYTES = 100;
const SMALLEST_PAGE = 512;
const LARGEST_PAGE = 65_536;
const UTF8 = 1;
/** By the first byte of a page. Pages that belong to no tree begin with a page number, so with a smaller one. */
const KINDS: ReadonlyMap<number, Pick<TreePage, 'holds'> & { readonly isLeaf: boolean }> = new Map([
  [2, { holds: 'index', isLeaf: false }],
  [5, { holds: 'table', isLeaf: false }],
  [10, { holds: 'index', isLeaf: true }],
  [13, { holds: 'table', isLeaf: true }],
]);

export type StoredValue = string | number | null;

export interface StoredRecord {
  /** Null in an index and in a table without row ids. */
  readonly rowId: number | null;
  readonly values: readonly StoredValue[];
}

export interface TreePage {
  /** A table without row ids is stored like an index. */
  readonly holds: 'index' | 'table';
  readonly children: readonly number[];
  /** Leaves out what cannot be read whole. */
  readonly records: () => readonly StoredRecord[];
}

/** The pages of a database file, read one by one, whatever the others look like. */
export class DatabasePages {
  readonly count: number;
  readonly #file: number;
  readonly #size: number;
  /** Without what an extension may reserve at the end of each page. */
  readonly #usable: number;

  private constructor(file: number, size: number, reserved: number) {
    this.#file = file;
    this.#size = size;
    this.#usable = size - reserved;
    this.count = Math.floor(fstatSync(file).size / size);
  }

  /** Null when the first page does not tell how to read the others. */
  static open(path: string): DatabasePages | null {
    const file = openSync(path, 'r');
    const header = Buffer.alloc(HEADER_BYTES);
    readSync(file, header, 0, HEADER_BYTES, 0);
    const size = header.readUInt16BE(16) === 1 ? LARGEST_PAGE : header.readUInt16BE(16);
    if (
      header.toString('latin1', 0, 16) === HEADER &&
      size >= SMALLEST_PAGE &&
      header.readUInt32BE(56) === UTF8
    ) {
      return new DatabasePages(file, size, header.readUInt8(20));
    }
    closeSync(file);
    return null;
  }

  close(): void {
    closeSync(this.#file);
  }

  /** Null when the page is no part of a tree, or not a sound one. */
  treePage(number: number): TreePage | null {
    const page = this.#page(number);
    const start = number === 1 ? HEADER_BYTES : 0;
    const kind = page && KINDS.get(page.readUInt8(start));
    if (!kind) return null;
    const count = page.readUInt16BE(start + 3);
    const firstPointer = start + (kind.isLeaf ? 8 : 12);
    if (firstPointer + 2 * count > this.#usable) return null;
    const cells = Array.from({ length: count }, (_, index) => page.readUInt16BE(firstPointer + 2 * index));
    if (cells.some((cell) => cell < firstPointer + 2 * count || cell + 4 > this.#usable)) return null;
    const children = kind.isLeaf
      ? []
      : [...cells.map((cell) => page.readUInt32BE(cell)), page.readUInt32BE(start + 8)];
    const { holds, isLeaf } = kind;
    return {
      holds,
      children,
      // The inner pages of a table hold keys alone, those of an index whole records.
      records: () =>
        holds === 'table' && !isLeaf
          ? []
          : cells.flatMap((cell) => this.#record(page, isLeaf ? cell : cell + 4, holds) ?? []),
    };
  }

  #page(number: number): Buffer | null {
    if (number < 1 || number > this.count) return null;
    const page = Buffer.alloc(this.#size);
    readSync(this.#file, page, 0, this.#size, (number - 1) * this.#size);
    return page;
  }

  #record(page: Buffer, cell: number, holds: TreePage['holds']): StoredRecord | null {
    try {
      const length = readVarint(page, cell);
      const rowId = holds === 'table' ? readVarint(page, length.end) : null;
      const payload = this.#payload(page, (rowId ?? length).end, length.value, holds);
      return payload && { rowId: rowId && rowId.value, values: readValues(payload) };
    } catch (error) {
      // Lengths and offsets that lead out of the page.
      if (error instanceof RangeError) return null;
      throw error;
    }
  }

  /** What does not fit beside the other cells goes on in a chain of pages of its own. */
  #payload(page: Buffer, start: number, length: number, holds: TreePage['holds']): Buffer | null {
    const share = (numerator: number) => Math.floor(((this.#usable - 12) * numerator) / 255) - 23;
    const most = holds === 'table' ? this.#usable - 35 : share(64);
    if (length <= most) return sliceWhole(page, start, length);
    if (length > this.count * this.#size) return null;
    const least = share(32);
    const perPage = this.#usable - 4;
    const fitting = least + ((length - least) % perPage);
    const here = fitting <= most ? fitting : least;
    const parts = [sliceWhole(page, start, here)];
    let next = page.readUInt32BE(start + here);
    for (let left = length - here; left > 0; left -= perPage) {
      const overflow = this.#page(next);
      if (overflow === null) return null;
      parts.push(overflow.subarray(4, 4 + Math.min(left, perPage)));
      next = overflow.readUInt32BE(0);
    }
    // The last page of a chain names no other.
    return next === 0 ? Buffer.concat(parts) : null;
  }
}

function sliceWhole(buffer: Buffer, start: number, length: number): Buffer {
  if (start + length > buffer.length) throw new RangeError('A stored value ends outside its page.');
  return buffer.subarray(start, start + length);
}

function readValues(record: Buffer): StoredValue[] {
  const header = readVarint(record, 0);
  const values: StoredValue[] = [];
  let body = header.value;
  for (let position = header.end; position < header.value;) {
    const type = readVarint(record, position);
    position = type.end;
    const length = valueLength(type.value);
    values.push(readValue(sliceWhole(record, body, length), type.value));
    body += length;
  }
  if (body !== record.length) throw new RangeError('A stored record has another length than its values.');
  return values;
}

const NUMBER_LENGTHS = [0, 1, 2, 3, 4, 6, 8, 8, 0, 0];

function valueLength(type: number): number {
  const length = type < 12 ? NUMBER_LENGTHS[type] : Math.floor((type - 12) / 2);
  if (length === undefined) throw new RangeError('Unknown type of a stored value.');
  return length;
}

function readValue(bytes: Buffer, type: number): StoredValue {
  if (type === 0) return null;
  if (type === 7) return bytes.readDoubleBE(0);
  if (type === 8 || type === 9) return type - 8;
  if (type >= 12) {
    if (type % 2 === 0) throw new RangeError('No table here holds binary values.');
    return bytes.toString('utf8');
  }
  return type === 6 ? Number(bytes.readBigInt64BE(0)) : bytes.readIntBE(0, bytes.length);
}

/** Seven bits of each byte, the highest first, and all eight of a ninth. */
function readVarint(buffer: Buffer, start: number): { readonly value: number; readonly end: number } {
  let value = 0n;
  for (let index = 0; index < 8; index += 1) {
    const byte = buffer.readUInt8(start + index);
    value = (value << 7n) | BigInt(byte & 0x7f);
    if (byte < 0x80) return { value: Number(value), end: start + index + 1 };
  }
  value = (value << 8n) | BigInt(buffer.readUInt8(start + 8));
  return { value: Number(BigInt.asIntN(64, value)), end: start + 9 };
}
