/** Lets one opening of the product window run at a time, and holds a request that comes before start-up has ended. */
export class ProductWindowOpenCoordinator {
  readonly #openProductWindow: () => Promise<void>;
  readonly #onOpenError: () => void;
  #opening: Promise<void> | null = null;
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
    if (this.#ready) this.#open();
    else this.#requested = true;
  }

  markReady(): void {
    if (this.#disposed || this.#ready) return;
    this.#ready = true;
    if (!this.#requested) return;
    this.#requested = false;
    this.#open();
  }

  /** Resolves when the opening that runs now has ended, well or not. */
  async settled(): Promise<void> {
    await this.#opening;
  }

  dispose(): void {
    this.#disposed = true;
    this.#requested = false;
  }

  #open(): void {
    const open = async () => this.#openProductWindow();
    this.#opening = open()
      .catch(() => this.#onOpenError())
      .finally(() => (this.#opening = null));
  }
}
