/*
 * Works out which bytes of a Windows executable must be blanked before hashing, so that a signed
 * build yields the digest of its unsigned content. The headers are parsed first, to find the
 * checksum and the certificate directory entry. The digest covers just the leading `contentSize`
 * bytes, so whatever follows them must be nothing at all, or zero padding and a certificate table
 * that ends with the file.
 */
import { isWholeNumberWithin } from '../../contracts/values/records.ts';
import {
  isZeroFilled,
  requireLayout,
  zeroNormalization,
  type Image,
  type Normalization,
} from './verifier.ts';

const DOS_HEADER_BYTES = 64;
const MAX_PE_HEADER_OFFSET = 16 * 1024 * 1024;
const FILE_HEADER_BYTES = 24;
const MAX_OPTIONAL_HEADER_BYTES = 4096;
const CHECKSUM_OFFSET = 64;
const DATA_DIRECTORY_BYTES = 8;
const CERTIFICATE_DIRECTORY_INDEX = 4;
const CERTIFICATE_ALIGNMENT = 8;
const CERTIFICATE_HEADER_BYTES = 8;
/** By the magic of the optional header: PE32 and PE32+. */
const DIRECTORY_COUNT_OFFSETS = new Map([
  [0x10b, 92],
  [0x20b, 108],
]);

/** What signing changes in a Windows executable. */
export async function normalizePe(image: Image, contentSize: number): Promise<Normalization[]> {
  const { offset, header } = await readOptionalHeader(image);
  const countOffset = DIRECTORY_COUNT_OFFSETS.get(header.readUInt16LE(0));
  requireLayout(countOffset !== undefined, 'PE optional header magic is unsupported');
  // The directories follow the 4-byte count. For PE32+ the entry is at 108 + 4 + 4 * 8 = 144
  // within the optional header, for PE32 at 92 + 36 = 128.
  const entry = countOffset + 4 + CERTIFICATE_DIRECTORY_INDEX * DATA_DIRECTORY_BYTES;
  // The length test comes first, so that the count is read only from a header long enough to hold
  // it.
  requireLayout(
    entry + DATA_DIRECTORY_BYTES <= header.length &&
      header.readUInt32LE(countOffset) > CERTIFICATE_DIRECTORY_INDEX,
    'PE image has no Certificate Table directory',
  );
  // A boundary inside the headers would leave the blanked fields outside the hashed bytes.
  requireLayout(
    isWholeNumberWithin(contentSize, offset + header.length, image.size),
    'PE content boundary is invalid',
  );

  const [tableOffset, tableSize] = [header.readUInt32LE(entry), header.readUInt32LE(entry + 4)];
  if (tableOffset === 0 && tableSize === 0) {
    requireLayout(contentSize === image.size, 'Unsigned PE content boundary is invalid');
  } else {
    // The table must start at the first multiple of 8 at or after the content. With 513 content
    // bytes that is 520, a gap of 7; a table at 528 is aligned too, but its gap of 15 is refused.
    requireLayout(
      tableSize >= CERTIFICATE_HEADER_BYTES &&
        tableOffset % CERTIFICATE_ALIGNMENT === 0 &&
        tableOffset + tableSize === image.size &&
        isWholeNumberWithin(tableOffset - contentSize, 0, CERTIFICATE_ALIGNMENT - 1),
      'PE certificate table layout is invalid',
    );
    requireLayout(
      await isZeroFilled(image, contentSize, tableOffset),
      'PE certificate alignment contains non-zero content',
    );
    await checkCertificates(image, tableOffset);
  }
  // Offsets within the header become offsets within the file. Both fields are blanked for unsigned
  // images too, so that the two kinds hash alike.
  return [
    zeroNormalization(offset + CHECKSUM_OFFSET, 4),
    zeroNormalization(offset + entry, DATA_DIRECTORY_BYTES),
  ];
}

async function readOptionalHeader(image: Image): Promise<{ offset: number; header: Buffer }> {
  requireLayout(image.size >= DOS_HEADER_BYTES, 'PE content is too small');
  const dos = await image.read(0, DOS_HEADER_BYTES);
  requireLayout(dos.toString('latin1', 0, 2) === 'MZ', 'PE content has no DOS MZ signature');
  const start = dos.readUInt32LE(60);
  // The 24 bytes are the 4-byte signature and the 20-byte file header; the optional header starts
  // right after them.
  const offset = start + FILE_HEADER_BYTES;
  requireLayout(
    isWholeNumberWithin(start, DOS_HEADER_BYTES, MAX_PE_HEADER_OFFSET) && offset <= image.size,
    'PE header offset is outside the image',
  );
  const file = await image.read(start, FILE_HEADER_BYTES);
  requireLayout(file.toString('latin1', 0, 4) === 'PE\0\0', 'PE content has no PE signature');
  const size = file.readUInt16LE(20);
  // Two bytes is the least that lets the caller read the magic.
  requireLayout(
    isWholeNumberWithin(size, 2, MAX_OPTIONAL_HEADER_BYTES) && offset + size <= image.size,
    'PE optional header is outside the image',
  );
  return { offset, header: await image.read(offset, size) };
}

async function checkCertificates(image: Image, tableOffset: number): Promise<void> {
  for (let at = tableOffset; at < image.size;) {
    requireLayout(at + CERTIFICATE_HEADER_BYTES <= image.size, 'PE certificate entry is truncated');
    const length = (await image.read(at, 4)).readUInt32LE(0);
    requireLayout(
      length >= CERTIFICATE_HEADER_BYTES && at + length <= image.size,
      'PE certificate entry has invalid bounds',
    );
    // Entries are padded to 8 bytes: one of length 37 at 520 moves on to 560. As a length below 8
    // is refused above, `at` grows on each pass and the loop ends.
    at += Math.ceil(length / CERTIFICATE_ALIGNMENT) * CERTIFICATE_ALIGNMENT;
  }
}
