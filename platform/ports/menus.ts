// Menu bar, tray and login item.
import type { Remove } from './common.ts';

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
