/*
 * Checks what the runtime says about its system: the languages, the claimed platform, the boot and
 * the figures of its processes. The first two are tested with made-up environments, the last two
 * against the machine that runs the test.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import process from 'node:process';
import { expect, test } from 'vitest';
import { readBootId } from './boot.ts';
import { createMetrics } from './metrics.ts';
import { claimSystem, languagesOf } from './system.ts';

test.each([
  [{ LANG: 'de_DE.UTF-8' }, ['de-DE']],
  [{ LANGUAGE: 'pt_BR:en', LANG: 'pt_BR.UTF-8' }, ['pt-BR', 'en']],
  [{ LC_ALL: 'fr_FR@euro', LANG: 'de_DE' }, ['fr-FR']],
  [{ LANG: 'C.UTF-8' }, ['en-US']],
  [{ LANG: 'POSIX' }, ['en-US']],
  [{}, ['en-US']],
])('the languages of %o are %o', (environment, languages) => {
  expect(languagesOf(environment)).toEqual(languages);
});

test('only a checkout can claim to be another system, and only one that exists', () => {
  const wish = { OSTREL_HOST_STANDIN: 'win32-x64' };
  expect(claimSystem(false, wish).system).toBe('win32');
  // Compares with a claim made without the wish, so the test holds on whichever system it runs.
  expect(claimSystem(true, wish).system).toBe(claimSystem(true, {}).system);
  expect(() => claimSystem(false, { OSTREL_HOST_STANDIN: 'amiga-68k' })).toThrow('darwin or win32');
});

test('this system names its boot', async () => {
  expect(await readBootId()).not.toBeNull();
});

test('the process figures cover this process and what it started, with the work since the last reading', async () => {
  // Works for 200 ms of processor time when asked, however long that takes on a busy machine.
  const program = `process.stdin.on('data', () => {
    const before = process.cpuUsage();
    for (let used = 0; used < 200_000; ) used = Object.values(process.cpuUsage(before)).reduce((a, b) => a + b);
    console.log('done');
  });`;
  const busy = spawn(process.execPath, ['-e', program]);
  try {
    await once(busy, 'spawn');
    const metrics = createMetrics();
    const start = performance.now();
    // Sets the starting point: the next reading reports the work done since this one.
    metrics.processes();
    busy.stdin.write('work');
    // The child answers only after its work, so the second reading includes all of it.
    await once(busy.stdout, 'data');
    const rows = metrics.processes();
    const elapsedMs = performance.now() - start;
    expect(rows.find(({ kind }) => kind === 'main')?.pid).toBe(process.pid);
    const child = rows.find(({ pid }) => pid === busy.pid)!;
    // Turns the share back into processor time: 200 ms of work within 400 ms is 50 percent, and
    // half of 400 is 200 again. The limit of 150 leaves room for coarse clocks.
    expect((child.cpuPercent / 100) * elapsedMs).toBeGreaterThan(150);
    expect(child.workingSetKiB).toBeGreaterThan(1_000);
    expect(Math.abs(Date.now() - child.createdAt)).toBeLessThan(30_000);
  } finally {
    // The child keeps listening on its input and would otherwise go on running after a failed
    // check.
    busy.kill('SIGKILL');
  }
});
