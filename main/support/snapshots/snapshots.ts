import { existsSync } from 'node:fs';
import { copyFile, lstat, readFile, realpath, rm, stat } from 'node:fs/promises';
import path from 'node:path';
import type { EngineToolPart } from '../../contracts/engine/parts.ts';
import { RecentMap } from '../../contracts/values/recent-map.ts';
import { isWithin } from '../contained-path.ts';
import { sha256 } from '../digest.ts';
import { ignoreMissing } from '../missing-file.ts';
import { ensurePrivateFolder, replacePrivateFile } from '../private-file.ts';
import { KeyedQueue } from '../serial-queue.ts';
import type { GitSandbox } from './git-sandbox.ts';
import { GitError, type GitRunner } from './git.ts';
import { ownStep } from './own-changes.ts';
import {
  INNER_REPOSITORY,
  joinWithZero,
  restoreFiles,
  splitAtZero,
  type MoveToTrash,
  type RestoreRange,
  type SnapshotRepository,
  type SnapshotStep,
} from './restore-files.ts';

/** Passed with every command, so that a set-up that was cut short cannot leave one out. */
const SNAPSHOT_CONFIG = [
  'core.autocrlf=false',
  'core.longpaths=true',
  'core.symlinks=true',
  'core.fsmonitor=false',
  'feature.manyFiles=true',
  'core.splitIndex=false',
];
/** Outranks the work tree's own attributes, which would make Git convert what it stores and writes back. */
const RAW_BYTES = '* -text -filter -ident -working-tree-encoding\n';
/** As the index holds it. A false find does no harm, and most work trees are spared a process. */
const INNER_REPOSITORY_MODE = Buffer.from([0, 0, 0xe0, 0]);
const MAX_REMEMBERED_TIMES = 1_000;
const LOCK_FILES = ['index.lock', 'config.lock', 'HEAD.lock'];

/** Most folders are in none, and their prompts should not wait for a process to say so. */
async function mayBeInWorkTree(folder: string): Promise<boolean> {
  for (let place = await realpath(folder).catch(() => folder); ; place = path.dirname(place)) {
    if (await lstat(path.join(place, '.git')).catch(() => null)) return true;
    if (place === path.dirname(place)) return false;
  }
}

/** A chat's folder can go with a branch or a command, and going back has to bring it again. */
async function nearestFolder(folder: string): Promise<string> {
  const facts = await stat(folder).catch(() => null);
  return facts?.isDirectory() || folder === path.dirname(folder)
    ? folder
    : nearestFolder(path.dirname(folder));
}

async function takeSnapshot({ index, run, add }: SnapshotRepository): Promise<string | null> {
  const entries = await readFile(index).catch(ignoreMissing);
  if (entries?.includes(INNER_REPOSITORY_MODE)) await forgetInnerRepositories(run);
  await add();
  return (await run(['write-tree'])).toString().trim() || null;
}

async function addFiles(
  git: (words: readonly string[], launcher: readonly string[]) => Promise<unknown>,
  findLauncher: () => Promise<readonly string[]>,
): Promise<void> {
  let launcher: readonly string[];
  do {
    launcher = await findLauncher();
    // Exit code 1 means that some paths were skipped, such as an inner repository without a commit.
    await git(['add', '-A', '--ignore-errors', '.'], launcher).catch((error: unknown) => {
      if (!(error instanceof GitError) || error.exitCode !== 1) throw error;
    });
    // Another chat's command may have begun meanwhile.
  } while (launcher.length === 0 && (await findLauncher()).length > 0);
}

/** Git asks a repository that it knows for changes, and thereby runs the filters that its settings name. */
async function forgetInnerRepositories(run: SnapshotRepository['run']): Promise<void> {
  const entries = splitAtZero(await run(['ls-files', '-z', '--stage']));
  const inner = entries.filter((entry) => entry.startsWith(`${INNER_REPOSITORY} `));
  if (inner.length === 0) return;
  const names = inner.map((entry) => entry.slice(entry.indexOf('\t') + 1));
  await run(['update-index', '--force-remove', '-z', '--stdin'], joinWithZero(names));
}

/** Snapshots of Git work trees, each kept in a private repository. The member's own repository is only read. */
export class WorkTreeSnapshots {
  readonly #root: string;
  readonly #git: GitRunner;
  readonly #moveToTrash: MoveToTrash;
  readonly #sandbox: GitSandbox | undefined;
  readonly #queue = new KeyedQueue();
  readonly #gitFolders = new Set<string>();
  readonly #excludeFiles = new Map<string, string>();
  /** Left out until the next start, or every prompt would wait for the timeout again. */
  readonly #tooSlow = new Set<string>();
  /** When a snapshot last held the work tree as it was, by index and id. One that was made up for a step has its time. */
  readonly #takenAt = new RecentMap<number>(MAX_REMEMBERED_TIMES);

  constructor(root: string, git: GitRunner, moveToTrash: MoveToTrash, sandbox?: GitSandbox) {
    this.#root = root;
    this.#git = git;
    this.#moveToTrash = moveToTrash;
    this.#sandbox = sandbox;
  }

  /** Returns the id of a tree that holds the whole work tree around the folder; null outside one. */
  track(folder: string): Promise<string | null> {
    return this.#sequence(folder, (repository) => this.#take(repository));
  }

  /** What the tool calls have done since the snapshot `before`. */
  step(folder: string, before: string, calls: readonly EngineToolPart[]): Promise<SnapshotStep | null> {
    return this.#sequence(folder, async (repository) => {
      const after = await this.#take(repository);
      if (after === null) return null;
      const step = await ownStep(repository, { before, after }, calls);
      this.#takenAt.touch(repository.index + step.before, repository.takenAt(before));
      return step;
    });
  }

  /** Undoes what happened in the steps, where nobody has changed it since. Returns a snapshot of the outcome. */
  restore(folder: string, range: RestoreRange): Promise<string | null> {
    return this.#sequence(folder, async (repository) => {
      await restoreFiles(repository, range, this.#moveToTrash);
      return this.#take(repository);
    });
  }

  async #take(repository: SnapshotRepository): Promise<string | null> {
    const now = Date.now();
    const snapshot = await takeSnapshot(repository);
    if (snapshot !== null) this.#takenAt.touch(repository.index + snapshot, now);
    return snapshot;
  }

  async #sequence<Value>(
    folder: string,
    work: (repository: SnapshotRepository) => Promise<Value>,
  ): Promise<Value | null> {
    if (!this.#gitFolders.has(folder) && !(await mayBeInWorkTree(folder))) return null;
    this.#gitFolders.add(folder);
    const workTree = await this.#askForPath(await nearestFolder(folder), ['--show-toplevel']);
    // A work tree around the app's own data, such as a home folder, would have the app's databases rewound.
    if (workTree === null || isWithin(workTree, this.#root)) return null;
    return this.#queue.run(workTree, async () => {
      if (this.#tooSlow.has(workTree)) return null;
      try {
        return await work(await this.#open(workTree));
      } catch (error) {
        if (error instanceof GitError && error.timedOut) this.#tooSlow.add(workTree);
        throw error;
      }
    });
  }

  async #open(workTree: string): Promise<SnapshotRepository> {
    const directory = path.join(this.#root, sha256(workTree).slice(0, 32));
    const settings = [...SNAPSHOT_CONFIG, `core.hooksPath=${path.join(directory, 'no-hooks')}`];
    const common = [
      '--literal-pathspecs',
      `--git-dir=${directory}`,
      `--work-tree=${workTree}`,
      ...settings.flatMap((setting) => ['-c', setting]),
    ];
    // Git looks into inner repositories, and must not refresh their index while it does.
    const options = { cwd: workTree, env: { GIT_OPTIONAL_LOCKS: '0' } };
    const run: SnapshotRepository['run'] = (words, input) =>
      this.#git([...common, ...words], { ...options, ...(input && { input }) });
    const add = () =>
      addFiles(
        (words, launcher) => this.#git([...common, ...words], { ...options, launcher }),
        async () => (await this.#sandbox?.launcher(workTree, directory)) ?? [],
      );

    // Only this queue uses the repository, so a lock is what a killed Git left behind.
    await Promise.all(LOCK_FILES.map((name) => rm(path.join(directory, name), { force: true })));
    // Written last, the attributes also mark the set-up as complete.
    const attributes = path.join(directory, 'info', 'attributes');
    if (!existsSync(attributes)) {
      await ensurePrivateFolder(path.dirname(attributes));
      await run(['init', '--quiet', '--template=']);
      await replacePrivateFile(attributes, RAW_BYTES);
    }
    await this.#copyExcludes(workTree, path.join(directory, 'info', 'exclude'));
    const inside = (name: string) => path.join(directory, name);
    const index = inside('index');
    const takenAt = (snapshot: string) => this.#takenAt.get(index + snapshot) ?? Infinity;
    return { workTree, index, staging: inside('staging'), run, add, takenAt };
  }

  async #copyExcludes(workTree: string, copy: string): Promise<void> {
    const file =
      this.#excludeFiles.get(workTree) ?? (await this.#askForPath(workTree, ['--git-path', 'info/exclude']));
    if (file === null) return;
    this.#excludeFiles.set(workTree, file);
    await copyFile(file, copy).catch(() => undefined);
  }

  async #askForPath(cwd: string, words: readonly string[]): Promise<string | null> {
    // These questions run nothing, so a work tree of another user needs no exception in the member's settings.
    const question = ['-c', 'safe.directory=*', 'rev-parse', ...words];
    const output = await this.#git(question, { cwd }).catch(() => '');
    // Not trimmed: a folder's name may end in a space.
    const answer = output.toString().replace(/\r?\n$/, '');
    return answer === '' ? null : path.resolve(cwd, answer);
  }
}
