/*
 * Takes downloads that a page starts from their first question to a stored attachment, and keeps a
 * record of each per owner. `start` lists the record, tells matching watchers and runs the
 * transfer, which asks, follows progress, publishes and at the end resolves its completion;
 * `watch` and `wait` build on that completion. The record object is shared between the transfer
 * and the list and changed in place, while callers get copies. Cancelling a transfer only aborts
 * its controller; the transfer then sets its own final status.
 */
import { randomUUID } from 'node:crypto';
import type { HeldDownload } from '../../../platform/ports.ts';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { BrowserState } from '../../contracts/ipc/browser.ts';
import { systemScheduler, type Scheduler } from '../../support/deadline.ts';
import { raceSignal } from '../../support/wait.ts';
import {
  BROWSER_LARGE_DOWNLOAD_BYTES,
  downloadFilename,
  MAX_DOWNLOAD_SILENCE_MS,
  type BrowserFiles,
  type DownloadFacts,
} from './files.ts';

export type DownloadRecord = NonNullable<BrowserState['downloads']>[number];
export type ApproveDownload = (
  owner: string,
  download: DownloadFacts,
  signal: AbortSignal,
) => Promise<boolean>;

interface DownloadsOptions {
  readonly scope: LocalDataScope;
  readonly files: Pick<BrowserFiles, 'publish'>;
  readonly changed: (owner: string) => void;
  readonly approve: ApproveDownload;
  readonly scheduler?: Scheduler;
}

/**
 * `completion` is only ever resolved, so failure and cancellation reach waiters as the record's
 * status and not as a rejection.
 */
interface Transfer {
  readonly owner: string;
  readonly record: DownloadRecord;
  /** The member clicked for it. */
  readonly isMembers: boolean;
  readonly controller: AbortController;
  readonly completion: PromiseWithResolvers<DownloadRecord>;
}

interface Watcher {
  readonly owner: string;
  readonly tabId: string;
  readonly started: PromiseWithResolvers<Transfer>;
}

interface CancelOptions {
  readonly tabId?: string;
  readonly unapprovedOnly?: boolean;
}

const MAX_TRANSFERS = 8;
/**
 * With at most 8 unfinished records and the new one, an owner's list stays within 91 + 8 + 1 =
 * 100.
 */
const MAX_FINISHED_RECORDS = 91;
const START_TIMEOUT_MS = 30_000;
const NOT_STARTED =
  'No download started within 30 seconds. The input may have been dispatched; inspect the page and downloads before trying again.';

export const isUnfinished = ({ status }: DownloadRecord) =>
  status === 'awaiting_approval' || status === 'downloading';

/** The downloads that pages start. Each is held until the member approves it, and then becomes an attachment. */
export class BrowserDownloads {
  readonly #options: DownloadsOptions;
  readonly #records = new Map<string, readonly DownloadRecord[]>();
  readonly #transfers = new Set<Transfer>();
  readonly #watchers = new Set<Watcher>();
  /** Measures silence. It waits while the member is asked, since that also holds up other downloads of the same site. */
  readonly silenceTimer: Scheduler = {
    schedule: (delayMs, callback) => {
      // Read at scheduling time, since this field is initialized before the constructor body sets
      // `#options`.
      const { scheduler = systemScheduler } = this.#options;
      const isAsking = () => [...this.#transfers].some(({ record }) => record.status === 'awaiting_approval');
      // If a question is open when the delay ends, the full delay starts again instead of calling
      // back. `cancel` then refers to the newer timer, which is why the returned function looks it
      // up when called.
      const start = () => scheduler.schedule(delayMs, () => (isAsking() ? (cancel = start()) : callback()));
      let cancel = start();
      return () => cancel();
    },
  };

  constructor(options: DownloadsOptions) {
    this.#options = options;
  }

  list(owner: string): DownloadRecord[] {
    return (this.#records.get(owner) ?? []).map((record) => ({ ...record }));
  }

  /** The final record of the next download that starts in this tab. */
  watch(owner: string, tabId: string, signal: AbortSignal) {
    const watcher: Watcher = { owner, tabId, started: Promise.withResolvers() };
    const { scheduler = systemScheduler } = this.#options;
    const cancelTimeout = scheduler.schedule(START_TIMEOUT_MS, () => {
      watcher.started.reject(new Error(NOT_STARTED));
    });
    this.#watchers.add(watcher);
    const result = raceSignal(
      watcher.started.promise.then(({ completion }) => completion.promise),
      signal,
    );
    // The action that should start the download may fail before anybody waits for this.
    result.catch(() => undefined);
    return {
      result,
      [Symbol.dispose]: () => {
        cancelTimeout();
        this.#watchers.delete(watcher);
      },
    };
  }

  async wait(owner: string, signal: AbortSignal): Promise<DownloadRecord[]> {
    const running = [...this.#transfers].filter((transfer) => transfer.owner === owner);
    await raceSignal(Promise.all(running.map(({ completion }) => completion.promise)), signal);
    return this.list(owner);
  }

  start(download: HeldDownload, owner: string, tabId: string): void {
    const record: DownloadRecord = {
      id: randomUUID(),
      tabId,
      filename: downloadFilename(download.filename),
      status: 'awaiting_approval',
      receivedBytes: 0,
      totalBytes: download.totalBytes,
    };
    const earlier = this.#records.get(owner) ?? [];
    const finished = earlier.filter((one) => !isUnfinished(one)).slice(-MAX_FINISHED_RECORDS);
    // Listed before `#run`, which reaches the first question and calls `changed` without yielding,
    // so a listener already finds the record.
    this.#records.set(owner, [...finished, ...earlier.filter(isUnfinished), record]);
    const transfer: Transfer = {
      owner,
      record,
      isMembers: download.userGesture,
      controller: new AbortController(),
      completion: Promise.withResolvers(),
    };
    for (const watcher of this.#watchers) {
      if (watcher.owner === owner && watcher.tabId === tabId) watcher.started.resolve(transfer);
    }
    void this.#run(transfer, download);
  }

  /** `unapprovedOnly` spares what the member has approved or clicked for themselves. */
  cancel(owner: string, { tabId, unapprovedOnly = false }: CancelOptions = {}): void {
    const matches = (theirs: string, theirTab: string) =>
      theirs === owner && (tabId ?? theirTab) === theirTab;
    for (const watcher of this.#watchers) {
      if (matches(watcher.owner, watcher.tabId))
        watcher.started.reject(new Error('Download wait cancelled.'));
    }
    for (const { owner: theirs, record, isMembers, controller } of this.#transfers) {
      // The status decides, so a download back at its size question counts as unapproved unless
      // the member clicked for it.
      const isSpared = unapprovedOnly && (isMembers || record.status !== 'awaiting_approval');
      if (matches(theirs, record.tabId) && !isSpared) controller.abort();
    }
  }

  /**
   * Transfers still winding down hold their own record, so they can finish after the list is gone.
   */
  forget(owner: string): void {
    this.cancel(owner);
    this.#records.delete(owner);
  }

  destroy(): void {
    for (const { owner } of [...this.#watchers, ...this.#transfers]) this.cancel(owner);
    this.#records.clear();
  }

  async #run(transfer: Transfer, download: HeldDownload): Promise<void> {
    const { owner, record, controller, completion } = transfer;
    if (this.#transfers.size >= MAX_TRANSFERS) {
      Object.assign(record, { status: 'failed', error: 'Too many downloads in progress.' });
    } else {
      this.#transfers.add(transfer);
      try {
        await this.#save(transfer, download);
      } catch {
        // Decided before the abort below, which would otherwise make a failure look cancelled.
        record.status = controller.signal.aborted ? 'cancelled' : 'failed';
        if (record.status === 'failed') record.error = 'The download was interrupted or could not be saved.';
        // Withdraws a question that is still open.
        controller.abort();
      }
    }
    // Runs after success, failure and refusal alike, and the transfer keeps its place among the
    // eight until it is done.
    await download.discard();
    this.#transfers.delete(transfer);
    completion.resolve({ ...record });
    this.#options.changed(owner);
  }

  async #save({ owner, record, controller }: Transfer, download: HeldDownload): Promise<void> {
    const { scope, files, changed, approve } = this.#options;
    const { signal } = controller;
    const silence = silenceWatch(this.silenceTimer);
    const size = () => Math.max(download.receivedBytes, download.totalBytes);
    const isLarge = () => size() > BROWSER_LARGE_DOWNLOAD_BYTES;
    // Passes on a rejection but never resolves, so a file that finishes while held cannot stand in
    // for the member's answer.
    const interrupted = download.finished.then(() => new Promise<never>(() => {}));
    const ask = async (large: boolean) => {
      download.hold();
      record.status = 'awaiting_approval';
      changed(owner);
      // Before it grew large, what has arrived so far says nothing about the rest.
      const totalBytes = large ? size() : download.totalBytes;
      const facts = { filename: record.filename, totalBytes, large };
      const answer = approve(owner, facts, signal).catch(() => false);
      // A refusal, or a question that failed, goes the same way as a cancel: the abort makes the
      // next line throw, and `#run` records `cancelled`.
      if (!(await raceSignal(Promise.race([answer, interrupted]), signal))) controller.abort();
      signal.throwIfAborted();
      record.status = 'downloading';
      download.resume();
      silence.restart();
      changed(owner);
    };

    const grewLarge = Promise.withResolvers<void>();
    const stopFollowing = download.onProgress(() => {
      // Compared before the record is updated, or the new count would be compared with itself and
      // the watch would never restart here. Bytes that arrive during a question are left out,
      // since `ask` restarts the watch itself.
      if (record.status === 'downloading' && download.receivedBytes > record.receivedBytes) silence.restart();
      Object.assign(record, { receivedBytes: download.receivedBytes, totalBytes: download.totalBytes });
      if (isLarge()) grewLarge.resolve();
      changed(owner);
    });
    try {
      // Fixed before the first question. A file that announced nothing and outgrew the limit while
      // that question was open was approved as small, so it must still be asked about again.
      const startsLarge = isLarge();
      await ask(startsLarge);
      if (!startsLarge) {
        await raceSignal(Promise.race([download.finished, grewLarge.promise, silence.limit]), signal);
        // Tests the size rather than which promise won, because the file may be finished and large
        // at the same time.
        if (isLarge()) await ask(true);
      }
      const path = await raceSignal(Promise.race([download.finished, silence.limit]), signal);
      // The file is complete, so time spent publishing must not count as silence.
      silence.stop();
      const attachment = await files.publish({ scope, owner }, { path, filename: record.filename }, signal);
      signal.throwIfAborted();
      const { attachmentHandleId, byteSize } = attachment;
      Object.assign(record, { attachmentHandleId, receivedBytes: byteSize, totalBytes: byteSize });
      record.status = 'completed';
    } finally {
      silence.stop();
      stopFollowing();
    }
  }
}

/** `limit` rejects when no byte has come for too long since the last restart. */
function silenceWatch(timer: Scheduler) {
  const { promise: limit, reject } = Promise.withResolvers<never>();
  // The limit may reject while nobody is racing against it, which would otherwise be an unhandled
  // rejection.
  limit.catch(() => undefined);
  let stop = () => {};
  return {
    limit,
    stop: () => stop(),
    // Nothing is timed until the first restart, which comes after approval; each restart drops the
    // timer before it, so at most one is pending.
    restart() {
      stop();
      stop = timer.schedule(MAX_DOWNLOAD_SILENCE_MS, () => reject(new Error('No more bytes came.')));
    },
  };
}
