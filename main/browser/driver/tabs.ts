/*
 * Holds the loaded tabs and limits how many there may be, per owner and in total. Creating a tab
 * builds its view with rules that refer back to the tab, then subscribes to the view's events,
 * which keep the tab's state current and report changes to its owner. A tab leaves the map when
 * its view reports that it was destroyed; closing just asks the views to go.
 */
import { randomUUID } from 'node:crypto';
import type { HeldDownload, PageView, ViewRules } from '../../../platform/ports.ts';
import { isBrowserUrl } from '../../contracts/safety/web-addresses.ts';
import { tabUnavailable } from '../managed/failures.ts';
import type { TabPreview } from './preview-tabs.ts';
import { BrowserTab, type TabIdentity } from './tab.ts';

interface TabsOptions {
  /** A view in the partition that all web sites share. */
  readonly createSiteView: (rules: ViewRules) => PageView;
  readonly takeDownload: (tab: BrowserTab, download: HeldDownload) => boolean;
  /** The tab's browser has died. Called just before `removed`. */
  readonly lost: (tab: BrowserTab) => void;
  /**
   * By now the tab has left the map and its uploads are cleaned up.
   */
  readonly removed: (tab: BrowserTab) => void;
  readonly changed: (owner: string) => void;
}

interface NewTab {
  readonly preview?: TabPreview | undefined;
  /** Of the sleeping tab that this one replaces. */
  readonly identity?: TabIdentity;
  /**
   * Comes with a popup and replaces createSiteView; a preview takes precedence over both.
   */
  readonly createView?: (rules: ViewRules) => PageView;
  readonly opener?: BrowserTab;
}

/**
 * Sleeping tabs are kept elsewhere and take no room, but waking one goes through create and needs
 * a free place.
 */
const MAX_TABS_PER_OWNER = 12;
const MAX_TABS = 48;
/** A page can ask without end. */
const MAX_DIALOGS = 5;

/** The loaded tabs of all chats. */
export class LoadedTabs {
  readonly #options: TabsOptions;
  readonly #tabs = new Map<string, BrowserTab>();
  /**
   * One counter for creation and use: the first new tab gets created 1 and used 2, the next 3 and
   * 4. A woken tab keeps its created stamp and draws a new one for use.
   */
  #stamp = 0;
  #closed = false;

  constructor(options: TabsOptions) {
    this.#options = options;
  }

  all(): BrowserTab[] {
    return [...this.#tabs.values()];
  }

  of(owner: string): BrowserTab[] {
    return this.all().filter((tab) => tab.owner === owner);
  }

  /**
   * A tab of another owner looks the same as one that does not exist.
   */
  find(owner: string, id: string): BrowserTab | undefined {
    const tab = this.#tabs.get(id);
    return tab?.owner === owner ? tab : undefined;
  }

  get(owner: string, id: string): BrowserTab {
    const tab = this.find(owner, id);
    if (tab === undefined) throw tabUnavailable();
    return tab;
  }

  markUsed(tab: BrowserTab): void {
    tab.used = ++this.#stamp;
  }

  create(owner: string, { preview, identity, createView, opener }: NewTab = {}): BrowserTab {
    // Checked before a view is made, so a refusal leaves nothing to undo here.
    if (!this.#hasRoom(owner)) throw new Error('Browser tab limit reached. Close an unused tab.');
    const { createSiteView, changed } = this.#options;
    // The view needs the rules and the tab needs the view, so the rules get a function. It must
    // not be called before the tab below is assigned.
    const rules = this.#rules(() => tab);
    const view = preview ? preview.createView(rules) : (createView ?? createSiteView)(rules);
    const kept = identity ?? { id: randomUUID(), owner, created: ++this.#stamp };
    const tab: BrowserTab = new BrowserTab(kept, ++this.#stamp, {
      view,
      preview,
      opener,
      changed: () => changed(owner),
    });
    this.#tabs.set(tab.id, tab);
    view.on('changed', () => changed(owner));
    // References, sign-in request and edited mark belong to the page being left. Clearing the mark
    // also lets the tab sleep again.
    view.on('navigation-started', () => {
      tab.refs.clear();
      tab.signIn = null;
      tab.edited = false;
      changed(owner);
    });
    view.on('dialog-answered', (dialog) => {
      if (tab.dialogs.length < MAX_DIALOGS) tab.dialogs.push(dialog);
    });
    view.on('edited', () => void (tab.edited = true));
    // The references point into a process that is gone, but the tab itself stays until its view is
    // destroyed.
    view.on('renderer-gone', () => tab.refs.clear());
    view.on('destroyed', ({ browserEnded }) => {
      // Must precede the removal, which closes the preview: a handler that wants to keep the
      // snapshot has to suspend it first.
      if (browserEnded) this.#options.lost(tab);
      this.#remove(tab);
    });
    changed(owner);
    return tab;
  }

  /** Closes every tab and admits no new one. */
  close(): void {
    // Set first, so that a popup arriving while the views close finds no room. The loop runs over
    // a copy, which removals do not disturb.
    this.#closed = true;
    for (const { view } of this.all()) view.close();
  }

  #hasRoom(owner: string): boolean {
    // Four owners with 12 tabs each reach the total of 48, and then nobody can open another.
    return !this.#closed && this.#tabs.size < MAX_TABS && this.of(owner).length < MAX_TABS_PER_OWNER;
  }

  #rules(tab: () => BrowserTab): ViewRules {
    return {
      // A preview's false is final; the web site check applies just to tabs without a preview.
      navigate: (address) => tab().preview?.permits(address) ?? isBrowserUrl(address),
      popup: (address, createView) => {
        const opener = tab();
        const { owner, preview } = opener;
        const isPermitted = address === 'about:blank' || isBrowserUrl(address);
        // Room is tested here because create would throw; a popup that is not admitted simply gets
        // no tab.
        if (!preview && isPermitted && this.#hasRoom(owner)) this.create(owner, { createView, opener });
      },
      login: (challenge) => {
        const credentials = tab().challenged(challenge);
        // Reported after the challenge, which may have used up the answer or left a new sign-in
        // request to show.
        this.#options.changed(tab().owner);
        return credentials;
      },
      download: (download) => this.#options.takeDownload(tab(), download),
    };
  }

  #remove(tab: BrowserTab): void {
    this.#tabs.delete(tab.id);
    // Emptying the list as it is read keeps a clean-up from running twice.
    for (const cleanup of tab.uploads.splice(0)) cleanup();
    tab.preview?.close();
    this.#options.removed(tab);
    this.#options.changed(tab.owner);
  }
}
