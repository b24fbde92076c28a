/*
 * Builds a separate view for a test and serves it pages from an in-memory table. Windows from
 * `open` share one session and report into the same arrays, and each comes with a driver bound to
 * it. Loading and showing are left to the caller, and clicks need a shown window.
 */
import { tmpdir } from 'node:os';
import type { AppWindow, WebSession } from '../ports.ts';
import { createView, type View } from '../view.ts';
import { driveWindow, type PageDriver } from './driver.ts';

interface TestView {
  readonly view: View;
  readonly session: WebSession;
  /** What went wrong inside the layer. */
  readonly faults: unknown[];
  /** What the member chooses in file dialogs. */
  readonly chosenFiles: string[];
  open(bridgeScript?: string): { readonly window: AppWindow; readonly driver: PageDriver };
  close(): Promise<void>;
}

/** A view of its own that serves these pages at ostrel-app://renderer/, with no policy but the layer's own. */
export function openTestView(
  pages: Readonly<Record<string, string>>,
  display: string | null = null,
): TestView {
  const faults: unknown[] = [];
  const chosenFiles: string[] = [];
  const view = createView({
    temporary: tmpdir(),
    report: (fault) => faults.push(fault),
    focused: () => {},
    // Hands out the same array at each call, so a test picks files by changing `chosenFiles` in
    // place before the dialog opens.
    chooseFiles: async () => chosenFiles,
    probe: { everyMs: 200, patienceMs: 600 },
    environment: { ...process.env, DISPLAY: display ?? '', WAYLAND_DISPLAY: '' },
  });
  view.startEarly();
  const session = view.ports.sessions.named('ostrel-app', { kept: false });
  session.serve('ostrel-app', async (request) => {
    const page = pages[new URL(request.url).pathname];
    if (page === undefined) return new Response(null, { status: 404 });
    return new Response(page, { headers: { 'Content-Type': 'text/html; charset=utf-8' } });
  });
  return {
    view,
    session,
    faults,
    chosenFiles,
    open(bridgeScript = '') {
      const window = view.ports.windows.create({
        title: 'Test',
        width: 900,
        height: 700,
        contentSize: true,
        backgroundColour: '#f3efe7',
        page: { session, bridgeScript, bridgeArguments: ['--word=one'], developerTools: false },
      });
      // The driver reads the page's target anew for each command, so it can be made before
      // anything is loaded.
      return { window, driver: driveWindow(window) };
    },
    close: () => view.close(),
  };
}
