// Untrusted pages (web sites, previews) run in a windowless browser of their own and are drawn over an application window.
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js';
import type { Bounds, Remove } from './common.ts';
import type { AppWindow } from './windows.ts';

export interface PartitionsPort {
  /** Returns at once; the browser starts with the first view. */
  open(options: PartitionOptions): Partition;
}

export type RequestType =
  | 'main-frame'
  | 'sub-frame'
  | 'stylesheet'
  | 'script'
  | 'image'
  | 'font'
  | 'media'
  | 'other';

export interface PageRequest {
  /** Without its fragment. */
  readonly address: string;
  readonly method: string;
  readonly type: RequestType;
}

export interface Endpoint {
  readonly host: string;
  readonly port: number;
}

/** An endpoint that is reached through an HTTP proxy may be a name: the proxy looks it up. */
export interface Route extends Endpoint {
  readonly proxy?: string;
}

export interface PartitionOptions {
  /** Where cookies, storage and cache are kept between runs. Without it they live in memory until `close`. */
  readonly folder?: string;
  /** A private folder for downloads in progress. Without it every download is refused. */
  readonly downloadFolder?: string;
  /**
   * Asked before every request, also of workers and for each redirect; a throwing filter refuses. It does not see
   * "data:" and "blob:" addresses, WebSockets (see `connect`) or the files of the built-in PDF viewer.
   */
  readonly allowRequest: (request: PageRequest) => boolean;
  /** Answers an allowed request in this process; null leaves it to the network. The body is buffered whole. */
  readonly answer?: (request: Request, type: RequestType) => Promise<Response> | null;
  /** Rewrites the headers of a request that goes to the network. */
  readonly rewriteHeaders?: (address: string, headers: Headers) => void;
  /**
   * Asked for every TCP connection of a page, WebSockets included. Returns the IP endpoints to try in order; none refuses.
   * Without it the partition has no network at all.
   */
  readonly connect?: (target: Endpoint) => Promise<readonly Route[]>;
}

/** Cookies, storage and connections that its views share with nobody else. Every permission is denied. */
export interface Partition {
  /** The view starts hidden, 1100 by 760, and keeps running at full speed while hidden. */
  createView(rules?: ViewRules): PageView;
  /** A GET with the partition's cookies, logins and filter. Redirects are returned, not followed. */
  fetch(address: string, signal: AbortSignal): Promise<Response>;
  /** Closes every view. With `erase` a kept partition loses all it has stored. Never rejects without `erase`. */
  close(options?: { readonly erase?: boolean }): Promise<void>;
}

export interface LoginChallenge {
  readonly address: string;
  readonly realm: string;
  readonly scheme: string;
  readonly proxy: boolean;
  /** The request loads a page or a frame. */
  readonly navigation: boolean;
  /** False when the credentials given for this request were just refused. */
  readonly firstAttempt: boolean;
}

export interface Credentials {
  readonly username: string;
  readonly password: string;
}

/** Whatever has no rule is refused. */
export interface ViewRules {
  /** Asked for navigations that the page starts and for redirects, not for `load`. */
  readonly navigate?: (address: string, mainFrame: boolean) => boolean;
  /** A new window is closed unless `adopt` is called before this returns. */
  readonly popup?: (address: string, adopt: (rules: ViewRules) => PageView) => void;
  readonly login?: (challenge: LoginChallenge) => Credentials | null;
  /** True takes charge of the download, which is then held. */
  readonly download?: (download: HeldDownload) => boolean;
  /** True withholds the member's Escape from the page and returns the focus to the window. */
  readonly escape?: () => boolean;
}

export interface HeldDownload {
  readonly filename: string;
  /** The member clicked or typed in the view just before. */
  readonly userGesture: boolean;
  readonly receivedBytes: number;
  /** 0 when unknown. */
  readonly totalBytes: number;
  /** The path of the complete file. A small one may be complete while still held. Rejects when interrupted. */
  readonly finished: Promise<string>;
  hold(): void;
  resume(): void;
  /** Cancels the transfer if it still runs, and deletes the file. Must be called in every case. */
  discard(): Promise<void>;
  onProgress(listener: () => void): Remove;
}

export interface PageDialog {
  readonly type: 'alert' | 'confirm' | 'prompt';
  readonly message: string;
  readonly accepted: boolean;
}

export interface ViewEvents {
  /** The address, the title, `loading`, `fault` or `canGo` changed. */
  changed: undefined;
  /** The main frame sets out for another document. */
  'navigation-started': undefined;
  'load-stopped': undefined;
  /** The member typed or picked something in the page. */
  edited: undefined;
  /** The page has shown a box, which the member answered, or nobody while the view was hidden. */
  'dialog-answered': PageDialog;
  /** A frame with a process of its own has loaded, such as the PDF viewer. */
  'frame-loaded': { readonly address: string };
  unresponsive: undefined;
  responsive: undefined;
  /** The view stays; `load` or `reload` brings it back. */
  'renderer-gone': undefined;
  /** Exactly once, also after `close`. `browserEnded` says that the whole browser went with the page open. */
  destroyed: { readonly browserEnded: boolean };
}

export interface Glow {
  /** "#" and six hexadecimal digits. */
  readonly color: string;
  /** In the view's pixels. A higher sequence is a new interaction. */
  readonly point: { readonly x: number; readonly y: number; readonly sequence: number } | null;
}

export interface Size {
  readonly width: number;
  readonly height: number;
}

export interface CaptureOptions {
  readonly format: 'png' | 'jpeg';
  readonly quality?: number;
  /** From the top left corner, in the view's pixels; by default all of the view. */
  readonly region?: Size;
  /** A wider picture is scaled down. */
  readonly maxWidth?: number;
}

export interface PageView {
  readonly address: string;
  readonly title: string;
  readonly loading: boolean;
  /** Why there is no page at the address. It lasts until the next document arrives. */
  readonly fault: 'unreachable' | 'crashed' | null;
  /** Whether `go` has a step to take. */
  readonly canGo: { readonly back: boolean; readonly forward: boolean };
  readonly destroyed: boolean;
  /** In CSS pixels of the window that shows it. */
  readonly size: Size;
  readonly zoom: number;
  /** Resolves when loading has stopped. A network failure rejects with `code` ("ERR_…") and `errno`. */
  load(address: string): Promise<void>;
  reload(): Promise<void>;
  /** One step through the history, if there is one. */
  go(direction: 'back' | 'forward'): Promise<void>;
  stop(): void;
  /** Downloads an address as a link with the "download" attribute would. */
  download(address: string): Promise<void>;
  /**
   * Awaits a promise; rejects when the page crashes or closes. `isolated` runs it in a world that the page's scripts
   * cannot see and that lasts as long as the document; `frame` names a frame that "frame-loaded" has announced.
   */
  evaluate(
    script: string,
    where?: { readonly isolated?: boolean; readonly frame?: string },
  ): Promise<unknown>;
  /** Works while hidden. */
  capture(options: CaptureOptions): Promise<Uint8Array>;
  /** Resolves once the page has been laid out anew. */
  resize(size: Size): Promise<void>;
  setZoom(zoom: number): Promise<void>;
  /** Resizes the view and draws it over the window's page, below dialogs and popovers, until that page is left. */
  show(window: AppWindow, bounds: Bounds, bottomRadius?: number): void;
  hide(): void;
  /** Gives a shown view the keyboard. */
  focus(): void;
  /** Draws a glowing frame and a cursor over a shown view. Resolves when the cursor has arrived; never rejects. */
  setGlow(glow: Glow | null): Promise<void>;
  /** A protocol session of the caller's own: detaching it leaves the layer's hooks in place. */
  attachDebugger(): Promise<DebugSession>;
  /** Without the page's unload handlers. */
  close(): void;
  on<Name extends keyof ViewEvents>(event: Name, listener: (detail: ViewEvents[Name]) => void): Remove;
}

type Commands = ProtocolMapping.Commands;
type Events = ProtocolMapping.Events;

export interface DebugSession {
  readonly mainFrameId: string;
  send<Name extends keyof Commands>(
    command: Name,
    ...parameters: Commands[Name]['paramsType']
  ): Promise<Commands[Name]['returnType']>;
  on<Name extends keyof Events>(
    event: Name,
    listener: (detail: Events[Name] extends [infer Only] ? Only : undefined) => void,
  ): Remove;
  /** The session of a frame that has a process of its own, as those of other sites do. It ends with this one. */
  frame(frameId: string): Promise<DebugSession>;
  /** Rejects every command that still waits. */
  detach(): void;
}
