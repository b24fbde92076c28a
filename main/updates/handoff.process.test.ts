// The hand-off and the background preparation with the real helper, over stand-ins for the programs of macOS.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { readFile, rename, rm } from 'node:fs/promises';
import path from 'node:path';
import process from 'node:process';
import { expect, onTestFinished, test, vi } from 'vitest';
import { testFolder } from '../support/testing/folder.ts';
import { ManualScheduler } from '../support/testing/scheduler.ts';
import { writeBundle, writeTestHelper, zipBundle } from '../tools/update-helper/testing/bundles.ts';
import { InstallHandoff, inspectInstallHandoff } from './handoff.ts';
import { pruneInstallHandoffs } from './handoff/prune.ts';
import { type HandoffOptions, readSession, setPhase } from './handoff/session.ts';
import { BackgroundUpdatePreparation } from './preparation.ts';

/**
 * The helper works in a process of its own, so its effects on disk are polled for up to 30 s.
 */
const eventually = (read: () => unknown) => expect.poll(read, { timeout: 30_000 });

/**
 * Installs a bundle of version 1.0.0 and zips one of 1.1.0 as its update. Fields of `update`
 * replace the defaults: { version: '0.5.0' } packs a version other than the 1.1.0 that the test
 * then asks for.
 */
function installation(update: { version?: string; signer?: string } = {}) {
  const folder = testFolder();
  const applications = path.join(folder, 'Applications');
  const bundle = writeBundle(applications, { version: '1.0.0' });
  const opened = path.join(folder, 'opened');
  // Opening the new bundle creates the file `opened`, which is how a test sees that the new
  // version was launched.
  const archive = zipBundle(writeBundle(folder, { version: '1.1.0', open: `touch '${opened}'`, ...update }));
  const options: HandoffOptions = {
    platform: 'darwin',
    directory: path.join(folder, 'update-install'),
    executable: path.join(bundle, 'Contents', 'MacOS', 'Ostrel'),
    version: '1.0.0',
    helper: writeTestHelper(folder),
  };
  // The generation is looked up at each call, because it exists only once a hand-off has written
  // active.json. Before that the read throws.
  const inSession = (name: string) =>
    readFileSync(path.join(options.directory, readSession(options)!.generation, name), 'utf8');
  const installed = () => readFileSync(path.join(bundle, 'Contents', 'Info.plist'), 'utf8');
  const said: string[] = [];
  // A second preparation with another version over the same directory acts as the application
  // after its update.
  const preparation = (currentVersion: string) =>
    new BackgroundUpdatePreparation({
      ...options,
      currentVersion,
      handoffDirectory: options.directory,
      stateDirectory: null,
      onDiagnostic: ({ code, attributes }) =>
        void said.push(`${code} ${attributes?.['reason'] ?? ''}`.trim()),
    });
  return { options, applications, archive, opened, inSession, installed, preparation, said };
}

/** The helper waits for the end of the process that handed over, so that must be another than the test's. */
async function handOver(options: HandoffOptions, words: readonly (string | undefined)[], then: string) {
  // JSON literals are valid source here, so quotes and backslashes in paths survive. `then` runs
  // only once prepare has resolved.
  const program = `
    import { InstallHandoff } from ${JSON.stringify(path.join(import.meta.dirname, 'handoff.ts'))};
    const handoff = new InstallHandoff(${JSON.stringify(options)});
    await handoff.prepare(...${JSON.stringify(words)});
    ${then}`;
  const [code] = await once(
    spawn(process.execPath, ['--input-type=module', '-e', program], { stdio: 'inherit' }),
    'exit',
  );
  // A rejected prepare or `then` would end the program with another code.
  expect(code).toBe(0);
}

test('a prepared update replaces the bundle, the old version yields meanwhile, and the new one completes it', async () => {
  const { options, applications, archive, opened, inSession, installed, preparation, said } = installation();
  const preparing = preparation('1.0.0');
  // The second round asks for the same version and archive, so it must find the first copy and
  // report only "reused".
  for (let round = 0; round < 2; round++) {
    preparing.begin('1.1.0', archive);
    await preparing.settled();
  }
  expect(said).toEqual([
    'background-prepare-started',
    'background-prepare-completed',
    'background-prepare-reused',
  ]);
  // Only the prepared copy has this file.
  writeFileSync(path.join(preparing.preparedDirectory!, 'copy/Ostrel.app/adopted'), '');

  // After installing() resolves the program has nothing left to wait for and exits, which frees
  // the helper to replace the bundle.
  await handOver(options, ['1.1.0', archive, preparing.preparedDirectory], 'await handoff.installing();');
  await eventually(() => existsSync(opened)).toBe(true);
  expect([installed(), existsSync(path.join(applications, 'Ostrel.app/adopted'))]).toEqual(['1.1.0', true]);
  // Whoever inspects waits 10 s for the helper's answer, which starts Node.js here and may take longer.
  const inspect = (version: string) => inspectInstallHandoff({ ...options, version });
  // The session goes from 1.0.0 to 1.1.0, so while its phase is live only a start of 1.0.0 yields.
  // 0.9.0 is neither end and starts normally.
  await eventually(() => inspect('1.0.0').yield).toBe(true);
  expect(inspect('0.9.0').yield).toBe(false);

  // An inspection whose probe fails returns a `complete` that does nothing, so both steps are
  // repeated until the phase is written.
  await eventually(async () => {
    await inspect('1.1.0').complete();
    return inSession('phase');
  }).toBe('complete');
  await eventually(() => readdirSync(applications)).toEqual(['Ostrel.app']);
});

test('a helper whose session is removed does not wait for the new version any longer', async () => {
  const { options, archive, opened } = installation();
  const pidFile = `${opened}.pid`;
  const helper = `${options.helper}-noting-its-pid`;
  // `exec` keeps the process id of the shell, so the noted id is that of the real helper.
  writeFileSync(helper, `#!/bin/sh\necho $$ > '${pidFile}'; exec '${options.helper}' "$@"\n`, {
    mode: 0o755,
  });
  await handOver({ ...options, helper }, ['1.1.0', archive], 'await handoff.installing();');
  await eventually(() => existsSync(opened)).toBe(true);
  // An orphan that nobody reaps keeps its entry, but has no command line.
  const command = `/proc/${readFileSync(pidFile, 'utf8').trim()}/cmdline`;
  // A missing entry and an empty command line both count as ended.
  const isRunning = async () => (await readFile(command, 'utf8').catch(() => '')) !== '';
  // Without this check the last expectation would also pass for a helper that had ended before its
  // session was removed.
  expect(await isRunning()).toBe(true);
  await rm(options.directory, { recursive: true });
  await eventually(isRunning).toBe(false);
});

test.for([
  [{ signer: 'app.ostrel.runtime OTHERTEAM1' }, 'foreign-signature'],
  [{ signer: 'app.other TEAM123456' }, 'foreign-signature'],
  [{ version: '0.5.0' }, 'other-version'],
] as const)('a package with %j is neither prepared nor installed', async ([update, reason]) => {
  const { options, applications, archive, inSession, installed, preparation, said } = installation(update);
  const preparing = preparation('1.0.0');
  preparing.begin('1.1.0', archive);
  await preparing.settled();
  expect(said.at(-1)).toBe(`background-prepare-failed ${reason}`);

  // This hand-off can run in the test's own process, since the helper refuses the package before
  // it would wait for that process to end.
  const handoff = new InstallHandoff(options);
  await expect(handoff.prepare('1.1.0', archive, preparing.preparedDirectory)).rejects.toThrow(
    'Update window could not open',
  );
  // The failed prepare cancels itself, hence the phase 'cancel', and the installed bundle is
  // untouched.
  expect([inSession('phase'), installed(), readdirSync(applications)]).toEqual([
    'cancel',
    '1.0.0',
    ['Ostrel.app'],
  ]);
  // Cancelling dropped the helper, so installing() rejects before it writes a phase. The session
  // stays set, so the same instance also refuses a second prepare.
  await expect(handoff.installing()).rejects.toThrow('Update helper exited before installation');
  await expect(handoff.prepare('1.1.0', archive)).rejects.toThrow('Invalid update handoff');
});

test('a runtime that ends without saying "installing" keeps its version, and starts as usual', async () => {
  const { options, applications, archive, inSession, installed } = installation();
  // With nothing to run after prepare, the process ends while the phase is still 'preparing'.
  await handOver(options, ['1.1.0', archive], '');
  await eventually(() => [inSession('phase'), readdirSync(applications)]).toEqual([
    'interrupted',
    ['Ostrel.app'],
  ]);
  // 'interrupted' is not a live phase, so even the version that the session started from does not
  // yield.
  expect([installed(), inspectInstallHandoff(options).yield]).toEqual(['1.0.0', false]);
});

test('a prepared copy that is no longer newer is discarded', async () => {
  const { archive, preparation, said } = installation();
  const preparing = preparation('1.0.0');
  preparing.begin('1.1.0', archive);
  await preparing.settled();
  await preparing.cleanup();
  await preparation('1.1.0').cleanup();
  // The first two entries are "started" and "completed". Nothing else precedes the discard, so the
  // cleanup as 1.0.0 kept the copy.
  expect(said.slice(2)).toEqual(['background-prepare-discarded stale']);
  expect(readdirSync(preparing.preparedDirectory!)).toEqual(['request.json']);
});

test('on Windows the helper gets its texts and the lease; one that never answers is stopped', async () => {
  const folder = testFolder({ '.v/': '' });
  const helper = path.join(folder, 'helper');
  // `echo` adds a line break, so the file never equals 'ready' exactly and counts as no answer.
  // "$2" is the session folder, after the command.
  writeFileSync(helper, '#!/bin/sh\necho ready > "$2/ready"; echo $$ > "$2/pid"; exec sleep 100\n', {
    mode: 0o755,
  });
  // Only `title` can be written as a line: `broken` holds a line break, `key1` has a digit and
  // `blank` is empty once trimmed.
  const helperText = () => ({ title: 'Mise à jour', broken: 'a\nclose=b', key1: 'x', blank: ' ' });
  const options = {
    ...installation().options,
    platform: 'win32',
    executable: path.join(folder, 'Ostrel.exe'),
    helper,
    helperText,
  } as const;
  const read = (name: string) =>
    readFileSync(path.join(options.directory, readSession(options)!.generation, name), 'utf8');
  const scheduler = new ManualScheduler();
  const handoff = new InstallHandoff(options, scheduler);
  onTestFinished(() => handoff.cancel());
  // The handler is attached at once, so the rejection is never unhandled while the test waits for
  // other things.
  const failure = handoff.prepare('1.1.0').catch((error: Error) => error.message);
  // The line break shows that the id is written in full, so the helper runs before the time limit
  // is made to expire.
  await eventually(() => read('pid')).toMatch(/\n/);
  // Without an archive the limit is 10 s, which the manual scheduler ends without real waiting.
  await scheduler.expire(10_000);
  expect(await failure).toBe('Update window could not open');
  expect(['text', 'install-lock', 'phase'].map(read)).toEqual([
    'title=Mise à jour\n',
    path.join(folder, '.v/install.lock'),
    'cancel',
  ]);
  await eventually(() => existsSync(`/proc/${read('pid').trim()}`)).toBe(false);
});

test('a phase that a reader blocks on Windows is written at a later attempt, and leaves no temporary file', async () => {
  const session = testFolder();
  const held = Object.assign(new Error('held'), { code: 'EBUSY' });
  // The first two calls fail and later ones really rename. The darwin call uses up one failure and
  // rejects at once; the win32 call meets the other, pauses and succeeds at its second attempt.
  const move = vi.fn(rename).mockRejectedValueOnce(held).mockRejectedValueOnce(held);
  await expect(setPhase(session, 'cancel', { platform: 'darwin', move })).rejects.toBe(held);
  await setPhase(session, 'installing', { platform: 'win32', move });
  expect(readdirSync(session)).toEqual(['phase']);
});

test('pruning takes finished sessions and half-removed ones, and nothing else', async () => {
  // 36 equal hexadecimal digits pass as a session name.
  const [active, live, finished, claimed] = ['a', 'b', 'c', 'd'].map((digit) => digit.repeat(36));
  // The active session stays although its phase is finished, and 'prepared' stays because its name
  // is no session name. The claimed folder goes without any phase being read.
  const directory = testFolder({
    'active.json': JSON.stringify({ generation: active, executable: '/app', from: '1', to: '2' }),
    [`${active}/phase`]: 'complete',
    [`${live}/phase`]: 'installing',
    [`${finished}/phase`]: 'expired',
    [`${claimed}.pruning/text`]: '',
    'prepared/phase': 'complete',
  });
  await pruneInstallHandoffs({ platform: 'darwin', directory, executable: '/app', version: '2', helper: '' });
  expect(readdirSync(directory).toSorted()).toEqual([active, 'active.json', live, 'prepared']);
});
