/*
 * Runs real shell scripts through `runProcess` to check its endings: a plain exit, a run cut
 * short, and a rejection.
 */
import { readFileSync } from 'node:fs';
import process from 'node:process';
import { expect, test } from 'vitest';
import { runProcess, type RunOptions } from './child-process.ts';

const run = (script: string, options: Partial<RunOptions> = {}) =>
  runProcess('/bin/sh', ['-c', script], {
    env: { PATH: process.env['PATH'] },
    timeoutMs: 60_000,
    ...options,
  });

function isAlive(pid: number): boolean {
  try {
    // A killed process stays listed as Z until its parent collects it.
    return !/\) [ZX] /.test(readFileSync(`/proc/${pid}/stat`, 'latin1'));
  } catch {
    return false;
  }
}

test('returns the exit code and both outputs, and passes on only the given environment', async () => {
  const { code, stopped, stdout, stderr } = await run('cat; echo "home:$HOME" >&2; exit 3', { input: 'in' });
  expect([code, stopped, String(stdout), String(stderr)]).toEqual([3, null, 'in', 'home:\n']);
});

test('too much output ends the whole tree, also what ignores the request to end', async () => {
  // Children inherit the ignored signal, so only the kill after 50 ms ends `sleep`.
  const stubborn = `trap '' TERM; sleep 600 & echo $! >&2; yes`;
  const { stopped, stdout, stderr } = await run(stubborn, { maxOutputBytes: 100, stopGraceMs: 50 });
  expect([stopped, stdout.byteLength]).toEqual(['output-limit', 100]);
  // Empty output would become 0, and `/proc/0` does not exist, so the next check would pass
  // without proving anything.
  expect(Number(stderr)).toBeGreaterThan(1);
  await expect.poll(() => isAlive(Number(stderr))).toBe(false);
});

test('a timeout is a result; an abort and a missing program are failures', async () => {
  // The shell ends at once, but `sleep` holds its output open, so the run lasts until the 50 ms
  // are over.
  expect((await run('sleep 600 &', { timeoutMs: 50 })).stopped).toBe('timeout');
  await expect(run('sleep 600', { signal: AbortSignal.timeout(50) })).rejects.toThrow(/timeout/);
  await expect(runProcess('/missing', [], { env: {}, timeoutMs: 1_000 })).rejects.toThrow('ENOENT');
});
