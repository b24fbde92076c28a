// The records of the classic ZIP format. Each reader decides what it accepts, and checks bounds before it calls these.
import { inflateRawSync } from 'node:zlib';

export const LOCAL_HEADER = { signature: 0x04034b50, bytes: 30 } as const;
export const CENTRAL_ENTRY = { signature: 0x02014b50, bytes: 46 } as const;
export const END_RECORD = { signature: 0x06054b50, bytes: 22 } as const;
export const MAX_ZIP_COMMENT_BYTES = 0xffff;

/** In a count, size or offset these mean that the real value stands in a ZIP64 record. */
export const ZIP64_UINT16_SENTINEL = 0xffff;
export const ZIP64_UINT32_SENTINEL = 0xffffffff;

export const STORE_METHOD = 0;
export const DEFLATE_METHOD = 8;

export const ENCRYPTED_FLAG = 0x0001;
export const DEFLATE_OPTION_FLAGS = 0x0006;
export const DATA_DESCRIPTOR_FLAG = 0x0008;
export const STRONG_ENCRYPTION_FLAG = 0x0040;
export const UTF8_FLAG = 0x0800;

const MAX_NAME_CHARACTERS = 1024;
/** zlib refuses a smaller output buffer. */
const MIN_INFLATE_CHUNK_BYTES = 64;

/** The last end record whose comment reaches exactly to the end of `tail`, or null. */
export function findEndRecord(tail: Buffer) {
  const last = tail.length - END_RECORD.bytes;
  for (let at = last; at >= Math.max(0, last - MAX_ZIP_COMMENT_BYTES); at -= 1) {
    if (tail.readUInt32LE(at) !== END_RECORD.signature || at + tail.readUInt16LE(at + 20) !== last) continue;
    const count = tail.readUInt16LE(at + 10);
    const countOnDisk = tail.readUInt16LE(at + 8);
    const directorySize = tail.readUInt32LE(at + 12);
    const directoryOffset = tail.readUInt32LE(at + 16);
    return {
      at,
      count,
      directorySize,
      directoryOffset,
      isZip64:
        [count, countOnDisk].includes(ZIP64_UINT16_SENTINEL) ||
        [directorySize, directoryOffset].includes(ZIP64_UINT32_SENTINEL),
      isMultiDisk: tail.readUInt32LE(at + 4) !== 0 || countOnDisk !== count,
    };
  }
  return null;
}

export type CentralEntry = NonNullable<ReturnType<typeof readCentralEntry>>;

/** Reads the fixed part only. Null when the signature is wrong. */
export function readCentralEntry(bytes: Buffer, at: number) {
  if (bytes.readUInt32LE(at) !== CENTRAL_ENTRY.signature) return null;
  const compressedSize = bytes.readUInt32LE(at + 20);
  const size = bytes.readUInt32LE(at + 24);
  const localHeaderOffset = bytes.readUInt32LE(at + 42);
  const nameStart = at + CENTRAL_ENTRY.bytes;
  const nameEnd = nameStart + bytes.readUInt16LE(at + 28);
  return {
    creatorSystem: bytes.readUInt8(at + 5),
    flags: bytes.readUInt16LE(at + 8),
    method: bytes.readUInt16LE(at + 10),
    crc32: bytes.readUInt32LE(at + 16),
    compressedSize,
    size,
    disk: bytes.readUInt16LE(at + 34),
    externalAttributes: bytes.readUInt32LE(at + 38),
    localHeaderOffset,
    isZip64: Math.max(compressedSize, size, localHeaderOffset) === ZIP64_UINT32_SENTINEL,
    nameStart,
    nameEnd,
    /** Where the next entry begins. */
    end: nameEnd + bytes.readUInt16LE(at + 30) + bytes.readUInt16LE(at + 32),
  };
}

/** Reads the fixed part only. Null when the signature is wrong. */
export function readLocalHeader(bytes: Buffer, at: number) {
  if (bytes.readUInt32LE(at) !== LOCAL_HEADER.signature) return null;
  const nameStart = at + LOCAL_HEADER.bytes;
  const nameEnd = nameStart + bytes.readUInt16LE(at + 26);
  return {
    flags: bytes.readUInt16LE(at + 6),
    method: bytes.readUInt16LE(at + 8),
    crc32: bytes.readUInt32LE(at + 14),
    compressedSize: bytes.readUInt32LE(at + 18),
    size: bytes.readUInt32LE(at + 22),
    nameStart,
    nameEnd,
    dataStart: nameEnd + bytes.readUInt16LE(at + 28),
  };
}

/** A name that stays below the archive's root. */
export function isSafeEntryName(name: string): boolean {
  return name !== '' && name.length <= MAX_NAME_CHARACTERS && !/^\/|[\0\\]|(?:^|\/)\.\.?(?:\/|$)/.test(name);
}

/** Throws as soon as the output passes one byte more than declared, so a bomb costs no more than it admits to. */
export function inflateEntry(data: Uint8Array, declaredSize: number): Buffer {
  return inflateRawSync(data, {
    maxOutputLength: declaredSize + 1,
    chunkSize: Math.max(declaredSize + 1, MIN_INFLATE_CHUNK_BYTES),
  });
}
