/*
 * Builds a browser driver for tests on the partitions, folder and resources that the caller
 * supplies. Questions that would go to a person or to the network get fixed answers, and names
 * under ".test" lead to a local server. The returned helpers send their operations through one
 * function for the same chat, and the views are recorded as the driver creates them.
 */
import path from 'node:path';
import type { PageView, PartitionsPort, ViewRules } from '../../../platform/ports.ts';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { HarnessOpaqueResourceRegistry } from '../../harness-state/resources.ts';
import { EmbeddedBrowserDriver, type DriverOptions } from '../driver.ts';
import type { DriverOperation } from '../driver/operations.ts';
import type { browserSnapshot } from '../driver/snapshot.ts';
import { BrowserFiles } from '../managed/files.ts';
import { BrowserPreviewStorage, previewNetwork } from '../previews.ts';

interface Place {
  readonly partitions: PartitionsPort;
  readonly folder: string;
  readonly scope: { readonly accountId: string; readonly organizationId: string };
  readonly resources: HarnessOpaqueResourceRegistry;
  /** Of the server that every name under ".test" leads to. */
  readonly sitePort: number;
}

type Snapshot = ReturnType<typeof browserSnapshot> & { readonly title: string };

/** The real driver in the real browser, with an agent at work in the chat "chat". */
export function testDriver(place: Place, options: Partial<DriverOptions> = {}) {
  // Shared with the wrapper below, which adds to it, so the returned list keeps growing.
  const views: PageView[] = [];
  const partitions: PartitionsPort = {
    open(partitionOptions) {
      const partition = place.partitions.open(partitionOptions);
      // Taken and bound before the method is replaced, or the replacement would call itself.
      const createView = partition.createView.bind(partition);
      // Changes the partition itself instead of a copy, so its other methods and state stay in
      // place. Since push returns the new length, one less is the index of the view just added.
      return Object.assign(partition, {
        createView: (rules?: ViewRules) => views[views.push(createView(rules)) - 1]!,
      });
    },
  };
  // The options come last, so a test can replace any of these defaults, even the partitions that
  // fill the list of views.
  const driver = new EmbeddedBrowserDriver({
    scope: place.scope as LocalDataScope,
    partitions,
    profilesFolder: path.join(place.folder, 'profiles'),
    files: new BrowserFiles(path.join(place.folder, 'transfers'), place.resources),
    system: 'darwin',
    window: () => null,
    changed() {},
    protectedPorts: new Set(),
    // Downloads pass without a question unless a test supplies its own answer.
    approveDownload: async () => true,
    knownSite: ({ host }) =>
      host.endsWith('.test') ? { host: '127.0.0.1', port: place.sitePort } : undefined,
    // Hosts outside ".test" resolve to no address.
    resolveHost: async () => [],
    previewStorage: new BrowserPreviewStorage(path.join(place.folder, 'previews')),
    previewNetwork: previewNetwork({}),
    ...options,
  });
  driver.setMode('chat', 'agent');
  const run = <Result = Record<string, unknown>>(
    operation: DriverOperation,
    signal = new AbortController().signal,
  ) => driver.execute('chat', operation, signal) as Promise<Result>;
  const snapshot = (tabId: string, filter = {}) => run<Snapshot>({ kind: 'snapshot', tabId, ...filter });
  return {
    driver,
    /** In the order of their opening, without popups. */
    views,
    run,
    snapshot,
    open: async (url: string) => (await run<{ tabId: string }>({ kind: 'open', url })).tabId,
    /** The tab and a fresh reference to its first control with this name. */
    control: async (tabId: string, query: string) => {
      const { nodes } = await snapshot(tabId, { query, interactiveOnly: true });
      // Fails with the name that was sought, instead of passing an undefined reference to a later
      // operation.
      if (!nodes[0]?.ref) throw new Error(`The page has no "${query}".`);
      return { tabId, ref: nodes[0].ref };
    },
    text: async (tabId: string) => (await snapshot(tabId)).nodes.map(({ name }) => name).join('\n'),
  };
}
