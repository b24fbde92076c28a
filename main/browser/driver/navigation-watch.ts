import { raceSignal, settlesWithin } from '../../support/wait.ts';
import type { PageRun } from './tab.ts';

/** A page can ask for a navigation that never starts: it cancels it itself, or the address is refused. */
const START_TIMEOUT_MS = 1_000;

/** Performs an action and waits for the navigation that it causes. True when there was one. */
export async function watchNavigation(
  run: PageRun,
  isRequired: boolean,
  action: () => Promise<unknown>,
): Promise<boolean> {
  const { tab, signal, mainFrameId } = run;
  const { view } = tab;
  const started = Promise.withResolvers<void>();
  const ended = Promise.withResolvers<void>();
  let stopped = Promise.withResolvers<void>();
  let isAnnounced = false;
  let isObserved = false;
  const observe = (frameId: string, isCommitted: boolean) => {
    if (frameId !== mainFrameId) return;
    isObserved = true;
    started.resolve();
    if (isCommitted) ended.resolve();
  };

  using listeners = new DisposableStack();
  for (const remove of [
    run.on('Page.frameRequestedNavigation', ({ frameId, disposition }) => {
      isAnnounced ||= frameId === mainFrameId && disposition === 'currentTab';
    }),
    run.on('Page.frameStartedNavigating', ({ frameId }) => observe(frameId, false)),
    run.on('Page.frameNavigated', ({ frame }) => observe(frame.id, true)),
    run.on('Page.navigatedWithinDocument', ({ frameId }) => observe(frameId, true)),
    view.on('load-stopped', () => {
      // A download or an empty answer ends a navigation without a new document.
      if (isObserved) ended.resolve();
      stopped.resolve();
    }),
    view.on('destroyed', () => [started, ended, stopped].forEach(({ resolve }) => resolve())),
  ]) {
    listeners.defer(remove);
  }

  await action();
  // Events that the action caused arrive before this answer. It fails when the page has gone or been replaced.
  await run.send('Page.getFrameTree').catch(() => signal.throwIfAborted());
  if (isAnnounced) await settlesWithin(started.promise, START_TIMEOUT_MS);
  if (isObserved || isRequired) await raceSignal(ended.promise, signal);
  stopped = Promise.withResolvers();
  if (view.loading && !view.destroyed) await raceSignal(stopped.promise, signal);
  return isObserved;
}
