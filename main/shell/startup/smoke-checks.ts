import process from 'node:process';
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
export async function checkPackagedStartup(start: DesktopStart): Promise<void> {
  const { settings, state, requestShutdown } = start;
  if (!state.tray?.active) throw new Error('Packaged startup smoke found an inactive tray');
  if (settings.interactiveSmoke) await checkWindow(start);
  // The agent engine is checked here, and named, once the runtime has one.
  const visibility = settings.interactiveSmoke ? 'product-visible' : 'product-hidden';
  process.stdout.write(`OSTREL_PACKAGED_STARTUP_OK tray-active engine-absent ${visibility}\n`);
  requestShutdown('app-quit', 0);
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

export function waitForPackagedWindowVisibility(window: AppWindow): Promise<void> {
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  const closed = () => reject(new Error('Packaged startup window closed before becoming visible'));
  if (window.destroyed) closed();
  const check = () => {
    if (window.visible) resolve();
  };
  const removals = [window.onChange(['show'], check), window.onClosed(closed)];
  check();
  return promise.finally(() => {
    for (const remove of removals) remove();
  });
}
