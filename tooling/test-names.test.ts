/*
 * Runs the test command as a child process and checks that it exits with 1 and gives the reason,
 * on whichever of its two output streams that appears.
 */
import { spawnSync } from 'node:child_process';
import path from 'node:path';
import process from 'node:process';
import { expect, test } from 'vitest';

test.each([
  ['mian', 'There is no folder, file or test called "mian".'],
  ['docs', 'Failed: docs (has no tests)\n\n0 passed, 1 failed'],
])('"npm test -- %s", which finds no test, fails and says so', (name, reason) => {
  const command = path.join(import.meta.dirname, 'commands/test.ts');
  const { status, stdout, stderr } = spawnSync(process.execPath, [command, name], { encoding: 'utf8' });
  expect([status, stdout + stderr]).toEqual([1, expect.stringContaining(reason)]);
});
