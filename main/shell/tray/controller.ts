/*
 * Keeps one tray item in step with four inputs: the runtime's status, the updater, a recording and
 * the login item. Each input is stored first, then texts and menu are built anew from all stored
 * state, so a change in one does not lose what another shows. Setters called before start only
 * store, as there is no item to draw on yet, and start presents what they left. Failures of
 * recording, update and login item work become diagnostic codes instead of errors for the caller.
 */
import { isDeepStrictEqual } from 'node:util';
import type { ThemePort, TrayItem, TrayPort } from '../../../platform/ports.ts';
import { createRuntimeTrayIcon, type TrayIconOptions } from './icon.ts';
import { UNAVAILABLE_LOGIN_ITEM, type LoginItemState } from './login-item.ts';
import { createRuntimeTrayMenuTemplate, statusLabel, type RecordingAction, type TrayStatus } from './menu.ts';
import {
  createRuntimeTrayRecordingPresentation,
  type TrayRecordingPresentation,
  type TrayRecordingState,
  type TrayRecordingText,
} from './recording.ts';
import {
  createRuntimeTrayUpdatePresentation,
  type PresentedUpdate,
  type TrayUpdatePresentation,
} from './updates.ts';

/**
 * One method for each recording action, under the action's own name, so that the menu's choice can
 * serve as the key.
 */
interface TrayMeetings extends Readonly<Record<RecordingAction, () => Promise<unknown>>> {
  readonly text: () => TrayRecordingText;
}

interface RuntimeTrayOptions extends TrayIconOptions {
  readonly tray: TrayPort;
  readonly theme: ThemePort;
  readonly updatesAvailable: boolean;
  readonly checkForUpdates: () => Promise<unknown>;
  readonly openWebApp: () => Promise<unknown>;
  readonly openDiagnostics: () => Promise<unknown>;
  readonly requestQuit: () => void;
  readonly loginItem: {
    initialize(): Promise<LoginItemState>;
    setEnabled(enabled: boolean): LoginItemState;
  };
  /** Without them recordings do not show. */
  readonly meetings?: TrayMeetings;
  readonly diagnostics: { record(code: string): void };
}

/** The runtime lives in the tray: it stays there while its window is closed, and says there how it is. */
export class RuntimeTrayController {
  readonly #options: RuntimeTrayOptions;
  #item: TrayItem | null = null;
  #status: TrayStatus = 'starting';
  #updater: PresentedUpdate | null = null;
  #recording: TrayRecordingPresentation | null = null;
  #loginItem: LoginItemState = UNAVAILABLE_LOGIN_ITEM;
  #stopFollowingTheme: () => void = () => undefined;

  constructor(options: RuntimeTrayOptions) {
    this.#options = options;
  }

  /**
   * False before start, after dispose and when the item is no longer alive; in each case start may
   * create another.
   */
  get active(): boolean {
    return this.#item?.alive === true;
  }

  async start(): Promise<void> {
    if (this.active) return;
    const { loginItem, platform, theme, tray } = this.#options;
    const item = tray.create(this.#icon());
    this.#item = item;
    if (platform === 'win32') {
      // Only Windows has separate icons for light and dark taskbars; elsewhere the icon does not
      // depend on the theme.
      this.#stopFollowingTheme = theme.onChanged(() => item.setIcon(this.#icon()));
      item.openMenuOnClick();
    }
    // Shown before the login item is known, so the tray does not wait for it; until the answer
    // comes its checkbox is disabled.
    this.#presentText();
    this.#presentMenu();
    await this.#run('login-item-initialization-failed', async () => {
      const state = await loginItem.initialize();
      // The tray may have been disposed of, or started again with another item, while initialize
      // ran; a late answer is then dropped.
      if (this.#item !== item || !item.alive) return;
      this.#loginItem = state;
      this.#presentMenu();
    });
  }

  setStatus(status: TrayStatus): void {
    if (status === this.#status) return;
    this.#status = status;
    this.#presentText();
    this.#presentMenu();
  }

  setUpdaterSnapshot(snapshot: PresentedUpdate): void {
    // A snapshot with the sequence already held changes nothing; any other number is taken, even a
    // lower one.
    if (snapshot.sequence === this.#updater?.sequence) return;
    // Read before the snapshot is replaced, because the old announcement is compared with the new
    // one.
    const announced = this.#update().windowsAnnouncement;
    this.#updater = snapshot;
    // Three separate attempts: a tooltip that fails does not keep the menu or the balloon from
    // following.
    this.#attempt('update-indicator-sync-failed', () => this.#presentText());
    this.#attempt('update-menu-sync-failed', () => this.#presentMenu());
    this.#attempt('update-announcement-failed', () => this.#announce(announced));
  }

  setRecordingState(state: TrayRecordingState): void {
    const { meetings } = this.#options;
    if (!meetings) return;
    this.#attempt('recording-presentation-failed', () => {
      const presentation = createRuntimeTrayRecordingPresentation(state, meetings.text());
      // States may come more often than their text changes: 61.2 and 61.9 seconds both read 01:01,
      // and with the same title and level bars nothing is redrawn.
      if (isDeepStrictEqual(presentation, this.#recording)) return;
      this.#recording = presentation;
      this.#attempt('recording-indicator-sync-failed', () => this.#presentText());
      this.#attempt('recording-menu-sync-failed', () => this.#presentMenu());
    });
  }

  dispose(): void {
    // Before the item goes, so that no theme change sets an icon on a destroyed item.
    this.#stopFollowingTheme();
    if (this.active) this.#item?.destroy();
    this.#item = null;
  }

  #icon() {
    return createRuntimeTrayIcon(this.#options, this.#options.theme.trayIsDark());
  }

  #update(): TrayUpdatePresentation {
    return createRuntimeTrayUpdatePresentation(this.#options.updatesAvailable, this.#updater);
  }

  #presentText(): void {
    const update = this.#update();
    // A recording outranks an update in tooltip and title; the menu shows both.
    const more = this.#recording?.statusLabel ?? update.toolTipStatus;
    const label = statusLabel(this.#status);
    this.#item?.setTooltip(more === null ? label : `${label} — ${more}`);
    if (this.#options.platform !== 'darwin') return;
    this.#item?.setTitle(this.#recording?.statusBarTitle ?? update.statusBarTitle);
  }

  #presentMenu(): void {
    const { checkForUpdates, meetings, openDiagnostics, openWebApp, requestQuit } = this.#options;
    const state = {
      status: this.#status,
      update: this.#update(),
      recording: this.#recording,
      loginItem: this.#loginItem,
    };
    const entries = createRuntimeTrayMenuTemplate(state, {
      // The action becomes part of the code: a pause that fails is recorded as
      // recording-pause-failed.
      controlRecording: (action) =>
        void this.#run(`recording-${action}-failed`, async () => meetings?.[action]()),
      openWebApp: () => void this.#run('web-app-open-failed', openWebApp),
      openDiagnostics: () => void this.#run('diagnostics-console-open-failed', openDiagnostics),
      setOpenAtLogin: (enabled) => this.#setOpenAtLogin(enabled),
      checkForUpdates: () => void this.#run('update-check-presentation-failed', checkForUpdates),
      quit: requestQuit,
    });
    this.#item?.setMenu(entries);
  }

  #setOpenAtLogin(enabled: boolean): void {
    // When setEnabled throws, the assignment does not happen and the earlier state stays.
    this.#attempt('login-item-update-failed', () => {
      this.#loginItem = this.#options.loginItem.setEnabled(enabled);
    });
    // Also after a failure, so that the checkbox shows what really holds.
    this.#presentMenu();
  }

  /** One balloon for each download, not one for each step of it. */
  #announce(before: TrayUpdatePresentation['windowsAnnouncement']): void {
    // Progress from 1% to 2% leaves the announcement as it was before, so no second balloon comes;
    // after a snapshot without an announcement, the next download gets its own.
    const { windowsAnnouncement } = this.#update();
    if (this.#options.platform !== 'win32' || !this.active) return;
    if (windowsAnnouncement === null || windowsAnnouncement === before) return;
    this.#item?.announce({
      title: 'Ostrel update',
      text: 'Downloading the update. Open the tray menu to see progress.',
    });
  }

  /**
   * Takes in a throw as well as a rejection, since the call itself stands inside the try. The
   * promise therefore never rejects, and callers may drop it with void.
   */
  async #run(code: string, work: () => Promise<unknown>): Promise<void> {
    try {
      await work();
    } catch {
      this.#record(code);
    }
  }

  /**
   * For work that finishes at once; the rejection of a promise would get past it.
   */
  #attempt(code: string, work: () => void): void {
    try {
      work();
    } catch {
      this.#record(code);
    }
  }

  #record(code: string): void {
    try {
      this.#options.diagnostics.record(code);
    } catch {
      // The tray goes on without its diagnostics.
    }
  }
}
