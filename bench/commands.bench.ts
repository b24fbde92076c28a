/*
 * Compares completing a task through the signed-in desktop with sending the backend the same
 * requests by plain `fetch`. Open tasks are made in advance, and both ways take theirs from that
 * one list. One completion is recorded first; the plain way then repeats its calls with another
 * task's id and a new key.
 */
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { signedInDesktop } from '../main/product/testing/desktop.ts';
import { removeTree } from '../main/support/remove-tree.ts';
import { startBackend } from '../standins/backend/main.ts';
import { Desktop } from '../standins/backend/testing/desktop.ts';
import type { Prepared, Row } from '../tooling/bench/row.ts';

/** Enough for every round of both ways. */
const TASKS = 850;
const AT_ONCE = 10;
/** What completing a task asks of the backend: the task, the change, and what the change brought about. */
const CALLS = /\/(tasks\?|rpc\/set_task_execution_status_command|rpc\/read_cache_refresh_receipt_v1)/;

async function prepareCompletion(): Promise<Prepared> {
  const folder = mkdtempSync(path.join(tmpdir(), 'ostrel-bench-'));
  const backend = await startBackend();
  const mara = await signedInDesktop(backend, folder, 'mara');
  const maker = await Desktop.signedIn(backend, 'mara');
  const open: { readonly id: string; readonly revision: number }[] = [];
  const make = async () => {
    // The length is checked before the wait, so ten makers at work can overshoot: with 849 tasks
    // in the list, up to 859 may result. Extra tasks do no harm.
    while (open.length < TASKS) open.push((await maker.newTask('Order filters')).task);
  };
  await Promise.all(Array.from({ length: AT_ONCE }, make));
  // The tasks were made from another desktop, so this one has to fetch them before it completes
  // any.
  await mara.refresh();

  // Each task is handed out once, because a completed one cannot serve for a second measurement.
  const next = () => {
    const task = open.pop();
    if (!task) throw new Error('All tasks are completed.');
    return task;
  };
  const complete = async ({ id, revision }: ReturnType<typeof next>) => {
    const command = { kind: 'complete', taskId: id, expectedRevision: revision };
    const { ok } = await mara.ask('tasks.execute', { command }, crypto.randomUUID());
    if (!ok) throw new Error('The task was not completed.');
  };

  // The plain way sends the very same requests for other tasks.
  const { fetch: send } = mara.network;
  const recorded: [url: string, init: RequestInit][] = [];
  // Passes everything through and notes only the calls that belong to the command, in the order
  // they were sent.
  mara.network.fetch = (url, init) => {
    if (CALLS.test(url)) recorded.push([url, init]);
    return send(url, init);
  };
  const first = next();
  await complete(first);
  // The catch-up that follows a command later would burden whatever is measured next.
  const ended = Promise.withResolvers<Response>();
  // Requests for the feed now wait on a promise that stays open while measuring. All others still
  // go to the backend.
  mara.network.fetch = (url, init) => (url.includes('cache_feed') ? ended.promise : send(url, init));
  // Guards the comparison: with more or fewer calls the plain way would no longer match what the
  // row's name says.
  if (recorded.length !== 3) throw new Error(`Completing a task took ${recorded.length} calls.`);
  const sendPlainly = async () => {
    const { id } = next();
    const key = crypto.randomUUID();
    for (const [url, init] of recorded) {
      const written = typeof init.body === 'string' ? init.body : null;
      // Puts the new id in place of the first task's and renews the first field whose name ends in
      // `_key`; the rest stays as recorded. A key starting with 5 makes the replacement read
      // `$15`, which JavaScript takes as group 1 followed by a 5, as there is only one group.
      const body = written && written.replaceAll(first.id, id).replace(/(_key":")[^"]+/, `$1${key}`);
      const response = await fetch(url.replaceAll(first.id, id), { ...init, body });
      if (!response.ok) throw new Error(await response.text());
      await response.json();
    }
  };
  return {
    plain: sendPlainly,
    ours: () => complete(next()),
    async end() {
      // Releases the feed requests still waiting before the desktop is closed. The backend and the
      // folder go after it, as the desktop uses both.
      ended.resolve(Response.error());
      await mara.close();
      await backend.close();
      await removeTree(folder);
    },
  };
}

export const rows: readonly Row[] = [
  {
    name: 'completing a task, against the same three calls sent bare',
    limit: 1.35,
    prepare: prepareCompletion,
  },
];
