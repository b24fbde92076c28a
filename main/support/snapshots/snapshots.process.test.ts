import { execFileSync } from 'node:child_process';
import {
  existsSync,
  lstatSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import process from 'node:process';
import { setTimeout } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import { testFolder } from '../testing/folder.ts';
import { moveToTrash } from '../trash.ts';
import { filesNamedIn } from './found-files.ts';
import { execGit, GitError, gitEnvironment, type GitRunner } from './git.ts';
import { WorkTreeSnapshots } from './snapshots.ts';

/** What another program does just before a change to the disk, and again just after it. */
const race = vi.hoisted(() => ({ exchange() {}, changes: 0 }));
vi.mock('node:fs/promises', async (original) => {
  const real = await original<typeof import('node:fs/promises')>();
  const raced = (['chmod', 'mkdir', 'readdir', 'rename', 'rm', 'rmdir'] as const).map((name) => {
    const change = real[name] as (...words: unknown[]) => Promise<unknown>;
    const changeInRace = (...words: unknown[]) => {
      if (race.changes++ === 0) race.exchange();
      return change(...words).finally(() => {
        if (--race.changes === 0) race.exchange();
      });
    };
    return [name, changeInRace];
  });
  return { ...real, ...Object.fromEntries(raced) };
});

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
  const home = path.join(base, 'home');
  const own = { PATH: process.env['PATH'], HOME: home };
  const sh = (script: string) =>
    execFileSync('bash', ['-ec', script], { cwd: folder, env: own, stdio: 'pipe' });
  const env = gitEnvironment({ ...own, PATH: `${home}/bin:${own.PATH}` });
  const trash = path.join(base, 'trash');
  const snapshots = new WorkTreeSnapshots(root, wrap(execGit(env), env), (file) => moveToTrash(file, trash));
  const track = async (place = folder) => (await snapshots.track(place))!;
  const trashed = () => (existsSync(trash) ? readdirSync(path.join(trash, 'files')).toSorted() : []);
  return { base, folder, root, sh, snapshots, track, trashed };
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
    // The Trash takes no name that is not UTF-8.
    { '\xff\xfe': '- b\n', '\xfd': '- b\n' },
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

  const after = await snapshots.restore(folder, { current, steps: [{ before: target, after: current }] });
  // The member's own repository is among these files.
  expect(filesIn(folder)).toEqual({ ...original, ...(kept as object | undefined) });
  expect(filesIn(path.join(base, 'home'))).toEqual(home);
  await snapshots.restore(folder, { current: await track(), steps: [{ before: current, after: after! }] });
  expect(filesIn(folder)).toEqual(changed);
});

test('undoes what the steps did, and keeps what somebody else made or changed meanwhile', async () => {
  const { folder, sh, snapshots, track, trashed } = setUp();
  sh('git init -q; echo 0 | tee agent member both; mkdir empty');
  const first = await track();
  sh('mkdir -p made/in; echo 1 | tee agent member both agent-new empty/new made/in/new');
  const steps = [{ before: first, after: await track() }];
  sh('echo mine | tee member both member-new');
  const second = await track();
  sh('echo 2 | tee agent both');
  steps.push({ before: second, after: await track() });
  sh('echo late > late; echo more >> agent-new');

  const current = await track();
  const after = (await snapshots.restore(folder, { current, steps }))!;
  const restored = { agent: '- 0\n', both: '- mine\n', member: '- mine\n', late: '- late\n' };
  expect(filesIn(folder)).toMatchObject({
    ...restored,
    'agent-new': '- 1\nmore\n',
    'member-new': '- mine\n',
  });
  expect(trashed()).toEqual(['agent', 'both', 'new', 'new.2']);
  // Of the emptied folders, only those go that are as new as the files.
  expect(readdirSync(folder)).toContain('empty');
  expect(readdirSync(folder)).not.toContain('made');

  // The way back keeps edits since, too.
  sh('echo later > agent');
  await snapshots.restore(folder, { current: await track(), steps: [{ before: current, after }] });
  expect(filesIn(folder)).toMatchObject({ agent: '- later\n', both: '- 2\n' });
});

interface OwnCall {
  readonly tool: string;
  readonly input: Record<string, string>;
  readonly status?: 'completed' | 'error';
  /** In milliseconds: how long the call took, and how long before the change it had ended. */
  readonly lasted?: number;
  readonly ended?: number;
  /** What the member did before it. */
  readonly earlier?: string;
}

const UNTOUCHED = { old: '- 1\n', gone: undefined, made: '- 1\n', other: '- 1\n' };

test.for<[string, OwnCall, object]>([
  [
    'a command changes the files that it names; all others may be the member’s',
    { tool: 'bash', input: { command: "sed -i s/0/1/ old; printf 1 > 'made'\nnode build.js" } },
    { old: '- 0\n', gone: '- 0\n', made: undefined },
  ],
  [
    'a long one leaves time to change a file that it only reads',
    { tool: 'bash', input: { command: 'node --test old > made' }, lasted: 6_000 },
    { gone: '- 0\n', made: undefined },
  ],
  [
    'but not one that it writes first',
    { tool: 'bash', input: { command: 'echo 1 > old; npm test' }, lasted: 6_000, ended: -5_000 },
    { old: '- 0\n', gone: '- 0\n' },
  ],
  [
    'one that writes last: the member may have done so before',
    { tool: 'bash', input: { command: 'npm test; echo 1 >> old' }, lasted: 6_000 },
    { gone: '- 0\n' },
  ],
  [
    'a short one that only reads the file',
    { tool: 'bash', input: { command: 'cat old; sleep 2' }, lasted: 2_000 },
    { gone: '- 0\n' },
  ],
  [
    'a short one makes what its script names',
    { tool: 'bash', input: { command: 'sh run.sh' }, earlier: 'echo "echo 1 | tee old other" > run.sh' },
    { gone: '- 0\n', other: undefined },
  ],
  [
    'the member had changed the file before',
    { tool: 'bash', input: { command: 'echo 1 > old' }, earlier: 'echo mine > old' },
    { gone: '- 0\n' },
  ],
  [
    'a file tool changes its own file, however long the agent writes the text',
    { tool: 'write', input: { filePath: '/work/old', content: 'See made.' }, lasted: 60_000 },
    { old: '- 0\n' },
  ],
  ['a refused call', { tool: 'write', input: { filePath: '/work/old' }, status: 'error' }, {}],
  ['a reading call', { tool: 'read', input: { filePath: '/work/old' } }, {}],
  [
    'nobody knows when a file went',
    { tool: 'bash', input: { command: 'touch made' }, ended: 60_000 },
    { gone: '- 0\n' },
  ],
])('a step holds only what the calls are sure to have done: %s', async ([, call, undone]) => {
  const { tool, input, status = 'completed', lasted = 0, ended = 0, earlier } = call;
  const { folder, sh, snapshots, track } = setUp();
  sh('git init -q; echo 0 | tee old gone');
  const before = await track();
  if (earlier) {
    sh(earlier);
    await setTimeout(500);
  }
  const metadata = { found: await filesNamedIn(input['command'] ?? '', folder) };
  sh('rm gone; echo 1 | tee old made other');
  const end = Date.now() - ended;
  const time = { start: end - lasted, end };
  const state = { status, input, title: '', output: '', error: '', metadata, time } as const;
  const ids = { id: 'prt', sessionID: 'ses', messageID: 'msg', callID: 'call' };
  const step = (await snapshots.step(folder, before, [{ ...ids, type: 'tool', tool, state }]))!;
  expect(step.after).toBe(await track());
  await snapshots.restore(folder, { current: step.after, steps: [step] });
  const { old, gone, made, other } = filesIn(folder);
  expect({ old, gone, made, other }).toEqual({ ...UNTOUCHED, ...undone });
});

test.runIf(process.platform === 'linux')(
  'a program that exchanges a folder with a link leads no change out of the work tree',
  async () => {
    const { base, folder, sh, snapshots, track, trashed } = setUp();
    const at = (name: string) => path.join(base, name);
    sh('git init -q; mkdir -p d/sub; echo 0 | tee d/old d/sub/gone d/file');
    const original = filesIn(folder);
    const before = await track();
    sh(`rm -r d/sub d/file; mkdir -p d/file/empty; echo 1 | tee d/old d/made
        mkdir -p ~/autostart/file/empty; echo mine | tee ~/autostart/old ~/autostart/made`);
    const current = await track();
    const home = () => [
      filesIn(at('home')),
      readdirSync(at('home'), { recursive: true, encoding: 'utf8' }).toSorted(),
    ];
    const untouched = home();

    symlinkSync(at('home/autostart'), at('link'));
    race.exchange = () => {
      renameSync(at('work/d'), at('moving'));
      renameSync(at('link'), at('work/d'));
      renameSync(at('moving'), at('link'));
    };
    try {
      await snapshots.restore(folder, { current, steps: [{ before, after: current }] });
    } finally {
      race.exchange = () => {};
    }
    expect(home()).toEqual(untouched);
    expect(filesIn(folder)).toEqual(original);
    expect(trashed()).toEqual(['made', 'old']);
  },
);

test('without a Trash every file stays', async () => {
  const { base, folder, sh, snapshots, track } = setUp();
  writeFileSync(path.join(base, 'trash'), 'no folder');
  sh('git init -q; echo 0 | tee changed deleted');
  const before = await track();
  sh('echo 1 | tee changed new; rm deleted');
  const current = await track();
  await snapshots.restore(folder, { current, steps: [{ before, after: current }] });
  expect(filesIn(folder)).toMatchObject({ changed: '- 1\n', new: '- 1\n', deleted: '- 0\n' });
});

test('a file stays when its earlier text cannot be written, and a private one stays private', async () => {
  const { folder, sh, snapshots, track, trashed } = setUp((git) => async (words, options) => {
    const output = await git(words, options);
    const staging = words.find((word) => word.startsWith('--prefix='))?.slice('--prefix='.length);
    if (staging) rmSync(path.join(staging, 'lost'));
    return output;
  });
  sh('git init -q; echo 0 | tee lost key; chmod 600 key');
  const before = await track();
  sh('echo 1 | tee lost key');
  const current = await track();
  await snapshots.restore(folder, { current, steps: [{ before, after: current }] });
  expect(filesIn(folder)).toMatchObject({ lost: '- 1\n', key: '- 0\n' });
  expect(trashed()).toEqual(['key']);
  expect(lstatSync(path.join(folder, 'key')).mode & 0o777).toBe(0o600);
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
  const current = await track();
  await snapshots.restore(folder, { current, steps: [{ before: target, after: current }] });
  expect(filesIn(folder)).toEqual({ ...changed, a: '- a\n' });
  expect(existsSync(path.join(base, 'home/ran'))).toBe(false);
});

test('runs nothing that a repository inside the work tree names, over three messages', async () => {
  const { base, sh, track } = setUp();
  sh(`git init -q; echo a > a; git init -q inner; cd inner; echo a > a; ${COMMIT}
      printf '* filter=theirs\n' > .gitattributes
      git config filter.theirs.clean 'touch ~/ran; cat'`);
  // Of one size, so that Git has to look at the content.
  for (const text of ['b', 'c', 'd']) {
    await track();
    sh(`echo ${text} > inner/a`);
  }
  await track();
  expect(existsSync(path.join(base, 'home/ran'))).toBe(false);
});

test("neither the member's settings nor a program in their home folder run anything or write a trace", async () => {
  const { base, sh, track } = setUp();
  sh(`git init -q; echo a > a; mkdir ~/bin; printf '#!/bin/sh\ntouch ~/ran' > ~/bin/git; chmod +x ~/bin/git
      for target in normal event perf; do git config --global trace2.\${target}Target ~/ran; done`);
  rmSync(path.join(base, 'home/ran'), { force: true });
  expect(await track()).toMatch(/^[\da-f]{40}$/);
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
  // It went with a branch, perhaps.
  sh('rmdir sub');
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
  const range = { current, steps: [{ before: target, after: current }] };
  for (failing of ['diff-tree', 'ls-files', 'update-index', 'checkout-index']) {
    await expect(snapshots.restore(folder, range)).rejects.toThrow('git failed');
    expect(filesIn(folder)['a']).toBe('- b\n');
  }
  failing = '';
  await snapshots.restore(folder, range);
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
