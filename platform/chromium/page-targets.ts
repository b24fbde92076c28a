import { SerialQueue } from '../../main/support/serial-queue.ts';
import type { BrowserProcess } from './browser-process.ts';
import type { Detail, ProtocolSession } from './protocol.ts';

export interface PageTarget {
  readonly id: string;
  readonly session: ProtocolSession;
}

/** Puts in force what must be there before the page starts, which waits for it. */
type Prepare = (target: PageTarget) => Promise<void>;

interface Awaited {
  readonly address: string;
  readonly prepare: Prepare;
  readonly resolve: (target: PageTarget) => void;
}

const ATTACH_MS = 60_000;

/** Opens page after page and tells which of the browser's targets each one became. */
export class PageTargets {
  readonly #browser: BrowserProcess;
  readonly #queue = new SerialQueue();
  #awaited: Awaited | null = null;

  constructor(browser: BrowserProcess) {
    this.#browser = browser;
    const { protocol } = browser;
    protocol.on('Target.attachedToTarget', (event) => this.#attached(event));
    protocol.on('Target.detachedFromTarget', ({ sessionId }) => browser.forget(sessionId));
    protocol.post('Target.setDiscoverTargets', { discover: true });
    // Each new page waits until its scripts are in place.
    protocol.post('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: [{ type: 'page' }],
    });
  }

  open(address: string, colour: string, prepare: Prepare): Promise<PageTarget> {
    return this.#queue.run(async () => {
      const attached = Promise.withResolvers<PageTarget>();
      const impatience = setTimeout(
        () => attached.reject(new Error('The browser did not open the window.')),
        ATTACH_MS,
      );
      this.#awaited = { address, prepare, resolve: attached.resolve };
      try {
        const [target] = await Promise.all([attached.promise, this.#browser.openWindow(address, colour)]);
        return target;
      } finally {
        clearTimeout(impatience);
        this.#awaited = null;
      }
    });
  }

  #attached({ sessionId, targetInfo }: Detail<'Target.attachedToTarget'>): void {
    const awaited = this.#awaited;
    const start = () => target.session.post('Runtime.runIfWaitingForDebugger');
    const target = { id: targetInfo.targetId, session: this.#browser.session(sessionId) };
    if (awaited !== null && targetInfo.url === awaited.address) {
      this.#awaited = null;
      // The document may get a process of its own, which knows only what this one has confirmed.
      const ready = () => {
        start();
        awaited.resolve(target);
      };
      awaited.prepare(target).then(ready, ready);
      return;
    }
    if (!targetInfo.url.startsWith('devtools:')) {
      // Nobody here asked for it: the browser's own window, opened by a key that the guards do not know.
      this.#browser.protocol.post('Target.closeTarget', { targetId: target.id });
    }
    start();
  }
}
