/*
 * Runs real shells to check what a command's result holds and that nothing it started outlives the
 * run. A manual scheduler stands in for the clock, so a time limit passes when a test says so.
 * Process ids printed by the command let the tests watch the shell and its background process
 * separately.
 */
import process from 'node:process';
import { expect, test, vi } from 'vitest';
import { isProcessAlive } from '../../support/process-alive.ts';
import { testFolder } from '../../support/testing/folder.ts';
import { ManualScheduler } from '../../support/testing/scheduler.ts';
import { planShell, runPlanShell, type PlanShellRun } from './shell.ts';

function run(command: string, changes: Partial<PlanShellRun> = {}, scheduler = new ManualScheduler()) {
  const defaults = {
    shell: planShell({}, null),
    launcher: [],
    cwd: testFolder(),
    environment: { PATH: process.env['PATH'] },
    timeoutMs: 1500,
    signal: new AbortController().signal,
    onOutput: () => undefined,
  };
  return runPlanShell({ ...defaults, command, ...changes }, scheduler);
}

// Fish is not among the accepted shells and gives way to bash. On Windows a Git Bash wins, and
// PowerShell is the fallback.
test.each([
  [{ SHELL: '/usr/local/bin/fish' }, null, false, '/bin/bash'],
  [{ SHELL: '/bin/zsh' }, null, false, '/bin/zsh'],
  [{}, String.raw`C:\Git\bin\bash.exe`, true, String.raw`C:\Git\bin\bash.exe`],
  [
    { SystemRoot: String.raw`D:\Windows` },
    null,
    true,
    String.raw`D:\Windows\System32\WindowsPowerShell\v1.0\powershell.exe`,
  ],
])('the shell for %j', (environment, gitBash, isWindows, path) => {
  expect(planShell(environment, gitBash, isWindows).path).toBe(path);
});

test('only the end of a long output is kept, and nothing of the environment is inherited', async () => {
  // The command prints 100,003 characters, of which the last 30,000 are kept: 29,997 times x and
  // the three of "é[]". HOME is empty because the environment passed in holds only PATH.
  const { output, exitCode } = await run('head -c 100000 /dev/zero | tr "\\0" x; printf "é[$HOME]"; exit 3');
  expect(output).toBe(`${'x'.repeat(29_997)}é[]\n\n(Earlier output was cut; only the end is shown.)`);
  expect(exitCode).toBe(3);
});

test.each([
  ['timed out', 'The command was stopped after 2 seconds.'],
  ['stopped', 'The command was stopped.'],
])('a background process that outlives its shell is ended when the run is %s', async (how, note) => {
  const scheduler = new ManualScheduler();
  const stop = new AbortController();
  const printed = Promise.withResolvers<string>();
  // The sleep inherits the ignored TERM, so that signal alone does not end it. It also holds the
  // output open after the shell has gone, which keeps the run from closing by itself.
  const result = run(
    `trap '' TERM; sleep 600 & echo $$ $!`,
    { signal: stop.signal, onOutput: printed.resolve },
    scheduler,
  );
  const [shell = 0, background = 0] = (await printed.promise).split(' ').map(Number);
  // Only once the shell is gone does the stop below prove that its orphan is reached too.
  await vi.waitUntil(() => !isProcessAlive(shell), { timeout: 20_000 });
  expect(isProcessAlive(background)).toBe(true);

  // The limit of 1500 ms appears as 2 seconds in the note because it is rounded.
  if (how === 'stopped') stop.abort();
  else await scheduler.expire(1500);
  expect(await result).toMatchObject({
    output: `${await printed.promise}\n\n${note}`,
    timedOut: how === 'timed out',
  });
  await vi.waitUntil(() => !isProcessAlive(background), { timeout: 20_000 });
});

test('a run fails when it cannot start', async () => {
  await expect(run('true', { cwd: '/no/such/folder' })).rejects.toThrow('ENOENT');
  // A signal that is already aborted rejects with its own reason before a process is started.
  await expect(run('true', { signal: AbortSignal.abort(new Error('Too late')) })).rejects.toThrow('Too late');
});
