// The member's computer: screens, dialogs, power, permissions, secrets and system actions.
import type { Bounds, Remove } from './common.ts';
import type { AppWindow } from './windows.ts';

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
  /** Rejects on a wrong key and on cut or altered bytes; never returns a wrong text. */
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
