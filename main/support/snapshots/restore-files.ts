// Names are held as Latin-1 text here, one character for each byte, so that names which are not UTF-8 survive.
import { lstat, readdir, rmdir, unlink } from 'node:fs/promises';
import path from 'node:path';
import { isInside } from '../contained-path.ts';
import { GitError } from './git.ts';

const ABSENT = '000000';
const INNER_REPOSITORY = '160000';

export interface SnapshotRepository {
  readonly workTree: string;
  readonly run: (words: readonly string[], input?: Uint8Array) => Promise<Buffer>;
}

interface Change {
  readonly name: string;
  readonly currentMode: string;
  readonly targetMode: string;
  readonly targetObject: string;
}

const splitAtZero = (output: Buffer) => output.toString('latin1').split('\0').slice(0, -1);
const joinWithZero = (lines: readonly string[]) =>
  Buffer.from(lines.map((line) => `${line}\0`).join(''), 'latin1');
const withParents = (name: string) => name.split('/').map((_, at, steps) => steps.slice(0, at + 1).join('/'));
const isIgnoreFile = ({ name }: Change) => path.posix.basename(name) === '.gitignore';

export interface RestoreRange {
  readonly target: string;
  /** A snapshot of the work tree as it is now. */
  readonly current: string;
  /** Files that equal none of these snapshots were edited since, and are left as they are. */
  readonly keepEditsSince?: readonly string[] | undefined;
}

export async function restoreFiles(repository: SnapshotRepository, range: RestoreRange) {
  const { target, current, keepEditsSince = [] } = range;
  const edited = await listEdits(repository, current, keepEditsSince);
  const changes = (await listChanges(repository, target, current)).filter(
    ({ name }) => !withParents(name).some((place) => edited.has(place)),
  );
  // The rules go back first: a file that was ignored then is missing from the target without being new.
  await apply(repository, changes.filter(isIgnoreFile));
  const ignored = new Set(
    splitAtZero(await repository.run(['ls-files', '-z', '--cached', '--ignored', '--exclude-standard'])),
  );
  await apply(
    repository,
    changes.filter((change) => !isIgnoreFile(change) && !ignored.has(change.name)),
  );
}

async function listEdits(repository: SnapshotRepository, current: string, since: readonly string[]) {
  let edited: Set<string> | undefined;
  for (const snapshot of since) {
    const changes = await listChanges(repository, current, snapshot);
    const written = new Set(
      changes.filter(({ targetMode }) => targetMode !== ABSENT).map(({ name }) => name),
    );
    edited = edited?.intersection(written) ?? written;
  }
  return edited ?? new Set<string>();
}

async function listChanges({ run, workTree }: SnapshotRepository, target: string, current: string) {
  const fields = splitAtZero(await run(['diff-tree', '-r', '-z', '--no-renames', current, target]));
  const changes: Change[] = [];
  for (let index = 0; index < fields.length; index += 2) {
    const [currentMode = '', targetMode = '', , targetObject = ''] = fields[index]!.slice(1).split(' ');
    changes.push({ name: fields[index + 1]!, currentMode, targetMode, targetObject });
  }
  // An inner repository's content is in no snapshot, so nothing there could be brought back.
  const inner = changes.filter(({ currentMode }) => currentMode === INNER_REPOSITORY);
  return changes.filter(
    ({ name, targetMode }) =>
      targetMode !== INNER_REPOSITORY &&
      !inner.some((repository) => `${name}/`.startsWith(`${repository.name}/`)) &&
      isInside(workTree, path.resolve(workTree, name)),
  );
}

/** A file that cannot be removed or written stays as it is, and the others go on. */
async function apply({ run, workTree }: SnapshotRepository, changes: readonly Change[]): Promise<void> {
  const place = (name: string) =>
    Buffer.concat([Buffer.from(workTree + path.sep), Buffer.from(name, 'latin1')]);
  // Removals first, for a file may stand where a folder comes back.
  for (const { name, targetMode } of changes) {
    if (targetMode === ABSENT) await unlink(place(name)).catch(() => undefined);
  }
  const writes: Change[] = [];
  for (const change of changes) {
    if (change.targetMode !== ABSENT && (await makeRoom(place(change.name)))) writes.push(change);
  }
  if (writes.length === 0) return;
  const entries = writes.map(
    ({ name, targetMode, targetObject }) => `${targetMode} ${targetObject}\t${name}`,
  );
  await run(['update-index', '-z', '--index-info'], joinWithZero(entries));
  await run(
    ['checkout-index', '--force', '-z', '--stdin'],
    joinWithZero(writes.map(({ name }) => name)),
  ).catch((error: unknown) => {
    if (!(error instanceof GitError) || error.exitCode === null) throw error;
  });
}

/** Git would delete a folder in a file's place with all that is in it. It only gives way when it holds no file. */
async function makeRoom(place: Buffer): Promise<boolean> {
  const facts = await lstat(place).catch(() => null);
  if (!facts?.isDirectory()) return true;
  return removeEmptyTree(place).then(
    () => true,
    () => false,
  );
}

async function removeEmptyTree(folder: Buffer): Promise<void> {
  for (const entry of await readdir(folder, { withFileTypes: true, encoding: 'buffer' })) {
    if (entry.isDirectory())
      await removeEmptyTree(Buffer.concat([folder, Buffer.from(path.sep), entry.name]));
  }
  await rmdir(folder);
}
