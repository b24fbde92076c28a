import type { AppWindow, PageSettings, SessionsPort, TrayEntry, WindowsPort } from '../ports.ts';
import { serveOwnPages } from './own-pages.ts';
import { NEXT_CLICK, PANEL_PAGE, renderScript, type Notice } from './panel-page.ts';

/** What the panel shows of the tray. */
export interface PanelTray {
  readonly title: string;
  readonly entries: readonly TrayEntry[];
  click(label: string): void;
}

interface PanelOptions {
  /** Without a display nobody could see it. */
  readonly headless: boolean;
  readonly sessions: SessionsPort;
  readonly applicationWindows: Pick<WindowsPort, 'all'>;
  /** Windows hidden from the application. */
  readonly ownWindows: WindowsPort;
  readonly quit: () => void;
  readonly report: (fault: unknown) => void;
}

const SCHEME = 'ostrel-panel';
const SHOWN_NOTICES = 3;
const MAX_FAILURES = 3;
/** A usual start opens its window within this time; one in the background never does. */
const START_MS = 10_000;
/** One window may be making way for another. */
const SETTLE_MS = 300;

/**
 * Stands in for the tray: a small window with its entries and the latest notices. It opens when asked for, and by itself
 * when the last window of the application goes, so that a running process can always be found and ended.
 */
export class Panel {
  readonly #options: PanelOptions;
  #tray: PanelTray | null = null;
  #notices: readonly Notice[] = [];
  #page: PageSettings | null = null;
  #window: AppWindow | null = null;
  #isLoaded = false;
  #failures = 0;
  #timer: NodeJS.Timeout | undefined;

  constructor(options: PanelOptions) {
    this.#options = options;
  }

  /** Null when the tray is gone: the application is ending. */
  follow(tray: PanelTray | null): void {
    this.#tray = tray;
    if (tray) this.#openUnless(START_MS, (windows) => windows.length > 0);
    else this.#close();
  }

  windowShown(): void {
    this.#close();
  }

  windowGone(): void {
    this.#openUnless(SETTLE_MS, (windows) => windows.some(({ visible }) => visible));
  }

  addNotice(notice: Notice): void {
    this.#notices = [notice, ...this.#notices].slice(0, SHOWN_NOTICES);
    this.render();
  }

  open(): void {
    if (this.#options.headless || !this.#tray) return;
    if (!this.#window) {
      void this.#run(this.#create());
      return;
    }
    this.#window.restore();
    this.#window.show();
    this.#window.focus();
  }

  render(): void {
    if (!this.#tray || !this.#isLoaded) return;
    const { title, entries } = this.#tray;
    // A page that fails here also ends the wait for its next click.
    this.#window?.page.evaluate(renderScript({ title, entries, notices: this.#notices })).catch(() => {});
  }

  #openUnless(delayMs: number, isFindable: (windows: readonly AppWindow[]) => boolean): void {
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => {
      if (!isFindable(this.#options.applicationWindows.all())) this.open();
    }, delayMs).unref();
  }

  #create(): AppWindow {
    const { applicationWindows, ownWindows, sessions } = this.#options;
    this.#page ??= serveOwnPages(sessions, SCHEME, () => PANEL_PAGE);
    const window = ownWindows.create({
      title: 'Ostrel Runtime',
      width: 360,
      height: 380,
      contentSize: true,
      backgroundColour: '#f3efe7',
      page: this.#page,
    });
    window.onCloseRequested((request) => {
      request.cancel();
      // A hidden window is still in the task bar. Without one, the panel stays there itself.
      if (applicationWindows.all().length > 0) this.#close();
      else window.hide();
    });
    this.#window = window;
    return window;
  }

  async #run(window: AppWindow): Promise<void> {
    const ended = new Promise<null>((resolve) => {
      window.onClosed(() => resolve(null));
      window.page.on('renderer-gone', () => resolve(null));
    });
    try {
      window.show();
      await window.page.load(`${SCHEME}://tray/`);
      if (this.#window !== window) return;
      this.#isLoaded = true;
      this.#failures = 0;
      this.render();
      for (;;) {
        const label = await Promise.race([window.page.evaluate(NEXT_CLICK), ended]);
        if (typeof label !== 'string') break;
        this.#click(label);
      }
    } catch (error) {
      if (this.#window === window) this.#options.report(error);
    }
    if (this.#window === window) this.#lost();
  }

  #click(label: string): void {
    try {
      this.#tray?.click(label);
    } catch (error) {
      this.#options.report(error);
    }
  }

  /** It crashed or never opened. A process that cannot show itself at all ends. */
  #lost(): void {
    this.#close();
    this.#failures += 1;
    if (this.#failures < MAX_FAILURES) this.windowGone();
    else if (this.#options.applicationWindows.all().length === 0) this.#options.quit();
  }

  #close(): void {
    clearTimeout(this.#timer);
    const window = this.#window;
    this.#window = null;
    this.#isLoaded = false;
    window?.destroy();
  }
}
