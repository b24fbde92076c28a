/*
 * Checks that a workflow step with a very long instruction text can start, wait and finish after
 * waking. The backend first runs once on a fresh folder and is closed, then the step is rewritten
 * in its database, and only then does a desktop open with the same options.
 */
import { mkdtemp } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import process from 'node:process';
import { expect, onTestFinished, test } from 'vitest';
import { removeTree } from '../main/support/remove-tree.ts';
import { Clock } from '../standins/backend/clock.ts';
import { startBackend } from '../standins/backend/main.ts';
import { Database } from '../standins/backend/store/database.ts';
import { RowStore } from '../standins/backend/store/rows.ts';
import { Desktop as BareDesktop } from '../standins/backend/testing/desktop.ts';
import { Desktop } from './testing/desktop.ts';

const PATIENCE = { timeout: 60_000, interval: 200 };
/** The shortest wait is five minutes by the backend's clock. */
const BACKEND_LAG_MS = 285_000;

/** No procedure edits the step of a board. */
function rewriteFirstStep(dataFolder: string, instructions: string): string {
  // Works on the database file directly, between the close of one backend and the start of the
  // next.
  const database = new Database(path.join(dataFolder, 'backend.sqlite'));
  const store = new RowStore(database, new Clock());
  const id = store.list('tasks', { title: 'Collect the news: October' })[0]?.id ?? '';
  store.save('tasks', { id, instructions, agent_configuration: { retry_limit: 1 } });
  database.close();
  return id;
}

test.runIf(process.env['OSTREL_TRIALS'] === 'full')(
  'trial: a workflow step with instructions of 131,072 characters, nearly all Chinese, starts, waits and wakes',
  { timeout: 240_000 },
  async () => {
    const dataFolder = await mkdtemp(path.join(tmpdir(), 'ostrel-wake-'));
    onTestFinished(() => removeTree(dataFolder));
    // With the backend 285 seconds behind, a wake 300 seconds after its time is only 15 seconds
    // ahead of this machine's clock, well within the patience of 60.
    const options = { dataFolder, dueWork: true, now: () => Date.now() - BACKEND_LAG_MS };
    await (await startBackend(options)).close();
    // The filler goes in front until the full length is reached, so both orders stay whole at the
    // end, on lines of their own.
    const id = rewriteFirstStep(
      dataFolder,
      '\ncheck again in 5 minutes: the tasting notes\nwrite woke.txt: yes'.padStart(131_072, '咖'),
    );
    const mara = await Desktop.create(undefined, options);
    onTestFinished(() => mara.dispose());
    const backend = await BareDesktop.signedIn(mara.backend, 'mara');
    const task = async () =>
      (await backend.rows('tasks', { select: 'status,execution_error', id: `eq.${id}` }))[0];

    await mara.startAs('mara');
    await expect.poll(task, PATIENCE).toMatchObject({ status: 'waiting' });
    await expect.poll(task, PATIENCE).toMatchObject({ status: 'completed' });
  },
);
