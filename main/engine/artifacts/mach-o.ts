/*
 * Works out which bytes of a macOS executable must be neutralized so that its digest is the same
 * before and after signing. It reads the header and the load-command table, finds the __LINKEDIT
 * segment and an optional code signature, and checks that the sizes in them fit the file. The
 * result is a list of overwrites for the verifier; the image itself is not changed here. A layout
 * that breaks one of these checks is refused.
 */
import { isWholeNumberWithin } from '../../contracts/values/records.ts';
import {
  isZeroFilled,
  requireLayout,
  uint32Normalization,
  zeroNormalization,
  type Image,
  type Normalization,
} from './verifier.ts';

const HEADER_BYTES = 32;
/**
 * Compared with a little-endian read, so universal files and images of the other byte order do not
 * match.
 */
const MAGIC = 0xfeedfacf;
const COMMAND_COUNT_OFFSET = 16;
const TABLE_SIZE_OFFSET = 20;
/**
 * These two limits bound the table before it is read into memory.
 */
const MAX_LOAD_COMMANDS = 4096;
const MAX_LOAD_COMMAND_BYTES = 1024 * 1024;
const LC_SEGMENT_64 = 25;
const LC_CODE_SIGNATURE = 29;
const SEGMENT_COMMAND_BYTES = 72;
const SIGNATURE_COMMAND_BYTES = 16;
const SIGNATURE_ALIGNMENT = 16;
/**
 * Offsets within the segment command, not within the file.
 */
const SEGMENT = { name: 8, memorySize: 32, fileOffset: 40, fileSize: 48 } as const;

interface LoadCommand {
  /** In the file. */
  readonly offset: number;
  readonly kind: number;
  /**
   * A view into the table that begins with the command's own kind and size fields, so offsets
   * count from the start of the command.
   */
  readonly bytes: Buffer;
}

/** What signing changes in a thin 64-bit little-endian image. */
export async function normalizeMachO(image: Image, contentSize: number): Promise<Normalization[]> {
  // Comes before the read, so that the header fields below lie within the file.
  requireLayout(image.size >= HEADER_BYTES, 'Mach-O content is too small');
  const header = await image.read(0, HEADER_BYTES);
  requireLayout(header.readUInt32LE(0) === MAGIC, 'Mach-O content is not a thin little-endian 64-bit image');
  const count = header.readUInt32LE(COMMAND_COUNT_OFFSET);
  const tableSize = header.readUInt32LE(TABLE_SIZE_OFFSET);
  const tableEnd = HEADER_BYTES + tableSize;
  requireLayout(
    isWholeNumberWithin(count, 1, MAX_LOAD_COMMANDS) &&
      isWholeNumberWithin(tableSize, 8, MAX_LOAD_COMMAND_BYTES) &&
      tableEnd <= image.size,
    'Mach-O load-command bounds are invalid',
  );
  const { signature, linkEdit } = findSigningCommands(
    splitCommands(await image.read(HEADER_BYTES, tableSize), count),
  );

  const field = (offset: number) => readSafeUInt64(linkEdit.bytes, offset);
  const [fileOffset, fileSize] = [field(SEGMENT.fileOffset), field(SEGMENT.fileSize)];
  // __LINKEDIT must reach exactly to the end of the file, which leaves no room for bytes after it
  // that no segment accounts for.
  requireLayout(
    fileOffset + fileSize === image.size && field(SEGMENT.memorySize) >= fileSize,
    'Mach-O signature layout is invalid',
  );
  // The content size comes from the manifest. It may not end inside the load commands or before
  // __LINKEDIT begins.
  requireLayout(
    isWholeNumberWithin(contentSize, Math.max(tableEnd, fileOffset), image.size),
    'Mach-O content boundary is invalid',
  );
  // Signing enlarges this segment, so both sizes are zeroed in signed and unsigned images alike.
  // Adding the command's own offset turns the field offsets into file positions.
  const sizes = [SEGMENT.memorySize, SEGMENT.fileSize].map((offset) =>
    zeroNormalization(linkEdit.offset + offset, 8),
  );
  // Without a signature there is nothing to leave out, so the content must be the whole file.
  if (!signature) {
    requireLayout(contentSize === image.size, 'Unsigned Mach-O content boundary is invalid');
    return sizes;
  }

  const [dataOffset, dataSize] = [signature.bytes.readUInt32LE(8), signature.bytes.readUInt32LE(12)];
  // The signature must end the file and start at most 15 bytes after the content. If the content
  // ends at 1000, a signature at 1008 leaves a gap of 8 and passes; one at 1016 is refused.
  requireLayout(
    dataSize > 0 &&
      dataOffset + dataSize === image.size &&
      isWholeNumberWithin(dataOffset - contentSize, 0, SIGNATURE_ALIGNMENT - 1),
    'Mach-O signature layout is invalid',
  );
  // The gap lies outside the content that is compared, so it may hold nothing but padding.
  requireLayout(
    await isZeroFilled(image, contentSize, dataOffset),
    'Mach-O signature alignment contains non-zero content',
  );
  // Undoes the signature command: a table of 20 commands and 1600 bytes is recorded as 19 and
  // 1584, and the command's own 16 bytes become zero.
  return [
    ...sizes,
    uint32Normalization(COMMAND_COUNT_OFFSET, count - 1),
    uint32Normalization(TABLE_SIZE_OFFSET, tableSize - SIGNATURE_COMMAND_BYTES),
    zeroNormalization(signature.offset, SIGNATURE_COMMAND_BYTES),
  ];
}

/**
 * Walks the table by each command's stated size. Commands of 72 and 16 bytes in a table of 88
 * start at 0 and 72, which are file offsets 32 and 104, and the walk ends exactly at 88.
 */
function splitCommands(table: Buffer, count: number): LoadCommand[] {
  const commands: LoadCommand[] = [];
  let at = 0;
  while (commands.length < count) {
    // Kind and size take 8 bytes, which must be there before either is read.
    requireLayout(at + 8 <= table.length, 'Mach-O load command is truncated');
    const size = table.readUInt32LE(at + 4);
    // The minimum of 8 also guarantees that the walk moves forward.
    requireLayout(
      size >= 8 && size % 4 === 0 && at + size <= table.length,
      'Mach-O load command has invalid bounds',
    );
    commands.push({
      offset: HEADER_BYTES + at,
      kind: table.readUInt32LE(at),
      bytes: table.subarray(at, at + size),
    });
    at += size;
  }
  // Count and table size must agree, or some bytes would belong to no command.
  requireLayout(at === table.length, 'Mach-O load-command table has trailing bytes');
  return commands;
}

/**
 * Allows no signature or one, but requires exactly one __LINKEDIT. Taking a second match out of
 * each filter is what reveals duplicates. The segment name fills 16 bytes padded with zeros, so it
 * is compared up to the first zero.
 */
function findSigningCommands(commands: readonly LoadCommand[]) {
  const [signature, secondSignature] = commands.filter(({ kind }) => kind === LC_CODE_SIGNATURE);
  requireLayout(
    !secondSignature && (!signature || signature.bytes.length === SIGNATURE_COMMAND_BYTES),
    'Mach-O code-signature command is invalid',
  );
  const [linkEdit, secondLinkEdit] = commands.filter(
    ({ kind, bytes }) =>
      kind === LC_SEGMENT_64 &&
      bytes.length >= SEGMENT_COMMAND_BYTES &&
      bytes.toString('latin1', SEGMENT.name, SEGMENT.name + 16).split('\0')[0] === '__LINKEDIT',
  );
  requireLayout(!secondLinkEdit, 'Mach-O contains multiple __LINKEDIT segments');
  requireLayout(linkEdit !== undefined, 'Mach-O signature identity is incomplete');
  return { signature, linkEdit };
}

/**
 * Converting a large value may round it, but whatever exceeds 2^53 - 1 still lands outside the
 * safe range and is refused, so later sums start from exact numbers.
 */
function readSafeUInt64(bytes: Buffer, offset: number): number {
  const value = Number(bytes.readBigUInt64LE(offset));
  requireLayout(Number.isSafeInteger(value), 'Mach-O 64-bit size exceeds the safe integer range');
  return value;
}
