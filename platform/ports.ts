// What the desktop layer offers the runtime. Services are handed single ports of this as options and never make one.
// Every `on…` answers a function that removes exactly that listener and is harmless to call twice.
import type { UpdateRelease } from '../main/contracts/desktop/update-feed.ts';
import type { PartitionsPort } from './embedded/ports.ts';

export type * from './embedded/ports.ts';

export type Remove = () => void;

export interface Bounds {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

export interface Platform {
  readonly host: HostPort;
  readonly life: LifePort;
  readonly instance: InstancePort;
  readonly links: LinksPort;
  readonly places: Places;
  readonly windows: WindowsPort;
  readonly sessions: SessionsPort;
  readonly partitions: PartitionsPort;
  readonly channels: ChannelsPort;
  readonly screens: ScreensPort;
  readonly dialogs: DialogsPort;
  readonly notices: NoticesPort;
  readonly power: PowerPort;
  readonly permissions: PermissionsPort;
  readonly metrics: MetricsPort;
  readonly crashes: CrashesPort;
  readonly secrets: SecretsPort;
  readonly actions: ActionsPort;
  readonly menu: MenuPort;
  readonly tray: TrayPort;
  readonly theme: ThemePort;
  readonly loginItem: LoginItemPort;
  readonly updates: UpdatesPort;
}

// The system that the runtime believes it runs on: one claim, made here and read nowhere else.

export type HostSystem = 'darwin' | 'win32';
export type HostArchitecture = 'arm64' | 'x64';

export interface HostPort {
  readonly system: HostSystem;
  readonly architecture: HostArchitecture;
  /** What native programs must be built for: the real system, also where another is claimed. */
  readonly native: { readonly system: string; readonly architecture: string };
  /** The system's product version; missing parts count as 0. */
  readonly version: string;
  readonly release: string;
  readonly applicationVersion: string;
  readonly shellVersion: string;
  readonly scriptRuntimeVersion: string;
  /** Fixed by the build output, never by an environment variable. */
  readonly packaged: boolean;
  /** Preferred languages in order, read afresh at each call. */
  languages(): readonly string[];
}

export interface Places {
  readonly applicationData: string;
  readonly home: string;
  readonly downloads: string;
  readonly temporary: string;
  readonly executable: string;
  readonly application: string;
  readonly resources: string;
}

// Life of the application. Calls marked * count only before `ready` settles.

export interface Cancellable {
  cancel(): void;
}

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
  /** * */
  useDataFolder(folder: string): void;
  /** * Also names the secret store, so that build flavours cannot read each other's secrets. */
  useName(name: string): void;
  /** * */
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
  /** Every listener hears the request, also after one has cancelled it. */
  onQuitRequested(listener: (request: Cancellable) => void): Remove;
  /** Links that arrive before the first listener are held for it. */
  onOpenLink(listener: (link: OpenedLink) => void): Remove;
  onActivated(listener: () => void): Remove;
  onWindowFocused(listener: (window: AppWindow) => void): Remove;
  onChildGone(listener: (child: GoneChild) => void): Remove;
}

export interface InstancePort {
  /** One holder per data folder. When it is held already, this process's arguments go to the holder. */
  take(): { readonly acquired: boolean };
  onSecondStart(listener: (commandLine: readonly string[]) => void): Remove;
  release(): void;
}

export interface LinksPort {
  claimScheme(
    scheme: string,
    start?: { readonly executable: string; readonly arguments: readonly string[] },
  ): boolean;
}

// Windows and pages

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
  /** Answers at once; the window stays hidden until it is shown. */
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
  /** Answers at once. */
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

// The member's computer

export interface ScreensPort {
  /** All screens, in device-independent pixels. */
  workAreas(): readonly Bounds[];
}

export interface Question {
  readonly type: 'question' | 'warning';
  readonly title: string;
  readonly message: string;
  readonly detail: string;
  readonly buttons: readonly string[];
  readonly defaultButton: number;
  /** The answer that Escape and closing give. */
  readonly cancelButton: number;
  readonly owner?: AppWindow;
}

interface FileDialogOptions<Property> {
  readonly title?: string;
  readonly buttonLabel?: string;
  readonly message?: string;
  /** A name alone is suggested in the folder that the system chooses. */
  readonly defaultPath?: string;
  /** Extensions without their dot; "*" admits every file. */
  readonly filters?: readonly { readonly name: string; readonly extensions: readonly string[] }[];
  readonly properties: readonly (Property | 'createDirectory' | 'dontAddToRecent')[];
}

export type OpenDialogOptions = FileDialogOptions<'openFile' | 'openDirectory' | 'multiSelections'> & {
  /** Where one dialog cannot offer both files and folders, the member first chooses between this and the filter's name. */
  readonly directoryLabel?: string;
};
export type SaveDialogOptions = FileDialogOptions<'showOverwriteConfirmation'>;

export interface OpenDialogResult {
  readonly canceled: boolean;
  readonly filePaths: readonly string[];
}

export interface SaveDialogResult {
  readonly canceled: boolean;
  /** Empty when canceled. */
  readonly filePath: string;
}

export interface DialogsPort {
  ask(question: Question): Promise<number>;
  /** The system's own dialogs. The signal closes one that is still open, and the call rejects. */
  open(owner: AppWindow, options: OpenDialogOptions, signal: AbortSignal): Promise<OpenDialogResult>;
  save(owner: AppWindow, options: SaveDialogOptions, signal: AbortSignal): Promise<SaveDialogResult>;
}

export interface NoticesPort {
  /** Never throws, and nothing waits for it. */
  show(notice: { readonly title: string; readonly body: string }): void;
}

export type PowerEvent = 'suspend' | 'resume' | 'unlock-screen';

export interface PowerPort {
  on(event: PowerEvent, listener: () => void): Remove;
  /** Whole seconds since the member's last input. */
  idleSeconds(): number;
  /** Keeps the computer awake, but not its display, until the release. */
  preventSleep(): Remove;
}

export interface PermissionsPort {
  /** The system's own words: "not-determined", "granted", "denied", "restricted". May throw. */
  microphone(): string;
  screen(): string;
  accessibilityTrusted(prompt: boolean): boolean;
  askMicrophone(): Promise<boolean>;
  askScreen(): Promise<void>;
}

export interface ProcessMetric {
  readonly kind: 'main' | 'renderer' | 'gpu' | 'other';
  readonly pid: number;
  readonly createdAt: number;
  readonly workingSetKiB: number;
  readonly cpuPercent: number;
}

export interface MetricsPort {
  /** May throw. Processor use counts since the previous call. */
  processes(): readonly ProcessMetric[];
}

export interface CrashesPort {
  /** Dumps stay on this computer. False is a normal outcome. */
  start(options: { readonly folder: string; readonly fields: Readonly<Record<string, string>> }): boolean;
}

export interface SecretsPort {
  available(): Promise<boolean>;
  encrypt(text: string): Promise<Uint8Array>;
  /** Rejects on a wrong key and on cut or altered bytes; never answers a wrong text. */
  decrypt(bytes: Uint8Array): Promise<string>;
}

export interface ActionsPort {
  /** Opens the address with the system; rejects when nothing can open it. */
  openAddress(address: string): Promise<void>;
  /** Returns an error text, empty on success. */
  openFile(path: string): Promise<string>;
  /** Shows the entry in the system's file manager; rejects when there is none. */
  revealFile(path: string): Promise<void>;
  /** Rejects, and leaves the entry where it is, when it cannot go to a Trash. It is never deleted instead. */
  trashFile(path: string): Promise<void>;
  /** Rejects when the clipboard did not take the text. */
  copyText(text: string): Promise<void>;
}

// Menu bar, tray and login

/** Standard actions of the system, with its own labels and shortcuts. */
export type MenuAction =
  | 'about'
  | 'services'
  | 'hide'
  | 'hide-others'
  | 'show-all'
  | 'quit'
  | 'close-window'
  | 'undo'
  | 'redo'
  | 'cut'
  | 'copy'
  | 'paste'
  | 'select-all'
  | 'reload'
  | 'developer-tools'
  | 'actual-size'
  | 'zoom-in'
  | 'zoom-out'
  | 'full-screen'
  | 'minimize'
  | 'zoom-window'
  | 'bring-all-to-front'
  | 'separator';

export interface Menu {
  readonly label: string;
  readonly actions: readonly MenuAction[];
}

export interface MenuPort {
  install(menus: readonly Menu[]): void;
}

export interface TrayIcon {
  readonly file: string;
  readonly doubleResolutionFile?: string;
  /** The system tints the icon for a light or a dark menu bar. */
  readonly tinted?: boolean;
}

export type TrayEntry =
  | { readonly kind: 'separator' }
  | { readonly kind: 'item'; readonly label: string; readonly enabled: boolean; readonly click?: () => void }
  | {
      readonly kind: 'checkbox';
      readonly label: string;
      readonly enabled: boolean;
      readonly checked: boolean;
      readonly click: (checked: boolean) => void;
    };

export interface TrayItem {
  readonly alive: boolean;
  setIcon(icon: TrayIcon): void;
  /** Replaces the whole menu, also while it is open. */
  setMenu(entries: readonly TrayEntry[]): void;
  setTooltip(text: string): void;
  /** The text beside the icon in the menu bar, with digits of equal width. */
  setTitle(text: string): void;
  /** A silent balloon that respects quiet hours. */
  announce(notice: { readonly title: string; readonly text: string }): void;
  openMenuOnClick(): void;
  destroy(): void;
}

export interface TrayPort {
  /** May throw. */
  create(icon: TrayIcon): TrayItem;
}

export interface ThemePort {
  trayIsDark(): boolean;
  onChanged(listener: () => void): Remove;
}

export interface LoginEntry {
  readonly name: string;
  readonly program: string;
  readonly arguments: readonly string[];
}

export interface LoginItemPort {
  /** The status is the system's own word, "requires-approval" among them. */
  read(entry?: LoginEntry): { readonly openAtLogin: boolean; readonly status: string };
  /** What was written reads back. */
  write(openAtLogin: boolean, entry?: LoginEntry): void;
}

// Updates. The layer never downloads or installs by itself.

export interface FeedSettings {
  readonly url: string;
  /** Asked before a download counts as done; a text refuses it. */
  readonly verifySignature?: (file: string) => Promise<string | null>;
}

export interface UpdateFeed {
  readonly cacheFolder: string;
  check(signal: AbortSignal): Promise<{ readonly release: UpdateRelease; readonly isNewer: boolean }>;
  /** Goes on where an earlier transfer ended. Returns the package's path once its digest and signature are good. */
  download(
    release: UpdateRelease,
    signal: AbortSignal,
    onProgress: (percent: number) => void,
  ): Promise<string>;
  /** Windows only. */
  quitAndInstall(installer: string, switches: readonly string[]): Promise<void>;
}

export interface UpdatesPort {
  openFeed(settings: FeedSettings): UpdateFeed;
}
