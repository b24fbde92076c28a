/*
 * Holds the current snapshot of one download and passes it to listeners. A change builds a new
 * frozen snapshot with the next revision number, so one that was handed out earlier stays as it
 * was. `publish` notifies at once, while `progress` changes the snapshot at once but leaves the
 * notice to a timer. Both end in `#notify`, which drops the pending timer and sends the newest
 * snapshot.
 */
import { ListenerSet, type Listener } from '../../contracts/values/listeners.ts';
import type { Scheduler } from '../deadline.ts';
import type { DownloadFailure } from './errors.ts';

export const PROGRESS_INTERVAL_MS = 250;

/** `State` and `Failure` are what the owner adds to the common ones. */
export interface DownloadSnapshot<State extends string, Failure extends string> {
  readonly revision: number;
  readonly state: 'not-downloaded' | 'downloading' | 'paused' | 'verifying' | 'ready' | 'error' | State;
  readonly downloadedBytes: number;
  readonly totalBytes: number;
  readonly failure: 'none' | DownloadFailure | Failure;
  readonly inUse: boolean;
}

/** Listeners are notified of every change at once, but of progress only four times a second. */
export class DownloadStatus<State extends string, Failure extends string> {
  readonly #listeners = new ListenerSet<DownloadSnapshot<State, Failure>>();
  readonly #scheduler: Scheduler;
  #snapshot: DownloadSnapshot<State, Failure>;
  #cancelNotice: (() => void) | undefined;

  constructor(totalBytes: number, scheduler: Scheduler) {
    this.#scheduler = scheduler;
    this.#snapshot = Object.freeze({
      revision: 0,
      state: 'not-downloaded',
      downloadedBytes: 0,
      totalBytes,
      failure: 'none',
      inUse: false,
    });
  }

  get snapshot(): DownloadSnapshot<State, Failure> {
    return this.#snapshot;
  }

  subscribe(listener: Listener<DownloadSnapshot<State, Failure>>): () => void {
    return this.#listeners.add(listener);
  }

  publish(patch: Partial<DownloadSnapshot<State, Failure>>): void {
    this.#change(patch);
    this.#notify();
  }

  progress(downloadedBytes: number): void {
    this.#change({ downloadedBytes });
    // A pending notice is kept, not postponed. Chunks at 0, 100 and 200 ms give one notice at 250
    // ms, with the byte count of the third.
    this.#cancelNotice ??= this.#scheduler.schedule(PROGRESS_INTERVAL_MS, () => this.#notify());
  }

  /** What a stopped or never started download leaves. */
  publishPartial(downloadedBytes: number): void {
    this.publish({
      state: downloadedBytes > 0 ? 'paused' : 'not-downloaded',
      downloadedBytes,
      failure: 'none',
    });
  }

  /** Any state that is reached with all bytes on disk. */
  publishComplete(state: DownloadSnapshot<State, Failure>['state']): void {
    this.publish({ state, downloadedBytes: this.#snapshot.totalBytes, failure: 'none' });
  }

  close(): void {
    this.#cancelNotice?.();
    this.#listeners.clear();
  }

  #change(patch: Partial<DownloadSnapshot<State, Failure>>): void {
    // The revision comes after the patch, so that a patch cannot set it.
    this.#snapshot = Object.freeze({ ...this.#snapshot, ...patch, revision: this.#snapshot.revision + 1 });
  }

  #notify(): void {
    this.#cancelNotice?.();
    // Without this reset, the `??=` in `progress` would see an old notice and never schedule
    // another.
    this.#cancelNotice = undefined;
    this.#listeners.notify(this.#snapshot);
  }
}
