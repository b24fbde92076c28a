import { ChatScreen } from '../roads/testing/chat.ts';
import { Desktop } from '../roads/testing/desktop.ts';
import { statusOf } from '../roads/testing/process-tree.ts';
import type { Prepared, Row } from '../tooling/bench/row.ts';

const ANSWER = Array.from({ length: 50 }, () => 'Twenty characters.  ');

/** What the system has to keep in memory for both processes; no collection is forced. */
async function residentMegabytes(desktop: Desktop): Promise<number> {
  const { pid } = await desktop.engine();
  const [engine, runtime] = [statusOf(pid, 'VmRSS'), statusOf(desktop.pid!, 'VmRSS')];
  return (engine + runtime) / 1024;
}

/** One chat in the real window. A turn is a judged tool call and a streamed answer of 1 kB. */
async function prepareTurns(brief: boolean): Promise<Prepared> {
  const desktop = await Desktop.signedIn();
  try {
    const chat = new ChatScreen(desktop.page);
    await chat.openNew();
    let turns = 0;
    const after = async (total: number) => {
      for (; turns < total; turns += 1) {
        await desktop.control.answer(
          { steps: [{ call: 'read', input: { filePath: '.' } }] },
          { steps: ANSWER },
        );
        await chat.ask(`Turn ${turns + 1}`);
      }
      return residentMegabytes(desktop);
    };
    const [early, late] = [await after(brief ? 2 : 20), await after(brief ? 6 : 200)];
    return { plain: () => early, ours: () => late };
  } finally {
    await desktop.dispose();
  }
}

export const rows: readonly Row[] = [
  {
    name: 'memory of runtime and engine after 200 turns, against 20',
    unit: 'MB',
    limit: 1.15,
    prepare: prepareTurns,
  },
];
