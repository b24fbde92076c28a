import { cutText } from '../../main/contracts/values/text.ts';
import type { PageTarget } from '../chromium/page-targets.ts';
import type { ProtocolSession } from '../chromium/protocol.ts';
import { toOwnAddress } from '../windows/addresses.ts';
import type { PageView } from '../ports.ts';

type HistoryEvent = 'changed' | 'navigation-started' | 'load-stopped';

const BLANK = 'about:blank';
const MAX_TITLE_LENGTH = 1_000;
/** The server did answer, only without a page to show. */
const EMPTY_ANSWERS = new Set(['ERR_HTTP_RESPONSE_CODE_FAILURE', 'ERR_INVALID_AUTH_CREDENTIALS']);
const STEP_EVENTS = [
  'Page.frameNavigated',
  'Page.navigatedWithinDocument',
  'Page.frameStoppedLoading',
] as const;

class PageLoadError extends Error {
  override readonly name = 'PageLoadError';
  readonly code: string;
  /** The protocol gives only the name; this is the number of a general failure. */
  readonly errno = -2;

  constructor(code: string) {
    super(`The page could not be loaded (${code}).`);
    this.code = code;
  }
}

/** Where a page's main frame is and goes, mirrored from the browser's events. */
export class PageHistory {
  readonly #emit: (event: HistoryEvent) => void;
  #ownLoad: string | null = null;
  #stopped = Promise.withResolvers<void>();
  address = '';
  title = '';
  loading = false;
  fault: PageView['fault'] = null;
  canGo: PageView['canGo'] = { back: false, forward: false };
  /** The next document has not arrived yet. Until it has, the page answers no commands. */
  navigating = false;

  constructor(emit: (event: HistoryEvent) => void) {
    this.#emit = emit;
  }

  watch({ id, session }: PageTarget): void {
    session.on('Page.frameStartedNavigating', ({ frameId, navigationType }) => {
      if (frameId !== id || /samedocument/i.test(navigationType)) return;
      this.navigating = true;
      this.#emit('navigation-started');
    });
    session.on('Page.frameStartedLoading', ({ frameId }) => {
      if (frameId !== id) return;
      this.loading = true;
      this.#emit('changed');
    });
    session.on('Page.frameStoppedLoading', ({ frameId }) => frameId === id && this.stopped());
    session.on('Page.frameNavigated', ({ frame }) => {
      if (frame.id !== id) return;
      this.navigating = false;
      this.title = '';
      this.fault = frame.unreachableUrl === undefined ? null : 'unreachable';
      this.#arrive(frame.unreachableUrl ?? frame.url + (frame.urlFragment ?? ''));
    });
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) => frameId === id && this.#arrive(url));
    // Frames add steps too. While a document is being committed the browser refuses to tell.
    for (const event of STEP_EVENTS) session.on(event, () => void this.#readSteps(session).catch(() => {}));
  }

  async load(session: ProtocolSession, url: string): Promise<'page' | 'download'> {
    // The request names no fragment.
    this.#ownLoad = new URL(url).href.replace(/#.*$/, '');
    const { errorText, isDownload } = await session.send('Page.navigate', { url });
    const code = errorText?.replace(/^net::/, '');
    if (this.loading && code !== 'ERR_ABORTED') await this.#stopped.promise;
    if (code && !isDownload && !EMPTY_ANSWERS.has(code)) throw new PageLoadError(code);
    return isDownload ? 'download' : 'page';
  }

  /** True once for the request that `load` has caused. */
  takeOwnLoad(url: string): boolean {
    const isOwn = url === this.#ownLoad;
    this.#ownLoad = null;
    return isOwn;
  }

  async go(session: ProtocolSession, direction: 'back' | 'forward'): Promise<void> {
    const entryId = (await neighbours(session))[direction];
    if (entryId !== undefined) await session.send('Page.navigateToHistoryEntry', { entryId });
  }

  setTitle(title: string): void {
    // The browser's own error page stands for a page that has none.
    if (this.fault === 'unreachable') return;
    this.title = cutText(title, MAX_TITLE_LENGTH);
    this.#emit('changed');
  }

  stopped(): void {
    this.loading = false;
    this.navigating = false;
    this.#stopped.resolve();
    this.#stopped = Promise.withResolvers();
    this.#emit('changed');
    this.#emit('load-stopped');
  }

  #arrive(url: string): void {
    this.address = toOwnAddress(url);
    this.#emit('changed');
  }

  async #readSteps(session: ProtocolSession): Promise<void> {
    const ids = await neighbours(session);
    const [back, forward] = [ids.back !== undefined, ids.forward !== undefined];
    if (back === this.canGo.back && forward === this.canGo.forward) return;
    this.canGo = { back, forward };
    this.#emit('changed');
  }
}

/** The ids of the history's entries before and after the current one. */
async function neighbours(session: ProtocolSession) {
  const { currentIndex, entries } = await session.send('Page.getNavigationHistory');
  // Every page starts out blank, which is no place to go back to.
  const idAt = (index: number) => (entries[index]?.url === BLANK ? undefined : entries[index]?.id);
  return { back: idAt(currentIndex - 1), forward: idAt(currentIndex + 1) };
}
