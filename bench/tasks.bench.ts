/*
 * Checks that the executor's work does not grow with the finished runs in its journal, by doing
 * the same step with 10 of them and with 1,000. afterLaunches brings one task to its end and
 * multiplies its journal entry. compare makes both worlds and lets the given function set up each,
 * which returns the step to repeat.
 */
import { randomUUID } from 'node:crypto';
import { startOffice } from '../main/tasks/testing/office.ts';
import type { Prepared, Row } from '../tooling/bench/row.ts';

/** A computer whose journal holds so many runs, each as a real one left it. */
async function afterLaunches(count: number) {
  const office = await startOffice();
  const computer = await office.computer();
  const runTask = async () => {
    const id = await office.dueTask();
    await office.pass();
    return computer.engine.chatsOf(id)[0]!;
  };
  computer.start();
  const chat = await runTask();
  await office.finish(computer, chat);
  computer.engine.endTurn(chat, 'completed', 'Done.');
  await office.settle();
  const finished = computer.journal.read(chat.session.taskId);
  if (!finished?.retired) throw new Error('The first run did not finish.');
  // Counts from 1 because the real run is the first, so 10 launches need nine copies. Each gets
  // its own task id, to stand beside the others.
  for (let made = 1; made < count; made += 1) computer.journal.save({ ...finished, taskId: randomUUID() });
  return { office, computer, runTask };
}

type World = Awaited<ReturnType<typeof afterLaunches>>;

async function compare(measure: (world: World) => Promise<() => Promise<void>>): Promise<Prepared> {
  const [few, many] = [await afterLaunches(10), await afterLaunches(1_000)];
  return {
    plain: await measure(few),
    ours: await measure(many),
    async end() {
      await few.office.close();
      await many.office.close();
    },
  };
}

async function restart({ office, computer, runTask }: World) {
  // This run is left unfinished, so that every restart has one to take up.
  const { sends, session } = await runTask();
  return async () => {
    const sent = sends.length;
    computer.kill();
    // The executor has to find the run by itself, without a report of the harness.
    session.state = 'idle';
    computer.start();
    await office.settle();
    // Exactly one more message has to go out: none means that the run was not taken up, two that
    // it was continued twice.
    if (sends.length !== sent + 1) throw new Error('The run did not go on.');
  };
}

export const rows: readonly Row[] = [
  {
    name: 'a run goes on after a restart, with 1,000 finished launches against 10',
    limit: 1.5,
    prepare: () => compare(restart),
  },
  {
    name: 'an idle pass of the executor, with 1,000 finished launches against 10',
    limit: 1.5,
    prepare: () =>
      compare(
        async ({ office }) =>
          () =>
            office.pass(),
      ),
  },
];
