/*
 * Starts real process groups whose programs seem to lie in a temporary folder, then checks that
 * one group dies whole while the group of a similarly named folder lives on.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import path from 'node:path';
import process from 'node:process';
import { expect, onTestFinished, test } from 'vitest';
import { isProcessAlive } from '../../support/process-alive.ts';
import { testFolder } from '../../support/testing/folder.ts';
import { stopLeftoverPlanTools } from './leftovers.ts';

test('on Linux a leftover tool is killed with its group, and a neighbour is not', async () => {
  const base = testFolder({});
  const start = async (folder: string) => {
    const argv0 = path.join(base, folder, 'tool');
    // `argv0` carries the path to be matched. The `sleep` child has no such path, so it can die
    // only through the group that `detached` gives the shell.
    const tool = spawn('sh', ['-c', 'sleep 600 & echo $!; wait'], { argv0, detached: true });
    onTestFinished(() => {
      if (isProcessAlive(tool.pid!)) process.kill(-tool.pid!, 'SIGKILL');
    });
    return [tool.pid!, Number(await once(tool.stdout, 'data'))];
  };
  const [leftover, neighbour] = [await start('plan tools'), await start('plan tools-old')];
  await stopLeftoverPlanTools(path.join(base, 'plan tools'), 'darwin');
  await expect.poll(() => leftover.filter(isProcessAlive), { timeout: 20_000 }).toEqual([]);
  expect(neighbour.filter(isProcessAlive)).toEqual(neighbour);
});
