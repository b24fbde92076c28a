/*
 * Makes test input: a minimal skill document, and ZIP archives whose headers can lie. An entry
 * with only a name and content gives consistent headers, and each optional field falsifies one
 * claim while the data stays properly deflated.
 */
import { crc32, deflateRawSync } from 'node:zlib';

export function skillDocument(name: string, instructions = 'Do it well.'): string {
  return `---\nname: ${name}\ndescription: For tests.\n---\n${instructions}\n`;
}

export interface RawEntry {
  readonly name: string;
  readonly content?: string | Buffer;
  /** What the headers claim in place of the truth. */
  readonly size?: number;
  readonly crc?: number;
  readonly flags?: number;
  readonly mode?: number;
  /**
   * The name in the local header alone; the central directory keeps `name`.
   */
  readonly localName?: string;
  readonly offset?: number;
}

/** A deflated archive that says whatever it is told to. It shares no code with the reader or the writer. */
export function rawZip(entries: readonly RawEntry[]): Buffer {
  // Typed arrays use the machine's byte order, so the result is valid ZIP only on little-endian
  // machines.
  const u16 = (value: number) => Buffer.from(Uint16Array.of(value).buffer);
  const u32 = (value: number) => Buffer.from(Uint32Array.of(value).buffer);
  const locals: Buffer[] = [];
  const centrals: Buffer[] = [];
  let position = 0;
  for (const { name, content = '', flags = 0x800, mode = 0o100644, localName = name, ...claims } of entries) {
    const bytes = Buffer.from(content);
    const data = deflateRawSync(bytes);
    const { size = bytes.length, crc = crc32(bytes), offset = position } = claims;
    // In order: version, flags, method 8 for deflate, time with date, checksum, compressed size
    // and real size. The compressed size is the one that cannot be falsified.
    const fields = [u16(20), u16(flags), u16(8), u32(0), u32(crc), u32(data.length), u32(size)];
    // Both headers state the length of `name`, so a localName of another length also shifts where
    // a reader looks for the data.
    const shared = Buffer.concat([...fields, u16(Buffer.byteLength(name)), u16(0)]);
    const local = Buffer.concat([u32(0x04034b50), shared, Buffer.from(localName), data]);
    // The eight zero bytes end halfway through the attributes, which puts the mode in their upper
    // half.
    const place = [Buffer.alloc(8), u16(mode), u32(offset)];
    centrals.push(u32(0x02014b50), u16(0x314), shared, ...place, Buffer.from(name));
    locals.push(local);
    // Advances by the true length, so a false offset in one entry leaves the others right.
    position += local.length;
  }
  const directory = Buffer.concat(centrals);
  const count = u16(entries.length);
  const end = [u32(0x06054b50), u32(0), count, count, u32(directory.length), u32(position), u16(0)];
  return Buffer.concat([...locals, directory, ...end]);
}
