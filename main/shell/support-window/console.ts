/*
 * Opens at most one living support window and serves it over two request channels and one push
 * channel. The channel handlers last as long as the console object, while the session guards and
 * the source subscription belong to a single window and end when it closes. Requests are checked
 * for their sender before the source is touched, and pushes wait until the page has loaded.
 * Closing the window leaves the console ready to open another; dispose removes the handlers as
 * well.
 */
import { readFileSync } from 'node:fs';
import {
  RUNTIME_DIAGNOSTICS_ACTIONS,
  RUNTIME_DIAGNOSTICS_CHANNELS,
  type RuntimeDiagnosticsAction,
  type RuntimeDiagnosticsActionResult,
  type RuntimeDiagnosticsSnapshot,
} from '../../contracts/diagnostics/runtime-diagnostics.ts';
import type { AppWindow, Page, Platform, Sender, WebSession } from '../../../platform/ports.ts';
import { RUNTIME_DIAGNOSTICS_DOCUMENT } from './page.ts';

const RUNTIME_DIAGNOSTICS_BRIDGE_ARGUMENT = '--ostrel-runtime-diagnostics';
const SESSION = 'ostrel-runtime-diagnostics';
/**
 * The page is carried whole inside its own address. The guards compare against this exact string,
 * so loading and checking must use the same constant.
 */
const RUNTIME_DIAGNOSTICS_DOCUMENT_URL = `data:text/html;charset=utf-8,${encodeURIComponent(RUNTIME_DIAGNOSTICS_DOCUMENT)}`;

interface ConsoleDiagnostics {
  record(code: string): void;
}

interface RuntimeDiagnosticsConsoleOptions {
  readonly platform: Pick<Platform, 'channels' | 'sessions' | 'windows'>;
  readonly packaged: boolean;
  readonly bridgeScriptPath: string;
  readonly diagnostics: ConsoleDiagnostics;
  readonly source: {
    readonly snapshot: () => RuntimeDiagnosticsSnapshot;
    /**
     * Returns the function that ends the subscription; it is called when the window closes.
     */
    readonly subscribe: (listener: () => void) => () => void;
    readonly runAction: (action: RuntimeDiagnosticsAction) => Promise<RuntimeDiagnosticsActionResult>;
  };
}

/** The small window that shows support how the runtime is. It shares nothing with the product window. */
export class RuntimeDiagnosticsConsole {
  readonly #options: RuntimeDiagnosticsConsoleOptions;
  readonly #removals: readonly (() => void)[];
  #window: AppWindow | null = null;
  /**
   * Set by the load-finished event and reset for each new window; until then notifyChanged sends
   * nothing.
   */
  #loaded = false;

  constructor(options: RuntimeDiagnosticsConsoleOptions) {
    this.#options = options;
    const { platform, source } = options;
    this.#removals = [
      platform.channels.answer(RUNTIME_DIAGNOSTICS_CHANNELS.load, (sender) => {
        this.#checkSender(sender);
        return source.snapshot();
      }),
      platform.channels.answer(RUNTIME_DIAGNOSTICS_CHANNELS.action, async (sender, action) => {
        this.#checkSender(sender);
        // The value comes from the page as unknown, and an unknown action throws before the source
        // sees it.
        const result = await source.runAction(parseRuntimeDiagnosticsAction(action));
        // Pushed before the answer is returned, so the page need not ask again after an action. If
        // the action rejects, this line is not reached.
        this.notifyChanged();
        return result;
      }),
    ];
  }

  async open(): Promise<void> {
    // A second call brings the existing window forward instead of building another.
    if (this.#window && !this.#window.destroyed) {
      present(this.#window);
      return;
    }
    const window = this.#create();
    try {
      await window.page.load(RUNTIME_DIAGNOSTICS_DOCUMENT_URL);
    } catch (error) {
      // A window whose page failed to load must not stay, or the next call would present it
      // instead of trying again.
      if (!window.destroyed) window.destroy();
      throw error;
    }
  }

  /** Builds a snapshot only while somebody sees it. */
  notifyChanged(): void {
    const window = this.#window;
    if (!window || window.destroyed || !this.#loaded) return;
    window.page.push(RUNTIME_DIAGNOSTICS_CHANNELS.changed, this.#options.source.snapshot());
  }

  dispose(): void {
    for (const remove of this.#removals) remove();
    if (this.#window && !this.#window.destroyed) this.#window.destroy();
  }

  #create(): AppWindow {
    const { bridgeScriptPath, diagnostics, packaged, platform, source } = this.#options;
    const session = platform.sessions.named(SESSION, { kept: false });
    const window = platform.windows.create({
      title: 'Ostrel Runtime Diagnostics',
      width: 960,
      height: 720,
      minimumWidth: 720,
      minimumHeight: 520,
      backgroundColour: '#f7f5f1',
      hideMenuBar: true,
      page: {
        session,
        bridgeScript: readFileSync(bridgeScriptPath, 'utf8'),
        bridgeArguments: [RUNTIME_DIAGNOSTICS_BRIDGE_ARGUMENT],
        developerTools: !packaged,
      },
    });
    // Assigned before the page is loaded, because #checkSender accepts requests only from the page
    // of this window.
    this.#window = window;
    this.#loaded = false;
    const removeGuards = installRuntimeDiagnosticsGuards(session, window.page, diagnostics);
    const unsubscribe = source.subscribe(() => this.notifyChanged());
    // The window is presented at its first picture, not at creation, and only if it is still the
    // current one.
    window.onFirstPicture(() => {
      if (this.#window === window && !window.destroyed) present(window);
    });
    window.page.on('load-finished', () => {
      if (this.#window !== window || window.destroyed) return;
      this.#loaded = true;
      // Changes during loading were skipped, so the page gets the present state now.
      this.notifyChanged();
    });
    window.page.on('load-failed', ({ mainFrame }) => {
      if (mainFrame) diagnostics.record('diagnostics-console-load-failed');
    });
    window.onClosed(() => {
      if (this.#window === window) this.#window = null;
      this.#loaded = false;
      unsubscribe();
      removeGuards();
    });
    return window;
  }

  #checkSender({ frame, page }: Sender): void {
    const own = this.#window && !this.#window.destroyed ? this.#window.page : null;
    // With no living window the expected page is null and a real page cannot match. The frame must
    // be the main one, so a frame embedded in the right page is turned away too.
    if (page !== own || frame === null || frame !== page.mainFrame) {
      throw new Error('Untrusted Runtime diagnostics sender.');
    }
  }
}

/** The window shows its one page and may do nothing else. */
function installRuntimeDiagnosticsGuards(
  session: WebSession,
  page: Page,
  diagnostics: ConsoleDiagnostics,
): () => void {
  // Records the attempt and returns false, so the call can itself serve as the answer of a guard.
  const refuse = (what: string) => {
    diagnostics.record(`diagnostics-console-${what}-denied`);
    return false;
  };
  // The page's own address passes without a record. For any other address, stay('navigation')
  // records diagnostics-console-navigation-denied and refuses.
  const stay = (what: string) => (address: string) =>
    address === RUNTIME_DIAGNOSTICS_DOCUMENT_URL || refuse(what);
  session.decide({
    // Permission checks and device questions are denied without a record; a permission request is
    // denied and recorded.
    check: () => false,
    request: () => refuse('permission'),
    device: () => false,
    displayMedia: () => null,
  });
  const endDownloads = session.onDownload((download) => {
    download.refuse();
    refuse('download');
  });
  const endGuards = page.guard({
    openWindow: () => refuse('window-open'),
    navigate: stay('navigation'),
    navigateFrame: stay('frame-navigation'),
    embed: () => false,
  });
  return () => {
    session.decide(null);
    endDownloads();
    endGuards();
  };
}

function parseRuntimeDiagnosticsAction(value: unknown): RuntimeDiagnosticsAction {
  // Strict equality against the known list means that a value of another type finds no match, and
  // what is returned is the list's own entry.
  const action = RUNTIME_DIAGNOSTICS_ACTIONS.find((known) => known === value);
  if (!action) throw new Error('Unknown Runtime diagnostics action.');
  return action;
}

function present(window: AppWindow): void {
  window.show();
  window.focus();
}
