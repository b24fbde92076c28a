// Windows, their pages and sessions, and the messages between them and the main process.
import type { Bounds, Cancellable, Remove } from './common.ts';

export interface PageSettings {
  readonly session: WebSession;
  /** The bridge script, bundled as one classic script; it runs before any script of the page, in the main frame only. */
  readonly bridgeScript: string;
  /** Read by the bridge as `bridge.arguments`. */
  readonly bridgeArguments: readonly string[];
  readonly developerTools: boolean;
}

export interface WindowOptions {
  readonly title: string;
  readonly width: number;
  readonly height: number;
  readonly x?: number;
  readonly y?: number;
  readonly minimumWidth?: number;
  readonly minimumHeight?: number;
  /** True when width and height mean the page, not the frame. */
  readonly contentSize?: boolean;
  /**
   * A card beside whatever the member is doing: it lies wholly on the first screen and does not count as a window by which
   * the application can be found. The browser can neither keep it on top nor leave out its frame.
   */
  readonly floating?: boolean;
  readonly backgroundColour: string;
  readonly hideMenuBar?: boolean;
  readonly chrome?: 'inset' | 'overlay';
  readonly captionOverlay?: CaptionOverlay;
  readonly page: PageSettings;
}

export interface CaptionOverlay {
  readonly colour: string;
  readonly symbolColour: string;
  readonly height: number;
}

export type WindowChange = 'show' | 'hide';

export interface AppWindow {
  readonly page: Page;
  readonly visible: boolean;
  readonly minimized: boolean;
  readonly maximized: boolean;
  readonly destroyed: boolean;
  /** Showing again never reloads the page. */
  show(): void;
  hide(): void;
  focus(): void;
  restore(): void;
  maximize(): void;
  /** Closes without a close request and without the page's unload handlers. */
  destroy(): void;
  /** The outer bounds of the normal state, also while maximized or minimized. */
  restoredBounds(): Bounds;
  setInputEnabled(on: boolean): void;
  setCaptionOverlay(overlay: CaptionOverlay): void;
  /** Once, when the first page can be painted. */
  onFirstPicture(listener: () => void): Remove;
  onCloseRequested(listener: (request: Cancellable) => void): Remove;
  /** Exactly once, also after `destroy`. */
  onClosed(listener: () => void): Remove;
  onChange(kinds: readonly WindowChange[], listener: (kind: WindowChange) => void): Remove;
}

export interface WindowsPort {
  /** Returns at once; the window stays hidden until it is shown. */
  create(options: WindowOptions): AppWindow;
  all(): readonly AppWindow[];
}

export interface Frame {
  /** The address of the document that this frame object stands for, never of a later one. */
  readonly address: string;
  readonly main: boolean;
}

export interface PageEvents {
  'load-started': undefined;
  'load-finished': undefined;
  'load-failed': { readonly mainFrame: boolean; readonly errorCode: number };
  'navigation-started': {
    readonly address: string;
    readonly mainFrame: boolean;
    readonly sameDocument: boolean;
  };
  unresponsive: undefined;
  responsive: undefined;
  'renderer-gone': { readonly reason: string; readonly exitCode: number };
  'bridge-failed': { readonly message: string };
  destroyed: undefined;
}

/** Each is asked before anything happens; true allows. A throwing guard refuses. */
export interface PageGuards {
  openWindow(address: string): boolean;
  navigate(address: string): boolean;
  /** Asked about every frame, the main one included. */
  navigateFrame(address: string): boolean;
  embed(address: string): boolean;
}

export interface Page {
  readonly id: number;
  readonly address: string;
  readonly mainFrame: Frame;
  readonly destroyed: boolean;
  /** Settles when the document has loaded, rejects on failure. The same address again is a real reload. */
  load(address: string): Promise<void>;
  /** Reaches the bridge in order; to a page that is gone it is dropped. */
  push(channel: string, value: unknown): void;
  evaluate(script: string, options?: { readonly userGesture?: boolean }): Promise<unknown>;
  rendererProcessId(): Promise<number | null>;
  /** Ends the page's process, also one that hangs, and settles when it has gone. The window can then load a page again. */
  endProcess(): Promise<void>;
  /** Loads that the main process starts are not asked. After removal new windows stay refused. */
  guard(guards: PageGuards): Remove;
  on<Name extends keyof PageEvents>(event: Name, listener: (detail: PageEvents[Name]) => void): Remove;
}

// Sessions

export interface SchemeTraits {
  readonly scheme: string;
  readonly standard?: boolean;
  readonly secure?: boolean;
  readonly supportsFetch?: boolean;
  readonly corsEnabled?: boolean;
  readonly stream?: boolean;
  readonly codeCache?: boolean;
}

export interface PermissionQuestion {
  readonly permission: string;
  readonly mediaTypes: readonly string[];
  readonly mainFrame: boolean;
  readonly requestingAddress: string;
  readonly page: Page | null;
}

interface DisplayMediaRequest {
  readonly frame: Frame | null;
  readonly userGesture: boolean;
  readonly audioRequested: boolean;
}

export interface SessionDecisions {
  /** Synchronous. */
  check(question: PermissionQuestion): boolean;
  request(question: PermissionQuestion): boolean | Promise<boolean>;
  device(question: PermissionQuestion): boolean;
  /** Null gives the page no source. */
  displayMedia(request: DisplayMediaRequest): { readonly video: Frame; readonly audio: 'system' } | null;
}

export interface RefusableDownload {
  readonly address: string;
  refuse(): void;
}

export interface WebSession {
  readonly name: string;
  /** One handler per scheme; after removal the scheme is unserved. A failing handler is a network failure for the page. */
  serve(scheme: string, handler: (request: Request) => Promise<Response>): Remove;
  decide(decisions: SessionDecisions | null): void;
  /** Without a listener nothing may be written to disk. */
  onDownload(listener: (download: RefusableDownload, page: Page | null) => void): Remove;
}

export interface SessionsPort {
  /** Once, before the platform is ready. */
  declareSchemes(list: readonly SchemeTraits[]): void;
  /** The same name always gives the same session; names share no cookies, storage, permissions or connections. */
  named(name: string, options: { readonly kept: boolean; readonly httpCache?: boolean }): WebSession;
}

// Messages between the bridge scripts and the main process

export interface Sender {
  readonly page: Page;
  /** The very object `page.mainFrame` while that document lives; null when the frame has gone. */
  readonly frame: Frame | null;
}

export interface ChannelsPort {
  /** One handler per name; a second registration throws. A thrown error fails the page's call with its message only. */
  answer(name: string, handler: (sender: Sender, ...values: unknown[]) => unknown): Remove;
  hear(name: string, listener: (sender: Sender, ...values: unknown[]) => void): Remove;
}
