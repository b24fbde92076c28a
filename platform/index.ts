import { tmpdir } from 'node:os';
import { mustRunUnsandboxed } from './chromium/browser-process.ts';
import { createHostPorts } from './host/index.ts';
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
  const view = createView({
    temporary: tmpdir(),
    report: (fault) => warn(fault instanceof Error ? (fault.stack ?? fault.message) : String(fault)),
    focused: (window) => life.windowFocused(window),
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
  if (view.obstacle === null) view.startEarly();
  if (mustRunUnsandboxed()) warn('The browser runs without its sandbox, because this user is root.');

  const { ports, life, development } = createHostPorts({
    shellVersion: () => view.version(),
    browserDumps: () => view.dumps(),
    headless: view.headless,
    windows: () => view.ports.windows,
    sessions: () => view.ports.sessions,
  });
  life.beforeReady(async () => {
    if (view.obstacle !== null) throw new Error(view.obstacle);
  });
  life.beforeQuit(async () => {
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
  return { ...ports, ...view.ports };
}
