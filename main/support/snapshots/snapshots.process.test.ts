import { execFileSync } from 'node:child_process';
import { existsSync, lstatSync, readdirSync, readFileSync, readlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import process from 'node:process';
import { expect, test } from 'vitest';
import { testFolder } from '../testing/folder.ts';
import { execGit, GitError, gitEnvironment, type GitRunner } from './git.ts';
import { WorkTreeSnapshots } from './snapshots.ts';

const COMMIT = 'git add -A && git -c user.name=T -c user.email=t@example.test commit -qm x';

/** Every file below a folder with its bytes and execute bit, by a name of one character for each byte. */
function filesIn(folder: string, below = ''): Record<string, string> {
  const place = (name: string) => Buffer.from(path.join(folder, name), 'latin1');
  const files: Record<string, string> = {};
  for (const entry of readdirSync(place(below), 'latin1')) {
    const name = path.join(below, entry);
    const facts = lstatSync(place(name));
    if (facts.isDirectory()) Object.assign(files, filesIn(folder, name));
    else if (facts.isSymbolicLink()) files[name] = `-> ${readlinkSync(place(name))}`;
    else files[name] = `${facts.mode & 0o100 ? 'x' : '-'} ${readFileSync(place(name), 'latin1')}`;
  }
  return files;
}

function setUp(wrap: (git: GitRunner, environment: NodeJS.ProcessEnv) => GitRunner = (git) => git) {
  const base = testFolder({ 'work/': '', 'home/': '' });
  const [folder, root] = [path.join(base, 'work'), path.join(base, 'snapshots')];
  const env = gitEnvironment({ PATH: process.env['PATH'], HOME: path.join(base, 'home') });
  const sh = (script: string) => execFileSync('bash', ['-ec', script], { cwd: folder, env, stdio: 'pipe' });
  const snapshots = new WorkTreeSnapshots(root, wrap(execGit(env), env));
  const track = async (place = folder) => (await snapshots.track(place))!;
  return { base, folder, root, sh, snapshots, track };
}

test.for([
  [
    'changed, new and deleted files',
    'echo a > a; mkdir d; echo b > d/b',
    'echo 2 > a; rm -r d; echo n > new',
  ],
  [
    'line endings, whatever the attributes and the settings ask for',
    String.raw`printf '*.txt text eol=crlf ident filter=upper\n*.u working-tree-encoding=UTF-16\n' > .gitattributes
     git config --global core.autocrlf true; git config --global filter.upper.smudge 'tr a-z A-Z'
     printf 'a\nb\r\n$Id$\n' > a.txt; printf 'c\r\nd\n' > plain; printf 'e' > odd.u`,
    'echo x | tee a.txt plain odd.u',
  ],
  ['the execute bit', 'echo a > on; chmod +x on; echo b > off', 'chmod -x on; chmod +x off'],
  [
    'odd names',
    String.raw`for name in '*' ':(top)x' '-rf' ' a ' 'é"\' $'two\nlines' $'\xff\xfe' same; do echo a > "./$name"; done`,
    String.raw`for name in '*' ':(top)x' '-rf' ' a ' 'é"\' $'two\nlines' $'\xff\xfe' $'\xfd' '?ame'; do echo b > "./$name"; done`,
  ],
  [
    'a file that became a folder, and the reverse',
    'echo a > f; mkdir d; echo b > d/b',
    'rm -r f d; mkdir -p f/g; echo c | tee f/g/c d',
  ],
  [
    'a folder that became a link out of the work tree',
    'mkdir d; echo b > d/b; ln -s d/b link; echo theirs > ../home/b',
    'rm -r d link; ln -s ../home d; echo c > link',
  ],
  [
    'a file that was ignored until the agent changed the rules',
    'echo .env > .gitignore; echo secret > .env',
    'echo other > .gitignore; echo n > other',
    { other: '- n\n' },
  ],
  [
    'ignored files are left alone',
    'echo "*.log" > .gitignore; echo mine >> .git/info/exclude; echo a | tee a a.log mine',
    'echo b | tee a a.log mine new.log',
    { 'a.log': '- b\n', mine: '- b\n', 'new.log': '- b\n' },
  ],
  [
    'a folder with an ignored file does not give way',
    'echo "*.log" > .gitignore; echo a > f',
    'rm f; mkdir f; echo b | tee f/b f/b.log',
    { f: undefined, 'f/b.log': '- b\n' },
  ],
] as const)('restores bit for bit: %s', async ([, before, change, kept]) => {
  const { base, folder, sh, snapshots, track } = setUp();
  sh(`git init -q; echo first > first; ${COMMIT}; echo staged > staged; git add staged`);
  sh(before);
  const [original, home] = [filesIn(folder), filesIn(path.join(base, 'home'))];
  const target = await track();
  sh(change);
  const [changed, current] = [filesIn(folder), await track()];

  await snapshots.restore(folder, { target, current });
  // The member's own repository is among these files.
  expect(filesIn(folder)).toEqual({ ...original, ...(kept as object | undefined) });
  expect(filesIn(path.join(base, 'home'))).toEqual(home);
  await snapshots.restore(folder, { target: current, current: await track(), keepEditsSince: [target] });
  expect(filesIn(folder)).toEqual(changed);
});

test('undoing a restore keeps what was edited in between', async () => {
  const { folder, sh, snapshots, track } = setUp();
  sh('git init -q; echo old | tee a both');
  const rewound = await track();
  sh('mkdir d; echo agent | tee a both d/b');
  const left = await track();
  await snapshots.restore(folder, { target: rewound, current: left });
  sh('rmdir d; echo member | tee both d new');
  const edited = filesIn(folder);
  await snapshots.restore(folder, { target: left, current: await track(), keepEditsSince: [rewound] });
  expect(filesIn(folder)).toEqual({ ...edited, a: '- agent\n' });
});

test('going back once more keeps what was edited since the first time, and only that', async () => {
  const { folder, sh, snapshots, track } = setUp();
  sh('git init -q; echo 1 | tee agent member stuck');
  const first = await track();
  sh('echo 2 | tee agent member stuck');
  const second = await track();
  sh('echo 3 | tee agent member stuck');
  const left = await track();
  await snapshots.restore(folder, { target: second, current: left });
  // "stuck" is as if the restore had not reached it.
  sh('echo edited > member; echo 3 > stuck');
  await snapshots.restore(folder, { target: first, current: await track(), keepEditsSince: [second, left] });
  expect(filesIn(folder)).toMatchObject({ agent: '- 1\n', member: '- edited\n', stuck: '- 1\n' });
});

test("leaves inner repositories alone, with or without a commit, and runs none of the member's hooks", async () => {
  const { base, folder, sh, snapshots, track } = setUp();
  sh(`git init -q; echo a > a; git init -q empty; git init -q old; (cd old; echo a > a; ${COMMIT})`);
  const target = await track();
  sh(`echo b | tee a empty/b old/a; (cd old; ${COMMIT}); git init -q new; cd new; echo n > n; ${COMMIT}`);
  sh(`mkdir ~/hooks; git config --global core.hooksPath ~/hooks
      for hook in post-checkout post-index-change; do
        printf '#!/bin/sh\ntouch ~/ran' > ~/hooks/$hook; chmod +x ~/hooks/$hook
      done`);
  const changed = filesIn(folder);
  await snapshots.restore(folder, { target, current: await track() });
  expect(filesIn(folder)).toEqual({ ...changed, a: '- a\n' });
  expect(existsSync(path.join(base, 'home/ran'))).toBe(false);
});

test("a subfolder stands for its work tree; there is no snapshot outside one, or of the app's own data", async () => {
  const { base, folder, root, sh, snapshots, track } = setUp();
  expect(await snapshots.track(folder)).toBeNull();
  sh('git init -q ..');
  expect(await snapshots.track(folder)).toBeNull();
  expect(existsSync(root)).toBe(false);
  sh(`rm -rf ${base}/.git; git init -q; mkdir sub; echo a > a`);
  expect(await track(path.join(folder, 'sub'))).toMatch(/^[\da-f]{40}$/);
  expect(await track(path.join(folder, 'sub'))).toBe(await track());
});

test('works after a snapshot was killed, and a failed restore deletes nothing', async () => {
  let failing = '';
  const { folder, root, sh, snapshots, track } = setUp((git) => async (words, options) => {
    if (words.includes(failing)) throw new GitError('killed');
    return git(words, options);
  });
  sh('git init -q; echo a > a');
  const target = await track();
  writeFileSync(path.join(root, readdirSync(root)[0]!, 'index.lock'), 'half an index');
  sh('echo b > a');
  const current = await track();
  for (failing of ['diff-tree', 'ls-files', 'update-index', 'checkout-index']) {
    await expect(snapshots.restore(folder, { target, current })).rejects.toThrow('git failed');
    expect(filesIn(folder)['a']).toBe('- b\n');
  }
  failing = '';
  await snapshots.restore(folder, { target, current });
  expect(filesIn(folder)['a']).toBe('- a\n');
});

test('a folder that took too long is not tried again', async () => {
  let attempts = 0;
  const { folder, sh, snapshots } = setUp((git, environment) => (words, options) => {
    if (!words.includes('add')) return git(words, options);
    attempts += 1;
    return execGit(environment, 20)(['-c', 'alias.hang=!sleep 600', 'hang'], options);
  });
  sh('git init -q');
  await expect(snapshots.track(folder)).rejects.toMatchObject({ timedOut: true });
  expect([await snapshots.track(folder), attempts]).toEqual([null, 1]);
});
