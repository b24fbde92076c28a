/*
 * Serves a workspace file's snapshot to one tab from a loopback server. A TabPreview is opened
 * from a bundled document, and its createView then makes a page in a partition bound to that
 * server's port. When the tab sleeps, suspend hands the document on to a SuspendedPreview, whose
 * resume serves it again on a new server. Clean-up is not awaited here: its promises go to the
 * shared closing callback.
 */
import type { PageView, Partition, PartitionsPort, ViewRules } from '../../../platform/ports.ts';
import { CapabilityFailure } from '../../contracts/agents/failures.ts';
import { LOOPBACK_HOST } from '../../support/loopback-server.ts';
import { portOf } from '../managed/addresses.ts';
import { remoteResourceRule } from '../policy/allow-list.ts';
import { BrowserPreviewServer, PREVIEW_KEY_HEADER } from '../policy/loopback-server.ts';
import type { PreviewNetwork } from '../policy/remote-transport.ts';
import { createLocalPreviewBundle, type PreviewSource } from '../snapshots/bundle.ts';
import type { PreviewDocument } from '../snapshots/document.ts';
import type { BrowserPreviewStorage } from '../snapshots/storage.ts';

export interface PreviewParts {
  readonly storage: BrowserPreviewStorage;
  readonly network: PreviewNetwork;
  readonly partitions: PartitionsPort;
  /**
   * A preview whose own server port is in this set has every request refused.
   */
  readonly protectedPorts: ReadonlySet<number>;
  readonly downloadFolder: () => string;
  /**
   * Bounds the server that resume starts, since waking a tab brings no signal of its own.
   */
  readonly lifetime: AbortSignal;
  /** The snapshots' folder must outlive whatever still closes in it. */
  readonly closing: (closed: Promise<unknown>) => void;
}

/** A tab's snapshot of a workspace file: its server, and a partition that reaches only that and the allow-list. */
export class TabPreview {
  /** The canonical path of the file. */
  readonly source: string;
  readonly server: BrowserPreviewServer;
  readonly #parts: PreviewParts;
  #partition: Partition | null = null;

  constructor(source: string, server: BrowserPreviewServer, parts: PreviewParts) {
    this.source = source;
    this.server = server;
    this.#parts = parts;
  }

  static async open(source: PreviewSource, parts: PreviewParts, signal: AbortSignal): Promise<TabPreview> {
    const document = await createLocalPreviewBundle(source, {
      snapshotDirectory: await parts.storage.directory(),
      requireContainedEntry: true,
      allowDownloadLinks: true,
      signal,
    });
    // Until the TabPreview exists, nobody else holds the document, so a server that fails to start
    // must close it here.
    try {
      return new TabPreview(
        source.path,
        await BrowserPreviewServer.serve(document, parts.network, signal),
        parts,
      );
    } catch (error) {
      await document.close();
      throw error;
    }
  }

  permits(address: string): boolean {
    return this.server.permits(address);
  }

  /**
   * Returns the address in the URL parser's normal form, or throws if this preview's server does
   * not permit it.
   */
  admit(address: string): string {
    if (!this.permits(address)) throw new CapabilityFailure('browser_address_not_permitted');
    return new URL(address).href;
  }

  /** The same page on this server, which has another origin after each sleep. */
  relocate(formerAddress: string): string {
    // An empty or foreign address falls back to the start page. Otherwise /a.html?x=1#top on port
    // 5000 becomes the same path, query and fragment on port 6000.
    const former = URL.parse(formerAddress);
    if (former?.hostname !== LOOPBACK_HOST) return this.server.url;
    return this.server.origin + former.pathname + former.search + former.hash;
  }

  /**
   * Call it once per preview: close reaches just the partition opened last.
   */
  createView(rules: ViewRules): PageView {
    const { server } = this;
    const { partitions, protectedPorts, network, downloadFolder } = this.#parts;
    const port = portOf(server.origin);
    this.#partition = partitions.open({
      downloadFolder: downloadFolder(),
      // The preview's own server may be asked for anything it permits. Elsewhere, a GET or HEAD
      // for a resource needs a matching allow-list rule, so a listed image can load, while a POST
      // or a frame from the same host is refused.
      allowRequest({ address, method, type }) {
        if (protectedPorts.has(port)) return false;
        const isRemoteRead = !type.endsWith('-frame') && (method === 'GET' || method === 'HEAD');
        return (
          server.permits(address) ||
          (isRemoteRead && remoteResourceRule(network.hosts, address, type) !== null)
        );
      },
      // A permitted remote resource has to be answered here, because connect below offers no
      // target but the preview's own server.
      answer: (request) => (server.permits(request.url) ? null : server.remote.fetch(request)),
      rewriteHeaders(_address, headers) {
        headers.delete('cookie');
        headers.delete('authorization');
        headers.set(PREVIEW_KEY_HEADER, server.key);
      },
      connect: async (target) => (target.host === LOOPBACK_HOST && target.port === port ? [target] : []),
    });
    return this.#partition.createView(rules);
  }

  /** Stops the server and keeps the snapshot; a later `close` leaves it alone. */
  suspend(): SuspendedPreview {
    // A failed suspend becomes null, which resume passes on as a lost snapshot. The partition
    // stays open until close.
    const document = this.server.suspend().catch(() => null);
    this.#parts.closing(document);
    return new SuspendedPreview(this.source, document, this.#parts);
  }

  close(): void {
    // The partition is null if no view was ever made.
    this.#parts.closing(Promise.all([this.server.close(), this.#partition?.close()]));
  }
}

export class SuspendedPreview {
  readonly source: string;
  /**
   * A promise, so that a tab can go to sleep at once; resume and discard wait for the server to
   * stop.
   */
  readonly #document: Promise<PreviewDocument | null>;
  readonly #parts: PreviewParts;

  constructor(source: string, document: Promise<PreviewDocument | null>, parts: PreviewParts) {
    this.source = source;
    this.#document = document;
    this.#parts = parts;
  }

  /** Null when the snapshot was lost. */
  async resume(): Promise<TabPreview | null> {
    // SleepingTabs drops the sleeping tab when this yields null.
    const document = await this.#document;
    const { network, lifetime } = this.#parts;
    return (
      document &&
      new TabPreview(this.source, await BrowserPreviewServer.serve(document, network, lifetime), this.#parts)
    );
  }

  discard(): void {
    // Closing waits until the suspend has settled, and a lost snapshot leaves nothing to close.
    this.#parts.closing(this.#document.then((document) => document?.close()));
  }
}
