import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import process from 'node:process';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { scope } from '../testing/cache-fixture.ts';
import { ModelCloud } from '../testing/model-cloud.ts';
import { noteAddress } from '../testing/notes.ts';
import { DesktopLocalDataRuntime } from './runtime.ts';

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(path.join(tmpdir(), 'killed-'));
});
afterEach(() => rm(folder, { recursive: true, force: true }));

/** Answers what the device said it had stored when it was killed. */
async function workUntilKilled(run: number, lines: number): Promise<readonly string[]> {
  const program = path.join(import.meta.dirname, '../testing/busy-device.ts');
  const device = spawn(process.execPath, [program, folder, String(run)], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  const ended = once(device, 'exit');
  let said = '';
  for await (const chunk of device.stdout) {
    said += String(chunk);
    if (said.split('\n').length > lines) device.kill('SIGKILL');
  }
  await ended;
  return said.split('\n').slice(0, -1);
}

test('a device that is killed at work has lost nothing, and goes on', async () => {
  const stored: string[] = [];
  for (const [run, lines] of [1, 15, 40, 90].entries()) stored.push(...(await workUntilKilled(run, lines)));

  const cloud = new ModelCloud(scope);
  cloud.save('tasks', 'new', {});
  const runtime = new DesktopLocalDataRuntime({
    cacheRoot: path.join(folder, 'cache'),
    projectionRoot: path.join(folder, 'projection'),
    remote: cloud,
  });
  const { signal } = new AbortController();
  await runtime.activate(scope, signal);
  const kept = stored.filter((key) => runtime.access?.deviceState.get(noteAddress(key))?.value === key);
  expect(kept).toEqual(stored);
  expect(stored.length).toBeGreaterThan(100);
  expect(await runtime.refresh(signal, { afterCurrent: true })).toMatchObject({ phase: 'fresh' });
  const tasks = runtime.access?.cache.listRecords({ scope, collection: 'tasks', after: null, limit: 200 });
  expect(tasks?.records.map(({ id }) => id)).toEqual(['new']);
  await runtime.shutdown();
});
