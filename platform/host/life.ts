import { spawn } from 'node:child_process';
import process from 'node:process';
import { ListenerSet } from '../../main/contracts/values/listeners.ts';
import type { AppWindow, Cancellable, GoneChild, LifePort, OpenedLink, Remove } from '../ports.ts';

/** Set for a fresh instance, which waits for the lock of the one that started it. */
export const RELAUNCHED = 'OSTREL_RELAUNCHED';
/** What an instance tells the program that started it and will start the next one. */
export const RELAUNCH_MESSAGE = 'relaunch';

const QUIT_PATIENCE_MS = 10_000;

/** What occupies one of the threads that Node.js waits for before it ends: calls for files and for names of hosts. */
const THREAD_CALLS = new Set(['FSReqCallback', 'FSReqPromise', 'GetAddrInfoReqWrap']);
const LAST_CALLS_MS = 2_000;

/** A call to a drive that hangs would keep the process for ever. Only another process can still end it then. */
function killIfHanging(): void {
  if (!process.getActiveResourcesInfo().some((kind) => THREAD_CALLS.has(kind))) return;
  const kill = `setTimeout(() => process.ppid === ${process.pid} && process.kill(${process.pid}, 'SIGKILL'), ${LAST_CALLS_MS})`;
  spawn(process.execPath, ['--eval', kill], { detached: true, stdio: 'ignore' }).unref();
}

/**
 * The life of the application. The runtime sees it as the life port; the rest of the layer adds what must happen before
 * the application is ready, when it quits and when the process ends, and tells it what its windows and children do.
 */
export class Life implements LifePort {
  readonly #quitRequested = new ListenerSet<Cancellable>();
  readonly #linkOpened = new ListenerSet<OpenedLink>();
  readonly #activated = new ListenerSet<void>();
  readonly #windowFocused = new ListenerSet<AppWindow>();
  readonly #childGone = new ListenerSet<GoneChild>();
  readonly #startTasks: (() => Promise<void>)[] = [];
  readonly #quitTasks: (() => Promise<unknown>)[] = [];
  readonly #heldLinks: string[] = [];
  #ready: Promise<void> | null = null;
  #quitting = false;
  #dataFolder: string | null = null;

  name = 'Ostrel';
  identity: { applicationId: string; productName: string; version: string } | null = null;
  dockMode: 'accessory' | 'regular' = 'regular';
  renderersSandboxed = false;

  /** The folder of this run; the layer's own files lie below it. */
  get dataFolder(): string {
    if (this.#dataFolder === null) throw new Error('The data folder is not set yet.');
    return this.#dataFolder;
  }

  ready(): Promise<void> {
    this.#ready ??= (async () => {
      await new Promise((resolve) => setImmediate(resolve));
      await Promise.all(this.#startTasks.map((task) => task()));
    })();
    return this.#ready;
  }

  useDataFolder(folder: string): void {
    this.#dataFolder = folder;
  }

  useName(name: string): void {
    this.name = name;
  }

  sandboxAllRenderers(): void {
    this.renderersSandboxed = true;
  }

  identify(identity: { applicationId: string; productName: string; version: string }): void {
    this.identity = identity;
  }

  setDockMode(mode: 'accessory' | 'regular'): void {
    this.dockMode = mode;
  }

  openedAtLogin(): boolean {
    return false;
  }

  /** Windows come forward one by one here; there is no application as a whole to raise. */
  bringForward(): void {}

  quit(): void {
    if (this.#quitting) return;
    this.#quitting = true;
    let cancelled = false;
    this.#quitRequested.notify({ cancel: () => void (cancelled = true) });
    if (cancelled) {
      this.#quitting = false;
      return;
    }
    // A browser that hangs must not keep the process.
    setTimeout(() => this.exit(0), QUIT_PATIENCE_MS);
    void Promise.allSettled(this.#quitTasks.map((task) => task())).then(() => this.exit(0));
  }

  exit(code: number): never {
    process.once('exit', killIfHanging);
    process.exit(code);
  }

  relaunch(): void {
    if (process.connected) {
      process.send?.(RELAUNCH_MESSAGE);
      return;
    }
    const args = [...process.execArgv, ...process.argv.slice(1)];
    process.once('exit', () => {
      const env = { ...process.env, [RELAUNCHED]: '1' };
      spawn(process.execPath, args, { detached: true, stdio: 'ignore', env }).unref();
    });
  }

  onQuitRequested(listener: (request: Cancellable) => void): Remove {
    return this.#quitRequested.add(listener);
  }

  onOpenLink(listener: (link: OpenedLink) => void): Remove {
    const remove = this.#linkOpened.add(listener);
    for (const address of this.#heldLinks.splice(0)) this.openLink(address);
    return remove;
  }

  onActivated(listener: () => void): Remove {
    return this.#activated.add(listener);
  }

  onWindowFocused(listener: (window: AppWindow) => void): Remove {
    return this.#windowFocused.add(listener);
  }

  onChildGone(listener: (child: GoneChild) => void): Remove {
    return this.#childGone.add(listener);
  }

  // For the rest of the layer

  /** `ready` waits for it; its failure is the failure of the start. */
  beforeReady(task: () => Promise<void>): void {
    this.#startTasks.push(task);
  }

  /** Runs when nobody cancelled a quit, before the process ends: windows close, a hand-over arrives. */
  beforeQuit(task: () => Promise<unknown>): void {
    this.#quitTasks.push(task);
  }

  openLink(address: string): void {
    if (this.#linkOpened.size === 0) this.#heldLinks.push(address);
    // There is no default handling to cancel here: the layer itself delivers the link.
    else this.#linkOpened.notify({ address, cancel: () => {} });
  }

  activate(): void {
    this.#activated.notify();
  }

  windowFocused(window: AppWindow): void {
    this.#windowFocused.notify(window);
  }

  childGone(child: GoneChild): void {
    this.#childGone.notify(child);
  }
}
