/*
 * Reads a ZIP archive held in memory into a package source, after an optional step that loads it
 * from disk. Control goes from the end record to the central directory, then to each local header,
 * and only then to the contents. The central records are the authority, and local headers have to
 * agree with them. Folder and file names must sit below one root named after the package, and that
 * root is cut from the returned paths. Any broken rule throws, so no partial result is returned.
 */
import { isAscii, isUtf8 } from 'node:buffer';
import { crc32 } from 'node:zlib';
import { FileChangedError, NoPlainFileError, readSteadyFile } from '../../support/steady-file.ts';
import * as zip from '../../support/zip.ts';
import { BAD_EXPECTED_NAME, refuse, rethrowAsIo, ROOT_IS_FILE, WRONG_ROOT } from './error.ts';
import type { SkillPackageLimits } from './limits.ts';
import type { SkillEntryKind, SkillPackageEntry, SkillPackageSource } from './model.ts';
import {
  isEmptyOrDotSegment,
  isPortablePackagePath,
  isRootedPath,
  isValidSkillPackageName,
} from './paths.ts';
import { assertExistingPathIsSymlinkFree, requireCanonicalAbsolutePath } from './safe-paths.ts';

/** The Finder packs what it knows of the files into a second folder beside them. */
const FINDER_FOLDER = '__MACOSX/';
const UNIX_SYSTEM = 3;
const DOS_DIRECTORY = 0x10;
const UNIX_KINDS: ReadonlyMap<number, SkillEntryKind> = new Map([
  [0x1000, 'fifo'],
  [0x2000, 'character_device'],
  [0x4000, 'directory'],
  [0x6000, 'block_device'],
  [0x8000, 'file'],
  [0xa000, 'symlink'],
  [0xc000, 'socket'],
]);

interface Entry {
  readonly record: zip.CentralEntry;
  readonly kind: SkillEntryKind;
  /** Empty for the root folder. */
  readonly path: string;
}

/**
 * The return type `never` lets this stand after `??`, where the other operand supplies the value.
 */
function invalid(message: string, cause?: unknown): never {
  refuse('archive_invalid', message, cause);
}

function unsupported(message: string): never {
  refuse('archive_unsupported', message);
}

function overLimit(message: string): never {
  refuse('archive_limit_exceeded', message);
}

export async function readSkillPackageZip(
  archivePath: string,
  packageName: string,
  limits: SkillPackageLimits,
  signal?: AbortSignal,
): Promise<SkillPackageSource> {
  signal?.throwIfAborted();
  requireCanonicalAbsolutePath(archivePath, 'Skill package archive');
  await assertExistingPathIsSymlinkFree(archivePath);
  const bytes = await readSteadyFile(archivePath, limits.maxArchiveBytes, signal).catch((error: unknown) => {
    // The refusal waits until after the next cancellation test, so a cancelled import is reported
    // as cancelled.
    if (error instanceof NoPlainFileError) return null;
    if (error instanceof FileChangedError) {
      refuse('input_invalid', 'ZIP archive changed while it was being imported.');
    }
    return rethrowAsIo(error, 'ZIP archive could not be read safely.', signal);
  });
  signal?.throwIfAborted();
  if (!bytes) overLimit('ZIP archive is not a regular bounded file.');
  return decodeSkillPackageZip(bytes, packageName, limits);
}

/** Checks the whole structure before it inflates a byte. Stored files are returned as views of `archive`. */
export function decodeSkillPackageZip(
  archive: Buffer,
  packageName: string,
  limits: SkillPackageLimits,
): SkillPackageSource {
  // Comes first because packagePath compares the root with this name and cuts paths by its length.
  if (!isValidSkillPackageName(packageName)) refuse('input_invalid', BAD_EXPECTED_NAME);
  if (archive.length > limits.maxArchiveBytes) overLimit('ZIP exceeds the reviewed archive-byte limit.');
  const end = readEndRecord(archive, limits);
  const located = readDirectory(archive, end, packageName, limits).map((entry) => ({
    entry,
    dataStart: locateData(archive, entry.record, end.directoryOffset),
  }));

  // In order of their headers, each entry must start at or after the end of the data before it. If
  // the first entry's data starts at 40 and is 70 bytes long, it reaches 110, and a second header
  // at 100 is refused. Gaps are allowed, because a data descriptor may follow the data.
  let reached = 0;
  const start = ({ entry }: { entry: Entry }) => entry.record.localHeaderOffset;
  // Sorts a copy, so the result keeps the order of the central directory.
  for (const item of located.toSorted((left, right) => start(left) - start(right))) {
    if (start(item) < reached) invalid('ZIP entries overlap each other.');
    reached = item.dataStart + item.entry.record.compressedSize;
  }

  // The root folder is the package itself and so is not an entry of it.
  const entries = located
    .filter(({ entry }) => entry.path !== '')
    .map(({ entry: { path, kind, record }, dataStart }): SkillPackageEntry => {
      if (kind === 'directory') return { path, kind };
      // Links and special files carry no content, so what the archive stores for them is not
      // inflated.
      if (kind !== 'file') return { path, kind, declaredSize: record.size };
      const data = archive.subarray(dataStart, dataStart + record.compressedSize);
      return { path, kind, content: contentOf(record, data), declaredSize: record.size };
    });
  return { packageName, entries };
}

/**
 * `end` is exclusive, so it may equal the archive's length.
 */
function assertWithin(archive: Buffer, end: number): void {
  if (end > archive.length) invalid('ZIP structure points outside the bounded archive.');
}

function readEndRecord(archive: Buffer, limits: SkillPackageLimits) {
  if (archive.length < zip.END_RECORD.bytes) invalid('ZIP archive is truncated.');
  const end = zip.findEndRecord(archive) ?? invalid('ZIP end-of-central-directory record is missing.');
  if (end.isZip64) unsupported('ZIP64 archives are not accepted by this bounded adapter.');
  if (end.isMultiDisk) unsupported('Multi-disk ZIP archives are not accepted.');
  // This is the count that the archive declares, so it includes the root folder and the Finder's
  // entries, which are dropped later.
  if (end.count > limits.maxEntries) overLimit('ZIP exceeds the reviewed entry-count limit.');
  // The directory must end exactly where the end record begins: offset 1000 and size 200 require
  // it at 1200. Bytes put in front of the archive without adjusting the offsets fail here.
  if (end.directoryOffset + end.directorySize !== end.at) {
    invalid('ZIP central-directory bounds are inconsistent.');
  }
  return end;
}

function readDirectory(
  archive: Buffer,
  end: ReturnType<typeof readEndRecord>,
  packageName: string,
  limits: SkillPackageLimits,
): Entry[] {
  const entries: Entry[] = [];
  let at = end.directoryOffset;
  let totalBytes = 0;
  for (let left = end.count; left > 0; left -= 1) {
    assertWithin(archive, at + zip.CENTRAL_ENTRY.bytes);
    const record = zip.readCentralEntry(archive, at) ?? invalid('ZIP central-directory entry is malformed.');
    assertWithin(archive, record.end);
    assertSupported(record);
    // Advanced before the skip below, which would otherwise read the same record again.
    at = record.end;
    const name = decodeName(archive.subarray(record.nameStart, record.nameEnd), record.flags);
    // Skipped entries must still be well formed and supported, but they do not count towards the
    // byte total and their local headers are not examined.
    if (name.startsWith(FINDER_FOLDER)) continue;
    const kind = kindOf(record, name);
    const path = packagePath(name, kind, packageName);
    // The root's empty path is exempt, as the portable path check refuses empty paths.
    if (path !== '' && !isPortablePackagePath(path, limits)) {
      invalid('ZIP entry has a non-portable or over-limit path.');
    }
    if (kind === 'directory' && record.size + record.compressedSize > 0) {
      invalid('ZIP directory entries must not contain data.');
    }
    // These are declared sizes, tested before anything is inflated; contentOf later holds the real
    // content to them.
    if (record.size > limits.maxFileBytes) overLimit('ZIP entry exceeds the reviewed file-byte limit.');
    totalBytes += record.size;
    if (totalBytes > limits.maxTotalBytes) overLimit('ZIP exceeds the reviewed total-byte limit.');
    entries.push({ record, kind, path });
  }
  // Detects a declared count that is too low: the loop then stops before the end record and leaves
  // records over.
  if (at !== end.at) invalid('ZIP central directory contains unaccounted data.');
  return entries;
}

function assertSupported({ isZip64, disk, flags, method }: zip.CentralEntry): void {
  if (isZip64) unsupported('ZIP64 entries are not accepted by this bounded adapter.');
  if (disk !== 0) unsupported('Multi-disk ZIP entries are not accepted.');
  if (flags & (zip.ENCRYPTED_FLAG | zip.STRONG_ENCRYPTION_FLAG)) {
    unsupported('Encrypted ZIP entries are not accepted.');
  }
  // `zip -9` sets the compression options also on the entries that it ends up storing.
  const accepted = zip.UTF8_FLAG | zip.DATA_DESCRIPTOR_FLAG | zip.DEFLATE_OPTION_FLAGS;
  // The mask lists what is accepted, so a flag bit that it does not name leads to refusal.
  if (flags & ~accepted) unsupported('ZIP entry uses unsupported general-purpose flags.');
  if (method !== zip.DEFLATE_METHOD && method !== zip.STORE_METHOD) {
    unsupported('ZIP entry uses an unsupported compression method.');
  }
}

function decodeName(bytes: Buffer, flags: number): string {
  // ASCII bytes read the same in UTF-8 and in the older code pages, so the flag matters only
  // beyond ASCII.
  if (!isAscii(bytes)) {
    if (!(flags & zip.UTF8_FLAG)) unsupported('ZIP entry names must be ASCII or explicitly marked as UTF-8.');
    if (!isUtf8(bytes)) invalid('ZIP entry name is not valid UTF-8.');
  }
  const name = bytes.toString();
  return name.includes('\0') ? invalid('ZIP entry name contains a null byte.') : name;
}

function kindOf({ creatorSystem, externalAttributes }: zip.CentralEntry, name: string): SkillEntryKind {
  // Unix writers keep the file mode in the upper 16 bits, and its top four bits are the type:
  // 0x81a40000 gives 0x81a4 and then 0x8000, a file.
  const type = creatorSystem === UNIX_SYSTEM ? (externalAttributes >>> 16) & 0xf000 : 0;
  // A type that the map does not know gets a kind without content, rather than being read as a
  // file.
  if (type !== 0) return UNIX_KINDS.get(type) ?? 'hardlink';
  // Without a Unix type, either a trailing slash or the DOS attribute makes a directory;
  // packagePath then insists on the slash.
  return name.endsWith('/') || externalAttributes & DOS_DIRECTORY ? 'directory' : 'file';
}

function packagePath(name: string, kind: SkillEntryKind, packageName: string): string {
  const namesFolder = name.endsWith('/');
  const path = namesFolder ? name.slice(0, -1) : name;
  if (path === '' || isRootedPath(path) || path.includes('\\') || path.normalize('NFC') !== path) {
    invalid('ZIP entry has a non-portable path.');
  }
  const segments = path.split('/');
  if (segments.some(isEmptyOrDotSegment)) invalid('ZIP entry path contains traversal or an empty segment.');
  if (segments[0] !== packageName) invalid(WRONG_ROOT);
  // Refuses 'demo/docs/' marked as a file as well as 'demo/docs' marked as a directory.
  if (namesFolder !== (kind === 'directory')) {
    invalid('ZIP entry path and type disagree about whether it is a directory.');
  }
  if (segments.length === 1 && !namesFolder) invalid(ROOT_IS_FILE);
  // For the package 'demo', 'demo/docs/a.md' becomes 'docs/a.md' and 'demo/' becomes the empty
  // path.
  return path.slice(packageName.length + 1);
}

/** Returns where the entry's data starts. Tools that read only local headers must not see another archive. */
function locateData(archive: Buffer, record: zip.CentralEntry, directoryOffset: number): number {
  // The fixed part must lie within the archive before it is read, as only it tells where the name
  // ends.
  assertWithin(archive, record.localHeaderOffset + zip.LOCAL_HEADER.bytes);
  const local =
    zip.readLocalHeader(archive, record.localHeaderOffset) ?? invalid('ZIP local file header is malformed.');
  assertWithin(archive, local.nameEnd);
  // Compares the raw bytes of both names in place, within the same buffer.
  const isSameName =
    archive.compare(archive, local.nameStart, local.nameEnd, record.nameStart, record.nameEnd) === 0;
  if (local.flags !== record.flags || local.method !== record.method || !isSameName) {
    invalid('ZIP local and central entry metadata do not match.');
  }
  const isSameData =
    local.crc32 === record.crc32 &&
    local.size === record.size &&
    local.compressedSize === record.compressedSize;
  // A writer that streams does not know these values when it writes the local header and puts them
  // after the data, so with that flag a difference is accepted and the central record counts.
  if (!isSameData && !(record.flags & zip.DATA_DESCRIPTOR_FLAG)) {
    invalid('ZIP local and central entry sizes do not match.');
  }
  // Data must end at or before the directory, which also keeps the later slice inside the archive.
  if (local.dataStart + record.compressedSize > directoryOffset) {
    invalid('ZIP entry data overlaps the central directory.');
  }
  return local.dataStart;
}

function contentOf(record: zip.CentralEntry, data: Buffer): Buffer {
  let content = data;
  if (record.method === zip.DEFLATE_METHOD) {
    try {
      content = zip.inflateEntry(data, record.size);
    } catch (cause) {
      invalid('ZIP entry could not be decompressed.', cause);
    }
  } else if (record.size !== record.compressedSize) invalid('Stored ZIP entry has inconsistent sizes.');
  // Keeps the byte limits meaningful, since they were tested against the declared size.
  if (content.length !== record.size) invalid('ZIP entry decompressed to an unexpected size.');
  // The checksum covers the uncompressed bytes and is taken from the central record, as the local
  // one may be blank.
  if (crc32(content) !== record.crc32) invalid('ZIP entry failed its CRC-32 integrity check.');
  return content;
}
