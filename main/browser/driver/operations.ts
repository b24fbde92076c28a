/*
 * Carries out one operation for an owner and answers with a plain object. Operations that need no
 * existing tab are settled first, then closing; the others find their tab, wake it if it sleeps,
 * and go on only if its page can still answer. Navigation loads directly, while the remaining page
 * operations run inside the tab's bounded run. Actions that may start a download or a navigation
 * share one follow-up step. Dialogs and a waiting sign-in, which the tab collects, are joined to
 * most results of work on a page.
 */
import { randomUUID } from 'node:crypto';
import type { HostSystem, PageView } from '../../../platform/ports.ts';
import type { BrowserOperation } from '../../contracts/agents/browser.ts';
import { CapabilityFailure } from '../../contracts/agents/failures.ts';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { browserUrl } from '../managed/addresses.ts';
import { cutWhole } from '../../contracts/values/text.ts';
import type { ApproveDownload, BrowserDownloads } from '../managed/downloads.ts';
import { tabUnavailable } from '../managed/failures.ts';
import type { BrowserFiles } from '../managed/files.ts';
import { watchNavigation } from './navigation-watch.ts';
import { describeNode, nodeOf, PageActions, type OperationOf } from './page-actions.ts';
import type { PageFrame } from './page-node.ts';
import { addressOf, focusedFrame, readPage } from './page-tree.ts';
import type { TabPresenter } from './presenter.ts';
import type { SleepingTabs } from './sleep.ts';
import { browserSnapshot } from './snapshot.ts';
import type { BrowserTab, PageRun, TabEntry } from './tab.ts';
import type { LoadedTabs } from './tabs.ts';

export type DriverOperation = Exclude<BrowserOperation, { kind: 'preview' }>;
/**
 * Closing and navigating also name a tab, but execute finishes them before a page run begins, so
 * #perform has no case for them.
 */
type PageOperation = Exclude<Extract<BrowserOperation, { tabId: string }>, { kind: 'close' | 'navigate' }>;

interface OperationsOptions {
  readonly scope: LocalDataScope;
  readonly system: HostSystem;
  readonly tabs: LoadedTabs;
  readonly sleeping: SleepingTabs;
  readonly presenter: TabPresenter;
  readonly downloads: BrowserDownloads;
  readonly files: BrowserFiles;
  readonly listTabs: (owner: string) => TabEntry[];
  readonly fetch: (address: string, signal: AbortSignal) => Promise<Response>;
  readonly approveDownload: ApproveDownload;
}

const GUIDANCE =
  "This website asks for a username and password in the browser's own sign-in box, which only the user can answer. Ask the user to sign in in the browser panel, then continue. Never ask for the password in chat or type it yourself.";
const UNCONFIRMED =
  'The input was dispatched. Navigation may still start asynchronously; take a fresh snapshot before the next action.';
/**
 * Kinds that are still let through on a tab whose page has failed, because they replace the page
 * instead of asking it something.
 */
const LEAVING = new Set<DriverOperation['kind']>(['navigate', 'reload', 'back', 'forward']);
const MAX_DIALOG_LENGTH = 300;
const MAX_SCREENSHOT_WIDTH = 1280;
/**
 * Counted before base64, which adds a third: 649,999 bytes become 866,668 characters.
 */
const MAX_SCREENSHOT_BYTES = 650_000;
/**
 * Tried in this order, so the first one that fits is also the one that loses least.
 */
const SCREENSHOT_ENCODINGS = [
  { format: 'png' } as const,
  ...[80, 60, 40, 20].map((quality) => ({ format: 'jpeg', quality }) as const),
];

/** Carries out what the service has admitted. Results are plain records that an agent reads as JSON. */
export class TabOperations {
  readonly #options: OperationsOptions;

  constructor(options: OperationsOptions) {
    this.#options = options;
  }

  /**
   * Reports the tab through onTabUsed before the work on it starts, so the caller knows which tab
   * was touched even when the work then fails or is aborted.
   */
  async execute(
    owner: string,
    operation: DriverOperation,
    signal: AbortSignal,
    onTabUsed?: (tabId: string) => void,
  ): Promise<object> {
    const { tabs, sleeping, downloads, listTabs } = this.#options;
    signal.throwIfAborted();
    if (operation.kind === 'tabs') return this.#overview(owner);
    if (operation.kind === 'downloads') {
      return { downloads: operation.wait ? await downloads.wait(owner, signal) : downloads.list(owner) };
    }
    if (operation.kind === 'open') {
      // Worked out before the tab is created: if the address is refused here, no empty tab stays
      // behind.
      const address = browserUrl(operation.url);
      const tab = tabs.create(owner);
      onTabUsed?.(tab.id);
      await tab.load(address, signal);
      return withNotes({ tabId: tab.id, tabs: listTabs(owner) }, tab);
    }

    const sleeper = sleeping.find(owner, operation.tabId);
    if (operation.kind === 'close') {
      // A sleeping tab is dropped without being woken, since there is no need to load a page only
      // to close it.
      if (sleeper) sleeping.discard(sleeper);
      else tabs.get(owner, operation.tabId).view.close();
      return this.#overview(owner);
    }
    // A sleeper with a fault is not woken for a click or a snapshot; going elsewhere or reloading
    // may still wake it.
    if (sleeper?.entry.fault && !LEAVING.has(operation.kind)) throw tabUnavailable();
    const tab = sleeper ? await sleeping.wake(sleeper) : tabs.get(owner, operation.tabId);
    // Waking can take a while, so an abort that came meanwhile stops here, before the tab counts
    // as used.
    signal.throwIfAborted();
    tabs.markUsed(tab);
    onTabUsed?.(tab.id);
    if (operation.kind === 'navigate') {
      await tab.load(tab.admit(operation.url), signal);
      return withNotes(this.#overview(owner), tab);
    }
    const { waking } = tab;
    // Comes before the crash check, so that a page that crashes while it is still waking is caught
    // there.
    if (waking) await tab.bounded(signal, () => waking);
    // A crashed page answers no command, so the operation would only run into its timeout.
    if (tab.view.fault === 'crashed' && !LEAVING.has(operation.kind)) throw tabUnavailable();
    // The member may take any time to approve a download.
    const awaitsDownload =
      operation.kind === 'download' || ('waitForDownload' in operation && operation.waitForDownload);
    // Without a deadline the operation still ends when the signal aborts.
    const result = await tab.bounded(signal, (run) => this.#perform(run, operation), {
      hasDeadline: !awaitsDownload,
    });
    // A screenshot is returned bare. Dialogs then stay in the tab until a later result is given
    // notes, because only withNotes empties the list.
    return operation.kind === 'screenshot' ? result : withNotes(result, tab);
  }

  #overview(owner: string) {
    return { tabs: this.#options.listTabs(owner), downloads: this.#options.downloads.list(owner) };
  }

  /**
   * Cases that return build their own answer; those that break share the overview at the end.
   */
  async #perform(run: PageRun, operation: PageOperation): Promise<object> {
    const { tab } = run;
    const { view } = tab;
    const actions = new PageActions(run, this.#options.presenter, this.#options.system);
    switch (operation.kind) {
      case 'screenshot':
        return { image: await screenshot(view) };
      case 'snapshot': {
        // The same tab.refs is what nodeOf and linkOf search when a later operation names an
        // element.
        const page = browserSnapshot(await readPage(run), operation, randomUUID(), tab.refs);
        return { tabId: tab.id, url: view.address, title: view.title, ...page };
      }
      case 'back':
      case 'forward':
        return this.#followUp(run, {}, () => view.go(operation.kind));
      case 'reload':
        return this.#followUp(run, {}, () => tab.reload());
      case 'click':
        // The arguments are worked out before the call, so a stale reference throws before any
        // watch starts or any input is sent.
        return this.#followUp(
          run,
          operation,
          () => actions.click(operation.ref),
          nodeOf(run, operation.ref).frame,
        );
      case 'select':
        // Set before the attempt and not taken back on failure, since a failed attempt may already
        // have changed the page.
        tab.edited = true;
        return this.#followUp(
          run,
          operation,
          () => actions.select(operation),
          nodeOf(run, operation.ref).frame,
        );
      // The focused frame is looked up before the key is sent, because the key itself may move the
      // focus.
      case 'press':
        // An embedded viewer has the keyboard, but is no frame that can be asked.
        return this.#followUp(
          run,
          operation,
          () => actions.press(operation.key),
          await focusedFrame(run).catch(() => undefined),
        );
      case 'download':
        return this.#download(run, operation);
      case 'fill':
        tab.edited = true;
        await actions.fill(operation);
        break;
      case 'scroll':
        await actions.scroll(operation.direction);
        break;
      case 'upload':
        tab.edited = true;
        // The staging is awaited first, so the page is not touched unless there is a file to give
        // it.
        await actions.upload(operation.ref, await this.#stageUpload(run, operation));
    }
    return this.#overview(tab.owner);
  }

  /** Performs an action, and waits for the download or navigation that comes of it. */
  async #followUp(
    run: PageRun,
    expected: { readonly waitForNavigation?: boolean; readonly waitForDownload?: boolean },
    action: () => Promise<void>,
    frame?: PageFrame,
  ): Promise<object> {
    const { owner, id: tabId } = run.tab;
    const { downloads, listTabs } = this.#options;
    if (expected.waitForDownload) {
      // The watch opens before the action, or a download that starts at once would be missed.
      // Awaiting the result inside the return keeps the watch open until it is there; leaving the
      // block, also by an error, closes it.
      using watch = downloads.watch(owner, tabId, run.signal);
      await action();
      return { download: await watch.result, tabs: listTabs(owner) };
    }
    if (await watchNavigation(run, expected.waitForNavigation === true, action, frame)) {
      return { ...this.#overview(owner), navigation: 'observed' };
    }
    // Not an error: the input went out, but no navigation was seen. The guidance tells the agent
    // not to rely on its old snapshot.
    return { tabId, navigation: 'unconfirmed', downloads: downloads.list(owner), guidance: UNCONFIRMED };
  }

  async #download(run: PageRun, { url, ref }: OperationOf<'download'>): Promise<object> {
    const { tab, signal } = run;
    const { owner, preview } = tab;
    const { scope, files, fetch, approveDownload, downloads } = this.#options;
    // If both are given, the reference wins and the url is ignored.
    const address = ref === undefined ? url : await linkOf(run, ref);
    if (address === undefined) throw new Error('A download URL is required.');
    // In a preview the view downloads by itself and the result comes through the watch; other tabs
    // go through files.download, which is given the fetch and the approval to use.
    if (preview) {
      // A blob address wraps the address of its page, so "blob:X" is judged as X. A data address
      // carries its own content and has no place to judge.
      if (!address.startsWith('data:') && !preview.permits(address.replace(/^blob:/, ''))) {
        throw new CapabilityFailure('browser_address_not_permitted');
      }
      return this.#followUp(run, { waitForDownload: true }, () => tab.view.download(address));
    }
    const download = await files.download(
      { scope, owner },
      {
        address,
        fetch,
        approve: (facts) => approveDownload(owner, facts, signal),
        silenceTimer: downloads.silenceTimer,
      },
      signal,
    );
    return { download };
  }

  /**
   * Returns the path of the staged file. The tab takes over its cleanup, since a page may read a
   * chosen file long after this operation has ended.
   */
  async #stageUpload(run: PageRun, { ref, attachmentHandleId }: OperationOf<'upload'>): Promise<string> {
    const { tab, signal } = run;
    const { scope, files } = this.#options;
    // A stale reference fails before anything is copied.
    nodeOf(run, ref);
    const { path, cleanup } = await files.stageUpload(
      { scope, owner: tab.owner },
      attachmentHandleId,
      signal,
    );
    // The tab may have closed during the staging. The cleanup then runs at once instead of joining
    // the list of a tab that is gone.
    if (tab.view.destroyed) {
      cleanup();
      throw tabUnavailable();
    }
    tab.uploads.push(cleanup);
    return path;
  }
}

/** Adds what else happened in the tab: a question of the page, and a login box that waits. */
function withNotes(result: object, tab: BrowserTab): object {
  const { signIn, view } = tab;
  // Taking the entries out means that each dialog is reported once. An accepted confirm reads
  // "OK", a refused one "Cancel", and an alert "closed" whichever way it was recorded.
  const dialogs = tab.dialogs.splice(0).map(({ type, message, accepted }) => ({
    type,
    message: cutWhole(message, MAX_DIALOG_LENGTH),
    answer: type === 'alert' ? 'closed' : accepted ? 'OK' : 'Cancel',
  }));
  // A condition that fails spreads nothing, so the field is absent rather than empty.
  return {
    ...result,
    ...(dialogs.length > 0 && { dialogs }),
    ...(signIn && !view.destroyed && { signIn: { site: signIn.request.host, guidance: GUIDANCE } }),
  };
}

/**
 * Takes a new picture for each encoding until one is below the limit. A PNG of 650,000 bytes is
 * already too large and leads to JPEG at quality 80; if quality 20 is too large as well, it
 * throws.
 */
async function screenshot(view: PageView): Promise<string> {
  for (const encoding of SCREENSHOT_ENCODINGS) {
    const bytes = await view.capture({ ...encoding, maxWidth: MAX_SCREENSHOT_WIDTH });
    if (bytes.length >= MAX_SCREENSHOT_BYTES) continue;
    return `data:image/${encoding.format};base64,${Buffer.from(bytes).toString('base64')}`;
  }
  throw new Error('Screenshot exceeds the tool image limit.');
}

async function linkOf(run: PageRun, ref: string): Promise<string> {
  const place = run.tab.refs.get(ref);
  if (place === undefined) throw new Error('Take a new snapshot before downloading.');
  const href = (await describeNode(run, place)).attribute('href');
  // A relative href such as "files/a.pdf" is completed with the address of the element's own
  // frame, which may differ from the page's. What cannot be parsed gives null, and so the error
  // below.
  const link = href === undefined ? null : URL.parse(href, await addressOf(run, place.frame));
  if (link === null) throw new Error('This element has no download link.');
  return link.href;
}
