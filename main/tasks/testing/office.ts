/*
 * Builds the world that task tests run in: a local backend, one signed-in member and the computers
 * that a test asks for, all reading one simulated clock. A test puts a task into the backend,
 * starts a computer, and calls `pass` to move the clock, fire the timers that came due and wait
 * for the resulting work. What came of it is then read from the backend's rows. `settle` is the
 * base of this, because it turns the executors' background work into something a test can wait
 * for. `close` must come last, as it ends the computers, the backend and their folder.
 */
import { randomUUID } from 'node:crypto';
import { mkdtemp } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { BackendControl } from '../../../standins/backend/control/listener.ts';
import { type BackendOptions, startBackend } from '../../../standins/backend/main.ts';
import { COLLECTIONS } from '../../../standins/backend/store/collections.ts';
import { Desktop } from '../../../standins/backend/testing/desktop.ts';
import { signedInDesktop } from '../../product/testing/desktop.ts';
import type { Scheduler } from '../../support/deadline.ts';
import { removeTree } from '../../support/remove-tree.ts';
import { Computer } from './computer.ts';
import type { MemoryChat } from './engine.ts';

export type Office = Awaited<ReturnType<typeof startOffice>>;

/** The local backend and Mara's computers, all on one clock that only the test moves. */
export async function startOffice(options?: BackendOptions) {
  let time = Date.now();
  const timers = new Set<{ readonly at: number; readonly callback: () => void }>();
  const now = () => time;
  const scheduler: Scheduler = {
    schedule(delay, callback) {
      // The due time is fixed here from the simulated clock. Each timer is its own object, so
      // cancelling removes just that one, and does nothing once it has fired.
      const timer = { at: time + delay, callback };
      timers.add(timer);
      return () => void timers.delete(timer);
    },
  };
  const folder = await mkdtemp(path.join(tmpdir(), 'tasks-'));
  // `control` and `now` follow the spread, so the caller's options can't replace them. Tokens last
  // 30 days of simulated time, which is 86,400 passes of the default length.
  const backend = await startBackend({ ...options, control: true, now, tokenLifetimeSeconds: 30 * 86_400 });
  const bare = await Desktop.signedIn(backend, 'mara');
  const computers: Computer[] = [];
  const tasks = (filter: Record<string, string>) =>
    bare.rows('tasks', { select: Object.keys(COLLECTIONS.tasks).join(), ...filter });
  // Undefined when no task has this id.
  const task = async (id: string) => (await tasks({ id: `eq.${id}` }))[0];

  /** Until no computer has a call under way or anything left to do. */
  const settle = async () => {
    // Two quiet checks in a row are needed, with a turn of the event loop after each, because a
    // call that just ended may lead to the next one. Busy, quiet, quiet counts 0, 1, 2 and stops.
    // There is no time limit, so a call that never ends keeps this waiting.
    for (let quiet = 0; quiet < 2; quiet = computers.some(({ busy }) => busy > 0) ? 0 : quiet + 1)
      await setImmediate();
  };
  const asAgent = async (computer: Computer, { session }: MemoryChat, procedure: string, input: object) => {
    // The launch id comes from the computer's own executor. If that no longer regards the chat as
    // the task's current one, the answer is false and the backend isn't asked.
    const { state, launchId } = await computer.executor.executionContext(session.taskId, session.id);
    if (state !== 'current') return false;
    const run = {
      target_organization_id: session.organizationId,
      target_task_id: session.taskId,
      launch_id: launchId,
    };
    const { status } = await bare.call('POST', `/rest/v1/rpc/${procedure}`, {
      ...run,
      command_key: randomUUID(),
      ...input,
    });
    // A refusal by the backend becomes false instead of an exception, so tests can assert on it.
    return status === 200;
  };

  return {
    backend,
    bare,
    now,
    tasks,
    task,
    settle,

    async computer(): Promise<Computer> {
      // The count so far names the folder, 0 for the first computer and 1 for the second, so each
      // has its own files.
      const desktop = await signedInDesktop(backend, path.join(folder, String(computers.length)), 'mara');
      await desktop.refresh();
      // Being in this list is what makes `settle` wait for the computer and `close` shut it down.
      computers.push(new Computer(desktop, now, scheduler));
      return computers.at(-1)!;
    },

    /** Lets the time pass, by default until the next pass. */
    async pass(milliseconds = 30_000): Promise<void> {
      // Work already under way ends at the old time; otherwise it would see the clock jump in the
      // middle.
      await settle();
      time += milliseconds;
      // Timers fire in the order they were set, not by due time. A callback may set a new one,
      // counted from the new time, so a timer that renews itself every 30 seconds fires once in a
      // pass of five minutes, not ten times.
      for (const timer of timers) {
        if (timer.at <= time && timers.delete(timer)) timer.callback();
      }
      await settle();
    },

    /** Returns the id of an agent's task that is due from the next pass on. */
    async dueTask(instructions = 'Count the bags.', configuration?: object): Promise<string> {
      // The random title is how the saved row is found again below.
      const title = `Task ${randomUUID()}`;
      await bare.newTask(title, {
        execution: 'agent',
        instructions,
        scheduledFor: new Date(time + 1_000).toISOString(),
      });
      const [saved] = await tasks({ title: `eq.${title}` });
      if (configuration) await bare.updateTask(saved.id, { agent_configuration: configuration });
      return saved.id;
    },

    /** Starts an item of the seeded board, whose second step is an agent's. Returns the workflow's id. */
    async supplier(): Promise<string> {
      const select = 'id,revision,content_hash,definition';
      const [template] = await bare.rows('workflow_templates', { select, title: 'eq.Supplier onboarding' });
      // Taken by position: the first field of the board's entity is the origin and the second the
      // number of bags.
      const [origin, bags] = template.definition.settings.workflow_board.entity.fields;
      const { context } = await bare.rpc('workflow_board_request', {
        target_organization_id: await bare.organizationId(),
        command_key: randomUUID(),
        request: {
          action: 'launch',
          templateId: template.id,
          expectedRevision: template.revision,
          expectedContentHash: template.content_hash,
          data: { [origin.id]: 'Peru', [bags.id]: 40 },
        },
      });
      return context.workflowId;
    },

    raiseRevision: (id: string) =>
      new BackendControl(backend.control!).change({ change: 'raise_revision', collection: 'tasks', id }),

    backup: (change: 'keep_backup' | 'restore_backup') =>
      new BackendControl(backend.control!).change({ change }),

    async replies(taskId: string): Promise<string[]> {
      return (await bare.rows('task_comments', { select: 'body', task_id: `eq.${taskId}` })).map(
        ({ body }) => body,
      );
    },

    /** As the agent's tools do it. Each returns whether it was allowed. */
    finish: (computer: Computer, chat: MemoryChat) =>
      asAgent(computer, chat, 'complete_workflow_task_run_v3', { handoff: { summary: 'Counted.' } }),
    finishWithoutNote: (computer: Computer, chat: MemoryChat) =>
      asAgent(computer, chat, 'complete_workflow_task_run_v2', {}),
    pause: (computer: Computer, chat: MemoryChat) =>
      asAgent(computer, chat, 'retry_task_in', { delay_seconds: 300, reason: 'The delivery.' }),

    async close(): Promise<void> {
      // The computers stop first so that no new calls begin, and those under way can end while the
      // backend still answers. The folder goes last because the computers' files are in it.
      for (const computer of computers) computer.kill();
      await settle();
      await Promise.all(computers.map(({ desktop }) => desktop.close()));
      await backend.close();
      await removeTree(folder);
    },
  };
}
