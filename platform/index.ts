/*
 * Builds the desktop layer from the browser view, the panel and the host ports, which call each
 * other through callbacks. The view comes first, so that the browser can start while the rest is
 * put together. Hooks on `life` then tie the view to the program's start and end, and development
 * requests reach its pages and windows. The caller gets the ports of host and view as one object.
 */
import { tmpdir } from 'node:os';
import process from 'node:process';
import { MICROPHONE_FILE_VARIABLE, mustRunUnsandboxed } from './chromium/browser-process.ts';
import { APPLICATION, createHostPorts } from './host/index.ts';
import { Panel } from './host/panel.ts';
import { readApplicationFacts } from './host/system.ts';
import type { Platform } from './ports.ts';
import { createView } from './view.ts';

interface PlatformOptions {
  /** Hears what is wrong on this computer or in the layer itself. */
  readonly warn?: (text: string) => void;
}

/**
 * The desktop layer of one process. It starts the browser at once: call this before the rest of the runtime is loaded,
 * and both get ready side by side.
 */
export function createPlatform({ warn = console.warn }: PlatformOptions = {}): Platform {
  const report = (fault: unknown) =>
    warn(fault instanceof Error ? (fault.stack ?? fault.message) : String(fault));
  // A member's build uses only the real microphone.
  if (readApplicationFacts(APPLICATION).packaged) delete process.env[MICROPHONE_FILE_VARIABLE];
  // The callbacks use `life`, `panel` and `ports`, which are declared further down. They may run
  // only after `createHostPorts` has returned; a call from within `createView` would throw a
  // ReferenceError.
  const view = createView({
    temporary: tmpdir(),
    report,
    commanded: (command) => (command === 'quit' ? life.quit() : panel.open()),
    focused: (window) => life.windowFocused(window),
    async chooseFiles(owner, multiple): Promise<readonly string[]> {
      const properties = multiple ? (['openFile', 'multiSelections'] as const) : (['openFile'] as const);
      // The dialog takes a signal, but nothing here ever aborts it.
      return (await ports.dialogs.open(owner, { properties }, new AbortController().signal)).filePaths;
    },
    browserCrashed: (errorOutput) =>
      life.childGone({
        type: 'Browser',
        reason: 'crashed',
        exitCode: 1,
        name: null,
        serviceName: null,
        errorOutput,
      }),
  });
  // An obstacle only skips the early start here. The `beforeReady` hook below turns it into an
  // error.
  if (view.obstacle === null) view.startEarly();
  if (mustRunUnsandboxed()) warn('The browser runs without its sandbox, because this user is root.');

  const panel: Panel = new Panel({
    headless: view.headless,
    sessions: view.ports.sessions,
    applicationWindows: { all: () => view.windows.all().filter(({ floating }) => !floating) },
    ownWindows: view.ownWindows,
    quit: () => life.quit(),
    report,
  });
  view.windows.onChange((kind) => (kind === 'show' ? panel.windowShown() : panel.windowGone()));

  const { ports, life, development } = createHostPorts({
    panel,
    shellVersion: () => view.version(),
    browserDumps: () => view.dumps(),
    headless: view.headless,
    // A function, so the view's port is looked up at each call.
    windows: () => view.ports.windows,
    sessions: () => view.ports.sessions,
  });
  life.beforeReady(async () => {
    if (view.obstacle !== null) throw new Error(view.obstacle);
  });
  life.beforeQuit(async () => {
    // The panel lets go of the tray first, and the windows close before the view they belong to.
    panel.follow(null);
    await view.windows.close();
    await view.close();
  });
  development.add('page', ({ page, method, parameters }) =>
    view.command(typeof page === 'number' ? page : null, String(method), parameters),
  );
  development.add('windows', () =>
    view.windows.all().map(({ page, visible, minimized }) => {
      return { page: page.id, address: page.address, visible, minimized };
    }),
  );
  development.add('panel', () => view.ownWindows.all()[0]?.page.id ?? null);
  // Where both have a port of the same name, the view's one wins.
  return { ...ports, ...view.ports };
}
