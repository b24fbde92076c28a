import { realpath } from 'node:fs/promises';
import path from 'node:path';
import { BoundedSet } from '../../contracts/values/recent-map.ts';

const MAX_PATHS_PER_CHAT = 10_000;

/** The copies that a chat got of its own attachments. They lie in a protected folder, and it reads them unasked. */
export class OwnAttachmentReads {
  readonly #chats = new Map<string, Set<string>>();

  async add(sessionId: string, file: string): Promise<void> {
    const key = pathKey(await realpath(file));
    const known = this.#chats.get(sessionId) ?? new BoundedSet<string>(MAX_PATHS_PER_CHAT);
    this.#chats.set(sessionId, known.add(key));
  }

  has(sessionId: string, realPath: string): boolean {
    return this.#chats.get(sessionId)?.has(pathKey(realPath)) ?? false;
  }

  of(sessionId: string): readonly string[] {
    return [...(this.#chats.get(sessionId) ?? [])];
  }

  forget(sessionId: string): void {
    this.#chats.delete(sessionId);
  }
}

function pathKey(file: string): string {
  return path.sep === '\\' ? path.resolve(file).toLowerCase() : path.resolve(file);
}
