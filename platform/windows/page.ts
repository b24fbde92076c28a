import { settlesWithin } from '../../main/support/wait.ts';
import { ListenerSet } from '../../main/contracts/values/listeners.ts';
import type { PageTarget } from '../chromium/page-targets.ts';
import type { Detail, ProtocolSession } from '../chromium/protocol.ts';
import type { Frame, PageEvents, PageGuards, PageSettings, Remove, Sender } from '../ports.ts';
import { sameDocumentAddress, toBrowserAddress, toOwnAddress } from './addresses.ts';
import type { Channels } from './channels.ts';
import type { PageCommand } from '../page/messages.ts';
import type { PageScripts } from '../page-scripts.ts';
import { SURFACE_CHANNEL, type FromSurface } from '../page/surface/messages.ts';
import { describeException, evaluateIn } from './evaluation.ts';
import { locateFile } from './file-location.ts';
import { HangProbe, type ProbeTimes } from './hang-probe.ts';
import { installPageScripts } from './page-installation.ts';
import { BRIDGE_WORLD, PageLink } from './page-link.ts';
import type { PageOwner, WindowNotice } from './page-owner.ts';
import { GONE_REASONS, rendererProcessId } from './renderer-process.ts';
import type { SessionPage, ViewSession } from './session.ts';

interface PageOptions {
  readonly settings: PageSettings;
  readonly colour: string;
  readonly session: ViewSession;
  readonly channels: Channels;
  readonly probe: ProbeTimes;
  readonly owner: PageOwner;
}

type SurfaceMessage = readonly [surface: number, message: FromSurface];

interface Load extends PromiseWithResolvers<void> {
  readonly address: string;
  /** The new document has taken the old one's place. */
  committed: boolean;
  failed: boolean;
}

class PageFrame implements Frame {
  readonly main = true;
  address: string;

  constructor(address: string) {
    this.address = address;
  }
}

const MAX_RELOAD_ATTEMPTS = 50;
const RELOAD_RETRY_MS = 100;
/** On a busy machine a document takes its time, and one more reload would begin anew. */
const RELOAD_MS = 20_000;
const END_MS = 3_000;

const FAILED = -2;

let lastId = 0;

export class ViewPage implements SessionPage {
  readonly id = ++lastId;
  readonly #options: PageOptions;
  readonly #listeners: { readonly [Name in keyof PageEvents]: ListenerSet<PageEvents[Name]> } = {
    'load-started': new ListenerSet(),
    'load-finished': new ListenerSet(),
    'load-failed': new ListenerSet(),
    'navigation-started': new ListenerSet(),
    unresponsive: new ListenerSet(),
    responsive: new ListenerSet(),
    'renderer-gone': new ListenerSet(),
    'bridge-failed': new ListenerSet(),
    destroyed: new ListenerSet(),
  };
  readonly #frames = new Set<string>();
  readonly #surfaceMessages = new ListenerSet<SurfaceMessage>();
  #frame = new PageFrame('');
  #guards: PageGuards | null = null;
  #opening: Promise<PageTarget> | null = null;
  #target: PageTarget | null = null;
  #link: PageLink | null = null;
  #probe: HangProbe | null = null;
  #load: Load | null = null;
  /** Where the page itself has asked to navigate, as the browser spells it. */
  #requestedUrl: string | null = null;
  #processId: Promise<number | null> | null = null;
  #busy = true;
  #installed = false;
  #pictured = false;
  destroyed = false;

  constructor(options: PageOptions) {
    this.#options = options;
  }

  get colour(): string {
    return this.#options.colour;
  }

  get address(): string {
    return this.#frame.address;
  }

  get mainFrame(): Frame {
    return this.#frame;
  }

  get target(): PageTarget | null {
    return this.#target;
  }

  async load(address: string): Promise<void> {
    if (this.destroyed) throw new Error('The page has gone.');
    const load: Load = { ...Promise.withResolvers<void>(), address, committed: false, failed: false };
    this.#endLoad(new Error('Another address was opened meanwhile.'));
    this.#load = load;
    this.#options.session.allowLoaded(address);
    this.#start(toBrowserAddress(address)).catch((error: unknown) => {
      if (this.#load === load) this.#endLoad(error as Error);
    });
    await load.promise;
  }

  async #start(url: string): Promise<void> {
    if (this.#opening === null) {
      this.#opening = this.#options.session.openPage(url, this, (target, scripts) =>
        this.#attach(target, scripts),
      );
      await this.#opening;
      return;
    }
    const { session } = await this.#opening;
    const { errorText, loaderId } = await session.send('Page.navigate', { url });
    // Any other failure shows as the browser's error page.
    if (errorText === 'net::ERR_ABORTED') throw new Error('Loading the page was stopped.');
    // The address named another place in the same document, which brought no new one.
    if (loaderId === undefined) await session.send('Page.reload');
  }

  #endLoad(error?: Error): void {
    const load = this.#load;
    this.#load = null;
    if (error) load?.reject(error);
    else load?.resolve();
  }

  push(channel: string, value: unknown): void {
    if (!this.destroyed) this.#link?.push(channel, value);
  }

  async evaluate(script: string, options: { readonly userGesture?: boolean } = {}): Promise<unknown> {
    if (!this.#target) throw new Error('The page is not open.');
    return evaluateIn(this.#target.session, script, options);
  }

  rendererProcessId(): Promise<number | null> {
    if (!this.#target || this.destroyed) return Promise.resolve(null);
    this.#processId ??= rendererProcessId(this.#target);
    return this.#processId;
  }

  async endProcess(): Promise<void> {
    if (!this.#target || this.destroyed) return;
    const gone = Promise.withResolvers<void>();
    const removals = [this.on('renderer-gone', () => gone.resolve()), this.on('destroyed', gone.resolve)];
    // The browser does this beside the thread that hangs.
    this.#target.session.post('Page.crash');
    // Of a process that has gone already nothing more is heard.
    await settlesWithin(gone.promise, END_MS);
    for (const remove of removals) remove();
  }

  guard(guards: PageGuards): Remove {
    this.#guards = guards;
    return () => {
      if (this.#guards === guards) this.#guards = null;
    };
  }

  on<Name extends keyof PageEvents>(event: Name, listener: (detail: PageEvents[Name]) => void): Remove {
    return this.#listeners[event].add(listener);
  }

  onSurfaceMessage(listener: (message: SurfaceMessage) => void): Remove {
    return this.#surfaceMessages.add(listener);
  }

  #emit<Name extends keyof PageEvents>(event: Name, detail: PageEvents[Name]): void {
    this.#listeners[event].notify(detail);
  }

  // Called by the session

  /** Loads that this process started are not asked about. */
  mayNavigate(frameId: string, address: string): boolean {
    const main = frameId === this.#target?.id;
    if (main && this.#load && !this.#load.committed && sameDocumentAddress(this.#load.address, address)) {
      return true;
    }
    return this.#askGuards(main, address);
  }

  #askGuards(main: boolean, address: string): boolean {
    const guards = this.#guards;
    if (guards === null) return true;
    try {
      const frameAllowed = guards.navigateFrame(address);
      return (!main || guards.navigate(address)) && frameAllowed;
    } catch {
      return false;
    }
  }

  hasFrame(frameId: string): boolean {
    return this.#frames.has(frameId);
  }

  documentFailed(frameId: string): void {
    this.#emit('load-failed', { mainFrame: frameId === this.#target?.id, errorCode: FAILED });
  }

  crashed(status: string, exitCode: number): void {
    this.#link?.clear();
    this.#processId = null;
    this.#endLoad(new Error('The page crashed.'));
    this.#busy = true;
    this.#emit('renderer-gone', { reason: GONE_REASONS[status] ?? status, exitCode });
  }

  gone(): void {
    if (this.destroyed) return;
    this.destroyed = true;
    this.#probe?.stop();
    this.#link?.clear();
    this.#endLoad(new Error('The page has gone.'));
    this.#emit('destroyed', undefined);
    this.#options.owner.gone();
  }

  /** The page starts running once this resolves. */
  async #attach(target: PageTarget, scripts: PageScripts): Promise<void> {
    this.#target = target;
    const { settings, owner, probe } = this.#options;
    owner.opened(target);
    if (this.destroyed) return;
    this.#watchDocuments(target);
    this.#watchRequests(target.session);
    this.#link = this.#connect(target);
    const installed = installPageScripts(target.session, scripts, settings, BRIDGE_WORLD);
    this.#probe = new HangProbe({
      session: target.session,
      times: probe,
      excused: () => this.#busy || owner.isPutAway(),
      changed: (responsive) => this.#emit(responsive ? 'responsive' : 'unresponsive', undefined),
    });
    const late = await installed;
    // The first document can get ahead of its scripts. It is loaded again before any listener is notified.
    if (late || this.address !== '') void this.#replaceFirstDocument(target.session);
    else this.#installed = true;
  }

  /**
   * Reloads until another document has come, since the window would stay empty with the first one. The browser refuses
   * this while it is still committing the document, and its answer can come after the new one.
   */
  async #replaceFirstDocument(session: ProtocolSession): Promise<void> {
    this.#installed = true;
    const load = this.#load;
    const isWaiting = () => !this.destroyed && this.#load === load && load?.committed === false;
    for (let attempt = 0; attempt < MAX_RELOAD_ATTEMPTS && isWaiting(); attempt += 1) {
      const accepted = await session.send('Page.reload').then(
        () => true,
        () => false,
      );
      if (isWaiting()) await settlesWithin(load!.promise, accepted ? RELOAD_MS : RELOAD_RETRY_MS);
    }
  }

  #watchDocuments({ id, session }: PageTarget): void {
    const noteRequest = (frameId: string, url: string | null) => {
      if (frameId === id) this.#requestedUrl = url;
    };
    session.on('Page.frameRequestedNavigation', ({ frameId, url }) => noteRequest(frameId, url));
    session.on('Page.frameClearedScheduledNavigation', ({ frameId }) => noteRequest(frameId, null));
    session.on('Page.frameStartedNavigating', ({ frameId, url, navigationType }) => {
      noteRequest(frameId, null);
      const sameDocument = navigationType === 'sameDocument' || navigationType === 'historySameDocument';
      const mainFrame = frameId === id;
      this.#emit('navigation-started', { address: toOwnAddress(url), mainFrame, sameDocument });
      if (!mainFrame || sameDocument) return;
      this.#busy = true;
      this.#emit('load-started', undefined);
    });
    session.on('Page.frameAttached', ({ frameId }) => void this.#frames.add(frameId));
    session.on('Page.frameDetached', ({ frameId }) => void this.#frames.delete(frameId));
    session.on('Page.frameNavigated', ({ frame }) => {
      if (frame.id === id) this.#committed(frame);
    });
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      if (frameId === id) this.#frame.address = toOwnAddress(url);
    });
    session.on('Page.domContentEventFired', () => {
      // The browser asks before closing only where the member has done something; this counts as such.
      session.post('Runtime.evaluate', { expression: '1', userGesture: true });
      if (this.#pictured || (this.#load && !this.#load.committed)) return;
      this.#pictured = true;
      this.#options.owner.pictured();
    });
    session.on('Page.loadEventFired', () => {
      const load = this.#load;
      if (load && !load.committed) return;
      if (load?.failed) {
        // This was the browser's own error page; before it has loaded, no other address could be opened.
        this.#endLoad(new Error('The page could not be loaded.'));
        return;
      }
      this.#endLoad();
      this.#emit('load-finished', undefined);
    });
    session.on('Page.frameStoppedLoading', ({ frameId }) => {
      if (frameId === id) this.#busy = false;
    });
  }

  /** What the page asks of the browser: to close, to show a box, to open a window. */
  #watchRequests(session: ProtocolSession): void {
    session.on('Page.windowOpen', ({ url }) => {
      // The engine has refused it already; the guard is told.
      try {
        this.#guards?.openWindow(toOwnAddress(url));
      } catch {
        // Refused, as it was.
      }
    });
    session.on('Page.javascriptDialogOpening', ({ type }) => {
      if (type === 'beforeunload') this.#answerLeaving(session);
      else if (this.#options.session.browser?.headless) {
        session.post('Page.handleJavaScriptDialog', { accept: false });
      } else this.#busy = true;
    });
    session.on('Page.javascriptDialogClosed', () => void (this.#busy = false));
  }

  /**
   * A document asks before it goes. A load of this process may always take its place. Most pages stay silent when they
   * navigate by themselves, but one without an origin cannot. What remains is a window that closes.
   */
  #answerLeaving(session: ProtocolSession): void {
    const loading = this.#load !== null && !this.#load.committed;
    const url = this.#requestedUrl;
    this.#requestedUrl = null;
    // What makes a request is judged with it; nothing else may be opened.
    const requested = url !== null && /^https?:/.test(url);
    session.post('Page.handleJavaScriptDialog', { accept: loading || requested });
    if (loading || requested) return;
    if (url === null) this.#options.owner.closeAsked();
    else this.#askGuards(true, toOwnAddress(url));
  }

  #connect(target: PageTarget): PageLink {
    const { channels } = this.#options;
    const link = new PageLink({
      target,
      mainFrame: () => this.#frame,
      answer: (kind, frame, name, values) =>
        kind === 'ask' ? channels.ask(this.#sender(frame), name, values) : this.#answerBridge(name, values),
      hear: (kind, frame, name, values) => {
        if (kind === 'tell') channels.tell(this.#sender(frame), name, values);
        else if (name === SURFACE_CHANNEL) this.#surfaceMessages.notify(values as unknown as SurfaceMessage);
        else this.#hearBridge(name, String(values[0]));
      },
    });
    target.session.on('Runtime.exceptionThrown', ({ exceptionDetails }) => {
      // A document that got ahead of its scripts is loaded again, and would fail twice.
      const isReplaced = this.#load?.committed === false;
      if (isReplaced || !link.has(exceptionDetails.executionContextId)) return;
      this.#emit('bridge-failed', { message: describeException(exceptionDetails) });
    });
    return link;
  }

  #committed(frame: Detail<'Page.frameNavigated'>['frame']): void {
    this.#frame = new PageFrame(toOwnAddress(frame.url));
    this.#processId = null;
    if (!this.#load || !this.#installed) return;
    this.#load.committed = true;
    this.#load.failed = frame.unreachableUrl !== undefined;
  }

  #sender(frame: Frame): Sender {
    const current = () => (!this.destroyed && this.#frame === frame ? frame : null);
    return {
      page: this,
      get frame() {
        return current();
      },
    };
  }

  #hearBridge(name: string, value: string): void {
    if (name === 'navigation-refused') this.#askGuards(true, toOwnAddress(value));
    else if (name === 'command') this.#runCommand(value as PageCommand);
    else this.#options.owner.changed(value as WindowNotice);
  }

  #runCommand(command: PageCommand): void {
    if (command === 'quit' || command === 'panel') this.#options.owner.commanded(command);
    // No script may paste; the browser does it for a key.
    else this.#target?.session.post('Input.dispatchKeyEvent', { type: 'rawKeyDown', commands: [command] });
  }

  async #answerBridge(name: string, values: readonly unknown[]): Promise<unknown> {
    if (name === 'permission') {
      const [permission, mediaTypes, userGesture] = values as [string, string[], boolean];
      return this.#options.session.askPermission(this, permission, mediaTypes, userGesture);
    }
    const context = this.#link?.contextId;
    return this.#target && context ? locateFile(this.#target.session, context, Number(values[0])) : '';
  }
}
