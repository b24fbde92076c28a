/*
 * Follows one browser download through the progress events handed to `update`. It starts out held,
 * and `resume` releases the connections. `finished` settles once, with the file's path on
 * completion or with an error on interruption.
 */
import { rm } from 'node:fs/promises';
import { ListenerSet } from '../../main/contracts/values/listeners.ts';
import type { Detail } from '../chromium/protocol.ts';
import type { HeldDownload, Remove } from '../ports.ts';

interface DownloadOptions {
  readonly address: string;
  readonly filename: string;
  readonly userGesture: boolean;
  /** Where the browser puts the complete file. */
  readonly file: string;
  readonly holdConnections: () => Remove;
  readonly cancel: () => Promise<unknown>;
}

/** Holding connections does not stop a compression bomb or a service worker's endless stream. */
const MAX_HELD_GROWTH_BYTES = 512 * 1024 * 1024;

export class BrowserDownload implements HeldDownload {
  readonly filename: string;
  readonly userGesture: boolean;
  readonly #options: DownloadOptions;
  readonly #outcome = Promise.withResolvers<string>();
  readonly #progress = new ListenerSet<void>();
  #held: { readonly release: Remove; readonly atBytes: number } | null = null;
  receivedBytes = 0;
  totalBytes = 0;

  constructor(options: DownloadOptions) {
    this.#options = options;
    this.filename = options.filename;
    this.userGesture = options.userGesture;
    // A refused download has nobody waiting for it.
    this.finished.catch(() => {});
    this.hold();
  }

  get finished(): Promise<string> {
    return this.#outcome.promise;
  }

  hold(): void {
    // Holding again while held changes nothing: `??=` does not call `holdConnections` a second
    // time, and the first byte mark stays.
    this.#held ??= { release: this.#options.holdConnections(), atBytes: this.receivedBytes };
  }

  resume(): void {
    this.#held?.release();
    this.#held = null;
  }

  async discard(): Promise<void> {
    // Releases the connections and rejects `finished` before the browser is asked, so neither
    // depends on the cancelling.
    this.interrupt();
    await this.#options.cancel().catch(() => {});
    await rm(this.#options.file, { force: true }).catch(() => {});
  }

  onProgress(listener: () => void): Remove {
    return this.#progress.add(listener);
  }

  update({ state, receivedBytes, totalBytes }: Detail<'Browser.downloadProgress'>): void {
    this.receivedBytes = receivedBytes;
    this.totalBytes = totalBytes;
    // Only bytes since the hold count. Held at 100 MiB, a download is discarded once it passes 612
    // MiB, unless its address is a `blob:` one.
    const growth = this.#held === null ? 0 : receivedBytes - this.#held.atBytes;
    if (state === 'completed') {
      this.resume();
      this.#outcome.resolve(this.#options.file);
    } else if (state === 'canceled') this.interrupt();
    else if (growth > MAX_HELD_GROWTH_BYTES && !this.#options.address.startsWith('blob:'))
      void this.discard();
    this.#progress.notify();
  }

  interrupt(): void {
    this.resume();
    // Has no effect after completion, as a settled promise ignores later calls.
    this.#outcome.reject(new Error('The download was interrupted.'));
  }
}
