// Read-only file access for scripts.
import { lstat, readdir, realpath, stat } from 'node:fs/promises';
import path from 'node:path';
import { isPlainRecord, type PlainRecord } from '../../contracts/values/records.ts';
import { OstrelToolPolicy, type ToolCaller, type ToolPolicyOptions } from '../../governance/policy.ts';
import { readFileText } from '../../office/file-text.ts';
import type { ScriptGrant } from '../../scripts/script-runner.ts';
import { isWithin } from '../../support/contained-path.ts';
import { assertJudged, atExactPath } from '../../support/exact-path.ts';
import { Slots } from '../../support/slots.ts';

/**
 * Gives scripts two read-only functions, one for a file's text and one for a folder's entries. A
 * given path is resolved against the access object's folder and through links, held to that folder
 * if the access is confined, judged by `authorize`, and opened at its real path once
 * `assertJudged` has compared it with the judged ones. The access object carries the shared state:
 * the slots that bound parallel reads and the count behind approval ids. A given path is judged
 * before a slot is taken, so waiting for its approval leaves the slots to others.
 */
const SCRIPT_LIST_MAX_ENTRIES = 5000;
const MAX_DEPTH = 32;
const MAX_PATH_LENGTH = 4096;
/** A script may ask for thousands of files or folders at once, and the application must stay quick meanwhile. */
const MAX_PARALLEL_READS = 4;

/**
 * Numbers in names count by value, so b2 comes before b10, and the fixed locale keeps the order
 * independent of the computer's language.
 */
const NAME_ORDER = new Intl.Collator('en', { numeric: true });

export interface ScriptFileAccess {
  /** The real path of the folder where relative paths start. */
  readonly directory: string;
  /** Nothing outside the folder can be read, nor what needs approval: nobody watches a check, and somebody else may have written it. */
  readonly confined?: boolean;
  readonly reads: Slots;
  readonly pdfText: (file: string, signal: AbortSignal) => Promise<{ text: string; truncated: boolean }>;
  /** Resolves when the path may be read, to the real paths that it was judged by. */
  authorize(target: string, signal: AbortSignal): Promise<readonly string[]>;
}

interface PolicyFilesOptions
  extends
    Omit<ScriptFileAccess, 'authorize' | 'reads'>,
    Pick<ToolPolicyOptions, 'policy' | 'sessionFiles' | 'ownAttachments'> {
  /** Only where a person can answer. */
  readonly caller?: ToolCaller;
}

export function policyScriptFiles({
  policy,
  sessionFiles,
  ownAttachments,
  caller,
  ...access
}: PolicyFilesOptions): ScriptFileAccess {
  const { directory } = access;
  const judge = new OstrelToolPolicy({ policy, directory, sessionFiles, ownAttachments });
  // Counted per access object, so a script that needs approval twice asks as callId-f1 and then
  // callId-f2.
  let approvals = 0;
  return {
    ...access,
    reads: new Slots(MAX_PARALLEL_READS),
    // `confined` is read from `this`, so a copy of the object with `confined` set refuses instead
    // of asking. Call it as a method of the object, or `this` is lost.
    async authorize(filePath, signal) {
      const { effect, key, targets, sessionRead, inspections } = await judge.evaluate(
        'read',
        { filePath },
        caller?.sessionId,
      );
      const judged = inspections.flatMap((target) => [target.path, target.actual]);
      if (effect === 'allow') return judged;
      if (!caller || this.confined) throw protectedPlace(filePath);
      approvals += 1;
      const request = {
        action: 'approval.wait',
        sessionId: caller.sessionId,
        callId: `${caller.callId}-f${approvals}`,
        tool: 'read',
        arguments: { filePath },
        persistentKey: key,
        toolPermission: 'file:read',
        ...(sessionRead && { sessionRead }),
      } as const;
      await caller.ask({ ...request, targets: [...targets] }, signal);
      return judged;
    },
  };
}

/** The files of a run that nobody attends. A protected root may lie in the folder, also behind a link. */
export async function unattendedScriptFiles(
  directory: string,
  roots: readonly string[],
  pdfText: ScriptFileAccess['pdfText'],
): Promise<ScriptFileAccess> {
  // A root may be given as a link, so its real path is protected too. A root that can't be
  // resolved, such as a missing folder, stays as given.
  const real = await Promise.all(roots.map((root) => realpath(root).catch(() => root)));
  const protectedRoots = [...new Set([...roots, ...real])];
  const policy = { protectedRoots, readOnlyRoots: [], connectorRules: {} };
  return policyScriptFiles({ policy, directory, confined: true, pdfText });
}

/** The real path of an existing folder, else null. */
export async function scriptDirectory(given: string | null | undefined): Promise<string | null> {
  if (!given) return null;
  const real = await realpath(given).catch(() => null);
  return real !== null && (await stat(real).catch(() => null))?.isDirectory() ? real : null;
}

/** Without access, every call fails with the reason. */
export function scriptFileGlobals(files: ScriptFileAccess | null, missingReason: string): ScriptGrant[] {
  const global = (
    name: string,
    run: (access: ScriptFileAccess, given: PlainRecord, signal: AbortSignal) => Promise<unknown>,
  ): ScriptGrant => ({
    name,
    async call(argument, signal) {
      // Checked at the call, not when the globals are built, so a script that reads no files still
      // runs.
      if (!files) throw new Error(missingReason);
      const given = argument ?? {};
      if (!isPlainRecord(given))
        throw new Error(`${name}() takes one object, for example { path: "invoices" }.`);
      return run(files, given, signal);
    },
  });
  return [
    global('listFiles', listFiles),
    global('readFile', async (access, given, signal) => {
      if (given['path'] === undefined)
        throw new Error('readFile() needs a path, for example { path: "notes.md" }.');
      return scriptFileText(access, given['path'], signal);
    }),
  ];
}

export async function scriptFileText(files: ScriptFileAccess, given: unknown, signal: AbortSignal) {
  const file = await allowedScriptPath(files, given, signal);
  const label = shown(files.directory, file);
  return files.reads.run(async () => {
    const content = await readFileText(file, label);
    if (content.kind === 'text') return { path: label, ...content };
    return { path: label, ...(await files.pdfText(file, signal)) };
  }, signal);
}

async function allowedScriptPath(
  files: ScriptFileAccess,
  given: unknown,
  signal: AbortSignal,
): Promise<string> {
  if (typeof given !== 'string' || given === '' || given.length > MAX_PATH_LENGTH) {
    throw new Error('path must be text: a file or folder path.');
  }
  const target = path.resolve(files.directory, given);
  const real = await realpath(target).catch(() => null);
  // The real path decides, since a link inside the folder may lead out of it. A missing path is
  // held to the same rule as it is spelled, so `../missing.txt` gets this refusal and not word
  // that nothing is there.
  if (files.confined && !isWithin(files.directory, real ?? target)) throw protectedPlace(target);
  const judged = await files.authorize(target, signal);
  // Told after judging, so that a refused path doesn't reveal whether it exists.
  if (real === null) throw new Error(`Not found: ${given}`);
  assertJudged(target, real, judged);
  return real;
}

async function listFiles(files: ScriptFileAccess, given: PlainRecord, signal: AbortSignal) {
  const entries: PlainRecord[] = [];

  /** Returns whether the listing was cut. */
  async function walk(folder: string, place: string, depth: number): Promise<boolean> {
    const names = await readdir(place).catch((cause: unknown) => {
      throw new Error(`${shown(files.directory, folder)} is not a folder.`, { cause });
    });
    for (const name of names.toSorted(NAME_ORDER.compare)) {
      signal.throwIfAborted();
      // The cut is reported when a further name turns up, so a folder of exactly 5000 files is
      // complete. A cut inside a subfolder returns true through the levels above.
      if (entries.length === SCRIPT_LIST_MAX_ENTRIES) return true;
      const entry = path.join(folder, name);
      // `lstat` keeps a link a link, so the walk doesn't follow it out of the folder or round in a
      // circle. An entry that vanished since `readdir` is skipped.
      const status = await lstat(path.join(place, name)).catch(() => null);
      if (!status || !(status.isSymbolicLink() || status.isDirectory() || status.isFile())) continue;
      const kind = status.isFile() ? 'file' : status.isDirectory() ? 'folder' : 'link';
      const size = kind === 'file' ? status.size : null;
      entries.push({
        path: shown(files.directory, entry),
        kind,
        size,
        modifiedAt: status.mtime.toISOString(),
      });
      // The start has depth 0. A folder found at depth 32 is listed but not entered, which doesn't
      // count as a cut.
      if (kind !== 'folder' || given['recursive'] !== true || depth >= MAX_DEPTH) continue;
      // Permission for a folder doesn't cover the folders below, so they are judged one by one,
      // and one refusal fails the whole listing. `entry` serves as its own real path because the
      // walk starts at a real path and enters no links.
      assertJudged(entry, entry, await files.authorize(entry, signal));
      if (await atExactPath(entry, (inner) => walk(entry, inner, depth + 1))) return true;
    }
    return false;
  }

  const start = await allowedScriptPath(files, given['path'] ?? '.', signal);
  // One slot covers the whole walk. A further slot per subfolder could leave parallel listings
  // waiting for each other.
  const truncated = await files.reads.run(() => atExactPath(start, (place) => walk(start, place, 0)), signal);
  return { entries, truncated };
}

/**
 * Paths in the folder are shown relative to it with forward slashes: in /work, /work/b2/a.md
 * becomes b2/a.md and the folder itself becomes `.`. Others stay absolute.
 */
function shown(directory: string, target: string): string {
  if (!isWithin(directory, target)) return target;
  return path.relative(directory, target).replaceAll(path.sep, '/') || '.';
}

function protectedPlace(target: string): Error {
  return new Error(
    `${target} is in a protected place. Reading it needs approval, which an automation can't ask for; read it in a chat instead.`,
  );
}
