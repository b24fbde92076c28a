import { readdir, realpath } from 'node:fs/promises';
import path from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { isUuidShaped } from '../../contracts/values/uuid-shape.ts';
import type { DeviceAccess } from '../../local-data/device-records.ts';
import type { KeyedQueue } from '../../support/serial-queue.ts';
import { CopyFolder } from './copy-folder.ts';
import { ProjectCopyState, type ProjectCopyItem } from './copy-state.ts';
import { memberCopiesFolder, projectCopyWorkspaceHandleId } from './handle.ts';
import { recoverPending } from './operation.ts';
import { evictFiles, type StoredCopy } from './space.ts';

interface UnopenedCopiesOptions {
  /** Holds a folder for each member, in that one for each organization, and in that one for each project. */
  readonly root: string;
  readonly isOpen: (handle: string) => boolean;
  /** By handle. Copies are opened in the same turns, so none is opened while it gives up files. */
  readonly turns: KeyedQueue;
}

/** The copies that only earlier runs have used. They take up disk space, too. */
export class UnopenedCopies {
  readonly #options: UnopenedCopiesOptions;
  /** The files that each has on this computer, by handle. */
  readonly #files = new Map<string, readonly ProjectCopyItem[]>();

  constructor(options: UnopenedCopiesOptions) {
    this.#options = options;
  }

  /** The member's, in all organizations. */
  async list({ scope: member, deviceState }: DeviceAccess): Promise<StoredCopy[]> {
    const { root, isOpen } = this.#options;
    const copies = new Map<string, StoredCopy>();
    // Earlier versions had one place for all members. Their copies stay there, where chats know them.
    for (const place of [root, memberCopiesFolder(root, member)]) {
      const organizations = await readdir(place).catch(() => []);
      for (const organizationId of organizations.filter(isUuidShaped)) {
        const access = { scope: { ...member, organizationId }, deviceState };
        for (const projectId of await readdir(path.join(place, organizationId)).catch(() => [])) {
          const handle = projectCopyWorkspaceHandleId(access.scope, projectId);
          if (isOpen(handle)) continue;
          const items = this.#files.get(handle) ?? (await storedFiles(access, projectId));
          this.#files.set(handle, items);
          const directory = path.join(place, organizationId, projectId);
          copies.set(handle, {
            items,
            evict: (paths) => this.#evict(access, projectId, directory, paths),
          });
        }
      }
    }
    return [...copies.values()];
  }

  async #evict(access: DeviceAccess, projectId: string, directory: string, paths: readonly string[]) {
    const { isOpen, turns } = this.#options;
    const handle = projectCopyWorkspaceHandleId(access.scope, projectId);
    this.#files.delete(handle);
    // One that was opened meanwhile may be busy for long, and counts itself.
    if (isOpen(handle)) return 0;
    return turns.run(handle, async () => {
      if (isOpen(handle)) return 0;
      const folder = new CopyFolder(await realpath(directory));
      const state = new ProjectCopyState(access, projectId);
      try {
        await recoverPending({ folder, state });
        return await evictFiles({ folder, state }, paths);
      } finally {
        state.save();
      }
    });
  }
}

/** Of a state that cannot be read nothing is known, so its files stay. */
async function storedFiles(access: DeviceAccess, projectId: string): Promise<ProjectCopyItem[]> {
  // A state may hold thousands of items, and there may be many of them.
  await nextTurn();
  try {
    return new ProjectCopyState(access, projectId).items.filter(({ local }) => local);
  } catch {
    return [];
  }
}
