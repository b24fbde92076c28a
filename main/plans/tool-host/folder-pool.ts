import type { PlanHistorySource } from './engine-client.ts';
import { PlanPluginFolder } from './folder.ts';
import type { PlanToolGeneration } from './generation.ts';

export interface FolderLease {
  readonly generationId: number;
  readonly folder: Promise<PlanPluginFolder>;
  /** The last release disposes the folder. Never rejects. */
  release(): Promise<void>;
}

interface Entry {
  readonly generationId: number;
  readonly folder: Promise<PlanPluginFolder>;
  users: number;
}

/** One plugin instance for each chat folder and engine generation, shared by the chats in that folder. */
export class FolderPool {
  readonly #planHistory: PlanHistorySource;
  readonly #entries = new Map<string, Entry>();

  constructor(planHistory: PlanHistorySource) {
    this.#planHistory = planHistory;
  }

  acquire(generation: PlanToolGeneration, directory: string): FolderLease {
    // An older generation's bridge token is void, whoever still holds its folder.
    for (const [key, entry] of this.#entries)
      if (entry.generationId < generation.id) void this.#drop(key, entry);
    const key = `${generation.id}\0${directory}`;
    const entry = this.#entries.get(key) ?? this.#open(key, generation, directory);
    entry.users += 1;
    return {
      generationId: generation.id,
      folder: entry.folder,
      release: async () => {
        entry.users -= 1;
        if (entry.users === 0) await this.#drop(key, entry);
      },
    };
  }

  #open(key: string, generation: PlanToolGeneration, directory: string): Entry {
    const folder = PlanPluginFolder.open(generation, directory, this.#planHistory);
    const entry = { generationId: generation.id, folder, users: 0 };
    this.#entries.set(key, entry);
    folder.catch(() => this.#drop(key, entry));
    return entry;
  }

  async #drop(key: string, entry: Entry): Promise<void> {
    if (this.#entries.get(key) !== entry) return;
    this.#entries.delete(key);
    await entry.folder.then((folder) => folder.dispose()).catch(() => undefined);
  }
}
