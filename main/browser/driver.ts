/*
 * Keeps the embedded browser tabs of many owners over one shared site partition, and hands the
 * work on them to helper objects. A tab is either loaded or sleeping, so a lookup by owner and id
 * may have to ask both collections. The map of active owners steers the rest: it decides which
 * tabs may sleep, which may download unasked and when the agent glow shows. Site tabs and fetches
 * share a partition that is opened on first use, while previews bring their own server. After
 * destruction the lifetime signal is aborted and the site partition can't be reached again.
 */
import path from 'node:path';
import type {
  AppWindow,
  Bounds,
  Credentials,
  HeldDownload,
  HostSystem,
  Partition,
  PartitionsPort,
} from '../../platform/ports.ts';
import type { BrowserState } from '../contracts/ipc/browser.ts';
import { sha256 } from '../support/digest.ts';
import { PendingOperations } from '../support/pending-operations.ts';
import { siteNetwork, type SiteRouting } from './driver/network.ts';
import { TabOperations, type DriverOperation } from './driver/operations.ts';
import { TabPresenter, type Appearance } from './driver/presenter.ts';
import { TabPreview, type PreviewParts } from './driver/preview-tabs.ts';
import type { DriverNeeds } from './managed/driver-needs.ts';
import type { PreviewNetwork } from './policy/remote-transport.ts';
import type { PreviewSource } from './snapshots/bundle.ts';
import type { BrowserPreviewStorage } from './snapshots/storage.ts';
import { SleepingTabs } from './driver/sleep.ts';
import type { BrowserTab, TabEntry } from './driver/tab.ts';
import { LoadedTabs } from './driver/tabs.ts';
import { BrowserDownloads, isUnfinished, type DownloadRecord } from './managed/downloads.ts';
import type { BrowserFiles, Staged } from './managed/files.ts';

export interface DriverOptions extends DriverNeeds, SiteRouting {
  readonly partitions: PartitionsPort;
  /** Holds one browser profile for each account and organization. */
  readonly profilesFolder: string;
  readonly system: HostSystem;
  readonly window: () => AppWindow | null;
  readonly files: BrowserFiles;
  /** The driver's own: it ends with it. */
  readonly previewStorage: BrowserPreviewStorage;
  readonly previewNetwork: PreviewNetwork;
}

type OnTabUsed = (tabId: string) => void;

/** All tabs of one account and organization. Each belongs to an owner, the root chat that opened it. */
export class EmbeddedBrowserDriver {
  readonly #options: DriverOptions;
  readonly #tabs: LoadedTabs;
  readonly #sleeping: SleepingTabs;
  readonly #presenter: TabPresenter;
  readonly #downloads: BrowserDownloads;
  readonly #operations: TabOperations;
  /** The owners with a run, going or paused. Their tabs never sleep and may download. */
  readonly #active = new Map<string, 'agent' | 'human'>();
  /**
   * Aborted once, in destroy. Previews receive its signal, and #sites refuses to hand out a
   * partition afterwards.
   */
  readonly #lifetime = new AbortController();
  /**
   * Collects the closing work that previews report, so that destroy can wait for it before it
   * removes the files.
   */
  readonly #closings = new PendingOperations();
  #partition: Partition | null = null;
  /**
   * One staging folder serves both the site partition and the previews. It is made on first need
   * and removed only after the browser has ended.
   */
  #staging: Staged | null = null;

  /**
   * The helpers refer to each other through callbacks that read the private fields when called.
   * #tabs is built before #sleeping exists, so none of these callbacks may run during
   * construction.
   */
  constructor(options: DriverOptions) {
    const { scope, files, changed, window } = options;
    this.#options = options;
    this.#downloads = new BrowserDownloads({ scope, files, changed, approve: options.approveDownload });
    this.#presenter = new TabPresenter({
      window,
      isAgentDriving: (owner) => this.#active.get(owner) === 'agent',
    });
    this.#tabs = new LoadedTabs({
      createSiteView: (rules) => this.#sites().createView(rules),
      takeDownload: (tab, download) => this.#takeDownload(tab, download),
      lost: (tab) => this.#sleeping.keepCrashed(tab),
      removed: (tab) => {
        // Hides the presenter only if the removed tab is the one on show; closing a background tab
        // must leave the visible one alone.
        if (this.#presenter.tab === tab) this.#presenter.hide();
        this.#downloads.cancel(tab.owner, { tabId: tab.id });
      },
      changed,
    });
    this.#sleeping = new SleepingTabs({
      tabs: this.#tabs,
      // A tab may sleep only if its owner has no run, in either mode, and the tab has no
      // unfinished download. A download in another tab of the same owner doesn't keep this one
      // awake.
      isIdle: ({ owner, id }) =>
        !this.#active.has(owner) &&
        !this.downloads(owner).some((one) => one.tabId === id && isUnfinished(one)),
      lastShown: () => this.#presenter.lastShown,
      changed,
    });
    // The options are spread first, so the members named below win over options of the same name.
    this.#operations = new TabOperations({
      ...options,
      tabs: this.#tabs,
      sleeping: this.#sleeping,
      presenter: this.#presenter,
      downloads: this.#downloads,
      listTabs: (owner) => this.#tabsForAgent(owner),
      fetch: (address, signal) => this.#sites().fetch(address, signal),
    });
  }

  /**
   * Sorting by creation keeps a tab's place whether it is loaded or asleep. With tabs created at
   * 1, 2 and 3 and the second asleep, joining the lists gives 1, 3, 2 and the sort restores 1, 2,
   * 3.
   */
  state(owner: string): TabEntry[] {
    return [...this.#tabs.of(owner), ...this.#sleeping.of(owner)]
      .toSorted((left, right) => left.created - right.created)
      .map(({ entry }) => entry);
  }

  downloads(owner: string): DownloadRecord[] {
    return this.#downloads.list(owner);
  }

  isPreviewTab(owner: string, tabId: string): boolean {
    return (this.#tabs.find(owner, tabId) ?? this.#sleeping.find(owner, tabId))?.preview !== undefined;
  }

  setMode(owner: string, mode: BrowserState['mode']): void {
    // Any mode other than the two running ones means that there is no run, and removes the owner
    // from the map. Going from agent to human keeps the entry, so the tabs stay awake, but clears
    // their interactions.
    const next = mode === 'agent' || mode === 'human' ? mode : undefined;
    if (next === this.#active.get(owner)) return;
    if (next) this.#active.set(owner, next);
    else this.#active.delete(owner);
    if (next !== 'agent') for (const tab of this.#tabs.of(owner)) tab.interaction = null;
    // The map must be updated before this and before the rest call below, because isAgentDriving
    // and isIdle read it.
    void this.#presenter.syncGlow();
    if (!next) this.#sleeping.rest();
  }

  execute(owner: string, operation: DriverOperation, signal: AbortSignal, onTabUsed?: OnTabUsed) {
    return this.#operations.execute(owner, operation, signal, onTabUsed);
  }

  /** Shows a snapshot of a workspace file, in place of the owner's earlier previews of that file. */
  async preview(owner: string, source: PreviewSource, signal: AbortSignal, onTabUsed: OnTabUsed) {
    // The snapshot is opened before the earlier tabs are closed, so a source that fails to open
    // leaves the owner's existing previews in place.
    const preview = await TabPreview.open(source, this.#previewParts(), signal);
    const { server } = preview;
    let tab: BrowserTab | undefined;
    try {
      signal.throwIfAborted();
      this.#closeTabs(owner, (earlier) => earlier.preview?.source === source.path);
      const { id, view } = (tab = this.#tabs.create(owner, { preview }));
      onTabUsed(id);
      await tab.bounded(signal, () => view.load(server.url));
      const facts = { snapshot: true, externalResources: 'allowlisted', issues: server.issues };
      return { tabId: id, tabs: this.#tabsForAgent(owner), preview: facts };
    } catch (error) {
      // The tab is undefined if the failure came before its creation. The preview is open by then
      // in either case, and has to be closed here.
      tab?.view.close();
      preview.close();
      throw error;
    }
  }

  /** Ends the agent's work in the owner's tabs. What they load, and approved downloads, go on unless told otherwise. */
  stop(owner: string, { withLoads = false } = {}): void {
    // By default this passes unapprovedOnly as true and the views go on loading. With withLoads it
    // passes false, and each loaded view is stopped too.
    this.#downloads.cancel(owner, { unapprovedOnly: !withLoads });
    for (const { refs, view } of this.#tabs.of(owner)) {
      refs.clear();
      if (withLoads) view.stop();
    }
  }

  /**
   * Does nothing for a tab that is not asleep, so callers needn't check first.
   */
  async wake(owner: string, tabId: string): Promise<void> {
    const sleeper = this.#sleeping.find(owner, tabId);
    if (sleeper) await this.#sleeping.wake(sleeper);
  }

  present(owner: string, tabId: string, bounds: Bounds, appearance?: Appearance): void {
    const tab = this.#tabs.get(owner, tabId);
    const before = this.#presenter.lastShown;
    this.#presenter.show(tab, bounds, appearance);
    // Repeated calls for the tab already shown, such as with new bounds, end here. Only a change
    // of lastShown marks the tab as used and lets others go to sleep.
    if (this.#presenter.lastShown === before) return;
    this.#tabs.markUsed(tab);
    this.#sleeping.rest();
  }

  hide(owner: string): void {
    if (this.#presenter.tab?.owner === owner) this.#presenter.hide();
  }

  /**
   * Gives a PNG data URL only for the tab on show; a sleeping or background tab gives null.
   */
  async capturePreview(owner: string, tabId: string): Promise<string | null> {
    if (this.#sleeping.find(owner, tabId)) return null;
    const tab = this.#tabs.get(owner, tabId);
    if (this.#presenter.tab !== tab) return null;
    return `data:image/png;base64,${Buffer.from(await tab.view.capture({ format: 'png' })).toString('base64')}`;
  }

  /** The credentials serve one challenge of one reload, and are kept no longer. */
  async signIn(
    owner: string,
    tabId: string,
    requestId: string,
    credentials: Credentials,
    signal: AbortSignal,
  ) {
    const tab = this.#tabs.get(owner, tabId);
    // An answer to an outdated request is ignored. So is a second answer to the same one, since
    // signIn is cleared before the reload starts.
    if (tab.signIn?.request.id !== requestId) return;
    tab.answer = { ...credentials, site: tab.signIn.site };
    tab.signIn = null;
    try {
      // The answer must be on the tab before the reload, which meets the challenge again. The
      // finally block drops it even if the reload fails or is aborted.
      await this.execute(owner, { kind: 'reload', tabId }, signal);
    } finally {
      tab.answer = null;
      this.#options.changed(owner);
    }
  }

  dismissSignIn(owner: string, tabId: string, requestId: string): void {
    const tab = this.#tabs.find(owner, tabId);
    if (tab?.signIn?.request.id !== requestId) return;
    tab.signIn = null;
    this.#options.changed(owner);
  }

  closeTask(owner: string): void {
    this.#downloads.forget(owner);
    this.#closeTabs(owner, () => true);
    this.#active.delete(owner);
  }

  /** Erases what web sites have stored. The driver is of no use afterwards. */
  clearData(): Promise<void> {
    return this.#sites().close({ erase: true });
  }

  /** Takes effect at once, and resolves when the browser has ended and its files are gone. Never rejects. */
  async destroy(): Promise<void> {
    this.#lifetime.abort();
    this.#downloads.destroy();
    this.#tabs.close();
    for (const sleeper of this.#sleeping.all()) this.#sleeping.discard(sleeper);
    // The partition and the previews must have closed before the staging folder goes, because they
    // download into it. A partition that was never opened is skipped, and a failure to close it
    // doesn't stop the cleanup.
    await Promise.all([this.#closings.drain(), this.#partition?.close().catch(() => undefined)]);
    this.#staging?.cleanup();
    await this.#options.previewStorage.dispose().catch(() => undefined);
  }

  /** Without what only the toolbar needs. */
  #tabsForAgent(owner: string): TabEntry[] {
    return this.state(owner).map(({ canGo: _canGo, ...entry }) => entry);
  }

  /**
   * Covers both collections: loaded tabs are closed through their view, sleeping ones are
   * discarded. The predicate sees only the preview, which both kinds have.
   */
  #closeTabs(owner: string, matches: (tab: { readonly preview: { source: string } | undefined }) => boolean) {
    for (const { view } of this.#tabs.of(owner).filter(matches)) view.close();
    for (const sleeper of this.#sleeping.of(owner).filter(matches)) this.#sleeping.discard(sleeper);
  }

  /**
   * A chat without a run downloads only what the member clicks in the tab in front of them. A link may open a tab just to
   * start the download, and that one is in front then.
   */
  #takeDownload(tab: BrowserTab, download: HeldDownload): boolean {
    const { tab: shown } = this.#presenter;
    // Accepts the shown tab itself or the tab that opened it. If A opened B and B is shown, a
    // download from A or B counts as in front, but one from a third tab doesn't.
    const isInFront = shown !== undefined && [shown, shown.opener].includes(tab);
    const isWanted = this.#active.has(tab.owner) || (download.userGesture && isInFront);
    if (isWanted) this.#downloads.start(download, tab.owner, tab.id);
    return isWanted;
  }

  /** Logins are shared by all chats of the scope, and last across restarts. */
  #sites(): Partition {
    const { partitions, profilesFolder, scope, protectedPorts } = this.#options;
    // Checked even when a partition is already open, so that late callers can't use or reopen it
    // after destroy.
    this.#lifetime.signal.throwIfAborted();
    // The JSON array keeps the two ids apart: "a" with "bc" and "ab" with "c" would be equal if
    // merely joined. Changing the tag, the order or the ids leads to another folder, where the
    // stored logins aren't found.
    const profile = sha256(JSON.stringify(['browser-v1', scope.accountId, scope.organizationId]));
    this.#partition ??= partitions.open({
      folder: path.join(profilesFolder, `ostrel-browser-${profile}`),
      downloadFolder: this.#downloadFolder(),
      ...siteNetwork(protectedPorts, this.#options),
    });
    return this.#partition;
  }

  #downloadFolder(): string {
    this.#staging ??= this.#options.files.stageNative();
    return this.#staging.path;
  }

  #previewParts(): PreviewParts {
    const { previewStorage: storage, previewNetwork: network, partitions, protectedPorts } = this.#options;
    return {
      storage,
      network,
      partitions,
      protectedPorts,
      // Passed as a function, so the staging folder is not made until a preview asks for it.
      downloadFolder: () => this.#downloadFolder(),
      lifetime: this.#lifetime.signal,
      closing: (closed) => void this.#closings.track(closed),
    };
  }
}
