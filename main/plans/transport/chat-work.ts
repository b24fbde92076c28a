import { OpenCodeHarnessError } from '../../contracts/harness/failures.ts';
import type { TransportPrompt } from '../../harness/engine-transport.ts';
import { KeyedQueue } from '../../support/serial-queue.ts';
import type { StoredMessage } from '../records/record.ts';

export interface RunningTurn {
  /** Returns the member's message, or null when the agent does not take it into this turn. */
  steer(prompt: TransportPrompt): Promise<StoredMessage | null>;
}

/** A chat's one place for work, while a turn or a compaction holds it. */
export interface Slot {
  readonly abort: AbortController;
  turn?: RunningTurn | undefined;
}

/** Lets a chat do one thing at a time: a turn, a compaction, or a change of its history. */
export class ChatWork {
  readonly #queue = new KeyedQueue();
  readonly #slots = new Map<string, Slot>();
  readonly #waiting = new Set<{ readonly sessionId: string }>();
  readonly #asides = new Map<AbortController, Promise<void>>();
  /** How many changes of its history each chat has under way. */
  readonly #changes = new Map<string, number>();

  turn(sessionId: string): RunningTurn | undefined {
    return this.#slots.get(sessionId)?.turn;
  }

  isBusy(sessionId: string): boolean {
    return this.#queue.isBusy(sessionId);
  }

  /** Runs after what came before. Fails with "conflict" when the chat is rewound or deleted while it waits. */
  async run(sessionId: string, work: (slot: Slot) => Promise<void>): Promise<void> {
    if (this.#changes.has(sessionId)) throw new OpenCodeHarnessError('conflict');
    const ticket = { sessionId };
    this.#waiting.add(ticket);
    await this.#queue.run(sessionId, async () => {
      if (!this.#waiting.delete(ticket)) throw new OpenCodeHarnessError('conflict');
      const slot = { abort: new AbortController() };
      this.#slots.set(sessionId, slot);
      await work(slot).finally(() => this.#slots.delete(sessionId));
    });
  }

  /** Stops what the chat does, refuses what waits, and then makes the change. */
  async change(sessionId: string, change: () => Promise<void>): Promise<void> {
    this.#changes.set(sessionId, (this.#changes.get(sessionId) ?? 0) + 1);
    for (const ticket of this.#waiting) if (ticket.sessionId === sessionId) this.#waiting.delete(ticket);
    this.abort(sessionId);
    try {
      await this.#queue.run(sessionId, change);
    } finally {
      const left = (this.#changes.get(sessionId) ?? 1) - 1;
      if (left > 0) this.#changes.set(sessionId, left);
      else this.#changes.delete(sessionId);
    }
  }

  /** For work that holds no chat up, and must still end with all other. */
  aside(work: (signal: AbortSignal) => Promise<void>): void {
    const abort = new AbortController();
    this.#asides.set(
      abort,
      work(abort.signal).finally(() => this.#asides.delete(abort)),
    );
  }

  abort(sessionId: string): void {
    this.#slots.get(sessionId)?.abort.abort();
  }

  /** Settles when every chat has come to rest. */
  async stopAll(): Promise<void> {
    this.#waiting.clear();
    for (const { abort } of this.#slots.values()) abort.abort();
    for (const abort of this.#asides.keys()) abort.abort();
    await Promise.all([this.#queue.idle(), ...this.#asides.values()]);
  }
}
