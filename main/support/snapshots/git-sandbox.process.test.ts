/*
 * Runs real Git on Linux to see when `GitSandbox` confines it, and that confinement keeps hidden
 * files out without changing the snapshot. `setUp` wires `WorkTreeSnapshots` to a runner that
 * notes for each `add` whether launcher words came with it. The startup record is the switch:
 * while it exists, a command counts as running, and the sandbox looks for it whenever a launcher
 * is asked for. Each test ends early where the command sandbox reports a gap.
 */
import { execFileSync } from 'node:child_process';
import {
  closeSync,
  openSync,
  readdirSync,
  readlinkSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import process from 'node:process';
import { expect, test } from 'vitest';
import { commandSandbox } from '../command-sandbox.ts';
import { testFolder } from '../testing/folder.ts';
import { GitSandbox } from './git-sandbox.ts';
import { execGit, gitEnvironment } from './git.ts';
import { WorkTreeSnapshots } from './snapshots.ts';

/** A member whose home is a link, as on some systems, and who keeps some settings in the work tree. */
async function setUp(workTree: string) {
  const base = testFolder({
    'real/data/': '',
    'real/logins/key': 'secret',
    [`real/${workTree}/settings/passwords`]: 'own',
  });
  symlinkSync('real', path.join(base, 'home'));
  // Leads from a hidden place into the work tree, so `GitSandbox` has to leave it open, or
  // `settings/passwords` would count as deleted.
  symlinkSync(`${workTree}/settings`, path.join(base, 'real/linked-logins'));
  const at = (name: string) => path.join(base, 'home', name);
  const withRealPlaces = (name: string) => [at(name), path.join(base, 'real', name)];
  const folder = path.join(base, 'real', workTree);
  const record = at('data/startup-files.json');
  const commandPlaces = {
    kind: 'bubblewrap',
    privateFolder: at('data/sandbox'),
    trash: at('Trash'),
    startupRecord: record,
    application: withRealPlaces('data'),
    hidden: [...withRealPlaces('logins'), at('linked-logins')],
  } as const;
  const options = { toolPolicy: { scratchRoots: withRealPlaces('data/workspaces'), commandPlaces } };
  const env = gitEnvironment({ PATH: process.env['PATH'], HOME: at('') });
  const git = execGit(env);
  /** Whether each reading of the files was confined, and what happens during the next. */
  const reads = { confined: [] as boolean[], meanwhile: () => {} };
  const snapshots = new WorkTreeSnapshots(
    at('data/snapshots'),
    async (words, more) => {
      if (!words.includes('add')) return git(words, more);
      reads.confined.push(Boolean(more.launcher?.length));
      // The hook is picked when this `add` starts, so a test sets it before `track`; it runs once
      // Git has ended.
      return git(words, more).finally(reads.meanwhile);
    },
    async () => undefined,
    new GitSandbox(() => options),
  );
  return {
    folder,
    at,
    git,
    reads,
    sh: (script: string) =>
      execFileSync('bash', ['-ec', script], { cwd: folder, env, stdio: 'pipe', encoding: 'utf8' }),
    track: () => snapshots.track(folder),
    commandRuns: () => writeFileSync(record, '[]'),
    // Throws when no record is there, so `commandRuns` has to come first.
    commandsEnded: () => rmSync(record),
    gap: await commandSandbox({ ...commandPlaces, sockets: [] }).gap(),
  };
}

/**
 * Processes that have ended or belong to others throw and count as no; the caller polls, so a
 * missed look does no harm.
 */
function isOpenInGit(folder: string): boolean {
  return readdirSync('/proc').some((pid) => {
    try {
      const opened = readdirSync(`/proc/${pid}/fd`).map((name) => readlinkSync(`/proc/${pid}/fd/${name}`));
      return opened.some((file) => file.endsWith(folder));
    } catch {
      return false;
    }
  });
}

test.runIf(process.platform === 'linux')(
  'a folder that becomes a link while Git reads it brings nothing hidden into a snapshot',
  async () => {
    const { folder, at, sh, track, commandRuns, gap } = await setUp('work');
    if (gap) return;
    commandRuns();
    // Opening a pipe to read waits for a writer, so this `.gitignore` holds Git inside `d`.
    sh('git init -q; mkdir d; echo own > d/key; mkfifo d/.gitignore');
    const tracking = track().catch(() => null);
    // Git then knows the names, and waits for the rules.
    await expect.poll(() => isOpenInGit(path.join(folder, 'd')), { timeout: 10_000 }).toBe(true);
    renameSync(path.join(folder, 'd'), at('moved'));
    // Both folders hold a `key`, so a Git that looked up `d/key` by its path again would now read
    // "secret" instead of "own".
    symlinkSync(at('logins'), path.join(folder, 'd'));
    // Opening with `r+` does not wait for a reader on Linux; closing gives Git an end of file, and
    // it goes on.
    closeSync(openSync(at('moved/.gitignore'), 'r+'));
    await tracking;
    const [repository = ''] = readdirSync(at('data/snapshots'));
    // Lists unreachable objects too, so a blob shows even if `add` failed before any tree was
    // written.
    const objects = 'cat-file --batch-all-objects --batch';
    expect(sh(`git --git-dir=${at('data/snapshots')}/${repository} ${objects}`)).not.toContain('secret');
  },
);

test.runIf(process.platform === 'linux')(
  'a sandbox that fails is no Git that skipped some files',
  async () => {
    const { folder, git, gap } = await setUp('work');
    if (gap) return;
    // The missing source makes `bwrap` quit before Git starts; its code must come out as null.
    const launcher = ['bwrap', '--bind', '/not-there', '/not-there', '--'];
    await expect(git(['version'], { cwd: folder, launcher })).rejects.toMatchObject({ exitCode: null });
  },
);

test.runIf(process.platform === 'linux').for([
  ['in the open', 'work'],
  ["in a folder of the application's that commands may use", 'data/workspaces/chat'],
  ['in a hidden folder', 'logins/work'],
  ['that is a hidden folder', 'logins'],
] as const)(
  'only a command that may still run has Git confined, which finds the same: a work tree %s',
  async ([, workTree]) => {
    const { at, reads, sh, track, commandRuns, commandsEnded, gap } = await setUp(workTree);
    if (gap) return;
    // The inner repository's data lie outside the work tree, and a confined `add` must still reach
    // them to record its commit.
    sh(`git init -q; echo a > a; git init -q --separate-git-dir ${at('inner.git')} inner; cd inner; echo b > b
      git add -A; git -c user.name=T -c user.email=t@example.test commit -qm x`);
    const tree = await track();
    commandRuns();
    expect(await track()).toBe(tree);
    commandsEnded();
    reads.meanwhile = commandRuns;
    expect(await track()).toBe(tree);
    // The third reading began unconfined and the record appeared as it ended, so a fourth,
    // confined one follows.
    expect(reads.confined).toEqual([false, true, false, true]);
  },
);
