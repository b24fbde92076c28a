import path from 'node:path';
import { once } from '../../support/once.ts';
import { fail } from './failure.ts';

/** Which installed generations are in use, which are being replaced, and which folders are known to be damaged. */
export class SkillLeases {
  /** Package folders, until they verify again. */
  readonly invalid = new Set<string>();
  readonly #counts = new Map<string, number>();
  readonly #retiring = new Set<string>();

  count(generation: string): number {
    return this.#counts.get(generation) ?? 0;
  }

  /** Keeps the package folders from being repaired or pruned until the returned function is called. */
  retain(directories: readonly string[]): () => void {
    const folders = directories.map((directory) => path.resolve(directory));
    const generations = [...new Set(folders.map((folder) => path.dirname(folder)))];
    if (folders.some((folder) => this.invalid.has(folder))) fail('package_repair_deferred');
    if (generations.some((generation) => this.#retiring.has(generation))) fail('package_repair_deferred');
    for (const generation of generations) this.#counts.set(generation, this.count(generation) + 1);
    return once(() => {
      for (const generation of generations) {
        const left = this.count(generation) - 1;
        if (left > 0) this.#counts.set(generation, left);
        else this.#counts.delete(generation);
      }
    });
  }

  /** Runs `change` while no lease can be taken. Returns false, without running it, when one is held. */
  async whileUnused(generation: string, change: () => Promise<void>): Promise<boolean> {
    if (this.count(generation) > 0) return false;
    this.#retiring.add(generation);
    await change().finally(() => this.#retiring.delete(generation));
    return true;
  }
}
