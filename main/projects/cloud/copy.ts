import { mkdir, rename } from 'node:fs/promises';
import { systemClock, type Clock } from '../../support/clock.ts';
import { lstatIfPresent } from '../../support/link-free-path.ts';
import { SerialQueue } from '../../support/serial-queue.ts';
import { CopyFolder } from './copy-folder.ts';
import type { ProjectCopyItem, ProjectCopyState } from './copy-state.ts';
import {
  downloadFile,
  emptyOutcome,
  entryOf,
  recoverPending,
  type Operation,
  type ProjectCopyOutcome,
} from './operation.ts';
import { refresh } from './refresh.ts';
import type { CloudFolderRemote } from './remote.ts';
import { evictFiles, type StoredCopy } from './space.ts';
import { upload } from './upload.ts';

const MAX_ITEMS = 20_000;

interface CopyOptions {
  /** Canonical. */
  readonly root: string;
  readonly remote: CloudFolderRemote;
  readonly state: ProjectCopyState;
  readonly now?: Clock;
  readonly maxItems?: number;
  /** Called at once: the pass goes on for long, and may be cut short. */
  readonly onSetAside?: (folder: string) => void;
}

/** This computer's own copy of one project's cloud folder. Its operations run one at a time. */
export class ProjectCloudCopy implements StoredCopy {
  readonly #options: Required<CopyOptions>;
  readonly #folder: CopyFolder;
  readonly #queue = new SerialQueue();

  constructor(options: CopyOptions) {
    this.#options = {
      now: systemClock,
      maxItems: MAX_ITEMS,
      onSetAside: () => undefined,
      ...options,
    };
    this.#folder = new CopyFolder(options.root);
  }

  get root(): string {
    return this.#folder.root;
  }

  get items(): readonly ProjectCopyItem[] {
    return this.#options.state.items;
  }

  get isListed(): boolean {
    return this.#options.state.isListed;
  }

  /** Sends this computer's changes, then takes the cloud's. `outcome` keeps what was done should the pass fail. */
  sync(
    wholeProjectBytes: number,
    signal?: AbortSignal,
    outcome = emptyOutcome(),
  ): Promise<ProjectCopyOutcome> {
    return this.#run(signal, outcome, async (operation) => {
      if (this.isListed) await upload(operation);
      else await this.#setAsideEarlier(signal);
      await refresh(operation, wholeProjectBytes);
    });
  }

  /** Downloads cloud-only files, however large the project is. */
  fetch(paths: readonly string[], signal?: AbortSignal): Promise<ProjectCopyOutcome> {
    return this.#run(signal, emptyOutcome(), async (operation) => {
      for (const path of new Set(paths)) {
        const item = operation.state.get(path);
        if (!item || item.folder || !(await this.#folder.isFree(path))) continue;
        const { local: _deletedHere, ...cloudOnly } = item;
        operation.state.set(cloudOnly);
        await downloadFile(operation, path, entryOf(item));
      }
    });
  }

  async evict(paths: readonly string[]): Promise<number> {
    let freed = 0;
    await this.#run(undefined, emptyOutcome(), async (operation) => {
      freed = await evictFiles(operation, paths);
    });
    return freed;
  }

  #run(
    signal: AbortSignal | undefined,
    outcome: ProjectCopyOutcome,
    work: (operation: Operation) => Promise<void>,
  ) {
    const { remote, state, now, maxItems } = this.#options;
    const operation = { folder: this.#folder, remote, state, maxItems, outcome, now, signal };
    return this.#queue.run(async () => {
      signal?.throwIfAborted();
      try {
        await this.#ensureRoot();
        await recoverPending(operation);
        await work(operation);
        return outcome;
      } finally {
        state.save();
      }
    });
  }

  /** Whoever deletes the whole copy wants the space back, and has not deleted each of the project's files. */
  async #ensureRoot(): Promise<void> {
    const { state } = this.#options;
    if (await lstatIfPresent(this.root)) return;
    for (const { local: _local, ...item } of state.items) {
      if (item.folder) state.delete(item.path);
      else state.set(item);
    }
    state.save();
    await mkdir(this.root, { recursive: true });
  }

  /**
   * Moves away what an earlier installation has left. Were these files sent, what was deleted since would come back for
   * everybody. A first pass that was cut short leaves no files, only folders.
   */
  async #setAsideEarlier(signal: AbortSignal | undefined): Promise<void> {
    const { now, onSetAside } = this.#options;
    const { files, unreadable } = await this.#folder.walk(signal);
    if (files.size + unreadable.length === 0) return;
    const aside = `${this.root}.${now()}`;
    await rename(this.root, aside);
    onSetAside(aside);
    await mkdir(this.root);
  }
}
