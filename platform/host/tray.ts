import type { TrayEntry, TrayIcon, TrayItem, TrayPort } from '../ports.ts';
import type { DevelopmentPort } from './development-port.ts';

/** A tray without a desktop behind it. The development port shows its menu and clicks its entries by their labels. */
class ScriptedTrayItem implements TrayItem {
  alive = true;
  icon: TrayIcon;
  entries: readonly TrayEntry[] = [];
  tooltip = '';
  title = '';
  announcement: { readonly title: string; readonly text: string } | null = null;

  constructor(icon: TrayIcon) {
    this.icon = icon;
  }

  setIcon(icon: TrayIcon): void {
    this.icon = icon;
  }

  setMenu(entries: readonly TrayEntry[]): void {
    this.entries = entries;
  }

  setTooltip(text: string): void {
    this.tooltip = text;
  }

  setTitle(text: string): void {
    this.title = text;
  }

  announce(notice: { readonly title: string; readonly text: string }): void {
    this.announcement = notice;
  }

  openMenuOnClick(): void {}

  destroy(): void {
    this.alive = false;
    this.entries = [];
  }

  click(label: string): void {
    const entry = this.entries.find((one) => one.kind !== 'separator' && one.label === label);
    if (entry === undefined || entry.kind === 'separator' || !entry.enabled) {
      throw new Error(`The tray has no entry "${label}" to click.`);
    }
    if (entry.kind === 'checkbox') entry.click(!entry.checked);
    else entry.click?.();
  }
}

export function createTray(development: DevelopmentPort): TrayPort {
  let current: ScriptedTrayItem | null = null;
  development.add('tray', ({ click }) => {
    if (current === null || !current.alive) throw new Error('There is no tray.');
    if (typeof click === 'string') current.click(click);
    const { tooltip, title, entries, announcement } = current;
    return { tooltip, title, entries, announcement };
  });
  return {
    create(icon) {
      current = new ScriptedTrayItem(icon);
      return current;
    },
  };
}
