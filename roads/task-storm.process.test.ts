import { mkdtemp, realpath } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import process from 'node:process';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import { removeSealedTree } from '../main/support/remove-tree.ts';
import { violations } from '../main/tasks/testing/invariants.ts';
import { startBackend } from '../standins/backend/main.ts';
import { Desktop as BareDesktop } from '../standins/backend/testing/desktop.ts';
import { buildDevelopment } from '../tooling/build.ts';
import { Computer } from './testing/task-storm/computer.ts';
import { Network, type ProcedureListener } from './testing/task-storm/network.ts';
import type { Phase } from './testing/task-storm/runtime-program.ts';

// Two runtime processes of one member with their engines, against the local backend and its practice model.

const TASKS = 200;
const PHASES: readonly Phase[] = ['claiming', 'preparing', 'ready', 'dispatching', 'admitted'];
/** A strike that comes late falls between two writes of the journal, or into a turn. */
const MAX_LATENESS_MS = 1_200;
const NEW_TASKS_EVERY_MS = 3_000;
const CALM_PATIENCE_MS = 180_000;
const HOUR_MS = 3_600_000;

const upTo = (most: number) => Math.random() * most;
const shuffled = <Item>(items: readonly Item[]) =>
  items
    .map((item) => ({ item, place: Math.random() }))
    .toSorted((one, other) => one.place - other.place)
    .map(({ item }) => item);

const FAULTS: Readonly<Record<string, (computer: Computer) => Promise<void>>> = {
  async 'runtime killed'(computer) {
    await computer.kill();
    await computer.start();
  },
  async 'engine killed'(computer) {
    computer.killEngine();
    await computer.goOn();
  },
  async sleep(computer) {
    // The system's notice may come in time or not at all.
    if (Math.random() < 0.5) computer.order({ order: 'suspend' });
    if (!computer.isStopped) await wait(upTo(100));
    await computer.sleep(upTo(4_000), upTo(8 * HOUR_MS));
  },
  async 'cut off'(computer) {
    computer.network.cut(Math.random() < 0.5 ? 'down' : 'deaf');
    await computer.goOn();
    await wait(upTo(4_000));
    computer.network.mend();
  },
};
const STRIKES = Object.keys(FAULTS).flatMap((fault) => PHASES.map((phase) => ({ fault, phase })));

/** What the backend has carried out, by task. */
class Witness {
  readonly claims = new Map<string, Set<string>>();
  readonly resets: string[] = [];
  readonly finished = new Set<string>();

  readonly hear: ProcedureListener = (name, { target_task_id: taskId, launch_id: launchId }, result) => {
    if (name === 'claim_task_agent' && result.claimed) {
      this.claims.set(taskId, (this.claims.get(taskId) ?? new Set<string>()).add(launchId));
    }
    if (name === 'reset_task_agent') this.resets.push(taskId);
    if (name.startsWith('complete_workflow_task_run')) this.finished.add(taskId);
  };
}

test.runIf(process.env['OSTREL_TRIALS'] === 'full')(
  `trial: ${TASKS} tasks run once each while runtimes and engines are killed, put to sleep and cut off`,
  { timeout: 1_800_000 },
  async () => {
    await buildDevelopment();
    const folder = await realpath(await mkdtemp(path.join(tmpdir(), 'ostrel-storm-')));
    const backend = await startBackend();
    const mara = await BareDesktop.signedIn(backend, 'mara');
    const witness = new Witness();
    const computers = ['desk', 'laptop'].map(
      (name) => new Computer(backend, new Network(backend.origin, witness.hear), path.join(folder, name)),
    );
    onTestFinished(async ({ task }) => {
      await Promise.all(computers.map((computer) => computer.dispose()));
      await backend.close();
      if (task.result?.state === 'fail') console.error(`The logs and stores are kept in ${folder}.`);
      else await removeSealedTree(folder);
    });
    await Promise.all(computers.map((computer) => computer.network.open().then(() => computer.start())));
    await Promise.all(computers.map((computer) => computer.engineReady()));

    const titles: string[] = [];
    const addTask = async () => {
      if (titles.length === TASKS) return;
      const title = `Task ${titles.length + 1} of the storm`;
      titles.push(title);
      await mara.newTask(title, {
        execution: 'agent',
        // The model finishes the one kind, and only replies to the other.
        instructions: Math.random() < 0.7 ? `write ${titles.length}.txt: counted` : 'Think of something.',
        scheduledFor: new Date(Date.now() + 200).toISOString(),
      });
    };
    /** False when the tasks ran out before one of them reached the phase on this computer. */
    const reach = async (computer: Computer, phase: Phase) => {
      computer.order({ order: 'stop-at', phase });
      while (!computer.isStopped && titles.length < TASKS) {
        await Promise.all([addTask(), addTask(), wait(300)]);
        for (const one of computers) if (one === computer || one.isAtWork) one.order({ order: 'pass' });
        const end = Date.now() + NEW_TASKS_EVERY_MS;
        while (!computer.isStopped && Date.now() < end) await wait(2);
      }
      return computer.isStopped;
    };

    // First each fault at each write of the journal, then at random moments after one.
    const exact = shuffled(STRIKES);
    const struck: string[] = [];
    const storm = async (computer: Computer) => {
      while (titles.length < TASKS) {
        const planned = exact.shift();
        const { fault, phase } = planned ?? shuffled(STRIKES)[0]!;
        if (!(await reach(computer, phase))) {
          if (planned) exact.push(planned);
          return;
        }
        if (!planned) await computer.goOn().then(() => wait(upTo(1) ** 2 * MAX_LATENESS_MS));
        await computer.strike(`${fault} ${planned ? 'at' : 'after'} "${phase}"`, FAULTS[fault]!);
        struck.push(fault);
      }
    };
    await Promise.all(computers.map(storm));
    for (const computer of computers) computer.order({ order: 'stop-at', phase: null });

    const findings = async () => {
      // A runtime may have stopped itself before it heard that the storm is over.
      await Promise.all(computers.map((computer) => computer.goOn()));
      const chats = computers.flatMap((computer) => computer.chats());
      const found = [];
      for (const title of titles) {
        const [task] = await mara.rows('tasks', {
          select: 'id,revision,status,execution_error',
          title: `eq.${title}`,
        });
        const resets = witness.resets.filter((id) => id === task.id).length;
        // A first prompt that could not be sent offline waits until the owner opens its task. If that launch
        // runs out of time, they press Start.
        const order = resets > 0 && task.status === 'not_started' ? 'start' : 'open';
        if (order === 'start' || task.execution_error === 'launch_failed') {
          for (const one of computers) one.order({ order, taskId: task.id, revision: task.revision });
        }
        const comments = await mara.rows('task_comments', { select: 'body', task_id: `eq.${task.id}` });
        const evidence = {
          claims: witness.claims.get(task.id)?.size ?? 0,
          resets,
          // The name of a second chat goes on after the title.
          chats: chats.filter((chat) => chat.title.startsWith(title)).map(({ turns }) => turns),
          replies: comments.map(({ body }) => body),
          status: task.status,
          error: task.execution_error,
          isFinished: witness.finished.has(task.id),
          wasSendCutOff: computers.some(({ cutOffSends }) => cutOffSends.has(task.id)),
        };
        found.push({ title, id: task.id, violated: violations(evidence), ...evidence });
      }
      return found;
    };
    const offenders = async () => (await findings()).filter(({ violated }) => violated.length > 0);
    await expect.poll(offenders, { timeout: CALM_PATIENCE_MS, interval: 3_000 }).toEqual([]);

    // Nothing is done over again by runtimes that start with these journals.
    await Promise.all(computers.map(FAULTS['runtime killed']!));
    await Promise.all(computers.map((computer) => computer.engineReady()));
    await wait(NEW_TASKS_EVERY_MS);
    expect(await offenders()).toEqual([]);
    expect(exact).toEqual([]);
    const ends = (await findings()).map(
      ({ status, error, resets, chats }) =>
        `${error ?? status}${resets ? ', relaunched' : ''}${chats.flat().length > 1 ? ', continued' : ''}`,
    );
    const count = (names: string[]) =>
      [...Map.groupBy(names, String)].map(([name, { length }]) => `${length} ${name}`);
    console.log(`Faults: ${count(struck).join('; ')}.\nTasks: ${count(ends).join('; ')}.`);
  },
);
