/*
 * Drives one browser page and offers it to the program as a `PageView`. Opening is asynchronous:
 * the constructor starts it, and commands pass through `#run`, which waits for `#ready` and gives
 * up when the page's process ends. History, viewport, frames and the hang probe each own a part of
 * the page's state, while a `Presentation` exists only as long as a window shows the page. The
 * browser's side calls in through methods such as `mayNavigate`, `offerPopup`, `crashed` and
 * `gone`, whose answers come from `rules` and whose news goes to the listeners.
 */
import { Buffer } from 'node:buffer';
import { ListenerSet } from '../../main/contracts/values/listeners.ts';
import { raceSignal, settlesWithin } from '../../main/support/wait.ts';
import type { BrowserProcess } from '../chromium/browser-process.ts';
import type { PageTarget } from '../chromium/page-targets.ts';
import type { Detail, ProtocolSession } from '../chromium/protocol.ts';
import type {
  AppWindow,
  Bounds,
  CaptureOptions,
  DebugSession,
  Glow,
  HeldDownload,
  PageView,
  Remove,
  Size,
  ViewEvents,
  ViewRules,
} from '../ports.ts';
import { toBrowserAddress, toOwnAddress } from '../windows/addresses.ts';
import { HangProbe, type ProbeTimes } from '../windows/hang-probe.ts';
import { evaluateIn } from '../windows/evaluation.ts';
import { openDebugSession } from './debug-session.ts';
import { PageFrames } from './frames.ts';
import { PageHistory } from './history.ts';
import { Presentation } from './presentation.ts';
import { Viewport } from './viewport.ts';

export interface ViewParts {
  readonly guestScript: () => Promise<string>;
  readonly probe: ProbeTimes;
  /** The system's file dialog; no paths when the member cancels. */
  readonly chooseFiles: (owner: AppWindow, multiple: boolean) => Promise<readonly string[]>;
  readonly report: (fault: unknown) => void;
  /**
   * Called from the view's constructor, before its page is opened.
   */
  readonly created: (view: EmbeddedView) => void;
}

interface OpenPage {
  readonly process: BrowserProcess;
  readonly target: PageTarget;
}

/**
 * Scripts in this isolated world share the document with the page but not its global variables.
 */
const CALLER_WORLD = 'caller';
const DOWNLOAD_NOTICE_MS = 5_000;
const HANG_MS = 2_000;

export class EmbeddedView implements PageView {
  readonly rules: ViewRules;
  readonly #parts: ViewParts;
  readonly #listeners: { readonly [Name in keyof ViewEvents]: ListenerSet<ViewEvents[Name]> } = {
    changed: new ListenerSet(),
    'navigation-started': new ListenerSet(),
    'load-stopped': new ListenerSet(),
    edited: new ListenerSet(),
    'dialog-answered': new ListenerSet(),
    'frame-loaded': new ListenerSet(),
    unresponsive: new ListenerSet(),
    responsive: new ListenerSet(),
    'renderer-gone': new ListenerSet(),
    destroyed: new ListenerSet(),
  };
  readonly #history = new PageHistory((event) => this.#listeners[event].notify(undefined));
  /**
   * Gets the session through `#ready`, so a size or zoom set before the page is open is applied
   * once it is.
   */
  readonly #viewport = new Viewport(() => this.#session());
  /**
   * Resolves only at the end of `#start`; a rejection closes the view.
   */
  readonly #ready: Promise<OpenPage>;
  /**
   * Set before `#ready` resolves, so that `close` can already end a page that is still starting.
   */
  #page: OpenPage | null = null;
  #frames: PageFrames | null = null;
  #probe: HangProbe | null = null;
  #presentation: Presentation | null = null;
  /** Aborts when the page's process ends, whose commands would never be answered. */
  #renderer = new AbortController();
  #opener: EmbeddedView | null = null;
  /**
   * The last popup that the page asked for, kept until the browser reports the new window and
   * `offerPopup` takes it.
   */
  #popup: { readonly address: string; readonly byGesture: boolean } | null = null;
  #openedByGesture = false;
  /**
   * Whether the main frame's latest navigation began while the user was acting on the page.
   */
  #navigatedByGesture = false;
  #downloadOffered = Promise.withResolvers<void>();
  /**
   * The dialog that is open now. While it is set, the page cannot run scripts, so neither the hang
   * probe nor `#leave` expects an answer.
   */
  #dialog: Detail<'Page.javascriptDialogOpening'> | null = null;
  /** Set to get the response to `load` in place of the page. */
  takeResponse: ((paused: Detail<'Fetch.requestPaused'>) => void) | undefined;
  destroyed = false;

  constructor(
    rules: ViewRules,
    parts: ViewParts,
    open: (view: EmbeddedView) => OpenPage | Promise<OpenPage>,
  ) {
    this.rules = rules;
    this.#parts = parts;
    // Must come before `open`, whose page may send requests that have to find their view.
    parts.created(this);
    this.#ready = this.#start(open(this));
    this.#ready.catch(() => this.close());
  }

  get address(): string {
    return this.#history.address;
  }

  get title(): string {
    return this.#history.title;
  }

  get loading(): boolean {
    return this.#history.loading;
  }

  get fault(): PageView['fault'] {
    return this.#history.fault;
  }

  get canGo(): PageView['canGo'] {
    return this.#history.canGo;
  }

  get size(): Size {
    return this.#viewport.size;
  }

  get zoom(): number {
    return this.#viewport.zoom;
  }

  load(address: string): Promise<void> {
    return this.#leave(async (session) => {
      // Renewed for each load, so a download offered during an earlier one does not end this wait.
      const { promise: offered } = (this.#downloadOffered = Promise.withResolvers());
      const outcome = await this.#history.load(session, toBrowserAddress(address));
      // The caller may accept downloads only for as long as its load lasts.
      if (outcome === 'download') await settlesWithin(offered, DOWNLOAD_NOTICE_MS);
    });
  }

  reload(): Promise<void> {
    return this.#leave((session) => session.send('Page.reload'));
  }

  go(direction: 'back' | 'forward'): Promise<void> {
    return this.#leave((session) => this.#history.go(session, direction));
  }

  stop(): void {
    if (this.loading) this.#page?.target.session.post('Page.stopLoading');
  }

  async download(address: string): Promise<void> {
    // JSON keeps quotes in an address from breaking out of the script. The link is never added to
    // the document; clicking it is enough to start the download.
    const link = JSON.stringify({ href: toBrowserAddress(address), download: '' });
    await this.evaluate(`Object.assign(document.createElement('a'), ${link}).click()`, { isolated: true });
  }

  evaluate(script: string, where: { readonly isolated?: boolean; readonly frame?: string } = {}) {
    return this.#run(async (page, frameId) => {
      // A named frame may live in a session of its own; before the frames are known, naming one is
      // an error.
      const session = where.frame === undefined ? page : this.#frames?.sessionAt(where.frame);
      if (session === undefined) throw new Error('The page has no such frame.');
      if (!where.isolated) return evaluateIn(session, script);
      const world = await session.send('Page.createIsolatedWorld', { frameId, worldName: CALLER_WORLD });
      return evaluateIn(session, script, { contextId: world.executionContextId });
    });
  }

  async capture(options: CaptureOptions): Promise<Uint8Array> {
    return Buffer.from(await this.#run(() => this.#viewport.capture(options)), 'base64');
  }

  resize({ width, height }: Size): Promise<void> {
    // The browser needs whole pixels and at least one of them: 799.6 by 0 becomes 800 by 1.
    this.#viewport.size = { width: Math.max(1, Math.round(width)), height: Math.max(1, Math.round(height)) };
    return this.#redraw();
  }

  setZoom(zoom: number): Promise<void> {
    this.#viewport.zoom = zoom;
    return this.#redraw();
  }

  show(window: AppWindow, bounds: Bounds, bottomRadius = 0): void {
    // A view or window can go while its caller is still arranging the layout, so this is no error.
    if (this.destroyed || window.destroyed) return;
    const isNew = this.#presentation?.window !== window;
    // A presentation belongs to one window for life. Moving the page ends the old one first, while
    // a call for the same window keeps it and merely places it anew.
    if (isNew) this.hide();
    this.#presentation ??= new Presentation(window, {
      zoom: () => this.zoom,
      isScaled: () => this.zoom !== 1 || this.#viewport.scale !== 1,
      size: () => this.size,
      setScale: (scale) => {
        this.#viewport.scale = scale;
        this.#redraw().catch(() => {});
      },
      captureStill: () => this.#viewport.captureStill(),
      escape: () => this.rules.escape?.() ?? false,
      edited: () => this.#listeners.edited.notify(undefined),
      lost: () => this.hide(),
    });
    this.#presentation.place(bounds, bottomRadius);
    // A page that cannot be drawn now has crashed or gone, which is reported by itself.
    if (bounds.width !== this.size.width || bounds.height !== this.size.height) {
      this.resize(bounds).catch(() => {});
    }
  }

  /**
   * Ends the presentation only. The page runs on and can be shown again.
   */
  hide(): void {
    this.#presentation?.end();
    this.#presentation = null;
  }

  focus(): void {
    this.#presentation?.send({ kind: 'focus' });
  }

  async setGlow(glow: Glow | null): Promise<void> {
    await this.#presentation?.setGlow(glow);
  }

  async attachDebugger(): Promise<DebugSession> {
    const { process, target } = await this.#ready;
    // Passes a function instead of the signal, because `crashed` replaces the controller and a
    // signal read now would be out of date.
    return openDebugSession(process, target.id, () => this.#renderer.signal);
  }

  close(): void {
    if (this.destroyed) return;
    // Does nothing while the page is still being opened; `#start` then finds `destroyed` set and
    // closes the page itself.
    this.#closePage();
    this.gone();
  }

  on<Name extends keyof ViewEvents>(event: Name, listener: (detail: ViewEvents[Name]) => void): Remove {
    return this.#listeners[event].add(listener);
  }

  // From the browser

  get expectsPopup(): boolean {
    return this.#popup !== null;
  }

  /** The browser closes a new window that only served to start a download, so that download is the opener's. */
  get downloader(): EmbeddedView {
    return this.#opener?.destroyed === false && this.#isBlank ? this.#opener : this;
  }

  /** A server may take long to answer the click that asked for a file. */
  get followsGesture(): boolean {
    // Three cases count: the user is acting now, a navigation begun by a gesture is still loading,
    // or a window opened by a gesture has not yet left its blank page.
    return (
      this.#presentation?.hasGesture === true ||
      (this.#navigatedByGesture && this.loading) ||
      (this.#openedByGesture && this.#isBlank)
    );
  }

  get #isBlank(): boolean {
    return this.address === '' || this.address === 'about:blank';
  }

  isMainFrame(frameId: string): boolean {
    // Only a popup's first request can come before the page is known.
    return this.#page === null || frameId === this.#page.target.id;
  }

  hasFrame(frameId: string): boolean {
    return this.#frames?.has(frameId) ?? false;
  }

  mayNavigate(frameId: string, url: string): boolean {
    const mainFrame = this.isMainFrame(frameId);
    // Recorded before the early return below, so it also holds for loads that the view began
    // itself.
    if (mainFrame) this.#navigatedByGesture = this.#presentation?.hasGesture ?? false;
    if (mainFrame && this.#history.takeOwnLoad(url)) return true;
    // Without a `navigate` rule the answer is no.
    return this.rules.navigate?.(toOwnAddress(url), mainFrame) ?? false;
  }

  offerPopup(claim: (popup: EmbeddedView) => PageTarget): void {
    // A window that the page did not announce is offered as a blank one without a gesture.
    const { address, byGesture } = this.#popup ?? { address: 'about:blank', byGesture: false };
    // Cleared at once, so one announcement serves one window.
    this.#popup = null;
    const { process } = this.#page!;
    this.rules.popup?.(toOwnAddress(address), (rules) => {
      // `claim` runs inside the constructor, and only if the rule accepts the popup. The new page
      // shares this one's browser process.
      const view = new EmbeddedView(rules, this.#parts, (popup) => ({ process, target: claim(popup) }));
      view.#opener = this;
      view.#openedByGesture = byGesture;
      return view;
    });
  }

  offerDownload(download: HeldDownload): boolean {
    // Resolved even when the download is refused below, or `load` would wait its full five
    // seconds.
    this.#downloadOffered.resolve();
    return !this.destroyed && (this.rules.download?.(download) ?? false);
  }

  crashed(): void {
    // Rejects the commands still waiting in `#run`. The fresh controller on the next line lets
    // later ones through, so a crashed page can be loaded again.
    this.#renderer.abort(new Error('The page crashed.'));
    this.#renderer = new AbortController();
    this.#history.fault = 'crashed';
    this.#history.stopped();
    this.#listeners['renderer-gone'].notify(undefined);
  }

  gone({ browserEnded = false } = {}): void {
    if (this.destroyed) return;
    // Set before anything else, so a listener or callback that calls back into `close` or `gone`
    // returns at once.
    this.destroyed = true;
    this.hide();
    this.#probe?.stop();
    this.#frames?.forgetChildren();
    // This controller is not replaced, so later commands are rejected too.
    this.#renderer.abort(new Error('The page has gone.'));
    this.#listeners.destroyed.notify({ browserEnded });
  }

  async #start(opening: OpenPage | Promise<OpenPage>): Promise<OpenPage> {
    const [page, script] = await Promise.all([opening, this.#parts.guestScript()]);
    // Stored before the check, because `#closePage` needs it when the view was closed during
    // opening.
    this.#page = page;
    if (this.destroyed) {
      this.#closePage();
      throw new Error('The page has gone.');
    }
    const { session } = page.target;
    this.#history.watch(page.target);
    this.#answerDialogs(session);
    // Counts as focused and visible wherever it is, so it neither slows down nor stops drawing.
    session.post('Emulation.setFocusEmulationEnabled', { enabled: true });
    // Sent directly, since `Viewport.apply` waits for `#ready`, which this method has yet to
    // resolve.
    session.post('Emulation.setDeviceMetricsOverride', this.#viewport.metrics);
    this.#frames = new PageFrames(page.process, script, {
      heard: (message, run) => {
        if (message.kind === 'title') this.#history.setTitle(message.title);
        else this.#presentation?.relay(message, run);
      },
      fileChooserOpened: (multiple, choose) => this.#chooseFiles(multiple, choose),
      popupRequested: (address) => {
        this.#popup = { address, byGesture: this.#presentation?.hasGesture === true };
      },
      frameLoaded: (address) => this.#listeners['frame-loaded'].notify({ address }),
    });
    await this.#frames.start(page.target);
    // Here `close` has already seen `#page` and closed it, so throwing is enough.
    if (this.destroyed) throw new Error('The page has gone.');
    this.#probe = new HangProbe({
      session,
      times: this.#parts.probe,
      // A page that is navigating or held by a dialog cannot answer, which does not mean that it
      // hangs.
      excused: () => this.#history.navigating || this.#dialog !== null,
      changed: (responsive) => this.#listeners[responsive ? 'responsive' : 'unresponsive'].notify(undefined),
    });
    return page;
  }

  #answerDialogs(session: ProtocolSession): void {
    session.on('Page.javascriptDialogOpening', (dialog) => {
      this.#dialog = dialog;
      const isLeaving = dialog.type === 'beforeunload';
      // A shown dialog is answered through the presentation. Otherwise a confirm gets `accept:
      // false`, and a `beforeunload` gets true whether the page is shown or not, so leaving goes
      // ahead.
      if (this.#presentation && !isLeaving) this.#presentation.showDialog(dialog);
      // Nobody sees it. A question gets no for an answer, and no page may hold on to its tab.
      else session.post('Page.handleJavaScriptDialog', { accept: isLeaving });
    });
    session.on('Page.javascriptDialogClosed', ({ result: accepted }) => {
      // With no dialog on record the type falls back to 'beforeunload', which is not reported.
      const { type = 'beforeunload', message = '' } = this.#dialog ?? {};
      this.#dialog = null;
      this.#presentation?.dialogClosed();
      if (type !== 'beforeunload') this.#listeners['dialog-answered'].notify({ type, message, accepted });
    });
  }

  #chooseFiles(multiple: boolean, choose: (files: readonly string[]) => void): void {
    // The file dialog opens only for a page that is shown and that the user has just acted on.
    if (!this.#presentation?.hasGesture) return;
    this.#parts.chooseFiles(this.#presentation.window, multiple).then((files) => {
      // No files means that the dialog was cancelled, and `choose` is not called.
      if (files.length > 0) choose(files);
    }, this.#parts.report);
  }

  /** A navigation waits for the page's script, so one that runs for ever is ended first. */
  #leave(navigate: (session: ProtocolSession) => Promise<void>): Promise<void> {
    return this.#run(async (session) => {
      // A new or crashed page has no script that could hold up the navigation, so the test is
      // skipped.
      const hasPage = this.address !== '' && this.fault !== 'crashed';
      const canAnswer = hasPage && !this.#history.navigating && this.#dialog === null;
      if (
        canAnswer &&
        !(await settlesWithin(session.send('Runtime.evaluate', { expression: '1' }), HANG_MS))
      ) {
        // The trivial expression got no answer within two seconds, so the script that blocks the
        // page is stopped.
        session.post('Runtime.terminateExecution');
      }
      await navigate(session);
    });
  }

  #redraw(): Promise<void> {
    return this.#run(async (session) => {
      try {
        await this.#viewport.apply();
      } finally {
        // Runs even when the new metrics could not be applied, so a shown page keeps its stream.
        this.#presentation?.stream(session);
      }
    });
  }

  #closePage(): void {
    if (this.#page === null) return;
    const { process, target } = this.#page;
    process.protocol.post('Target.closeTarget', { targetId: target.id });
    // A new page may still be held at its start, and is let go so that it can act on the close.
    target.session.post('Runtime.runIfWaitingForDebugger');
  }

  async #session(): Promise<ProtocolSession> {
    return (await this.#ready).target.session;
  }

  #run<Value>(work: (session: ProtocolSession, frameId: string) => Promise<Value>): Promise<Value> {
    const done = this.#ready.then(({ target }) => work(target.session, target.id));
    // The signal is read when the command is given, so a crash ends exactly the commands given
    // before it.
    return raceSignal(done, this.#renderer.signal);
  }
}
