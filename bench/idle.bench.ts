/*
 * Measures what the app costs while nobody uses it. One session has a chat, notes the memory with
 * the window open, closes the window, lets things settle and then watches the runtime process for
 * a while. Both rows draw on that watch, one for processor time and one for memory, so their sides
 * only hand back numbers that are already known.
 */
import { setTimeout as wait } from 'node:timers/promises';
import { once } from '../main/support/once.ts';
import { ChatScreen } from '../roads/testing/chat.ts';
import { Desktop } from '../roads/testing/desktop.ts';
import type { Row } from '../tooling/bench/row.ts';
import { megabytes, parentOf, processorMs } from '../roads/testing/process-tree.ts';

const MINUTE_MS = 60_000;
/** What a closed window leaves to clean up is not idling yet. */
const SETTLE_MS = 30_000;

/** A member with mail and a calendar has had a chat, and closes the window. */
async function watchIdle(brief: boolean) {
  const desktop = await Desktop.signedIn('mara', { mail: true });
  try {
    const chat = new ChatScreen(desktop.page);
    await chat.openNew();
    await chat.ask('write notes.txt: Forty bags');
    // The runtime is found as the parent of the engine process, which is looked up after the chat
    // and before the window closes.
    const runtime = parentOf((await desktop.engine()).pid);
    // This has to be read before the window closes, as it is the figure the closed state is held
    // against.
    const openMegabytes = megabytes(runtime);
    await desktop.page.askToClose();
    await wait(brief ? 0 : SETTLE_MS);
    const watchedMs = brief ? 2_000 : MINUTE_MS;
    // Processor time adds up over a process's life, so only the difference between two readings
    // belongs to the watched span.
    const before = processorMs(runtime);
    await wait(watchedMs);
    const usedMs = processorMs(runtime) - before;
    return { watchedMs, usedMs, openMegabytes, closedMegabytes: megabytes(runtime) };
  } finally {
    await desktop.dispose();
  }
}

/**
 * Full and brief watches are kept apart, because their spans differ.
 */
const watched = { full: once(() => watchIdle(false)), brief: once(() => watchIdle(true)) };

export const rows: readonly Row[] = [
  {
    name: 'idle with the window closed: processor time, against 1 % of a core',
    unit: 'ms used',
    limit: 1,
    async prepare(brief) {
      const { watchedMs, usedMs } = await watched[brief ? 'brief' : 'full']();
      // One percent of the span: 60,000 ms watched allow 600 ms of processor time, and a brief
      // 2,000 ms allow 20 ms.
      return { plain: () => watchedMs / 100, ours: () => usedMs };
    },
  },
  {
    name: 'idle with the window closed: memory, against the open window',
    unit: 'MB',
    async prepare(brief) {
      const { openMegabytes, closedMegabytes } = await watched[brief ? 'brief' : 'full']();
      return { plain: () => openMegabytes, ours: () => closedMegabytes };
    },
  },
];
