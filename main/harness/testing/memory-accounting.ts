/*
 * Keeps accounting entries in nested maps, first by chat and then by key, so clearing a chat drops
 * one inner map.
 */
import type { AccountingEntry } from '../../contracts/harness/usage.ts';
import type { AccountingStore } from '../ports.ts';

export class MemoryAccountingStore implements AccountingStore {
  readonly #chats = new Map<string, Map<string, AccountingEntry>>();

  transaction<Value>(operation: () => Value): Value {
    // Nothing is rolled back: entries set before the operation throws remain.
    return operation();
  }

  get(sessionId: string, key: string): AccountingEntry | null {
    return this.#chats.get(sessionId)?.get(key) ?? null;
  }

  set(sessionId: string, key: string, entry: AccountingEntry): void {
    this.#chats.set(
      sessionId,
      (this.#chats.get(sessionId) ?? new Map<string, AccountingEntry>()).set(key, entry),
    );
  }

  clear(sessionId: string): void {
    this.#chats.delete(sessionId);
  }
}
