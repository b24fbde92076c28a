/*
 * Installs a script, a binding and event listeners in a page's session and, through automatic
 * attachment, in the session of each child frame that has its own. Each target is paused when it
 * attaches, and `start` queues the hooks before the command that lets it run. Child sessions go
 * through the same `start`, so nested frames are reached as well. Messages, popup requests and
 * file choosers from all these sessions end at one listener.
 */
import type { BrowserProcess } from '../chromium/browser-process.ts';
import { type FileFieldListener, interceptFileFields } from '../chromium/file-fields.ts';
import type { PageTarget } from '../chromium/page-targets.ts';
import type { ProtocolSession } from '../chromium/protocol.ts';
import type { FromGuest } from '../page/surface/messages.ts';

interface FrameListener {
  /** `run` evaluates a script in the world that sent the message. */
  heard(message: FromGuest, run: (script: string) => void): void;
  fileChooserOpened: FileFieldListener;
  popupRequested(address: string): void;
  frameLoaded(address: string): void;
}

const GUEST_WORLD = 'guest';
const BINDING = 'fromGuest';

/** Hooks every frame of one page before it starts. A frame of another site has a process and a session of its own. */
export class PageFrames {
  readonly #process: BrowserProcess;
  readonly #script: string;
  readonly #listener: FrameListener;
  /**
   * Holds the frames of all sessions together, so `has` answers for the whole page.
   */
  readonly #ids = new Set<string>();
  /**
   * Keyed by session id. The address follows the frame's navigations.
   */
  readonly #children = new Map<string, { readonly session: ProtocolSession; address: string }>();

  constructor(process: BrowserProcess, script: string, listener: FrameListener) {
    this.#process = process;
    this.#script = script;
    this.#listener = listener;
  }

  has(frameId: string): boolean {
    return this.#ids.has(frameId);
  }

  sessionAt(address: string): ProtocolSession | undefined {
    // The whole address must match; of several frames at the same address, the one attached first
    // is returned.
    return this.#children.values().find((child) => child.address === address)?.session;
  }

  /** Lets the waiting target start. Commands run in order, so none of these needs to be awaited first. */
  start({ id, session }: PageTarget): Promise<unknown> {
    // The target's own frame is entered here, without waiting for an event to name it.
    this.#ids.add(id);
    this.#listen(session);
    session.post('Page.enable');
    session.post('Runtime.enable');
    session.post('Runtime.addBinding', { name: BINDING, executionContextName: GUEST_WORLD });
    session.post('Page.addScriptToEvaluateOnNewDocument', {
      source: this.#script,
      worldName: GUEST_WORLD,
      runImmediately: true,
    });
    interceptFileFields(session, this.#listener.fileChooserOpened);
    session.post('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      // A worker waits also when it is filtered out, and then for ever.
      filter: [{ type: 'service_worker', exclude: true }, {}],
    });
    return session.send('Runtime.runIfWaitingForDebugger');
  }

  forgetChildren(): void {
    for (const sessionId of this.#children.keys()) this.#process.forget(sessionId);
    this.#children.clear();
  }

  #listen(session: ProtocolSession): void {
    const listener = this.#listener;
    session.on('Page.frameAttached', ({ frameId }) => void this.#ids.add(frameId));
    session.on('Page.frameStartedNavigating', ({ frameId }) => void this.#ids.add(frameId));
    session.on('Page.frameDetached', ({ frameId, reason }) => {
      // With the reason `swap` the frame only moves to another process and still belongs to the
      // page, so its id is kept.
      if (reason === 'remove') this.#ids.delete(frameId);
    });
    session.on('Page.windowOpen', ({ url }) => listener.popupRequested(url));
    session.on('Page.frameRequestedNavigation', ({ url, disposition }) => {
      if (disposition === 'newTab' || disposition === 'newWindow') listener.popupRequested(url);
    });
    session.on('Runtime.bindingCalled', ({ name, payload, executionContextId: contextId }) => {
      if (name !== BINDING) return;
      // A context id counts only within its session, so the answer goes back through the session
      // that raised the call.
      listener.heard(JSON.parse(payload) as FromGuest, (expression) => {
        session.post('Runtime.evaluate', { expression, contextId });
      });
    });
    session.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      // Other targets, such as workers, get no hooks but are paused too, so they must be released
      // here.
      if (targetInfo.type === 'iframe') this.#startChild(sessionId, targetInfo.targetId, targetInfo.url);
      else this.#process.session(sessionId).post('Runtime.runIfWaitingForDebugger');
    });
    session.on('Target.detachedFromTarget', ({ sessionId }) => {
      this.#children.delete(sessionId);
      this.#process.forget(sessionId);
    });
  }

  #startChild(sessionId: string, id: string, address: string): void {
    const session = this.#process.session(sessionId);
    const child = { session, address };
    this.#children.set(sessionId, child);
    session.on('Page.frameNavigated', ({ frame }) => {
      // The session also reports frames nested in the same process, and those must not change this
      // child's address.
      if (frame.id === id) child.address = frame.url;
    });
    // The load event carries no address, so the one from the latest navigation is read when it
    // fires.
    session.on('Page.loadEventFired', () => this.#listener.frameLoaded(child.address));
    // It fails only when the frame has gone again.
    this.start({ id, session }).catch(() => {});
  }
}
