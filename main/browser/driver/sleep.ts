import { isBrowserUrl } from '../../contracts/safety/web-addresses.ts';
import { tabUnavailable } from '../managed/failures.ts';
import type { SuspendedPreview } from './preview-tabs.ts';
import type { BrowserTab, TabEntry, TabIdentity } from './tab.ts';
import type { LoadedTabs } from './tabs.ts';

interface SleepOptions {
  readonly tabs: LoadedTabs;
  /** False while its chat has a run, or it has a download under way. */
  readonly isIdle: (tab: BrowserTab) => boolean;
  readonly lastShown: () => string | null;
  readonly changed: (owner: string) => void;
}

interface SleepingBrowserTab extends TabIdentity {
  readonly used: number;
  readonly entry: TabEntry;
  readonly preview: SuspendedPreview | undefined;
  waking: Promise<BrowserTab> | null;
}

type Use = Readonly<Pick<BrowserTab, 'id' | 'used'>>;

const AWAKE_IDLE_TABS = 3;
const SLEEPING_TABS = 100;

/** The idle tabs beyond the budget, least recently used first. The one that the member saw last stays. */
export function tabsToSleep<Tab extends Use>(idle: readonly Tab[], lastShown: string | null): Tab[] {
  const rank = ({ id, used }: Tab) => (id === lastShown ? Infinity : used);
  return idle.toSorted((left, right) => rank(left) - rank(right)).slice(0, -AWAKE_IDLE_TABS);
}

/** Tabs outlive their runs, so idle ones are unloaded to bound memory, and loaded again when used. */
export class SleepingTabs {
  readonly #options: SleepOptions;
  readonly #sleepers = new Map<string, SleepingBrowserTab>();

  constructor(options: SleepOptions) {
    this.#options = options;
  }

  all(): SleepingBrowserTab[] {
    return [...this.#sleepers.values()];
  }

  of(owner: string): SleepingBrowserTab[] {
    return this.all().filter((sleeper) => sleeper.owner === owner);
  }

  find(owner: string, id: string): SleepingBrowserTab | undefined {
    const sleeper = this.#sleepers.get(id);
    return sleeper?.owner === owner ? sleeper : undefined;
  }

  rest(): void {
    const { tabs, isIdle, lastShown } = this.#options;
    const idle = tabs.all().filter((tab) => !tab.edited && isIdle(tab));
    for (const tab of tabsToSleep(idle, lastShown())) this.#sleep(tab);
    const resting = this.all().filter(({ waking }) => waking === null);
    const oldest = resting.toSorted((left, right) => left.used - right.used).slice(0, -SLEEPING_TABS);
    for (const sleeper of oldest) this.discard(sleeper);
  }

  /** Keeps the place of a tab whose browser has died, so that the member is told and can load it again. */
  keepCrashed(tab: BrowserTab): void {
    this.#keep(tab, { fault: 'crashed' });
  }

  discard(sleeper: SleepingBrowserTab): void {
    if (this.#sleepers.get(sleeper.id) !== sleeper) return;
    this.#sleepers.delete(sleeper.id);
    sleeper.preview?.discard();
    this.#options.changed(sleeper.owner);
  }

  /** Its page may still be loading. After a failure the tab sleeps on, and the next call tries again. */
  wake(sleeper: SleepingBrowserTab): Promise<BrowserTab> {
    sleeper.waking ??= this.#wake(sleeper).finally(() => (sleeper.waking = null));
    return sleeper.waking;
  }

  #sleep(tab: BrowserTab): void {
    // Closing a tab reports a change, which can start another pass.
    if (tab.view.destroyed) return;
    this.#keep(tab, { sleeping: true });
    tab.view.close();
  }

  #keep(
    { id, owner, created, used, entry: { url, title }, preview }: BrowserTab,
    reason: Pick<TabEntry, 'fault' | 'sleeping'>,
  ): void {
    const entry = { id, url, title, loading: false, ...reason };
    this.#sleepers.set(id, { id, owner, created, used, entry, preview: preview?.suspend(), waking: null });
  }

  async #wake(sleeper: SleepingBrowserTab): Promise<BrowserTab> {
    const { id, owner, entry } = sleeper;
    const preview = await sleeper.preview?.resume();
    if (preview === null) this.discard(sleeper);
    if (preview === null || this.#sleepers.get(id) !== sleeper) {
      preview?.suspend();
      throw tabUnavailable();
    }
    let tab: BrowserTab;
    try {
      this.#sleepers.delete(id);
      tab = this.#options.tabs.create(owner, { preview, identity: sleeper });
    } catch (error) {
      this.#sleepers.set(id, sleeper);
      preview?.suspend();
      throw error;
    }
    const address = preview ? preview.relocate(entry.url) : entry.url;
    if (preview || isBrowserUrl(address)) {
      // A page that fails to load shows that itself.
      const loaded = () => void (tab.waking = null);
      tab.waking = tab.load(address).then(loaded, loaded);
    }
    this.rest();
    return tab;
  }
}
