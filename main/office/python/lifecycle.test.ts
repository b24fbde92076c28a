/*
 * Tests how Python commands are recognised, how record lines and the configuration are read, how
 * the app base shares and stops its builds, and which environments the cleanup removes. The
 * cleanup tests lay out a small computer of marker and configuration files, prune it and compare
 * short summary strings. No interpreter runs: builds are promises that the test settles itself,
 * and time comes from a variable and a manual scheduler.
 */
import { existsSync, linkSync, mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { testFolder } from '../../support/testing/folder.ts';
import { ManualScheduler } from '../../support/testing/scheduler.ts';
import { AppPythonBase } from '../python-base.ts';
import { accountPythonLayout } from './layouts.ts';
import { recordPath } from './package-records.ts';
import type { PythonSystem } from './paths.ts';
import { pruneStalePythonEnvironments } from './pruning.ts';
import { commandUsesPython } from './python-commands.ts';

const never = new AbortController().signal;

// The last row holds near misses: "pip-audit", "my-python" and "happy.shx" contain a telling name
// or ending without being one.
test.for([
  ['cd x && Python3.13.exe -V', true],
  ['./make.sh', true],
  ['echo $VIRTUAL_ENV', true],
  ['pip-audit; my-python; ls happy.shx', false],
] as const)('%s needs Python: %s', ([command, expected]) =>
  expect(commandUsesPython(command)).toBe(expected),
);

test('a record line gives its path in the quoting of CSV', () => {
  // Doubled quotes stand for one. The third line never closes its quotes and the fourth has an
  // empty path, so neither gives a path.
  expect(['a/b.py,sha,1', '"a,""b"".py",,', '"a""', ',x'].map(recordPath)).toEqual([
    'a/b.py',
    'a,"b".py',
    undefined,
    undefined,
  ]);
});

test('Python is configured wholly or not at all', async () => {
  expect(await accountPythonLayout({ OSTREL_PYTHON_PATH: '' }, 'darwin')).toBeUndefined();
  await expect(accountPythonLayout({ OSTREL_PYTHON_PATH: '/p' }, 'darwin')).rejects.toThrow(
    '[python_configuration_unavailable]',
  );
});

test('waits share one build, a failure holds for five minutes, and a stop does not wait for ever', async () => {
  const runtime = { python: '/p', bin: '/b', office: '/o', identity: 'i' };
  const builds: PromiseWithResolvers<never>[] = [];
  const codes: string[] = [];
  const scheduler = new ManualScheduler();
  let now = 0;
  const base = new AppPythonBase({
    root: '/bases',
    scheduler,
    now: () => now,
    onDiagnostic: ({ code }) => codes.push(code),
    // push returns the new length, so one less is the index of the promise just added. It stays
    // pending until the test settles it.
    build: () => builds[builds.push(Promise.withResolvers()) - 1]!.promise,
  });
  // The wait that is given up and the one after it account for one build between them, as the
  // total of two at the end shows.
  await expect(base.ready(runtime, AbortSignal.abort('left'))).rejects.toBe('left');
  const waiting = base.ready(runtime);
  builds[0]?.reject(new Error('Disk full'));
  await expect(waiting).rejects.toThrow('Disk full');
  // The failure came at time 0, so one millisecond short of five minutes still repeats it, and
  // 300,000 lets a second build start.
  now = 299_999;
  await expect(base.ready(runtime)).rejects.toThrow('Disk full');
  now = 300_000;
  base.start(runtime);
  // The second build never settles, so only the 15-second limit can end the stop. Both run
  // together because awaiting the stop first would hang.
  await Promise.all([base.stop(), scheduler.expire(15_000)]);
  await expect(base.ready(runtime)).rejects.toThrow('was stopped');
  expect([builds.length, codes]).toEqual([2, ['python-base-failed', 'python-base-stop-expired']]);
});

async function computer(system: PythonSystem) {
  const root = testFolder({
    python: '',
    'office/requirements.txt': '',
    'outside/kept': '',
    'bases/cache/': '',
  });
  const at = (name: string) => path.join(root, name);
  const state = at('engines/signed-out/home/.python');
  const runtime = { python: at('python'), bin: root, office: at('office'), identity: 'a'.repeat(64) };
  // Repeats one letter to the length of a folder name on that system, so the first letter is
  // enough to tell environments apart in the summaries.
  const key = (letter: string) => letter.repeat(system === 'win32' ? 36 : 64);
  const packages = system === 'win32' ? 'Lib/site-packages' : 'lib/python3.13/site-packages';
  const { accountBase = '' } =
    (await accountPythonLayout(
      {
        OSTREL_PYTHON_PATH: runtime.python,
        OSTREL_UV_BIN: root,
        OSTREL_OFFICE_WHEELS: runtime.office,
        OSTREL_PYTHON_STATE: state,
        OSTREL_PYTHON_IDENTITY: runtime.identity,
      },
      system,
    )) ?? {};
  // The marker names the interpreter that the environment was made for. A base adds the .pth line
  // that links a chat to the packages of that base.
  function environment(folder: string, marker: string, base?: string, version = '3.13') {
    mkdirSync(path.join(folder, packages), { recursive: true });
    writeFileSync(path.join(folder, '.ostrel-python'), marker);
    writeFileSync(path.join(folder, 'pyvenv.cfg'), `version = ${version}\n`, { mode: 0o400 });
    if (base)
      writeFileSync(path.join(folder, packages, '_ostrel_shared_office.pth'), `${base}/${packages}\n`);
    return folder;
  }
  const appBase = environment(at(`bases/${key('0')}`), runtime.python);
  async function prune(enginesUseAppBase = true) {
    const request = { runtime, system, appBase, enginesRoot: at('engines'), signal: never };
    const { entries } = await pruneStalePythonEnvironments({
      ...request,
      isBusy: () => false,
      enginesUseAppBase: () => enginesUseAppBase,
    });
    // An entry reads like "p/3 interpreter-gone!": kind, first letter of the folder name or "own"
    // for the account base, reason, and "!" when it was removed.
    return entries.map(
      ({ kind, name, reason, removed }) =>
        `${kind}/${name === path.basename(accountBase) ? 'own' : name[0]} ${reason}${removed ? '!' : ''}`,
    );
  }
  return { at, state, key, environment, accountBase, prune, own: runtime.python, gone: at('gone') };
}

test('the cleanup removes only what nothing reaches, and follows no link', async () => {
  const { at, state, key, environment, accountBase, prune, own, gone } = await computer('darwin');
  const chat = (letter: string, marker: string, base?: string) =>
    environment(`${state}/projects/${key(letter)}`, marker, base);
  // The interpreters of bases 1 and 2 are gone, yet both stay because a chat that is kept links to
  // them.
  chat('1', own, environment(`${state}/shared/${key('1')}`, gone));
  chat('2', own, environment(at(`bases/${key('2')}`), gone));
  // Chat 3 goes because its interpreter is gone. Its link then no longer holds base 3, which goes
  // in the same run.
  const stale = chat('3', gone, environment(at(`bases/${key('3')}`), gone));
  // Neither link may lead the removal outside: the tree goes, while the file that both reach must
  // still exist afterwards.
  symlinkSync(at('outside'), `${stale}/link`);
  linkSync(at('outside/kept'), `${stale}/hard`);
  // Too long for a path, so looking it up fails in another way than for a missing file, and the
  // chat is kept as "unreadable".
  chat('4', `/${'x'.repeat(5000)}`);
  environment(`${state}/projects/.ostrel-delete-${'0'.repeat(16)}`, '');
  environment(accountBase, own);
  expect((await prune(false)).toSorted()).toEqual([
    'a/0 current',
    'a/2 linked',
    'a/3 other-key!',
    'p/1 interpreter-present',
    'p/2 interpreter-present',
    'p/3 interpreter-gone!',
    'p/4 unreadable',
    's/1 linked',
    's/own current',
    't/. leftover!',
  ]);
  expect([stale, at('outside/kept'), at('bases/cache')].map((place) => existsSync(place))).toEqual([
    false,
    true,
    true,
  ]);
  // Once the engines use the app base, the account's own base, "current" a moment ago, counts as
  // replaced.
  expect(await prune()).toContain('s/own replaced!');
});

test('on Windows a chat outlives its interpreter, unless its base or version is another', async () => {
  const { state, key, environment, accountBase, prune, gone } = await computer('win32');
  // All three chats name an interpreter that is gone, which alone removes none of them here. Chat
  // 2 links to another base and chat 3 has version 3.12 instead of 3.13.
  environment(`${state}/p/${key('1')}`, gone, accountBase);
  environment(`${state}/p/${key('2')}`, gone, `${state}/s/${key('9')}`);
  environment(`${state}/p/${key('3')}`, gone, accountBase, '3.12');
  // Left unsorted, so the order is checked too: chats before bases. The account base was never
  // created, so it has no entry.
  expect(await prune()).toEqual(['p/1 unproven', 'p/2 other-base!', 'p/3 other-version!', 'a/0 current']);
});
