import { ListenerSet } from '../../main/contracts/values/listeners.ts';
import type { AppWindow, Remove, WindowChange, WindowOptions, WindowsPort } from '../ports.ts';
import { ViewWindow, type WindowParts } from './window.ts';

export class Windows implements WindowsPort {
  readonly #parts: WindowParts;
  readonly #windows = new Set<ViewWindow>();
  readonly #changed = new ListenerSet<WindowChange>();

  constructor(parts: Omit<WindowParts, 'closed'>) {
    this.#parts = { ...parts, closed: (window) => void this.#windows.delete(window as ViewWindow) };
  }

  create(options: WindowOptions): AppWindow {
    const window = new ViewWindow(options, this.#parts);
    this.#windows.add(window);
    if (window.floating) return window;
    window.onChange(['show', 'hide'], (kind) => this.#changed.notify(kind));
    window.onClosed(() => this.#changed.notify('hide'));
    return window;
  }

  /** Any window but a floating one was shown or hidden; one that closes counts as hidden. */
  onChange(listener: (kind: WindowChange) => void): Remove {
    return this.#changed.add(listener);
  }

  all(): readonly ViewWindow[] {
    return [...this.#windows];
  }

  /** Asks every window to close, as a quit does. */
  async close(): Promise<void> {
    await Promise.all(this.all().map((window) => window.requestClose()));
  }
}
