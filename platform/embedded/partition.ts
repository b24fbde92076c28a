import { ensurePrivateFolder } from '../../main/support/private-file.ts';
import { removeTree } from '../../main/support/remove-tree.ts';
import { raceSignal } from '../../main/support/wait.ts';
import type { BrowserContext, EmbeddedBrowser } from './browser.ts';
import type { PageView, Partition, PartitionOptions, ViewRules } from '../ports.ts';
import { PartitionProxy } from './proxy.ts';
import { heldResponse } from './requests.ts';
import { EmbeddedView, type ViewParts } from './view.ts';

interface PartitionParts extends Omit<ViewParts, 'created'> {
  /** Resolves once a browser may start. */
  readonly trustCertificates: () => Promise<void>;
  /** A kept partition's own browser must start with its proxy. */
  readonly browser: (proxy: PartitionProxy | null) => EmbeddedBrowser;
  /** Settles when the partition that had the folder before has released it. */
  readonly folderFree: Promise<unknown> | undefined;
  readonly closing: (closed: Promise<void>) => void;
}

export class EmbeddedPartition implements Partition {
  readonly #options: PartitionOptions;
  readonly #parts: PartitionParts;
  readonly #views = new Set<EmbeddedView>();
  #proxy: PartitionProxy | null = null;
  #context: Promise<BrowserContext> | null = null;
  #closed: Promise<void> | null = null;

  constructor(options: PartitionOptions, parts: PartitionParts) {
    this.#options = options;
    this.#parts = parts;
  }

  createView(rules: ViewRules = {}): PageView {
    return this.#createView(rules);
  }

  /** A navigation in a page of its own, stopped at the response: only so does it get all that the site's pages get. */
  async fetch(address: string, signal: AbortSignal): Promise<Response> {
    signal.throwIfAborted();
    const view = this.#createView({});
    const close = () => view.close();
    signal.addEventListener('abort', close);
    view.on('destroyed', () => signal.removeEventListener('abort', close));
    const response = Promise.withResolvers<Response>();
    view.takeResponse = (paused) => {
      const held = this.#context!.then(({ browser }) =>
        heldResponse(browser.process.protocol, paused, close),
      );
      // One that comes after the fetch was stopped has nobody waiting for it.
      held.catch(() => undefined);
      response.resolve(held);
    };
    view
      .load(address)
      .then(() => response.reject(new Error('The address gave no response.')), response.reject);
    try {
      return await raceSignal(response.promise, signal);
    } catch (error) {
      close();
      throw error;
    }
  }

  close({ erase = false }: { readonly erase?: boolean } = {}): Promise<void> {
    if (this.#closed === null) {
      this.#closed = this.#close(erase);
      this.#parts.closing(this.#closed);
    }
    return this.#closed;
  }

  #createView(rules: ViewRules): EmbeddedView {
    if (this.#closed !== null) throw new Error('The partition is closed.');
    const created = (view: EmbeddedView) => {
      this.#views.add(view);
      view.on('destroyed', () => this.#views.delete(view));
    };
    // Each in turn, so that views made side by side find the same browser, also after a crash.
    const context = (this.#context ?? Promise.resolve(null))
      .catch(() => null)
      .then((current) => (current && !current.browser.ended ? current : this.#open()));
    this.#context = context;
    return new EmbeddedView(rules, { ...this.#parts, created }, async (view) => {
      const place = await context;
      return { process: place.browser.process, target: await place.browser.createPage(view, place) };
    });
  }

  async #open(): Promise<BrowserContext> {
    const { folder, connect } = this.#options;
    await this.#parts.folderFree;
    if (folder !== undefined) await ensurePrivateFolder(folder);
    await this.#parts.trustCertificates();
    if (connect) this.#proxy ??= await PartitionProxy.start(connect);
    return this.#parts.browser(this.#proxy).openContext(this.#options, this.#proxy);
  }

  async #close(erase: boolean): Promise<void> {
    for (const view of this.#views) view.close();
    await this.#parts.folderFree;
    // A browser that never started, or has ended, holds nothing.
    await this.#context?.then((context) => context.browser.closeContext(context)).catch(() => {});
    this.#proxy?.close();
    if (erase && this.#options.folder !== undefined) await removeTree(this.#options.folder);
  }
}
