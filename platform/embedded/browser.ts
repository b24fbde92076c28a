/*
 * Shares one browser process among partitions and routes its protocol events by target id, frame
 * id or download guid. A page requested through `createPage` is announced by an event of its own,
 * which parks it as unclaimed until the command's answer claims it for a view. A page that nobody
 * requested is offered as a popup and closed if no view takes it. Downloads go from the begin
 * event into a map and are offered to a view at their first progress event.
 */
import path from 'node:path';
import type { BrowserProcess } from '../chromium/browser-process.ts';
import type { PageTarget } from '../chromium/page-targets.ts';
import { denyPermissions } from '../chromium/permissions.ts';
import type { Detail } from '../chromium/protocol.ts';
import { BrowserDownload } from './download.ts';
import type { PartitionOptions } from '../ports.ts';
import type { PartitionProxy } from './proxy.ts';
import { filterRequests, type Requester } from './requests.ts';
import type { EmbeddedView } from './view.ts';

/** One partition's place in a browser. */
export interface BrowserContext {
  readonly browser: EmbeddedBrowser;
  /** Empty for the profile itself, which a kept partition has for its own. */
  readonly scope: { readonly browserContextId?: string };
  readonly options: PartitionOptions;
  readonly proxy: PartitionProxy | null;
}

/**
 * Kept under the download's guid from its begin event until a progress event reports a final
 * state.
 */
interface Transfer {
  readonly download: BrowserDownload;
  readonly context: BrowserContext;
  /** Null once the view was notified. */
  view: EmbeddedView | null;
}

/** A windowless browser. It hands each of its events to the view or partition that it concerns. */
export class EmbeddedBrowser {
  readonly process: BrowserProcess;
  /**
   * Keyed by target id, which is also the id of the page's main frame, so a main frame is found
   * without a search.
   */
  readonly #views = new Map<string, { readonly view: EmbeddedView; readonly context: BrowserContext }>();
  readonly #transfers = new Map<string, Transfer>();
  /** New pages are announced before the command that made them returns their id. */
  readonly #unclaimed = new Map<string, PageTarget>();
  /**
   * Creations that have not settled yet. A page without an opener may belong to one of them, so
   * `#attached` waits for these first.
   */
  readonly #creations = new Set<Promise<unknown>>();
  /**
   * Requests and downloads from a frame that no view owns fall back to this context. It stays null
   * unless a partition with a folder is opened.
   */
  #profileContext: BrowserContext | null = null;
  ended = false;

  constructor(process: BrowserProcess) {
    this.process = process;
    const { protocol } = process;
    filterRequests(protocol, (frameId) => this.#requesterOf(frameId));
    protocol.on('Target.attachedToTarget', (event) => void this.#attached(event));
    protocol.on('Target.detachedFromTarget', ({ sessionId }) => process.forget(sessionId));
    protocol.on('Target.targetCrashed', ({ targetId }) => this.#views.get(targetId)?.view.crashed());
    protocol.on('Target.targetDestroyed', ({ targetId }) => this.#pageGone(targetId));
    protocol.on('Browser.downloadWillBegin', (event) => this.#downloadBegan(event));
    protocol.on('Browser.downloadProgress', (event) => this.#downloadProgressed(event));
    // The listeners are registered before these commands, because the browser may announce pages
    // as soon as it handles them.
    protocol.post('Target.setDiscoverTargets', { discover: true, filter: [{ type: 'page' }] });
    // Each new page waits until its hooks are in place.
    protocol.post('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: [{ type: 'page' }],
    });
    void process.ended.then(() => {
      // Set before the views are told, since `#pageGone` passes it on. Deleting entries while
      // iterating over a map's keys is well defined.
      this.ended = true;
      for (const targetId of this.#views.keys()) this.#pageGone(targetId);
      for (const { download } of this.#transfers.values()) download.interrupt();
    });
  }

  async openContext(options: PartitionOptions, proxy: PartitionProxy | null): Promise<BrowserContext> {
    const { protocol } = this.process;
    // Chromium bypasses the proxy for loopback addresses by default; `<-loopback>` takes that
    // exception away. These settings reach only a newly created context, not the profile's own.
    const network = proxy && { proxyServer: proxy.rules, proxyBypassList: '<-loopback>' };
    const isKept = options.folder !== undefined;
    const scope = isKept ? {} : await protocol.send('Target.createBrowserContext', { ...network });
    const context = { browser: this, scope, options, proxy };
    if (isKept) this.#profileContext = context;
    denyPermissions(protocol, scope);
    const downloadPath = options.downloadFolder;
    // With `allowAndName` the browser names each file by its guid, which is why `#downloadBegan`
    // joins folder and guid. A partition without a download folder denies downloads.
    await protocol.send('Browser.setDownloadBehavior', {
      ...scope,
      eventsEnabled: true,
      ...(downloadPath === undefined ? { behavior: 'deny' } : { behavior: 'allowAndName', downloadPath }),
    });
    return context;
  }

  async closeContext(context: BrowserContext): Promise<void> {
    for (const transfer of this.#transfers.values()) {
      if (transfer.context === context) transfer.download.interrupt();
    }
    const { browserContextId } = context.scope;
    // The profile itself has no id to dispose of, so closing its context closes the whole browser.
    if (browserContextId === undefined) await this.process.close();
    else await this.process.protocol.send('Target.disposeBrowserContext', { browserContextId });
  }

  createPage(view: EmbeddedView, context: BrowserContext): Promise<PageTarget> {
    // The claim is part of the tracked promise, so whoever waits for it to settle finds the page
    // already claimed. The `finally` callback runs later than the assignment, so it can refer to
    // `creation`.
    const creation = this.process.protocol
      .send('Target.createTarget', { ...context.scope, url: 'about:blank', newWindow: true })
      .then(({ targetId }) => this.#claim(targetId, view, context))
      .finally(() => this.#creations.delete(creation));
    this.#creations.add(creation);
    return creation;
  }

  #claim(targetId: string, view: EmbeddedView, context: BrowserContext): PageTarget {
    const target = this.#unclaimed.get(targetId);
    // A target can be claimed once: a second claim, or one before the page was announced, ends
    // here.
    if (target === undefined) throw new Error('The browser did not open the page.');
    this.#unclaimed.delete(targetId);
    this.#views.set(targetId, { view, context });
    return target;
  }

  async #attached({ sessionId, targetInfo }: Detail<'Target.attachedToTarget'>): Promise<void> {
    const { targetId, openerId, browserContextId, type } = targetInfo;
    // A debugger's session on a page that is known already, or on one of its frames.
    if (this.#views.has(targetId) || type !== 'page') return;
    const session = this.process.session(sessionId);
    this.#unclaimed.set(targetId, { id: targetId, session });
    // A page with an opener was not made by `createPage` and need not wait. Failed creations do
    // not matter here, only that they have settled.
    if (openerId === undefined) await Promise.allSettled(this.#creations);
    if (!this.#unclaimed.has(targetId)) return;

    // A link opened with the middle button names no opener.
    const opener =
      this.#views.get(openerId ?? '') ??
      this.#views.values().find(({ view, context }) => {
        // A context without an id takes the page's own and so always matches. With ids, a page of
        // context B is not offered to a view of context A.
        const sharesContext = (context.scope.browserContextId ?? browserContextId) === browserContextId;
        return sharesContext && view.expectsPopup;
      });
    opener?.view.offerPopup((popup) => this.#claim(targetId, popup, opener.context));
    // The popup must be claimed before `offerPopup` returns. If it was, nothing is left to delete
    // and the page stays open; otherwise it is closed.
    if (!this.#unclaimed.delete(targetId)) return;
    this.process.protocol.post('Target.closeTarget', { targetId });
    session.post('Runtime.runIfWaitingForDebugger');
  }

  #pageGone(targetId: string): void {
    const page = this.#views.get(targetId);
    // Removed before the view is told, so a page that is destroyed and whose browser then ends is
    // reported once.
    this.#views.delete(targetId);
    page?.view.gone({ browserEnded: this.ended });
  }

  #pageOf(frameId: string) {
    return this.#views.get(frameId) ?? this.#views.values().find(({ view }) => view.hasFrame(frameId));
  }

  #requesterOf(frameId: string): Requester | undefined {
    const page = this.#pageOf(frameId);
    const context = page?.context ?? this.#profileContext;
    return context ? { options: context.options, proxy: context.proxy, view: page?.view } : undefined;
  }

  #downloadBegan({ guid, frameId, url, suggestedFilename }: Detail<'Browser.downloadWillBegin'>): void {
    const page = this.#pageOf(frameId);
    const context = page?.context ?? this.#profileContext;
    const folder = context?.options.downloadFolder;
    if (!context || folder === undefined) return;
    const view = page?.view.downloader;
    const download = new BrowserDownload({
      address: url,
      filename: suggestedFilename,
      userGesture: page?.view.followsGesture === true || view?.followsGesture === true,
      file: path.join(folder, guid),
      holdConnections: () => context.proxy?.hold(url) ?? (() => {}),
      cancel: () => this.process.protocol.send('Browser.cancelDownload', { ...context.scope, guid }),
    });
    // Without a view to offer it to, the download is never recorded, and its later progress events
    // are ignored.
    if (view === undefined) void download.discard();
    else this.#transfers.set(guid, { download, context, view });
  }

  #downloadProgressed(progress: Detail<'Browser.downloadProgress'>): void {
    const transfer = this.#transfers.get(progress.guid);
    if (transfer === undefined) return;
    if (progress.state !== 'inProgress') this.#transfers.delete(progress.guid);
    // `view` is read before the field is cleared, so the first event makes the offer and later
    // ones find null. A download that finishes in its first event is still offered.
    const { download, view } = transfer;
    download.update(progress);
    // Only the first progress event tells the size, so the view is notified of the download now.
    transfer.view = null;
    if (view && !view.offerDownload(download)) void download.discard();
  }
}
