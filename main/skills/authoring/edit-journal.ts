/*
 * Keeps the record of one edit operation in its folder and takes the snapshot of the files that
 * the edit names. The record is checked against a strict schema on reading and encoded through the
 * same schema on writing, with file contents as base64. Snapshots hold the before and after bytes
 * in the shape that both the journal and the merge use.
 */
import { readFile } from 'node:fs/promises';
import path from 'node:path';
import { z } from 'zod';
import type { SkillFileChangesSchema } from '../../governance/bridge.ts';
import { lstatIfPresent, statWithoutLinks } from '../../support/link-free-path.ts';
import { replacePrivateFile } from '../../support/private-file.ts';
import { FileChangedError, NoPlainFileError, readUnsharedFile } from '../../support/steady-file.ts';
import { NATIVE_SKILL_PACKAGE_LIMITS as LIMITS } from '../package/limits.ts';
import { isPortablePackagePath } from '../package/paths.ts';
import { fail } from './error.ts';
import type { SkillFileChange } from './merge.ts';

const RECORD_NAME = 'operation.json';

export type RequestedChanges = z.infer<typeof SkillFileChangesSchema>;

/**
 * In memory the journal holds bytes, in JSON it holds base64: the three bytes of "abc" are stored
 * as "YWJj".
 */
const bytes = z.codec(z.string(), z.custom<Uint8Array>(), {
  decode: (text) => Buffer.from(text, 'base64'),
  encode: (content) => Buffer.from(content).toString('base64'),
});

const JournalSchema = z.strictObject({
  /** The call's input, by which a replay is told from a misuse of its key. */
  request: z.string(),
  /** As they were when the call first came. Dropped once there is a result. */
  files: z
    .array(z.strictObject({ path: z.string(), before: bytes.nullable(), after: bytes.nullable() }))
    .optional(),
  attempt: z
    .strictObject({
      revision: z.int(),
      hash: z.string(),
      number: z.int(),
      packageName: z.string(),
      files: z.array(z.strictObject({ path: z.string(), content: bytes })),
    })
    .optional(),
  nextAttempt: z.int().optional(),
  result: z.strictObject({ branchId: z.string(), unchanged: z.literal(true).optional() }).optional(),
});
export type EditJournal = z.output<typeof JournalSchema>;

/**
 * Null means that no record exists. A record that is not valid JSON or does not fit the schema
 * throws, so damage is not mistaken for a first call.
 */
export async function readEditJournal(folder: string): Promise<EditJournal | null> {
  const file = path.join(folder, RECORD_NAME);
  if (!(await lstatIfPresent(file))) return null;
  return JournalSchema.parse(JSON.parse(await readFile(file, 'utf8')));
}

/**
 * Gives back the journal it was handed, not a decoded copy, so a caller can save and go on in one
 * step.
 */
export async function saveEditJournal(folder: string, journal: EditJournal): Promise<EditJournal> {
  const text = JSON.stringify(z.encode(JournalSchema, journal));
  await replacePrivateFile(path.join(folder, RECORD_NAME), text, { temporaryName: 'next.json' });
  return journal;
}

/** Turns each before and after value into bytes, reading only files that the tool policy allowed for this call. */
export async function snapshotChanges(
  changes: RequestedChanges,
  sourcePaths: readonly string[],
  signal: AbortSignal,
): Promise<SkillFileChange[]> {
  const snapshots = new Map<string, SkillFileChange>();
  // Runs over every before and after value of the call. The values are awaited one after another,
  // which keeps the sum right.
  let totalBytes = 0;
  const snapshot = async (value: RequestedChanges[number]['before']) => {
    if (value === null) return null;
    const content =
      'text' in value ? Buffer.from(value.text) : await readSource(value.file_path, sourcePaths, signal);
    totalBytes += content.byteLength;
    // Twice the package limit, because a full package may appear once as before and once as after.
    if (totalBytes > 2 * LIMITS.maxTotalBytes)
      fail('input_invalid', 'Before/after files exceed package limits.');
    return content;
  };
  for (const { path: file, before, after } of changes) {
    // Checked before either side is read. A path named twice is refused, as it would leave two
    // competing versions of one file.
    if (snapshots.has(file) || !isPortablePackagePath(file, LIMITS)) {
      fail('input_invalid', 'File paths must be unique portable package paths.');
    }
    snapshots.set(file, { path: file, before: await snapshot(before), after: await snapshot(after) });
  }
  return [...snapshots.values()];
}

async function readSource(
  file: string,
  sourcePaths: readonly string[],
  signal: AbortSignal,
): Promise<Buffer> {
  // Compared as exact text, with no normalizing: a path spelled differently from the list is
  // refused even if it leads to the same file.
  if (!path.isAbsolute(file) || !sourcePaths.includes(file)) {
    fail('input_invalid', 'The runtime did not authorize the source file.');
  }
  try {
    const content =
      (await statWithoutLinks(file)) && (await readUnsharedFile(file, LIMITS.maxFileBytes, signal));
    // An empty file gives an empty buffer, which is truthy and accepted.
    if (content) return content;
  } catch (error) {
    if (error instanceof FileChangedError)
      fail('input_invalid', 'The source file changed while being snapshotted.');
    // A file that is not plain joins the common refusal below; unexpected errors and aborts go on
    // to the caller unchanged.
    if (!(error instanceof NoPlainFileError)) throw error;
  }
  return fail('input_invalid', 'Only bounded regular source files are accepted.');
}
