/*
 * Keeps a tray as plain state in memory. The main program writes menu, title and tooltip into the
 * item, and the panel, which receives that item through `follow`, is told to render when the menu
 * or the title changes. The development request `tray` reads the same item and may click an entry
 * first. It throws until `create` has run, and again once the tray is destroyed.
 */
import type { NoticesPort, TrayEntry, TrayIcon, TrayItem, TrayPort } from '../ports.ts';
import type { DevelopmentPort } from './development-port.ts';
import type { Panel, PanelTray } from './panel.ts';

type TrayPanel = Pick<Panel, 'follow' | 'render'>;

/** A tray without a desktop behind it. The panel and the development port show its menu and click its entries. */
class PanelTrayItem implements TrayItem, PanelTray {
  readonly #panel: TrayPanel;
  readonly #notices: NoticesPort;
  alive = true;
  icon: TrayIcon;
  entries: readonly TrayEntry[] = [];
  tooltip = '';
  title = '';
  announcement: { readonly title: string; readonly text: string } | null = null;

  constructor(icon: TrayIcon, panel: TrayPanel, notices: NoticesPort) {
    this.icon = icon;
    this.#panel = panel;
    this.#notices = notices;
  }

  setIcon(icon: TrayIcon): void {
    this.icon = icon;
  }

  setMenu(entries: readonly TrayEntry[]): void {
    this.entries = entries;
    this.#panel.render();
  }

  setTooltip(text: string): void {
    this.tooltip = text;
  }

  setTitle(text: string): void {
    this.title = text;
    this.#panel.render();
  }

  announce(notice: { readonly title: string; readonly text: string }): void {
    this.announcement = notice;
    this.#notices.show({ title: notice.title, body: notice.text });
  }

  openMenuOnClick(): void {}

  destroy(): void {
    this.alive = false;
    this.entries = [];
    this.#panel.follow(null);
  }

  click(label: string): void {
    // With two entries of the same label, the first one wins.
    const entry = this.entries.find((one) => one.kind !== 'separator' && one.label === label);
    if (entry === undefined || entry.kind === 'separator' || !entry.enabled) {
      throw new Error(`The tray has no entry "${label}" to click.`);
    }
    // The handler gets the wanted state, so a checked box passes false. The entry itself changes
    // only when a new menu is set.
    if (entry.kind === 'checkbox') entry.click(!entry.checked);
    else entry.click?.();
  }
}

export function createTray(development: DevelopmentPort, panel: TrayPanel, notices: NoticesPort): TrayPort {
  let current: PanelTrayItem | null = null;
  development.add('tray', ({ click }) => {
    // A destroyed tray stays in `current`, so its absence alone proves nothing.
    if (current === null || !current.alive) throw new Error('There is no tray.');
    if (typeof click === 'string') current.click(click);
    // Read after the click, so the answer includes what a synchronous handler changed.
    const { tooltip, title, entries, announcement } = current;
    return { tooltip, title, entries, announcement };
  });
  return {
    create(icon) {
      current = new PanelTrayItem(icon, panel, notices);
      panel.follow(current);
      return current;
    },
  };
}
