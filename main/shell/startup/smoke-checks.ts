/*
 * Checks that a packed build really comes up, and reports it on standard output. The checks run in
 * order, tray, window, agents and engine, and the first that fails throws, so the OK line and the
 * quit with exit code 0 are reached only at the end. The window is checked in interactive smoke
 * runs only. The waits set no time limit of their own; they end through events of the engine, the
 * window or the page.
 */
import process from 'node:process';
import type { DesktopOpenCodeRuntime } from '../../engine/runtime.ts';
import type { AppWindow } from '../../../platform/ports.ts';
import { openProductApplication } from './open-window.ts';
import type { DesktopStart } from './start-context.ts';

/** Waits in the page until its interface shows something; false when the page goes away first. */
const PAGE_SHOWS_CONTENT = `new Promise((resolve) => {
  const check = () => {
    if (!document.getElementById('root')?.textContent?.trim()) return;
    observer.disconnect();
    resolve(true);
  };
  const observer = new MutationObserver(check);
  observer.observe(document, { childList: true, subtree: true, characterData: true });
  addEventListener('pagehide', () => resolve(false), { once: true });
  check();
})`;

export function reportPackagedStartupStage(smoke: boolean, stage: string): void {
  if (smoke) process.stdout.write(`OSTREL_PACKAGED_STARTUP_STAGE ${stage}\n`);
}

/** The packed build's own proof that it starts. No "OK" line is written unless all of it held. */
export async function checkPackagedStartup(
  start: DesktopStart,
  startAgents: () => Promise<void>,
): Promise<void> {
  const { settings, state, requestShutdown } = start;
  if (!state.tray?.active) throw new Error('Packaged startup smoke found an inactive tray');
  if (settings.interactiveSmoke) await checkWindow(start);
  await startAgents();
  // startAgents does not reject when loading fails, so its return proves nothing. The agents must
  // be present and the engine must have reached "ready".
  if (!state.application?.agents.current || !(await becomesReady(state.application.engine))) {
    throw new Error('Packaged startup smoke did not start the local OpenCode engine');
  }
  const visibility = settings.interactiveSmoke ? 'product-visible' : 'product-hidden';
  process.stdout.write(`OSTREL_PACKAGED_STARTUP_OK tray-active main-connection ${visibility}\n`);
  requestShutdown('app-quit', 0);
}

function becomesReady(engine: DesktopOpenCodeRuntime): Promise<boolean> {
  const { promise, resolve } = Promise.withResolvers<boolean>();
  // "unconfigured" and "starting" are passed over; the first other phase decides. "starting" then
  // "ready" gives true, "starting" then "degraded" gives false.
  const unsubscribe = engine.subscribeStatus(({ phase }) => {
    if (phase !== 'unconfigured' && phase !== 'starting') resolve(phase === 'ready');
  });
  // The clean-up runs in a later microtask, so unsubscribe is set even if the listener was called
  // during the subscription itself.
  return promise.finally(unsubscribe);
}

async function checkWindow(start: DesktopStart): Promise<void> {
  await openProductApplication(start.platform, start.state);
  const window = start.state.windowManager?.currentWindow;
  if (!window) throw new Error('Packaged startup smoke did not present the product window');
  await waitForPackagedWindowVisibility(window);
  if ((await window.page.evaluate(PAGE_SHOWS_CONTENT)) !== true) {
    throw new Error('Packaged startup smoke found an empty product renderer');
  }
  reportPackagedStartupStage(true, 'product-window-ready');
}

function waitForPackagedWindowVisibility(window: AppWindow): Promise<void> {
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  const closed = () => reject(new Error('Packaged startup window closed before becoming visible'));
  // A promise settles only once: for a window that is already destroyed this rejection comes
  // first, and the check() below can no longer turn it into a success.
  if (window.destroyed) closed();
  const check = () => {
    if (window.visible) resolve();
  };
  const removals = [window.onChange(['show'], check), window.onClosed(closed)];
  // The window may have been shown before the listener was added, and then no further "show" event
  // need come.
  check();
  return promise.finally(() => {
    for (const remove of removals) remove();
  });
}
