import { useSyncExternalStore } from 'react';
import { ListenerSet } from '../../main/contracts/values/listeners.ts';

export interface Observable<Value> {
  readonly get: () => Value;
  readonly subscribe: (listener: () => void) => () => void;
}

/** An immutable value that components follow. */
export class Cell<Value> implements Observable<Value> {
  readonly #listeners = new ListenerSet<null>();
  #value: Value;
  #frameRequested = false;

  constructor(value: Value) {
    this.#value = value;
  }

  get watched(): boolean {
    return this.#listeners.size > 0;
  }

  readonly get = (): Value => this.#value;
  readonly subscribe = (listener: () => void): (() => void) => this.#listeners.add(listener);

  set(value: Value): void {
    if (Object.is(value, this.#value)) return;
    this.#value = value;
    this.#listeners.notify(null);
  }

  patch(change: Partial<Value>): void {
    this.set({ ...this.#value, ...change });
  }

  /** For values that change faster than the screen: listeners are notified once a frame. */
  patchThrottled(change: Partial<Value>): void {
    this.#value = { ...this.#value, ...change };
    if (this.#frameRequested || !this.watched) return;
    this.#frameRequested = true;
    requestAnimationFrame(() => {
      this.#frameRequested = false;
      this.#listeners.notify(null);
    });
  }
}

export function useCell<Value>(cell: Observable<Value>): Value {
  return useSyncExternalStore(cell.subscribe, cell.get);
}

/** Renders again only when the selected value changes; `select` must not build a new object. */
export function useCellValue<Value, Selected>(
  cell: Observable<Value>,
  select: (value: Value) => Selected,
): Selected {
  return useSyncExternalStore(cell.subscribe, () => select(cell.get()));
}
