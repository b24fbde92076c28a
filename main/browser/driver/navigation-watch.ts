import { raceSignal, settlesWithin } from '../../support/wait.ts';
import type { PageFrame } from './page-node.ts';
import { commandsFor } from './page-tree.ts';
import type { PageCommands, PageRun } from './tab.ts';

/** A page can ask for a navigation that never starts: it cancels it itself, or the address is refused. */
const START_TIMEOUT_MS = 1_000;
/** The page around a frame is usable while the frame still loads. */
const FRAME_LOAD_TIMEOUT_MS = 5_000;

/**
 * Performs an action and waits for the navigation that it causes, in the page or in the frame that the action is in.
 * True when there was one.
 */
export async function watchNavigation(
  run: PageRun,
  isRequired: boolean,
  action: () => Promise<unknown>,
  frame?: PageFrame,
): Promise<boolean> {
  const { tab, signal, mainFrameId } = run;
  const { view } = tab;
  const started = Promise.withResolvers<void>();
  const ended = Promise.withResolvers<void>();
  let stopped = Promise.withResolvers<void>();
  let isAnnounced = false;
  let isObserved = false;
  let isFrameLoading = false;
  const frameStopped = Promise.withResolvers<void>();
  const { watched, pages } = await watchedFrames(run, frame);
  const observe = (frameId: string, isCommitted: boolean) => {
    if (!watched.has(frameId)) return;
    isObserved = true;
    started.resolve();
    if (isCommitted) ended.resolve();
  };
  const stop = () => {
    // A download or an empty answer ends a navigation without a new document.
    if (isObserved) ended.resolve();
  };

  using listeners = new DisposableStack();
  for (const page of pages) {
    for (const remove of [
      page.on('Page.frameRequestedNavigation', ({ frameId, disposition }) => {
        isAnnounced ||= watched.has(frameId) && disposition === 'currentTab';
      }),
      page.on('Page.frameStartedNavigating', ({ frameId }) => observe(frameId, false)),
      page.on('Page.frameNavigated', ({ frame: { id } }) => {
        isFrameLoading ||= id !== mainFrameId && watched.has(id);
        observe(id, true);
      }),
      page.on('Page.navigatedWithinDocument', ({ frameId }) => observe(frameId, true)),
      page.on('Page.frameStoppedLoading', ({ frameId }) => {
        if (frameId === mainFrameId || !watched.has(frameId)) return;
        stop();
        if (isFrameLoading) frameStopped.resolve();
      }),
      // The frame has been closed, or its next document has another process.
      page.on('Page.frameDetached', ({ frameId }) => observe(frameId, true)),
    ]) {
      listeners.defer(remove);
    }
  }
  for (const remove of [
    view.on('load-stopped', () => {
      stop();
      stopped.resolve();
    }),
    view.on('destroyed', () => [started, ended, stopped].forEach(({ resolve }) => resolve())),
  ]) {
    listeners.defer(remove);
  }

  await action();
  // Events that the action caused arrive before this answer. It fails when the page has gone or been replaced.
  const trees = pages.map((page) => page.send('Page.getFrameTree').catch(() => signal.throwIfAborted()));
  await Promise.race([Promise.all(trees), ended.promise]);
  if (isAnnounced) await settlesWithin(started.promise, START_TIMEOUT_MS);
  if (isObserved || isRequired) await raceSignal(ended.promise, signal);
  if (isFrameLoading) await settlesWithin(frameStopped.promise, FRAME_LOAD_TIMEOUT_MS);
  signal.throwIfAborted();
  stopped = Promise.withResolvers();
  if (view.loading && !view.destroyed) await raceSignal(stopped.promise, signal);
  return isObserved;
}

/** The frame with those around it, which its links and forms can target too, and the sessions that report on them. */
async function watchedFrames(run: PageRun, frame: PageFrame | undefined) {
  const watched = new Set([run.mainFrameId]);
  const processes = new Set<string>();
  const pages: PageCommands[] = [run];
  for (let next = frame; next?.owner; next = next.owner.frame) {
    watched.add(next.id);
    if (next.process === null || processes.has(next.process)) continue;
    processes.add(next.process);
    const page = await commandsFor(run, next);
    await page.send('Page.enable');
    pages.push(page);
  }
  return { watched, pages };
}
