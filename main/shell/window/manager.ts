/*
 * Creates the app's main window, loads the interface into it and follows it until it closes.
 * Opening reuses a running creation or a living window; otherwise it waits for the last window's
 * previews to detach, reads the saved placement, builds and guards the window, and then loads the
 * page. Page events feed a recovery controller made for that one window. Callbacks compare their
 * own window with the current one, so a late event from an old window cannot disturb its
 * successor. Placement saves run in a chain that disposal waits for.
 */
import type { DesktopLocale } from '../../contracts/desktop/locales.ts';
import { PALETTE_BACKGROUNDS, type Palette } from '../../contracts/desktop/palettes.ts';
import { DESKTOP_IPC_CHANNELS } from '../../contracts/ipc/channels.ts';
import { isAllowedRendererNavigation, type RendererTarget } from '../../ipc/renderer-target.ts';
import type {
  AppWindow,
  ChannelsPort,
  HostSystem,
  ScreensPort,
  SessionsPort,
  WindowsPort,
} from '../../../platform/ports.ts';
import { createPrimaryWindowChrome } from '../../ipc/window-chrome.ts';
import { monotonicClock } from '../../support/clock.ts';
import { systemScheduler } from '../../support/deadline.ts';
import { installPackagedRendererProtocol } from './app-scheme.ts';
import { installConnectorFaviconProtocol, type FaviconCacheOptions } from './favicons.ts';
import {
  installRendererContentGuards,
  installRendererSessionGuards,
  type WindowDiagnostics,
} from './guards.ts';
import {
  MINIMUM_WINDOW_HEIGHT,
  MINIMUM_WINDOW_WIDTH,
  type DesktopWindowPlacement,
  type FileDesktopWindowStateStore,
} from './placement.ts';
import { createSecureRendererPreferences } from './preferences.ts';
import { RendererRecoveryController, type RecoverySnapshot } from './recovery.ts';
import { isStoppedPage, NEXT_CLICK, stoppedPage, type StoppedPageTexts } from './stopped-page.ts';

/**
 * Used when no placement could be read; contentSize applies the numbers to the page area, without
 * the frame.
 */
const DEFAULT_CONTENT = { width: 1280, height: 820, contentSize: true };
const RELOAD_DEADLINE_MS = 15_000;

/** Shows previews beside the window's own page; it follows each window from its creation to its end. */
export interface WindowPreviewService {
  /**
   * Awaited before the page loads, so a rejection here makes the opening fail.
   */
  attach(window: AppWindow): Promise<void>;
  /**
   * Must bear a call with nothing attached, and a repeated one: disposal calls it whether or not a
   * window ever existed.
   */
  detach(): Promise<void>;
}

interface PrimaryWindowManagerOptions {
  readonly platform: {
    readonly windows: WindowsPort;
    readonly sessions: SessionsPort;
    readonly channels: ChannelsPort;
    readonly screens: ScreensPort;
  };
  readonly system: HostSystem;
  readonly target: RendererTarget;
  readonly packaged: boolean;
  readonly bridgeScript: string;
  readonly rendererRoot: string;
  readonly favicons: FaviconCacheOptions;
  readonly diagnostics: WindowDiagnostics;
  readonly previewService: WindowPreviewService;
  readonly allowDisplayCaptureWithoutGesture: () => boolean;
  readonly onWindowCreated: (window: AppWindow) => void;
  readonly onWindowHidden: () => void;
  /** A close hides the window instead of closing it. */
  readonly closeToTray: boolean;
  readonly isQuitting: () => boolean;
  readonly windowState: FileDesktopWindowStateStore;
  readonly localePreference: () => DesktopLocale | null;
  readonly palettePreference: () => Palette | null;
  readonly stoppedPageTexts: () => StoppedPageTexts;
}

/** Owns the one product window: made on demand, hidden by a close, brought back after a crash. */
export class PrimaryWindowManager {
  readonly #options: PrimaryWindowManagerOptions;
  #window: AppWindow | null = null;
  /**
   * Set while a window is being made, and shared by all who call open in that time.
   */
  #creation: Promise<AppWindow> | null = null;
  #recovery: RendererRecoveryController | null = null;
  /**
   * Already resolved before the first window; each new window puts its own promise here.
   */
  #mounted: Promise<void> = Promise.resolve();
  /**
   * Settles once the preview service has let go of the last closed window.
   */
  #previousDetached: Promise<void> = Promise.resolve();
  /**
   * The tail of the chain of placement writes.
   */
  #saves: Promise<void> = Promise.resolve();
  #disposing = false;

  constructor(options: PrimaryWindowManagerOptions) {
    this.#options = options;
  }

  /** May be destroyed; whoever asks looks. */
  get currentWindow(): AppWindow | null {
    return this.#window;
  }

  /** Resolves once the current window's interface has first rendered, or the window has closed. */
  get mounted(): Promise<void> {
    return this.#mounted;
  }

  get recoverySnapshot(): RecoverySnapshot | null {
    return this.#recovery?.snapshot() ?? null;
  }

  /**
   * Answers false when there is no window to reload.
   */
  reloadInterface(): Promise<boolean> {
    return this.#recovery?.reload() ?? Promise.resolve(false);
  }

  open(): Promise<AppWindow> {
    // Asked before the window itself, because #window is set well before its page has loaded. A
    // second caller thus waits for the load instead of getting a half-made window.
    if (this.#creation) return this.#creation;
    if (this.#window && !this.#window.destroyed) {
      this.focus();
      // A page that crashed too often was left alone, and one may hang. Whoever opens the window wants it back.
      const phase = this.recoverySnapshot?.phase;
      // The reload is not awaited; the caller gets the window at once.
      if (phase === 'crashed' || phase === 'failed' || phase === 'unresponsive') void this.reloadInterface();
      return Promise.resolve(this.#window);
    }
    // Cleared after failure as well as success, so a failed opening can be tried again.
    this.#creation = this.#create().finally(() => {
      this.#creation = null;
    });
    return this.#creation;
  }

  focus(): void {
    const window = this.#window;
    if (!window || window.destroyed) return;
    // A minimized window is restored before it is shown and focused.
    if (window.minimized) window.restore();
    window.show();
    window.focus();
  }

  async dispose(): Promise<void> {
    // Set first: from here on the recovery controller is told that no reload is possible, and a
    // close is no longer turned into a hide.
    this.#disposing = true;
    this.#recovery?.stop();
    const window = this.#window;
    this.#window = null;
    if (window && !window.destroyed) {
      // The bounds must be read while the window lives, so saving precedes destroying.
      await this.#savePlacement(window);
      window.destroy();
    }
    // Also covers writes begun by earlier closes, even when there is no window now.
    await this.#saves;
    // Waits for a detach begun by a close, then detaches once more for the case that none was.
    await this.#previousDetached;
    await this.#options.previewService.detach();
    // Cleared again, so the manager can open a new window after disposal.
    this.#disposing = false;
  }

  async #create(): Promise<AppWindow> {
    // One preview service serves all windows in turn, so the old window must be let go before the
    // new one is attached.
    await this.#previousDetached;
    const placement = await this.#loadPlacement();
    const window = this.#build(placement);
    try {
      await this.#options.previewService.attach(window);
      // The window was built with its unmaximized bounds, so leaving the maximized state has a
      // size to return to.
      if (placement?.maximized) window.maximize();
      await window.page.load(this.#options.target.url);
      return window;
    } catch (error) {
      // The next opening would take an empty window for the one that it is to show.
      window.destroy();
      // Reaches every caller that shared this creation.
      throw error;
    }
  }

  #build(placement: DesktopWindowPlacement | null): AppWindow {
    const { bridgeScript, favicons, packaged, platform, system, target } = this.#options;
    // Read once, so the window's background and the page's preferences agree.
    const palettePreference = this.#options.palettePreference();
    const session = platform.sessions.named('ostrel-app', { kept: false });
    // Later spreads win: saved bounds, or else the default size, override any key of the same name
    // from the window chrome.
    const window = platform.windows.create({
      title: 'Ostrel',
      minimumWidth: MINIMUM_WINDOW_WIDTH,
      minimumHeight: MINIMUM_WINDOW_HEIGHT,
      backgroundColour: PALETTE_BACKGROUNDS[palettePreference ?? 'ostrel'],
      ...createPrimaryWindowChrome(system),
      ...(placement?.bounds ?? DEFAULT_CONTENT),
      page: createSecureRendererPreferences(session, bridgeScript, {
        devTools: !packaged,
        localePreference: this.#options.localePreference(),
        palettePreference,
      }),
    });
    // Set before the callback and the recovery controller, both of which may ask for the current
    // window.
    this.#window = window;
    this.#options.onWindowCreated(window);
    const recovery = this.#createRecovery(window);
    this.#recovery = recovery;
    // Gathers the undo functions, to be run when the window closes. All of this is in place before
    // the first load, since #create loads the page after #build has returned.
    const removals = [
      installRendererContentGuards(window.page, target, this.#options.diagnostics),
      installRendererSessionGuards(
        session,
        target,
        this.#options.diagnostics,
        this.#options.allowDisplayCaptureWithoutGesture,
      ),
      ...(target.development ? [] : [installPackagedRendererProtocol(session, this.#options.rendererRoot)]),
      installConnectorFaviconProtocol(session, favicons),
      this.#listenForMounted(window, recovery),
    ];
    this.#followPage(window, recovery);
    this.#followWindow(window, recovery, removals);
    return window;
  }

  #createRecovery(window: AppWindow): RendererRecoveryController {
    const { diagnostics, target, isQuitting } = this.#options;
    const recovery: RendererRecoveryController = new RendererRecoveryController({
      reload: () => window.page.load(target.url),
      // False once the window is replaced, destroyed or being disposed of, or the app is quitting,
      // so an old controller cannot revive its page.
      available: () => this.#window === window && !window.destroyed && !this.#disposing && !isQuitting(),
      record: (code) => diagnostics.record(code),
      now: monotonicClock,
      // Gives a reload 15 seconds before the expiry callback runs.
      deadline: (expire) => systemScheduler.schedule(RELOAD_DEADLINE_MS, expire),
      endPage: () => window.page.endProcess(),
      // Fails when another page takes its place, as after "Open Ostrel".
      showStopped: () => void this.#showStopped(window, recovery).catch(() => undefined),
    });
    return recovery;
  }

  /**
   * The steps depend on their order: the stopped page must be loaded before the script can run in
   * it, and the interface is reloaded only when that script's evaluation has resolved.
   */
  async #showStopped({ page }: AppWindow, recovery: RendererRecoveryController): Promise<void> {
    await page.load(stoppedPage(this.#options.stoppedPageTexts()));
    await page.evaluate(NEXT_CLICK);
    await recovery.reload();
  }

  #listenForMounted(window: AppWindow, recovery: RendererRecoveryController): () => void {
    // Resolved by the mounted message or by the close, whichever comes first; the later one has no
    // effect. Waiters are thus not left hanging by a window that closes early.
    const { promise, resolve } = Promise.withResolvers<void>();
    this.#mounted = promise;
    window.onClosed(resolve);
    return this.#options.platform.channels.hear(DESKTOP_IPC_CHANNELS.rendererMounted, ({ page, frame }) => {
      // The channel is shared, so the message must come from the main frame of this very window's
      // page.
      const own = page === window.page && frame !== null && frame === page.mainFrame;
      if (!own || this.#window !== window || window.destroyed) return;
      // A main frame that shows some other address does not count as the interface.
      if (!isAllowedRendererNavigation(frame.address, this.#options.target)) return;
      recovery.mounted();
      resolve();
    });
  }

  #followPage({ page }: AppWindow, recovery: RendererRecoveryController): void {
    const { diagnostics } = this.#options;
    page.on('navigation-started', ({ address, mainFrame, sameDocument }) => {
      // Subframes, moves within the document and the stopped page itself are left out, as none of
      // them starts a new load of the interface.
      if (mainFrame && !sameDocument && !isStoppedPage(address)) recovery.navigationStarted();
    });
    page.on('load-finished', () => recovery.loaded());
    page.on('unresponsive', () => {
      recovery.unresponsive();
      diagnostics.record('renderer-unresponsive');
    });
    page.on('responsive', () => {
      recovery.responsive();
      diagnostics.record('renderer-responsive');
    });
    page.on('renderer-gone', ({ reason, exitCode }) => {
      diagnostics.record('renderer-process-gone', { reason, exitCode });
      recovery.crashed(reason);
    });
    page.on('bridge-failed', () => diagnostics.record('renderer-bridge-error'));
    page.on('load-failed', ({ mainFrame, errorCode }) => {
      // A failed subframe leaves the interface standing, so it is not recorded.
      if (mainFrame) diagnostics.record('renderer-load-failed', { errorCode });
    });
  }

  #followWindow(
    window: AppWindow,
    recovery: RendererRecoveryController,
    removals: readonly (() => void)[],
  ): void {
    const { closeToTray, isQuitting, onWindowHidden, previewService } = this.#options;
    // Shown at its first picture, so that the user does not see an empty frame.
    window.onFirstPicture(() => {
      if (!window.destroyed) window.show();
    });
    window.onCloseRequested((request) => {
      // Saved before the decision below, so that hiding and closing both keep the placement. The
      // bounds are read at once; the write follows later.
      void this.#savePlacement(window);
      // Disposal, quitting, or a setup without close-to-tray lets the close go through.
      if (this.#disposing || !closeToTray || isQuitting()) return;
      request.cancel();
      window.hide();
      onWindowHidden();
    });
    window.onClosed(() => {
      recovery.stop();
      // A newer window may already have put its own controller and itself in these fields; the
      // comparisons keep a late close from clearing them.
      if (this.#recovery === recovery) this.#recovery = null;
      if (this.#window === window) this.#window = null;
      // Ends the guards, both protocol holds and the mounted listener of this window.
      for (const remove of removals) remove();
      // The next window waits for this, whether it went well or not.
      this.#previousDetached = previewService.detach().catch(() => undefined);
    });
  }

  async #loadPlacement(): Promise<DesktopWindowPlacement | null> {
    const { diagnostics, platform, windowState } = this.#options;
    try {
      // The store gets the current work areas along with the request. If loading fails, the window
      // opens at its default size.
      return await windowState.load(platform.screens.workAreas());
    } catch {
      diagnostics.record('window-state-load-failed');
      return null;
    }
  }

  /** Reads the placement now and writes it after the saves before it. */
  #savePlacement(window: AppWindow): Promise<void> {
    const { diagnostics, windowState } = this.#options;
    // A destroyed window has no bounds to read, so the call then just returns the pending writes.
    if (!window.destroyed) {
      // The bounds are those of the unmaximized window, and the flag is kept apart: a maximized
      // window saves its normal size together with true.
      const placement = { bounds: window.restoredBounds(), maximized: window.maximized };
      // Each link catches its own failure, so one failed write does not keep the next from
      // running.
      this.#saves = this.#saves
        .then(() => windowState.save(placement))
        .catch(() => diagnostics.record('window-state-save-failed'));
    }
    return this.#saves;
  }
}
