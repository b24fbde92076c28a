/*
 * Runs a separate browser over its debugging pipe and reports addresses with foreign schemes
 * through `onLink`. The first `open` starts the process, and later ones share it while it runs.
 * Such addresses are caught in two places: a script in the page catches navigations that begin
 * there, and paused document responses reveal a server's redirects. The pipe field tells whether a
 * browser is there; it is emptied when the process ends, so that the next `open` starts another.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { tmpdir } from 'node:os';
import path from 'node:path';
import process from 'node:process';
import type { Readable, Writable } from 'node:stream';
import { BrowserHome } from '../chromium/browser-home.ts';
import { mustRunUnsandboxed } from '../chromium/browser-process.ts';
import { ProtocolPipe, type ProtocolSession } from '../chromium/protocol.ts';
import { WorkFolder } from '../chromium/work-folder.ts';

interface OutsideBrowserOptions {
  /** Null when none is installed. */
  readonly program: () => string | null;
  readonly headless: boolean;
  /** A page led to an address that no browser opens itself. */
  readonly onLink: (address: string) => void;
}

const FLAGS = [
  '--remote-debugging-pipe',
  '--no-startup-window',
  '--no-first-run',
  '--no-default-browser-check',
  '--disable-sync',
  '--password-store=basic',
];

const OWN_SCHEMES = /^(https?|about|data|blob|javascript|file|chrome|devtools|view-source):/i;
const LINK_BINDING = 'ostrelLink';

/** Takes links to other programs out of the page's hands, before the browser asks whether to open them. */
const LINK_CATCHER = `navigation.addEventListener('navigate', (event) => {
  if (${OWN_SCHEMES}.test(event.destination.url)) return;
  event.preventDefault();
  ${LINK_BINDING}(event.destination.url);
})`;

const HANDED_OVER =
  '<!doctype html><title>Ostrel</title><p>Ostrel goes on from here. You can close this window.';

/**
 * Stands for the member's own browser on a machine where links to the runtime lead nowhere: an ordinary browser with a
 * profile of its own, whose links to other programs come back to the runtime.
 */
export class OutsideBrowser {
  readonly #options: OutsideBrowserOptions;
  /**
   * Keyed by session id in the order of attaching, which `lastPage` relies on.
   */
  readonly #pages = new Map<string, ProtocolSession>();
  #home: BrowserHome | null = null;
  #pipe: ProtocolPipe | null = null;
  #end: () => void = () => {};

  constructor(options: OutsideBrowserOptions) {
    this.#options = options;
  }

  async open(address: string): Promise<void> {
    const home = (this.#home ??= new BrowserHome(new WorkFolder(tmpdir()), 'home', process.env));
    // The browser itself tells of a site that it does not trust.
    await home.trustCertificates().catch(() => {});
    // Nothing is awaited between the check and the assignment, so overlapping calls share one
    // browser.
    this.#pipe ??= this.#start(home);
    await this.#pipe.browser.send('Target.createTarget', { url: address, newWindow: true });
  }

  async close(): Promise<void> {
    const pipe = this.#pipe;
    this.#end();
    await pipe?.closed;
  }

  /** The page that was opened last, for those who drive it in place of a member. */
  get lastPage(): ProtocolSession | null {
    return [...this.#pages.values()].at(-1) ?? null;
  }

  #start(home: BrowserHome): ProtocolPipe {
    const program = this.#options.program();
    if (program === null) throw new Error('No browser is installed that could open the address.');
    const args = [`--user-data-dir=${path.join(home.folder, 'profile')}`, ...FLAGS];
    if (this.#options.headless) args.push('--headless=new');
    if (mustRunUnsandboxed()) args.push('--no-sandbox', '--test-type');
    const child: ChildProcess = spawn(program, args, {
      stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
      env: home.environment,
    });
    const end = () => child.kill('SIGKILL');
    this.#end = end;
    // Taken off again in `gone`, so that listeners do not pile up over several starts.
    process.on('exit', end);
    const gone = () => {
      process.off('exit', end);
      // Both events can arrive for one child. A late one from an old browser must not clear the
      // state of its successor.
      if (this.#pipe !== pipe) return;
      this.#pipe = null;
      this.#pages.clear();
    };
    child.once('error', gone);
    child.once('exit', gone);
    // The browser reads commands from descriptor 3 and writes answers to descriptor 4; the names
    // take this process's side.
    const [, , , output, input] = child.stdio;
    const pipe = new ProtocolPipe(input as Readable, output as Writable, () => {});
    this.#watch(pipe);
    return pipe;
  }

  #watch(pipe: ProtocolPipe): void {
    const { browser } = pipe;
    browser.on('Fetch.requestPaused', ({ requestId, responseStatusCode = 0, responseHeaders = [] }) => {
      const location = responseHeaders.find(({ name }) => name.toLowerCase() === 'location')?.value;
      const redirected = responseStatusCode >= 300 && responseStatusCode < 400 && location !== undefined;
      if (!redirected || !/^[a-z][a-z\d+.-]*:/i.test(location) || OWN_SCHEMES.test(location)) {
        browser.post('Fetch.continueRequest', { requestId });
        return;
      }
      browser.post('Fetch.fulfillRequest', {
        requestId,
        responseCode: 200,
        responseHeaders: [{ name: 'content-type', value: 'text/html; charset=utf-8' }],
        body: Buffer.from(HANDED_OVER).toString('base64'),
      });
      this.#options.onLink(location);
    });
    // A new target waits before it runs. The binding and the script are posted first, so that they
    // are in place before the page's own code; the release at the end is for targets of other
    // types too, which would otherwise stay stopped.
    browser.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      const session = pipe.session(sessionId);
      if (targetInfo.type === 'page') {
        this.#pages.set(sessionId, session);
        session.on('Runtime.bindingCalled', ({ name, payload }) => {
          if (name === LINK_BINDING) this.#options.onLink(payload);
        });
        // The script and the binding share a named world apart from the page's own scripts, so the
        // two names must match.
        const world = { worldName: LINK_BINDING };
        session.post('Page.enable');
        session.post('Runtime.enable');
        session.post('Runtime.addBinding', { name: LINK_BINDING, executionContextName: LINK_BINDING });
        session.post('Page.addScriptToEvaluateOnNewDocument', { source: LINK_CATCHER, ...world });
      }
      session.post('Runtime.runIfWaitingForDebugger');
    });
    browser.on('Target.detachedFromTarget', ({ sessionId }) => {
      pipe.forget(sessionId);
      // Targets that are not pages were not stored, so their end does not close the browser.
      if (this.#pages.delete(sessionId) && this.#pages.size === 0) browser.post('Browser.close');
    });
    // The address of a redirect is known only at the response stage; images, scripts and other
    // resources are not paused.
    browser.post('Fetch.enable', {
      patterns: [{ urlPattern: '*', resourceType: 'Document', requestStage: 'Response' }],
    });
    browser.post('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true });
  }
}
