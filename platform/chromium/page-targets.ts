import { SerialQueue } from '../../main/support/serial-queue.ts';
import type { BrowserProcess } from './browser-process.ts';
import type { Detail, ProtocolSession } from './protocol.ts';

export interface PageTarget {
  readonly id: string;
  readonly session: ProtocolSession;
}

interface Awaited {
  readonly address: string;
  readonly prepare: (target: PageTarget) => void;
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

  /** `prepare` sends what must be in force before the page starts; it cannot wait for answers, which come only later. */
  open(address: string, prepare: (target: PageTarget) => void): Promise<PageTarget> {
    return this.#queue.run(async () => {
      const attached = Promise.withResolvers<PageTarget>();
      const impatience = setTimeout(
        () => attached.reject(new Error('The browser did not open the window.')),
        ATTACH_MS,
      );
      this.#awaited = { address, prepare, resolve: attached.resolve };
      try {
        const [target] = await Promise.all([attached.promise, this.#browser.openWindow(address)]);
        return target;
      } finally {
        clearTimeout(impatience);
        this.#awaited = null;
      }
    });
  }

  #attached({ sessionId, targetInfo }: Detail<'Target.attachedToTarget'>): void {
    const awaited = this.#awaited;
    const target = { id: targetInfo.targetId, session: this.#browser.session(sessionId) };
    if (awaited !== null && targetInfo.url === awaited.address) {
      this.#awaited = null;
      awaited.prepare(target);
      awaited.resolve(target);
    } else if (!targetInfo.url.startsWith('devtools:')) {
      // Nobody here asked for it: the browser's own window, opened by a key that the guards do not know.
      this.#browser.protocol.post('Target.closeTarget', { targetId: target.id });
    }
    target.session.post('Runtime.runIfWaitingForDebugger');
  }
}
