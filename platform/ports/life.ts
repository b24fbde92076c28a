// Life of the application. Start, quit, the single instance and links.
import type { Cancellable, Remove } from './common.ts';
import type { AppWindow } from './windows.ts';

export interface OpenedLink extends Cancellable {
  readonly address: string;
}

export interface GoneChild {
  readonly type: string;
  readonly reason: string;
  readonly exitCode: number;
  readonly name: string | null;
  readonly serviceName: string | null;
  /** The end of its standard error, where that was kept. Not redacted. */
  readonly errorOutput?: string;
}

export interface LifePort {
  /** Never settles within the synchronous run that created the platform. */
  ready(): Promise<void>;
  /** Only before `ready` settles. */
  useDataFolder(folder: string): void;
  /** Only before `ready` settles. Also names the secret store, so that build flavours cannot read each other's secrets. */
  useName(name: string): void;
  /** Only before `ready` settles. */
  sandboxAllRenderers(): void;
  identify(identity: { applicationId: string; productName: string; version: string }): void;
  setDockMode(mode: 'accessory' | 'regular'): void;
  openedAtLogin(): boolean;
  bringForward(): void;
  /** Asks the listeners, closes the windows and ends with code 0 unless one of them cancels. */
  quit(): void;
  /** Ends at once without events; the layer still ends its own processes and gives the lock back. */
  exit(code: number): never;
  /** Starts a fresh instance after this one has gone. */
  relaunch(): void;
  /** Every listener receives the request, also after one has cancelled it. */
  onQuitRequested(listener: (request: Cancellable) => void): Remove;
  /** Links that arrive before the first listener are held for it. */
  onOpenLink(listener: (link: OpenedLink) => void): Remove;
  onActivated(listener: () => void): Remove;
  onWindowFocused(listener: (window: AppWindow) => void): Remove;
  onChildGone(listener: (child: GoneChild) => void): Remove;
}

export interface InstancePort {
  /**
   * One holder per data folder. When it is held already, this process's arguments go to the holder; one that is ending is
   * waited for instead.
   */
  take(): { readonly acquired: boolean };
  onSecondStart(listener: (commandLine: readonly string[]) => void): Remove;
  /** From now on nobody's arguments arrive here. */
  beginEnding(): void;
  release(): void;
}

export interface LinksPort {
  claimScheme(
    scheme: string,
    start?: { readonly executable: string; readonly arguments: readonly string[] },
  ): boolean;
}
