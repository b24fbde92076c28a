/*
 * Records the size and modification time of the files under a Python base, so that a later check
 * can tell which of them changed. Protecting walks the tree, writes the record into the base and
 * then makes the files read-only; releasing walks it again and gives the owner write access back.
 * Checking compares a fresh walk with the record and changes nothing.
 */
import { chmod, lstat, readdir } from 'node:fs/promises';
import path from 'node:path';
import { z } from 'zod';
import { parseJson } from '../../contracts/values/json.ts';
import { replacePrivateFile } from '../../support/private-file.ts';
import { readIfPresent, unlessMissing } from './files.ts';
import { CONFIG_NAME, LAUNCHER_FOLDER_NAME, MARKER_NAME } from './paths.ts';

const RECORD_NAME = 'ostrel-base-files.json';
const RECORD_DRAFT_NAME = `${RECORD_NAME}.tmp`;
/** These change after the record is written. */
const UNRECORDED = new Set([RECORD_NAME, RECORD_DRAFT_NAME, MARKER_NAME, CONFIG_NAME, LAUNCHER_FOLDER_NAME]);

const RecordSchema = z.record(z.string(), z.tuple([z.number(), z.number()]));
type FileStamps = Map<string, readonly [size: number, modifiedMs: number]>;

export interface BaseCheck {
  /**
   * True when a record exists but has another form; the empty lists then say nothing about the
   * files.
   */
  readonly unreadable: boolean;
  readonly damaged: readonly string[];
  readonly added: readonly string[];
}

/** Undefined for a base without a record. Names are relative to the base, with forward slashes. */
export async function checkBaseFiles(base: string): Promise<BaseCheck | undefined> {
  const text = await readIfPresent(path.join(base, RECORD_NAME));
  if (text === undefined) return undefined;
  const record = RecordSchema.safeParse(parseJson(text)).data;
  if (!record) return { unreadable: true, damaged: [], added: [] };
  const found = await stampsOf(base);
  // A stamp of [12, 5.5] compares as "12,5.5". A recorded file that has gone gives undefined,
  // which equals no string, so it counts as damaged too.
  const damaged = Object.entries(record).filter(([name, stamp]) => found.get(name)?.join() !== stamp.join());
  const added = [...found.keys()].filter((name) => !Object.hasOwn(record, name));
  return { unreadable: false, damaged: damaged.map(([name]) => name), added };
}

export async function protectBaseFiles(base: string): Promise<void> {
  const found = await stampsOf(base);
  // Stamps taken before the mode change stay valid, since chmod alters neither size nor
  // modification time.
  await replacePrivateFile(path.join(base, RECORD_NAME), JSON.stringify(Object.fromEntries(found)), {
    temporaryName: RECORD_DRAFT_NAME,
  });
  await setModes(base, found, 0o444);
}

export async function releaseBaseFiles(base: string): Promise<void> {
  await setModes(base, await stampsOf(base), 0o644);
}

async function setModes(base: string, files: FileStamps, mode: number): Promise<void> {
  // One at a time: thousands at once would hold up every other file access of the process.
  for (const name of files.keys()) await chmod(path.join(base, name), mode);
}

async function stampsOf(base: string, prefix = '', found: FileStamps = new Map()): Promise<FileStamps> {
  // Only the top folder skips these names; a file of the same name deeper down is stamped.
  const entries = (await unlessMissing(readdir(path.join(base, prefix), { withFileTypes: true }), [])).filter(
    ({ name }) => prefix !== '' || !UNRECORDED.has(name),
  );
  // A symbolic link is neither file nor directory here, so it is not stamped, entered or given a
  // mode.
  const files = entries.filter((entry) => entry.isFile()).map(({ name }) => prefix + name);
  await Promise.all(
    files.map(async (name) => {
      const { size, mtimeMs } = await lstat(path.join(base, name));
      found.set(name, [size, mtimeMs]);
    }),
  );
  for (const entry of entries)
    if (entry.isDirectory()) await stampsOf(base, `${prefix}${entry.name}/`, found);
  return found;
}
