import { chmod, readdir, rename, rm } from 'node:fs/promises';
import path from 'node:path';
import type { Scheduler } from '../deadline.ts';
import { removeTree } from '../remove-tree.ts';
import { IntegrityError, UnsafePathError } from './errors.ts';
import {
  assertFreeSpace,
  decodeZstd,
  ensureSafeFolders,
  fileIdentity,
  partialSize,
  verifyFile,
  type PinnedBytes,
} from './files.ts';
import { InstallRecord, type Installation } from './install-record.ts';
import type { DownloadStatus } from './status.ts';
import { transfer, type DownloadFetch } from './transfer.ts';

/** What the file must pass after its digest, such as a signature check or a trial run. */
interface LastCheck<State extends string> {
  /** Shown while it runs. */
  readonly state: State;
  /** Its flag in the install record. */
  readonly recordKey: string;
  readonly run: (file: string, signal: AbortSignal) => Promise<void>;
  /** Makes the error for a check that failed, as opposed to one that was cancelled. */
  readonly failed: (cause: unknown) => Error;
  /**
   * Given where a failure is not the file's fault: the file then stays, only a download repeats the check, and an
   * inspection fails with this error meanwhile. Otherwise a file that fails is deleted.
   */
  readonly pending?: () => Error;
}

export interface InstallerOptions<State extends string> {
  /** Names the file in messages: "Oversized model". */
  readonly noun: string;
  readonly root: string;
  /** The folders from the root down to the file. A removal empties the first, with every other version in it. */
  readonly folders: readonly [string, ...string[]];
  readonly file: PinnedBytes & { readonly name: string; readonly mode?: number };
  readonly download: PinnedBytes & {
    readonly partialName: string;
    /** Asked only when bytes are needed; may throw. */
    readonly url: () => URL;
    /** Absent: no redirect is followed. */
    readonly redirectHosts?: readonly string[];
    readonly encoding?: 'identity' | 'zstd';
    /** Free space needed beside the download itself. */
    readonly workingBytes?: number;
  };
  readonly lastCheck: LastCheck<State>;
  readonly fetch?: DownloadFetch | undefined;
}

/** The files of one pinned download. Its owner runs one of its operations at a time. */
export class Installer<State extends string, Failure extends string> {
  readonly file: string;
  readonly #options: InstallerOptions<State>;
  readonly #status: DownloadStatus<State, Failure>;
  readonly #scheduler: Scheduler;
  readonly #folders: readonly string[];
  readonly #partial: string;
  readonly #decoding: string;
  readonly #record: InstallRecord;
  #inspected = false;
  #installation: Installation | null = null;

  constructor(
    options: InstallerOptions<State>,
    status: DownloadStatus<State, Failure>,
    scheduler: Scheduler,
  ) {
    const { root, folders, file, download, lastCheck } = options;
    const folder = path.join(root, ...folders);
    this.#options = options;
    this.#status = status;
    this.#scheduler = scheduler;
    this.#folders = [root, ...folders.map((_, index) => path.join(root, ...folders.slice(0, index + 1)))];
    this.file = path.join(folder, file.name);
    this.#partial = path.join(folder, download.partialName);
    this.#decoding = `${this.file}.decoding`;
    this.#record = new InstallRecord(folder, file.sha256, lastCheck.recordKey);
  }

  /** The file is verified and only its last check is missing. */
  get awaitsCheck(): boolean {
    return this.#installation?.checked === false;
  }

  async needsInspection(): Promise<boolean> {
    const installation = this.#installation;
    return !this.#inspected || (installation !== null && installation.identity !== (await this.#identity()));
  }

  async inspect(signal: AbortSignal): Promise<void> {
    await this.#inspect(signal);
    const { pending } = this.#options.lastCheck;
    if (pending && this.awaitsCheck) throw pending();
  }

  async install(signal: AbortSignal): Promise<void> {
    // A cancelled check leaves a whole file that is not accepted yet.
    const isUnaccepted = this.#installation === null && (await this.#identity()) !== null;
    if (isUnaccepted || (await this.needsInspection())) await this.#inspect(signal);
    if (this.#installation?.checked) return;
    if (this.#installation === null) {
      await this.#receive(signal);
      await this.#place(signal);
      if (this.#options.lastCheck.pending) await this.#accept(false);
    }
    await this.#check(signal);
  }

  async remove(): Promise<void> {
    const { root, folders, noun } = this.#options;
    await ensureSafeFolders(this.#folders, noun);
    const folder = path.join(root, folders[0]);
    for (const name of await readdir(folder)) await removeTree(path.join(folder, name));
    this.#inspected = true;
    this.#installation = null;
    this.#status.publishPartial(0);
  }

  /** Never rejects. */
  async cleanUpAfter(error: unknown): Promise<void> {
    // Below an unsafe folder these names may be somebody else's files.
    if (error instanceof UnsafePathError) return;
    const files = error instanceof IntegrityError ? [this.#partial, this.#decoding] : [this.#decoding];
    await Promise.allSettled(files.map((file) => rm(file, { force: true })));
  }

  partialSize(): Promise<number> {
    return partialSize(this.#partial, this.#options.download.bytes, this.#options.noun);
  }

  async #inspect(signal: AbortSignal): Promise<void> {
    const { noun, file, lastCheck } = this.#options;
    signal.throwIfAborted();
    await ensureSafeFolders(this.#folders, noun);
    this.#installation = null;
    const identity = await this.#identity();
    if (identity === null) {
      await this.#record.remove();
      this.#inspected = true;
      return this.#status.publishPartial(await this.partialSize());
    }
    const record = await this.#record.read();
    if (record?.identity === identity && (record.checked || lastCheck.pending)) {
      this.#installation = record;
    } else {
      await this.#verify(this.file, file, signal).catch(async (error: unknown) => {
        if (error instanceof IntegrityError) await this.#discard();
        throw error;
      });
      if (!lastCheck.pending) return this.#check(signal);
      await this.#accept(record?.checked ?? false);
    }
    this.#inspected = true;
    if (!this.awaitsCheck) this.#status.publishComplete('ready');
  }

  async #receive(signal: AbortSignal): Promise<void> {
    const { noun, download, fetch = globalThis.fetch } = this.#options;
    const url = download.url();
    await ensureSafeFolders(this.#folders, noun);
    const offset = await this.partialSize();
    await assertFreeSpace(path.dirname(this.file), download.bytes - offset + (download.workingBytes ?? 0));
    if (offset < download.bytes) {
      this.#status.publish({ state: 'downloading', downloadedBytes: offset, failure: 'none' });
      await transfer(
        {
          noun,
          url,
          redirectHosts: download.redirectHosts,
          file: this.#partial,
          offset,
          bytes: download.bytes,
          fetch,
          scheduler: this.#scheduler,
          onStart: (downloadedBytes) => this.#status.publish({ downloadedBytes }),
          onProgress: (length) => this.#status.progress(length),
        },
        signal,
      );
    }
    await this.#verify(this.#partial, download, signal);
  }

  async #place(signal: AbortSignal): Promise<void> {
    const { noun, file, download, lastCheck } = this.#options;
    const source = download.encoding === 'zstd' ? this.#decoding : this.#partial;
    if (source === this.#decoding) {
      this.#status.publishComplete(lastCheck.state);
      await decodeZstd(this.#partial, source, file.bytes, noun, signal);
      await this.#verify(source, file, signal);
    }
    // Before the rename, or a crash could leave a verified program that cannot be run.
    if (file.mode !== undefined) await chmod(source, file.mode);
    await rename(source, this.file);
    await rm(this.#partial, { force: true });
  }

  async #check(signal: AbortSignal): Promise<void> {
    const { state, run, failed, pending } = this.#options.lastCheck;
    this.#status.publishComplete(state);
    await run(this.file, signal).catch(async (cause: unknown) => {
      signal.throwIfAborted();
      if (!pending) await this.#discard();
      throw failed(cause);
    });
    signal.throwIfAborted();
    await this.#accept(true);
    this.#inspected = true;
    this.#status.publishComplete('ready');
  }

  async #accept(checked: boolean): Promise<void> {
    const identity = await this.#identity();
    if (identity === null) throw new UnsafePathError(`Installed ${this.#options.noun} is not a regular file`);
    await this.#record.write({ identity, checked });
    this.#installation = { identity, checked };
  }

  async #discard(): Promise<void> {
    await this.#record.remove();
    await rm(this.file, { force: true });
    this.#inspected = true;
  }

  #verify(file: string, pinned: PinnedBytes, signal: AbortSignal): Promise<void> {
    this.#status.publishComplete('verifying');
    return verifyFile(file, pinned, this.#options.noun, signal);
  }

  #identity(): Promise<string | null> {
    return fileIdentity(this.file, this.#options.file.bytes);
  }
}
