import type { AppWindow, WindowOptions, WindowsPort } from '../ports.ts';
import { ViewWindow, type WindowParts } from './window.ts';

export class Windows implements WindowsPort {
  readonly #parts: WindowParts;
  readonly #windows = new Set<ViewWindow>();

  constructor(parts: Omit<WindowParts, 'closed'>) {
    this.#parts = { ...parts, closed: (window) => void this.#windows.delete(window as ViewWindow) };
  }

  create(options: WindowOptions): AppWindow {
    const window = new ViewWindow(options, this.#parts);
    this.#windows.add(window);
    return window;
  }

  all(): readonly ViewWindow[] {
    return [...this.#windows];
  }

  /** Asks every window to close, as a quit does. */
  async close(): Promise<void> {
    await Promise.all(this.all().map((window) => window.requestClose()));
  }
}
