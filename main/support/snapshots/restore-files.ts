// Names are held as Latin-1 text here, one character for each byte, so that names which are not UTF-8 survive.
import { isUtf8 } from 'node:buffer';
import { randomUUID } from 'node:crypto';
import {
  chmod,
  constants,
  copyFile,
  lstat,
  mkdir,
  readdir,
  readlink,
  rename,
  rm,
  rmdir,
  symlink,
} from 'node:fs/promises';
import path from 'node:path';
import { isInside } from '../contained-path.ts';
import { atExactPath, atFolder } from '../exact-path.ts';
import { ignoreTaken } from '../new-file.ts';
import { removeTree } from '../remove-tree.ts';

export const ABSENT = '000000';
export const INNER_REPOSITORY = '160000';

export interface SnapshotRepository {
  readonly workTree: string;
  /** The file that holds Git's index. */
  readonly index: string;
  /** For files on their way back into the work tree. */
  readonly staging: string;
  readonly run: (words: readonly string[], input?: Uint8Array) => Promise<Buffer>;
  /** Brings the index up to the files of the work tree. No other command reads them. */
  readonly add: () => Promise<void>;
  /** When the work tree was last as the snapshot holds it. Infinity when that is no longer known. */
  readonly takenAt: (snapshot: string) => number;
}

/** Snapshots around a turn, or around an earlier restore. */
export interface SnapshotStep {
  readonly before: string;
  readonly after: string;
}

export interface RestoreRange {
  /** A snapshot of the work tree as it is now. */
  readonly current: string;
  /** What is undone, oldest first. */
  readonly steps: readonly SnapshotStep[];
}

/** Rejects when the file cannot be brought back from there; it then stays where it is. */
export type MoveToTrash = (file: string) => Promise<void>;

interface Entry {
  readonly mode: string;
  readonly object: string;
}

interface Change {
  readonly name: string;
  readonly current: Entry;
  readonly target: Entry;
  /** Before the first step that is undone for it. */
  readonly since: number;
}

export const splitAtZero = (output: Buffer) => output.toString('latin1').split('\0').slice(0, -1);
export const joinWithZero = (lines: readonly string[]) =>
  Buffer.from(lines.map((line) => `${line}\0`).join(''), 'latin1');
const isSame = (one: Entry, other: Entry) => one.mode === other.mode && one.object === other.object;
const isIgnoreFile = ({ name }: Change) => path.posix.basename(name) === '.gitignore';

/** Undoes the steps file by file, as far back as nobody else has changed the file. */
export async function restoreFiles(
  repository: SnapshotRepository,
  range: RestoreRange,
  moveToTrash: MoveToTrash,
): Promise<void> {
  const changes = await planChanges(repository, range);
  // The rules go back first: a file that was ignored then is missing from the target without being new.
  await apply(repository, changes.filter(isIgnoreFile), moveToTrash);
  const ignored = new Set(
    splitAtZero(await repository.run(['ls-files', '-z', '--cached', '--ignored', '--exclude-standard'])),
  );
  const others = changes.filter((change) => !isIgnoreFile(change) && !ignored.has(change.name));
  await apply(repository, others, moveToTrash);
}

async function planChanges(repository: SnapshotRepository, { current, steps }: RestoreRange) {
  const planned = new Map<string, Change>();
  const changedSince = new Set<string>();
  for (const { before, after } of steps.toReversed()) {
    if (before === after) continue;
    const since = repository.takenAt(before);
    const changesSince = await differences(repository, after, current);
    for (const [name, [earlier, later]] of await differences(repository, before, after)) {
      const now = changesSince.get(name)?.[1] ?? later;
      const reached = planned.get(name)?.target ?? now;
      if (changedSince.has(name) || isSame(reached, earlier)) continue;
      if (isSame(reached, later)) planned.set(name, { name, current: now, target: earlier, since });
      else changedSince.add(name);
    }
  }
  const changes = [...planned.values()].filter(({ current: now, target }) => !isSame(now, target));
  // An inner repository's content is in no snapshot, so nothing there could be brought back.
  const inner = changes.filter((change) => change.current.mode === INNER_REPOSITORY);
  return changes.filter(
    ({ name, target }) =>
      target.mode !== INNER_REPOSITORY &&
      !inner.some((one) => `${name}/`.startsWith(`${one.name}/`)) &&
      isInside(repository.workTree, path.resolve(repository.workTree, name)),
  );
}

/** By name: what each file that differs is in the one tree, and what in the other. */
export async function differences({ run }: SnapshotRepository, from: string, to: string) {
  const found = new Map<string, readonly [Entry, Entry]>();
  if (from === to) return found;
  const fields = splitAtZero(await run(['diff-tree', '-r', '-z', '--no-renames', from, to]));
  for (let index = 0; index < fields.length; index += 2) {
    const [fromMode = '', toMode = '', fromObject = '', toObject = ''] = fields[index]!.slice(1).split(' ');
    found.set(fields[index + 1]!, [
      { mode: fromMode, object: fromObject },
      { mode: toMode, object: toObject },
    ]);
  }
  return found;
}

export async function setEntries(
  { run }: SnapshotRepository,
  entries: readonly (Entry & { readonly name: string })[],
): Promise<void> {
  // Removals first, for a file may stand where a folder comes back.
  const ordered = entries.toSorted((one, other) => +(other.mode === ABSENT) - +(one.mode === ABSENT));
  const lines = ordered.map(({ name, mode, object }) => `${mode} ${object}\t${name}`);
  await run(['update-index', '-z', '--index-info'], joinWithZero(lines));
}

/** A file that cannot be removed or written stays as it is, and the others go on. */
async function apply(
  repository: SnapshotRepository,
  changes: readonly Change[],
  moveToTrash: MoveToTrash,
): Promise<void> {
  const { run, workTree, staging } = repository;
  const writes = changes.filter(({ target }) => target.mode !== ABSENT);
  await removeTree(staging);
  try {
    if (writes.length > 0) {
      await setEntries(
        repository,
        writes.map(({ name, target }) => ({ name, ...target })),
      );
      const names = joinWithZero(writes.map(({ name }) => name));
      await run(['checkout-index', '-z', '--stdin', `--prefix=${staging}/`], names);
    }
    // Removals first, for a file may stand where a folder comes back.
    for (const { name, target, since } of changes) {
      if (target.mode !== ABSENT) continue;
      const clear = (folder: Buffer) => clearFile(folder, name, moveToTrash);
      await inFolderOf(workTree, name, clear, { removeNewerThan: since }).catch(() => undefined);
    }
    for (const { name } of writes) await putBack(repository, name, moveToTrash).catch(() => undefined);
  } finally {
    await removeTree(staging);
  }
}

export function placeOf(folder: string, name: string): Buffer {
  return entryOf(Buffer.from(folder), name);
}

const entryOf = (folder: Buffer, name: string) =>
  Buffer.concat([folder, Buffer.from(path.sep + name, 'latin1')]);

/**
 * Lets `work` use the folder that holds a file. A link could lead out of the work tree, and a program that a command
 * has left running may put one there at any time. Folders that are newer than a time go when they are left empty.
 */
function inFolderOf(
  workTree: string,
  name: string,
  work: (folder: Buffer) => Promise<void>,
  { makeFolders = false, removeNewerThan = Infinity } = {},
): Promise<void> {
  const descend = async (folder: Buffer, [step, ...below]: readonly string[]): Promise<void> => {
    if (step === undefined) return work(folder);
    const next = entryOf(folder, step);
    if (makeFolders) await mkdir(next).catch(ignoreTaken);
    await atFolder(next, (held) => descend(held, below));
    if ((await lstat(next)).birthtimeMs > removeNewerThan) await rmdir(next).catch(() => undefined);
  };
  return atExactPath(workTree, (root) => descend(Buffer.from(root), name.split('/').slice(0, -1)));
}

/** The file waits beside its place, so that a full disk is noticed before what stands there has gone. */
function putBack(
  { workTree, staging }: SnapshotRepository,
  name: string,
  moveToTrash: MoveToTrash,
): Promise<void> {
  const put = async (folder: Buffer) => {
    const [staged, place] = [placeOf(staging, name), entryOf(folder, path.posix.basename(name))];
    const waiting = entryOf(folder, `.${randomUUID()}`);
    const earlier = await lstat(place).catch(() => null);
    // Nobody else can exchange the file as yet.
    if (earlier?.isFile()) await keepAccess(staged, earlier.mode);
    try {
      await moveInto(staged, waiting);
      // A folder only gives way when it holds no file.
      if (earlier?.isDirectory()) await removeEmptyTree(place);
      else await clearFile(folder, name, moveToTrash);
      await rename(waiting, place);
    } catch (error) {
      await rm(waiting, { force: true });
      throw error;
    }
  };
  return inFolderOf(workTree, name, put, { makeFolders: true });
}

/** A snapshot knows who may run a file, but not who may read it. */
async function keepAccess(file: Buffer, earlierMode: number): Promise<void> {
  const facts = await lstat(file);
  const access = earlierMode & 0o666;
  // A link's own mode means nothing, and the change would reach its target.
  if (facts.isFile()) await chmod(file, facts.mode & 0o100 ? access | ((access & 0o444) >> 2) : access);
}

/** Rejects when something has to stay there. */
async function clearFile(folder: Buffer, name: string, moveToTrash: MoveToTrash): Promise<void> {
  const place = entryOf(folder, path.posix.basename(name));
  const facts = await lstat(place).catch(() => null);
  if (facts === null) return;
  if (facts.isDirectory() || !isUtf8(Buffer.from(name, 'latin1')))
    throw new Error('The Trash cannot take it.');
  await moveToTrash(place.toString());
}

async function removeEmptyTree(folder: Buffer): Promise<void> {
  await atFolder(folder, async (held) => {
    for (const entry of await readdir(held, { withFileTypes: true, encoding: 'buffer' })) {
      if (entry.isDirectory()) await removeEmptyTree(entryOf(held, entry.name.toString('latin1')));
    }
  });
  await rmdir(folder);
}

async function moveInto(file: Buffer, place: Buffer): Promise<void> {
  try {
    await rename(file, place);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EXDEV') throw error;
    // Neither follows a link that has come there meanwhile.
    if ((await lstat(file)).isSymbolicLink()) await symlink(await readlink(file, 'buffer'), place);
    else await copyFile(file, place, constants.COPYFILE_EXCL);
  }
}
