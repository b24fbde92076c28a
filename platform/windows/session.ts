import { ListenerSet } from '../../main/contracts/values/listeners.ts';
import type { BrowserProcess } from '../chromium/browser-process.ts';
import { PageTargets, type PageTarget } from '../chromium/page-targets.ts';
import { denyPermissions } from '../chromium/permissions.ts';
import type { ProtocolSession } from '../chromium/protocol.ts';
import type { PageScripts } from '../page-scripts.ts';
import type { Page, RefusableDownload, Remove, SessionDecisions, WebSession } from '../ports.ts';
import { toBrowserAddress, toOwnAddress } from './addresses.ts';
import { answerRequests, type Handler } from './requests.ts';

interface SessionOptions {
  readonly name: string;
  readonly startBrowser: (profile: string | null) => BrowserProcess;
  readonly scripts: () => Promise<PageScripts>;
  readonly browserCrashed: (errorOutput: string) => void;
}

/** What the session asks and tells of each of its pages. */
export interface SessionPage extends Page {
  /** Of its window, until it has drawn something. */
  readonly colour: string;
  mayNavigate(frameId: string, address: string): boolean;
  hasFrame(frameId: string): boolean;
  documentFailed(frameId: string): void;
  crashed(status: string, exitCode: number): void;
  gone(): void;
}

interface Running {
  readonly process: BrowserProcess;
  readonly targets: PageTargets;
}

/** A browser without windows takes memory for nothing; opening the next window starts it again. */
export const IDLE_MS = 60_000;

/** What an allowed request lifts for the address that asked. */
const LIFTED: Readonly<Record<string, string>> = {
  'clipboard-read': 'clipboard-read',
  media: 'microphone',
  notifications: 'notifications',
};

/** One browser of its own: sessions share no storage, permissions, connections or processes. */
export class ViewSession implements WebSession {
  readonly name: string;
  readonly #options: SessionOptions;
  readonly #handlers = new Map<string, Handler>();
  readonly #loadedOrigins = new Set<string>();
  readonly #downloads = new ListenerSet<{ download: RefusableDownload; page: Page | null }>();
  readonly #pages = new Map<string, SessionPage>();
  #decisions: SessionDecisions | null = null;
  #lifted: { readonly name: string; readonly origin: string }[] = [];
  #running: Running | null = null;
  #profile: string | null = null;
  #idle: NodeJS.Timeout | undefined;
  #closing: Promise<void> | undefined;

  constructor(options: SessionOptions) {
    this.#options = options;
    this.name = options.name;
  }

  get browser(): BrowserProcess | null {
    return this.#running?.process ?? null;
  }

  serve(scheme: string, handler: Handler): Remove {
    if (this.#handlers.has(scheme)) throw new Error(`"${scheme}" is served already in this session.`);
    this.#handlers.set(scheme, handler);
    return () => {
      if (this.#handlers.get(scheme) === handler) this.#handlers.delete(scheme);
    };
  }

  decide(decisions: SessionDecisions | null): void {
    this.#decisions = decisions;
    for (const { name, origin } of this.#lifted) {
      this.browser?.protocol.post('Browser.setPermission', {
        permission: { name },
        setting: 'denied',
        origin,
      });
    }
    this.#lifted = [];
  }

  onDownload(listener: (download: RefusableDownload, page: Page | null) => void): Remove {
    return this.#downloads.add(({ download, page }) => listener(download, page));
  }

  /** The main process may load a page from elsewhere, such as a development server; that page may use its own origin. */
  allowLoaded(address: string): void {
    const { protocol, origin } = new URL(toBrowserAddress(address));
    if (protocol === 'http:' || protocol === 'https:') this.#loadedOrigins.add(origin);
  }

  /** The page starts once `attach` has resolved. */
  async openPage(
    url: string,
    page: SessionPage,
    attach: (target: PageTarget, scripts: PageScripts) => Promise<void>,
  ): Promise<PageTarget> {
    const scripts = await this.#options.scripts();
    clearTimeout(this.#idle);
    // A new browser cannot share the profile with one that is still ending.
    await this.#closing;
    this.#running ??= this.#start();
    return this.#running.targets.open(url, page.colour, (target) => {
      // The last other page may have gone while this one opened.
      clearTimeout(this.#idle);
      this.#pages.set(target.id, page);
      return attach(target, scripts);
    });
  }

  /** Returns the name of the refusal that the page sees, or null when it may go on. */
  async askPermission(
    page: SessionPage,
    permission: string,
    mediaTypes: readonly string[],
    userGesture: boolean,
  ): Promise<string | null> {
    const decisions = this.#decisions;
    const requestingAddress = page.address;
    const allowed = await decisions?.request({
      permission,
      mediaTypes,
      mainFrame: true,
      requestingAddress,
      page,
    });
    // The page may show another document by now.
    if (!decisions || !allowed || page.address !== requestingAddress) return 'NotAllowedError';
    if (permission === 'display-capture') {
      const audioRequested = mediaTypes.includes('audio');
      const source = decisions.displayMedia({ frame: page.mainFrame, userGesture, audioRequested });
      // This system has no way to record what the computer plays, and says so instead of recording silence.
      return source === null ? 'NotAllowedError' : 'NotFoundError';
    }
    const name = LIFTED[permission];
    if (name !== undefined) {
      const { origin } = new URL(toBrowserAddress(requestingAddress));
      this.#lifted.push({ name, origin });
      await this.browser?.protocol.send('Browser.setPermission', {
        permission: { name },
        setting: 'granted',
        origin,
      });
    }
    return null;
  }

  async close(): Promise<void> {
    clearTimeout(this.#idle);
    this.#closing = this.browser?.close();
    await this.#closing;
  }

  #start(): Running {
    const process = this.#options.startBrowser(this.#profile);
    this.#profile = process.profile;
    const running = { process, targets: new PageTargets(process) };
    const { protocol } = process;
    this.#answerRequests(protocol);
    protocol.on('Target.targetCrashed', ({ targetId, status, errorCode }) => {
      this.#pages.get(targetId)?.crashed(status, errorCode);
    });
    protocol.on('Target.targetDestroyed', ({ targetId }) => this.#pageGone(targetId));
    protocol.on('Browser.downloadWillBegin', ({ frameId, url }) => {
      // The browser has refused it already.
      const download = { address: toOwnAddress(url), refuse: () => {} };
      this.#downloads.notify({ download, page: this.#pageOf(frameId) ?? null });
    });
    protocol.post('Browser.setDownloadBehavior', { behavior: 'deny', eventsEnabled: true });
    denyPermissions(protocol);
    void process.ended.then((byItself) => {
      if (byItself) this.#options.browserCrashed(process.errorOutput);
      if (this.#running !== running) return;
      this.#running = null;
      this.#lifted = [];
      for (const id of this.#pages.keys()) this.#pageGone(id);
    });
    return running;
  }

  #answerRequests(protocol: ProtocolSession): void {
    answerRequests(protocol, {
      handlerOf: (scheme) => this.#handlers.get(scheme),
      // Where the page of a frame is not known yet, the frame stays empty.
      mayNavigate: (frameId, address) => this.#pageOf(frameId)?.mayNavigate(frameId, address) ?? false,
      mayFetch: (address, resourceType) =>
        (resourceType === 'Image' && address.startsWith('https:')) ||
        this.#loadedOrigins.has(new URL(address).origin),
      failed: (frameId) => this.#pageOf(frameId)?.documentFailed(frameId),
    });
  }

  #pageOf(frameId: string): SessionPage | undefined {
    return this.#pages.get(frameId) ?? [...this.#pages.values()].find((page) => page.hasFrame(frameId));
  }

  #pageGone(targetId: string): void {
    const page = this.#pages.get(targetId);
    if (page === undefined) return;
    this.#pages.delete(targetId);
    page.gone();
    if (this.#pages.size > 0) return;
    this.#idle = setTimeout(() => void this.close(), IDLE_MS).unref();
  }
}
