/**
 * Keeps values per chat under one total size, evicting whole chats. The map's insertion order
 * doubles as the order of use: each read or write moves a chat to the end, and eviction starts at
 * the front. The total must equal the sum of the chats' sizes.
 */
interface Chat<Value> {
  readonly entries: Map<string, Value>;
  size: number;
}

/** Values by chat and key within a total size. Whole chats are evicted, the least recently used first. */
export class MediaMemo<Value> {
  readonly #limit: number;
  readonly #chats = new Map<string, Chat<Value>>();
  #size = 0;

  constructor(limit: number) {
    this.#limit = limit;
  }

  get(sessionId: string, key: string): Value | undefined {
    const chat = this.#chats.get(sessionId);
    if (chat) this.#touch(sessionId, chat);
    return chat?.entries.get(key);
  }

  set(sessionId: string, key: string, value: Value, size: number): void {
    const chat = this.#chats.get(sessionId) ?? { entries: new Map<string, Value>(), size: 0 };
    // An oversized value is refused before anything changes, and a known key keeps its first
    // value, so no size is counted twice.
    if (size > this.#limit || chat.entries.has(key)) return;
    chat.entries.set(key, value);
    chat.size += size;
    this.#size += size;
    this.#touch(sessionId, chat);
    // The chat just written comes last. If it exceeds the limit on its own, it is evicted too, new
    // value included.
    for (const oldest of this.#chats.keys()) {
      if (this.#size <= this.#limit) break;
      this.forget(oldest);
    }
  }

  forget(sessionId: string): void {
    this.#size -= this.#chats.get(sessionId)?.size ?? 0;
    this.#chats.delete(sessionId);
  }

  #touch(sessionId: string, chat: Chat<Value>): void {
    this.#chats.delete(sessionId);
    this.#chats.set(sessionId, chat);
  }
}
