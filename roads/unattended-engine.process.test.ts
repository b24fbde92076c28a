/*
 * Kills the engine three times while the runtime runs in the background, then has a separate
 * backend client create a scheduled agent task and waits for its completion. No window is open to
 * ask for a restart.
 */
import process from 'node:process';
import { expect, onTestFinished, test } from 'vitest';
import { Desktop as BackendClient } from '../standins/backend/testing/desktop.ts';
import { Desktop } from './testing/desktop.ts';

const PATIENCE = { timeout: 60_000, interval: 100 };

test('with nobody there, a task that is due after the engine’s third crash gets done', async () => {
  const desktop = await Desktop.signedIn('tomas');
  onTestFinished(() => desktop.dispose());
  await desktop.quit();
  desktop.startInBackground();
  const crashed = new Set<number>();
  // A failed lookup reads as pid 0. The poll below takes that as not up yet, and likewise a pid
  // already killed, so each round hits a new engine.
  const enginePid = async () => (await desktop.engine().catch(() => ({ pid: 0 }))).pid;
  for (let crash = 0; crash < 3; crash += 1) {
    await expect.poll(async () => ![0, ...crashed].includes(await enginePid()), PATIENCE).toBe(true);
    const pid = await enginePid();
    crashed.add(pid);
    process.kill(pid, 'SIGKILL');
  }

  const backend = await BackendClient.signedIn(desktop.backend, 'tomas');
  const title = 'Count the bags';
  const scheduledFor = new Date(Date.now() + 1500).toISOString();
  await backend.newTask(title, { execution: 'agent', instructions: 'write bags.txt: 40', scheduledFor });
  const task = async () =>
    (await backend.rows('tasks', { select: 'status,execution_error', title: `eq.${title}` }))[0];
  await expect.poll(task, PATIENCE).toMatchObject({ status: 'completed' });
}, 240_000);
