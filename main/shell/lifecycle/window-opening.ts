/** Lets one opening of the product window run at a time, and holds a request that comes before start-up has ended. */
export class ProductWindowOpenCoordinator {
  readonly #openProductWindow: () => Promise<void>;
  readonly #onOpenError: () => void;
  #opening = false;
  #ready = false;
  #requested = false;
  #disposed = false;

  constructor(options: {
    readonly openProductWindow: () => Promise<void>;
    readonly onOpenError: () => void;
  }) {
    this.#openProductWindow = options.openProductWindow;
    this.#onOpenError = options.onOpenError;
  }

  /** A request during an opening is dropped: that opening brings the window forward already. */
  request(): void {
    if (this.#disposed || this.#opening) return;
    if (this.#ready) void this.#open();
    else this.#requested = true;
  }

  markReady(): void {
    if (this.#disposed || this.#ready) return;
    this.#ready = true;
    if (!this.#requested) return;
    this.#requested = false;
    void this.#open();
  }

  dispose(): void {
    this.#disposed = true;
    this.#requested = false;
  }

  async #open(): Promise<void> {
    this.#opening = true;
    try {
      await this.#openProductWindow();
    } catch {
      this.#onOpenError();
    } finally {
      this.#opening = false;
    }
  }
}
