/*
 * Writes a validated package as an uncompressed ZIP file and answers its SHA-256 and size. The
 * plan comes first: entries are listed and sorted, the final size is worked out and held against
 * the limits, and only then are the headers built. The pieces run in the order ZIP requires: each
 * local header with its data, then the central directory, then the end record. The same pieces are
 * written to the file and fed to the hash, so their order matters to both.
 */
import { createHash } from 'node:crypto';
import path from 'node:path';
import { crc32 } from 'node:zlib';
import { compareCodeUnits } from '../../contracts/values/text.ts';
import { writeNewFile } from '../../support/new-file.ts';
import * as zip from '../../support/zip.ts';
import { refuse, rethrowAsIo } from './error.ts';
import type { SkillPackageLimits } from './limits.ts';
import type { ValidatedSkillPackage } from './model.ts';
import { parentPaths } from './paths.ts';
import { assertExistingPathIsSymlinkFree, requireCanonicalAbsolutePath } from './safe-paths.ts';
import { packageToWrite } from './validate.ts';
import { isOccupied, type SkillWriteRequest } from './write-folder.ts';

/**
 * Version 2.0 of the ZIP format, written as ten times the version.
 */
const VERSION_NEEDED = 20;
/**
 * The high byte 3 names Unix, so readers take the attributes as a file mode; the low byte 0x14 is
 * 20, version 2.0 again.
 */
const UNIX_VERSION_MADE_BY = 0x0314;
/** 1 January 1980; the time stays 00:00:00. */
const DOS_DATE = 0x0021;
/**
 * A regular file that its owner may read and write. Modes are fixed, so permissions on the packing
 * computer never enter the archive.
 */
const FILE_MODE = 0o100600;
const DIRECTORY_MODE = 0o040700;

interface Entry {
  readonly name: Buffer;
  readonly data: Uint8Array;
  readonly crc: number;
  readonly mode: number;
}

export async function writeDeterministicSkillPackageZip(request: SkillWriteRequest) {
  const { destination, limits, signal } = request;
  requireCanonicalAbsolutePath(destination, 'Skill archive destination');
  // The root folder is a canonical path too, but has an empty base name.
  if (path.basename(destination) === '')
    refuse('destination_invalid', 'Skill archive destination is invalid.');
  signal?.throwIfAborted();
  const { pieces, byteSize } = planSkillPackageZip(packageToWrite(request.package, limits), limits);
  if (!(await assertExistingPathIsSymlinkFree(path.dirname(destination))).isDirectory()) {
    refuse('destination_invalid', 'Skill archive destination parent is not a directory.');
  }
  await writeNewFile(destination, pieces, signal).catch((error: unknown) => {
    if (isOccupied(error)) refuse('destination_invalid', 'Skill archive destination must be absent.', error);
    rethrowAsIo(error, 'Canonical skill archive could not be written safely.', signal);
  });
  // Hashes the pieces in memory instead of reading the file back.
  const hash = createHash('sha256');
  for (const piece of pieces) hash.update(piece);
  return { archiveSha256: hash.digest('hex'), byteSize, destination };
}

/** The archive as consecutive pieces. Nothing is compressed or dated, so a package has the same bytes everywhere. */
export function planSkillPackageZip(skill: ValidatedSkillPackage, limits: SkillPackageLimits) {
  const entries = listEntries(skill);
  // Folders count here as well, the package's own included. The sentinel value in a count field
  // tells readers to look for ZIP64 records, which are not written, so the highest usable count is
  // one less.
  if (entries.length > Math.min(limits.maxEntries, zip.ZIP64_UINT16_SENTINEL - 1)) {
    refuse('archive_limit_exceeded', 'Canonical ZIP exceeds the reviewed entry-count limit.');
  }
  const headerBytes = zip.LOCAL_HEADER.bytes + zip.CENTRAL_ENTRY.bytes;
  // Each name is stored twice, in its local header and in the central directory. For package
  // "demo" with a SKILL.md of 5 bytes, the names "demo/" and "demo/SKILL.md" take 5 and 13 bytes;
  // with the standard's headers of 30 and 46 bytes and end record of 22, that is 22 + (76 + 10) +
  // (76 + 26 + 5) = 215.
  const byteSize = entries.reduce<number>(
    (total, { name, data }) => total + headerBytes + 2 * name.length + data.length,
    zip.END_RECORD.bytes,
  );
  if (byteSize > Math.min(limits.maxArchiveBytes, zip.ZIP64_UINT32_SENTINEL - 1)) {
    refuse('archive_limit_exceeded', 'Canonical ZIP exceeds the reviewed archive limit.');
  }

  const pieces: Uint8Array[] = [];
  const central: Buffer[] = [];
  // Where the next local header starts. In the same example "demo/" is at 0, "demo/SKILL.md" at 30
  // + 5 = 35, and the central directory at 35 + 43 + 5 = 83.
  let offset = 0;
  for (const entry of entries) {
    const header = localHeader(entry);
    pieces.push(header, entry.data);
    central.push(centralEntry(entry, offset));
    offset += header.length + entry.data.length;
  }
  const directory = Buffer.concat(central);
  pieces.push(directory, endRecord(entries.length, directory.length, offset));
  return { pieces, byteSize };
}

function listEntries({ packageName, files }: ValidatedSkillPackage): Entry[] {
  const contents = new Map<string, Uint8Array>();
  for (const file of files) {
    const name = `${packageName}/${file.path}`;
    // Files that share a folder set the same key again, so each folder appears once. The final
    // slash is what marks a ZIP entry as a folder.
    for (const folder of parentPaths(name)) contents.set(`${folder}/`, Buffer.alloc(0));
    contents.set(name, file.content);
  }
  // A folder's name is a prefix of the names within it, so it sorts ahead of its contents.
  return [...contents]
    .toSorted(([left], [right]) => compareCodeUnits(left, right))
    .map(([name, data]) => ({
      name: Buffer.from(name),
      data,
      crc: crc32(data),
      mode: name.endsWith('/') ? DIRECTORY_MODE : FILE_MODE,
    }));
}

/** Both headers hold the same run of fields, from the version needed to the length of the name. */
function writeSharedFields(header: Buffer, at: number, { name, data, crc }: Entry): void {
  header.writeUInt16LE(VERSION_NEEDED, at);
  header.writeUInt16LE(zip.UTF8_FLAG, at + 2);
  header.writeUInt16LE(zip.STORE_METHOD, at + 4);
  // The two bytes skipped at `at + 6` are the time, left at zero by Buffer.alloc.
  header.writeUInt16LE(DOS_DATE, at + 8);
  header.writeUInt32LE(crc, at + 10);
  // The compressed and the real size are equal because data is stored as it is.
  header.writeUInt32LE(data.length, at + 14);
  header.writeUInt32LE(data.length, at + 18);
  header.writeUInt16LE(name.length, at + 22);
}

function localHeader(entry: Entry): Buffer {
  const header = Buffer.alloc(zip.LOCAL_HEADER.bytes);
  header.writeUInt32LE(zip.LOCAL_HEADER.signature);
  writeSharedFields(header, 4, entry);
  return Buffer.concat([header, entry.name]);
}

function centralEntry(entry: Entry, localHeaderOffset: number): Buffer {
  const header = Buffer.alloc(zip.CENTRAL_ENTRY.bytes);
  header.writeUInt32LE(zip.CENTRAL_ENTRY.signature);
  header.writeUInt16LE(UNIX_VERSION_MADE_BY, 4);
  // Starts two bytes later than in the local header, because the version made by comes first.
  writeSharedFields(header, 6, entry);
  // The attributes field takes four bytes from 38, and Unix keeps the mode in its upper half.
  header.writeUInt16LE(entry.mode, 40);
  header.writeUInt32LE(localHeaderOffset, 42);
  return Buffer.concat([header, entry.name]);
}

function endRecord(count: number, directorySize: number, directoryOffset: number): Buffer {
  const record = Buffer.alloc(zip.END_RECORD.bytes);
  record.writeUInt32LE(zip.END_RECORD.signature);
  // The count appears twice, for this disk and for the whole archive. The disk numbers and the
  // comment length stay zero.
  record.writeUInt16LE(count, 8);
  record.writeUInt16LE(count, 10);
  record.writeUInt32LE(directorySize, 12);
  record.writeUInt32LE(directoryOffset, 16);
  return record;
}
