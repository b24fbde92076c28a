/** Requests that wait for the main process on behalf of a chat's turn, and end with it. */
export class TurnWaits {
  readonly #waits = new Map<string, { readonly sessionId: string; readonly controller: AbortController }>();
  readonly #limit: number;

  constructor(limit: number) {
    this.#limit = limit;
  }

  /** Null when the same wait is pending, or too many are. */
  begin(sessionId: string, name: string): AbortSignal | null {
    const key = keyOf(sessionId, name);
    if (this.#waits.has(key) || this.#waits.size >= this.#limit) return null;
    const controller = new AbortController();
    this.#waits.set(key, { sessionId, controller });
    return controller.signal;
  }

  find(sessionId: string, name: string): AbortSignal | undefined {
    return this.#waits.get(keyOf(sessionId, name))?.controller.signal;
  }

  /** Leaves a later wait of the same name alone. */
  end(signal: AbortSignal | undefined): void {
    this.#endWhere(({ controller }) => controller.signal === signal);
  }

  endChat(sessionId: string | undefined): void {
    this.#endWhere((wait) => wait.sessionId === sessionId);
  }

  endAll(): void {
    this.#endWhere(() => true);
  }

  #endWhere(matches: (wait: { sessionId: string; controller: AbortController }) => boolean): void {
    for (const [key, wait] of this.#waits) {
      if (!matches(wait)) continue;
      this.#waits.delete(key);
      wait.controller.abort();
    }
  }
}

const keyOf = (sessionId: string, name: string) => JSON.stringify([sessionId, name]);
