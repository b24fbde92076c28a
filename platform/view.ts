/*
 * Builds the objects that show pages and joins them into one View. createView looks for the
 * browser once and gives the result to the sessions, which start it; the embedded partitions get
 * their browser from the same sessions through callbacks. Both sets of windows share one set of
 * channels, one screens object and one fault reporter. If the search gives null, the View is still
 * built and its obstacle carries the reason.
 */
import process from 'node:process';
import { once } from '../main/support/once.ts';
import { findBrowser } from './chromium/find-browser.ts';
import { Partitions } from './embedded/partitions.ts';
import { loadGuestScript } from './page-scripts.ts';
import type { ApplicationCommand } from './page/messages.ts';
import type {
  AppWindow,
  ChannelsPort,
  PartitionsPort,
  ScreensPort,
  SessionsPort,
  WindowsPort,
} from './ports.ts';
import { Channels } from './windows/channels.ts';
import type { ProbeTimes } from './windows/hang-probe.ts';
import { Screens } from './windows/screens.ts';
import { NO_BROWSER, Sessions } from './windows/sessions.ts';
import { Windows } from './windows/windows.ts';

interface ViewOptions {
  readonly temporary: string;
  readonly report: (fault: unknown) => void;
  readonly focused: (window: AppWindow) => void;
  readonly commanded?: (command: ApplicationCommand) => void;
  /** All its windows are closed by now; the next one starts another. */
  readonly browserCrashed?: (errorOutput: string) => void;
  /** For the file fields of pages. */
  readonly chooseFiles?: (owner: AppWindow, multiple: boolean) => Promise<readonly string[]>;
  readonly probe?: ProbeTimes;
  readonly environment?: NodeJS.ProcessEnv;
}

/** Everything that shows pages: windows, sessions, messages, screens. */
export interface View {
  readonly ports: {
    readonly windows: WindowsPort;
    readonly sessions: SessionsPort;
    readonly partitions: PartitionsPort;
    readonly channels: ChannelsPort;
    readonly screens: ScreensPort;
  };
  readonly windows: Windows;
  /** The layer's own, hidden from the application. */
  readonly ownWindows: Windows;
  /** Null, or why no window can open on this computer. */
  readonly obstacle: string | null;
  readonly headless: boolean;
  version(): string;
  dumps(): string | null;
  /** Runs a command of the browser's protocol in a page, for tools and tests that drive it. */
  command(page: number | null, method: string, parameters: unknown): Promise<unknown>;
  startEarly(): void;
  close(): Promise<void>;
}

export function createView(options: ViewOptions): View {
  const environment = options.environment ?? process.env;
  // With these defaults HangProbe asks at one tick and looks again 2, 4 and 6 seconds later. The
  // first look at which 6,000 ms have passed reports the page, so a timer that fires a little
  // early moves the report to the next tick.
  const { temporary, report, focused, probe = { everyMs: 2_000, patienceMs: 6_000 } } = options;
  const { browserCrashed = () => {}, commanded = () => {}, chooseFiles = async () => [] } = options;
  const program = findBrowser(environment);
  // Only Linux can come out as headless here, and one of the two variables is enough to prevent
  // it.
  const headless = process.platform === 'linux' && !environment['DISPLAY'] && !environment['WAYLAND_DISPLAY'];
  const sessions = new Sessions({ program, headless, environment, temporary, report, browserCrashed });
  const partitions = new Partitions({
    startBrowser: (profile) => sessions.startEmbedded(profile),
    trustCertificates: () => sessions.trustCertificates(),
    guestScript: once(loadGuestScript),
    probe,
    chooseFiles,
    report,
  });
  const channels = new Channels(report);
  const screens = new Screens();
  const parts = { channels, screens, probe, chooseFiles, report, commanded };
  const windows = new Windows({ ...parts, focused });
  // Focus in these windows is dropped, so options.focused hears of the application's windows
  // alone.
  const ownWindows = new Windows({ ...parts, focused: () => {} });
  return {
    ports: { windows, sessions, partitions, channels, screens },
    windows,
    ownWindows,
    headless,
    obstacle: program === null ? NO_BROWSER : null,
    // Read from the sessions at each call, so a value that changes after createView is still seen.
    version: () => sessions.version,
    dumps: () => sessions.dumps,
    async command(page, method, parameters) {
      // Null takes the first of the application's windows and ignores the layer's own; a number is
      // looked up in both sets.
      const window =
        page === null
          ? windows.all()[0]
          : [...windows.all(), ...ownWindows.all()].find((one) => one.page.id === page);
      if (!window?.page.target) throw new Error('No such page is open.');
      return window.page.target.session.send(method as 'Runtime.evaluate', parameters as never);
    },
    startEarly: () => sessions.startEarly(),
    async close() {
      // Both start closing at once. If one fails, this rejects without waiting for the other.
      await Promise.all([sessions.close(), partitions.close()]);
    },
  };
}
