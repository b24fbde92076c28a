import { mkdtemp } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import process from 'node:process';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, onTestFinished, test, vi } from 'vitest';
import { signedInDesktop } from '../main/product/testing/desktop.ts';
import { systemScheduler } from '../main/support/deadline.ts';
import { removeTree } from '../main/support/remove-tree.ts';
import { startBackend } from '../standins/backend/main.ts';
import { Desktop } from '../standins/backend/testing/desktop.ts';
import { Storm } from './testing/storm.ts';

const SEED = Number(process.env['OSTREL_STORM_SEED'] ?? 1);
const REQUESTS = process.env['OSTREL_TRIALS'] === 'full' ? 10_000 : 1_000;
const AT_ONCE = 12;
/** How much faster clocks and waits go. */
const HASTE = 30;
/** Tokens run out soon after the desktop renews them, and while it fails to do so. The backend's clock is ahead. */
const TOKEN_SECONDS = 110;
const AHEAD_MS = 240_000;

const TASK = {
  kind: 'create',
  dueOn: null,
  description: '',
  instructions: '',
  execution: 'user',
  priority: 'high',
  scheduledFor: null,
};

/** Clocks that go as ever until they are told to hurry. */
function replaceClocks(): { hurry(): void } {
  const schedule = systemScheduler.schedule.bind(systemScheduler);
  const { now } = Date;
  let start = 0;
  let haste = 1;
  vi.spyOn(systemScheduler, 'schedule').mockImplementation((delay, run) => schedule(delay / haste, run));
  vi.spyOn(Date, 'now').mockImplementation(() => start + (now() - start) * haste);
  onTestFinished(() => void vi.restoreAllMocks());
  return {
    hurry() {
      start = now();
      haste = HASTE;
    },
  };
}

/** What the storm left in the backend, in order. */
async function readTexts(
  witness: Desktop,
  table: string,
  column: string,
  filter = {},
): Promise<readonly string[]> {
  const texts: string[] = [];
  for (;;) {
    const range = `(${column}.gt.${texts.at(-1) ?? 'Storm '},${column}.lt.Storm:)`;
    const rows = await witness.rows(table, { ...filter, select: column, and: range, order: `${column}.asc` });
    texts.push(...rows.map((row) => row[column]));
    if (rows.length === 0) return texts;
  }
}

test(
  'no fault of the network loses a session or a command, or carries one out twice',
  { timeout: 300_000 },
  async () => {
    const clocks = replaceClocks();
    const folder = await mkdtemp(path.join(tmpdir(), 'ostrel-storm-'));
    onTestFinished(() => removeTree(folder));
    const backend = await startBackend({
      tokenLifetimeSeconds: TOKEN_SECONDS,
      now: () => Date.now() + AHEAD_MS,
    });
    onTestFinished(() => backend.close());
    const mara = await signedInDesktop(backend, folder, 'mara');
    onTestFinished(() => mara.close());
    const storm = new Storm(mara.network.fetch, SEED);
    mara.network.fetch = storm.fetch;
    clocks.hurry();

    /** Sends the same command again, as a member does, until it is done. */
    const carryOut = async (command: object) => {
      const commandId = crypto.randomUUID();
      for (;;) {
        const result = await mara.ask('tasks.execute', { command }, commandId);
        if (result.ok) return result.value;
        if (result.issue === 'saved') return result.commit;
        // A token may run out on its way. That is no reason to tell the member of an ended sign-in.
        expect(result).toMatchObject({ issue: 'offline', retryable: true });
        expect(await mara.ask('auth.loadState', {})).not.toEqual({ kind: 'signed_out' });
        await wait(50);
      }
    };
    const titles: string[] = [];
    const work = async () => {
      while (storm.requests < REQUESTS) {
        const title = `Storm ${String(titles.length).padStart(5, '0')}`;
        titles.push(title);
        const { id, revision } = await carryOut({ ...TASK, title });
        await carryOut({ kind: 'add_comment', taskId: id, body: title, attachmentHandleIds: [] });
        await carryOut({ kind: 'complete', taskId: id, expectedRevision: revision });
      }
    };
    await Promise.all(Array.from({ length: AT_ONCE }, work));
    mara.network.fetch = storm.calm;

    expect(await mara.ask('auth.loadState', {})).toMatchObject({ account: { userName: 'Mara Lindqvist' } });
    const witness = await Desktop.signedIn(backend, 'mara');
    expect(await readTexts(witness, 'tasks', 'title')).toEqual(titles);
    expect(await readTexts(witness, 'tasks', 'title', { status: 'eq.completed' })).toEqual(titles);
    expect(await readTexts(witness, 'task_comments', 'body')).toEqual(titles);
  },
);
