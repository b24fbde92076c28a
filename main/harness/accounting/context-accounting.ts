import type { AccountingEntry, HarnessContextUsage } from '../../contracts/harness/usage.ts';
import { SerialQueue } from '../../support/serial-queue.ts';
import type { ModelUsageFact, TransportMessage } from '../engine-transport.ts';
import type { AccountingStore } from '../ports.ts';
import { contribution, emptyEntry, replaceContribution } from './totals.ts';

const SUMMARY = 'summary';
/** A history read of this length may have been cut off. */
const MAX_HISTORY = 10_000;
/** Each of them is read whole again when the engine's events reconnect. Older ones are, at their next prompt. */
const MAX_TRACKED = 20;

interface AccountingOptions {
  readonly store: AccountingStore;
  readonly load: (sessionId: string) => Promise<readonly TransportMessage[]>;
  readonly loadMessage: (sessionId: string, messageId: string) => Promise<TransportMessage>;
  readonly models: (sessionId: string) => Promise<readonly ModelUsageFact[]>;
  readonly changed: (usage: HarnessContextUsage) => void;
  readonly failed: (error: unknown) => void;
}

/** Work is never aborted: it finds that its chat's record is no longer the tracked one. */
interface TrackedChat {
  readonly work: SerialQueue;
  models: readonly ModelUsageFact[];
  /** Counts reads from the engine; a message observed before one may be older than what was read. */
  readVersion: number;
}

/** Each chat's context use and cost: built from its history once, then kept up message by message. */
export class PersistentContextAccounting {
  readonly #options: AccountingOptions;
  readonly #tracked = new Map<string, TrackedChat>();

  constructor(options: AccountingOptions) {
    this.#options = options;
  }

  read(sessionId: string): HarnessContextUsage {
    return this.#summary(sessionId).usage;
  }

  reconcile(sessionId: string): void {
    if (this.#tracked.has(sessionId)) return;
    const chat = { work: new SerialQueue(), models: [], readVersion: 0 };
    this.#tracked.set(sessionId, chat);
    const [oldest] = this.#tracked.keys();
    if (this.#tracked.size > MAX_TRACKED) this.#tracked.delete(oldest!);
    this.#rebuild(sessionId, chat);
  }

  reconnect(): void {
    for (const [sessionId, chat] of this.#tracked) this.#rebuild(sessionId, chat);
  }

  observe(sessionId: string, observed: TransportMessage): void {
    const chat = this.#tracked.get(sessionId);
    if (!chat) return;
    // The chat that was silent for longest stands first.
    this.#tracked.delete(sessionId);
    this.#tracked.set(sessionId, chat);
    const { readVersion } = chat;
    this.#queue(sessionId, chat, async (isCurrent) => {
      let message = observed;
      if (chat.readVersion !== readVersion) {
        message = await this.#options.loadMessage(sessionId, observed.id);
        if (!isCurrent()) return;
        chat.readVersion += 1;
      }
      if (message.id !== observed.id) throw new Error('Accounting message mismatch');
      this.#commit(sessionId, () => this.#apply(sessionId, this.#summary(sessionId), message, chat.models));
    });
  }

  /** The next prompt builds the chat's totals afresh. */
  invalidate(sessionId: string): void {
    const { store, failed, changed } = this.#options;
    this.#tracked.delete(sessionId);
    try {
      store.transaction(() => store.clear(sessionId));
    } catch (error) {
      failed(error);
    }
    changed(emptyEntry(sessionId).usage);
  }

  /** Stops all work and keeps what is stored. */
  suspend(): void {
    this.#tracked.clear();
  }

  #rebuild(sessionId: string, chat: TrackedChat): void {
    const { load, models, store } = this.#options;
    this.#queue(sessionId, chat, async (isCurrent) => {
      const [messages, facts] = await Promise.all([load(sessionId), models(sessionId)]);
      if (!isCurrent()) return;
      if (messages.length >= MAX_HISTORY)
        throw new Error('Accounting history exceeds the reconciliation boundary');
      chat.models = facts;
      chat.readVersion += 1;
      this.#commit(sessionId, () => {
        store.clear(sessionId);
        return messages.reduce(
          (total, message) => this.#apply(sessionId, total, message, facts),
          emptyEntry(sessionId),
        );
      });
    });
  }

  #commit(sessionId: string, newTotal: () => AccountingEntry): void {
    const { store, changed } = this.#options;
    const { usage } = store.transaction(() => {
      const total = newTotal();
      store.set(sessionId, SUMMARY, total);
      return total;
    });
    changed(usage);
  }

  #apply(
    sessionId: string,
    total: AccountingEntry,
    message: TransportMessage,
    models: readonly ModelUsageFact[],
  ) {
    if (message.sessionId !== sessionId) throw new Error('Accounting session mismatch');
    const { store } = this.#options;
    const key = `message:${message.id}`;
    const prior = store.get(sessionId, key) ?? emptyEntry(sessionId);
    const next = contribution(message, models);
    store.set(sessionId, key, next);
    return replaceContribution(total, prior, next);
  }

  #summary(sessionId: string): AccountingEntry {
    return this.#options.store.get(sessionId, SUMMARY) ?? emptyEntry(sessionId);
  }

  #queue(sessionId: string, chat: TrackedChat, operation: (isCurrent: () => boolean) => Promise<void>): void {
    const isCurrent = () => this.#tracked.get(sessionId) === chat;
    void chat.work.run(async () => {
      try {
        if (isCurrent()) await operation(isCurrent);
      } catch (error) {
        if (!isCurrent()) return;
        this.invalidate(sessionId);
        this.#options.failed(error);
      }
    });
  }
}
