import type { AppWindow, Bounds } from '../../../platform/ports.ts';
import type { BrowserTab } from './tab.ts';

export interface Appearance {
  readonly color: string;
  readonly bottomRadius: number;
}

export interface Point {
  readonly x: number;
  readonly y: number;
}

interface PresenterOptions {
  readonly window: () => AppWindow | null;
  readonly isAgentDriving: (owner: string) => boolean;
}

/** The one tab that the product window shows, with the glow and cursor of an agent that works in it. */
export class TabPresenter {
  readonly #options: PresenterOptions;
  #shown: { readonly tab: BrowserTab; readonly color: string | undefined } | null = null;
  #interactions = 0;
  /** Survives hiding, so that a menu over the panel sends no tab to sleep. */
  lastShown: string | null = null;

  constructor(options: PresenterOptions) {
    this.#options = options;
  }

  get tab(): BrowserTab | undefined {
    return this.#shown?.tab;
  }

  show(tab: BrowserTab, bounds: Bounds, appearance?: Appearance): void {
    const window = this.#options.window();
    if (!window || window.destroyed) return;
    if (this.tab !== tab) this.hide();
    const whole = (value: number) => Math.max(0, Math.round(value));
    const [width, height] = [whole(bounds.width), whole(bounds.height)];
    const radius = Math.floor(Math.min(appearance?.bottomRadius ?? 0, width / 2, height / 2));
    tab.view.show(window, { x: whole(bounds.x), y: whole(bounds.y), width, height }, radius);
    this.#shown = { tab, color: appearance?.color };
    this.lastShown = tab.id;
    void this.syncGlow();
  }

  hide(): void {
    this.tab?.view.hide();
    this.#shown = null;
  }

  /** Sends the cursor to a point of the page, and waits for it if the member is watching. */
  async prepareInteraction(tab: BrowserTab, point: Point | null): Promise<void> {
    if (point === null || !this.#options.isAgentDriving(tab.owner)) return;
    const { zoom, size } = tab.view;
    const [x, y] = [point.x * zoom, point.y * zoom];
    if (!(x >= 0 && y >= 0 && x < size.width && y < size.height)) return;
    tab.interaction = { x, y, sequence: ++this.#interactions };
    if (this.tab === tab) await this.syncGlow();
  }

  async syncGlow(): Promise<void> {
    if (this.#shown === null) return;
    const { tab, color } = this.#shown;
    const isOn = color !== undefined && this.#options.isAgentDriving(tab.owner);
    await tab.view.setGlow(isOn ? { color, point: tab.interaction } : null);
  }
}
