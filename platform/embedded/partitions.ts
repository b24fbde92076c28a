/*
 * Opens partitions and keeps account of the browsers behind them. Each partition asks for its
 * browser through a callback and reports its end through `closing`, which frees the folder, tracks
 * the shutdown and restarts the idle timer. `close` waits for the tracked shutdowns.
 */
import { PendingOperations } from '../../main/support/pending-operations.ts';
import type { BrowserProcess, EmbeddedProfile } from '../chromium/browser-process.ts';
import { IDLE_MS } from '../windows/session.ts';
import { EmbeddedBrowser } from './browser.ts';
import { EmbeddedPartition } from './partition.ts';
import type { Partition, PartitionOptions, PartitionsPort } from '../ports.ts';
import type { ViewParts } from './view.ts';

interface PartitionsOptions extends Omit<ViewParts, 'created'> {
  readonly startBrowser: (profile: EmbeddedProfile) => BrowserProcess;
  readonly trustCertificates: () => Promise<void>;
}

/** A kept partition has a browser of its own. Those in memory share one, which makes a new one quick to open. */
export class Partitions implements PartitionsPort {
  readonly #options: PartitionsOptions;
  readonly #open = new Map<Partition, PartitionOptions>();
  readonly #closing = new PendingOperations();
  /**
   * The newest shutdown of each folder. A partition that reopens the folder gets it as
   * `folderFree`, so two browsers need not use one profile at once.
   */
  readonly #lastClosed = new Map<string, Promise<unknown>>();
  #shared: EmbeddedBrowser | null = null;
  #idle: NodeJS.Timeout | undefined;

  constructor(options: PartitionsOptions) {
    this.#options = options;
  }

  open(options: PartitionOptions): Partition {
    const { folder } = options;
    if (folder !== undefined && this.#open.values().some((open) => open.folder === folder)) {
      throw new Error('This partition is open already.');
    }
    // `closing` refers to `partition`, so it must not be called before the constructor has
    // returned.
    const partition: Partition = new EmbeddedPartition(options, {
      ...this.#options,
      folderFree: folder === undefined ? undefined : this.#lastClosed.get(folder),
      browser: (proxy) =>
        folder === undefined
          ? this.#sharedBrowser()
          : new EmbeddedBrowser(this.#options.startBrowser({ folder, proxy: proxy?.rules })),
      closing: (closed) => {
        this.#open.delete(partition);
        // `allSettled` never rejects, so a failed shutdown does not bar the folder for good.
        if (folder !== undefined) this.#lastClosed.set(folder, Promise.allSettled([closed]));
        void this.#closing.track(closed);
        clearTimeout(this.#idle);
        this.#idle = setTimeout(() => this.#closeSharedIfUnused(), IDLE_MS).unref();
      },
    });
    this.#open.set(partition, options);
    return partition;
  }

  async close(): Promise<void> {
    // Deleting entries of a map while walking its keys is allowed, so `closing` may run inside
    // this loop.
    for (const partition of this.#open.keys()) void partition.close();
    clearTimeout(this.#idle);
    // Partitions finish first, because those in memory still need the shared browser. The second
    // drain waits for that browser itself.
    await this.#closing.drain();
    this.#closeSharedIfUnused();
    await this.#closing.drain();
  }

  #sharedBrowser(): EmbeddedBrowser {
    if (!this.#shared || this.#shared.ended)
      this.#shared = new EmbeddedBrowser(this.#options.startBrowser({}));
    return this.#shared;
  }

  #closeSharedIfUnused(): void {
    if (!this.#shared || this.#open.values().some(({ folder }) => folder === undefined)) return;
    void this.#closing.track(this.#shared.process.close());
    // Dropped before the shutdown ends, so a partition opened meanwhile starts a new browser.
    this.#shared = null;
  }
}
