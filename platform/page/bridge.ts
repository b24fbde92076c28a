/** What a window's own bridge script finds as the global `bridge`. The page itself never sees it. */
export interface Bridge {
  /** The extra arguments that the window was made with. */
  readonly arguments: readonly string[];
  /** Fails with the handler's message, or when nobody answers that name. */
  ask(name: string, ...values: unknown[]): Promise<unknown>;
  tell(name: string, ...values: unknown[]): void;
  /** Hears what the main process pushes, in its order. */
  hear(name: string, listener: (value: unknown) => void): () => void;
  /**
   * Gives the page a frozen global. Plain values and bytes are copied; functions and promises work across, callbacks and
   * functions that functions answer included.
   */
  publish(globalName: string, api: unknown): void;
  /** The path of a file that the member picked or dropped; empty when it has none. */
  locationOf(file: File): Promise<string>;
}

declare global {
  const bridge: Bridge;
}
