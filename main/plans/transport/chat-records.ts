import { KeyedQueue } from '../../support/serial-queue.ts';
import { withTurnFields, type PlanSessionRecord } from '../records/record.ts';
import { endedReply, lastWrittenAt, toolCalls } from './messages.ts';
import type { PlanTransportOptions } from './options.ts';

type Change = (record: PlanSessionRecord) => PlanSessionRecord;
type Options = Pick<PlanTransportOptions, 'store' | 'snapshots' | 'onUsageError'>;

/** The store's only writer. A chat's writes run one at a time, each on the record that the one before left. */
export class ChatRecords {
  readonly #options: Options;
  readonly #isLive: (sessionId: string) => boolean;
  readonly #writes = new KeyedQueue();

  constructor(options: Options, isLive: (sessionId: string) => boolean) {
    this.#options = options;
    this.#isLive = isLive;
  }

  get(sessionId: string): Promise<PlanSessionRecord | null> {
    return this.#options.store.get(sessionId);
  }

  /** As `get`, and a reply that nothing can finish any more is ended as cancelled first. */
  async settled(sessionId: string): Promise<PlanSessionRecord | null> {
    const record = await this.get(sessionId);
    return record && !this.#isLive(sessionId) ? this.#settle(record) : record;
  }

  async #settle(record: PlanSessionRecord): Promise<PlanSessionRecord> {
    const abandoned = new Set(
      record.messages.filter(({ state }) => state === 'streaming').map(({ id }) => id),
    );
    if (abandoned.size === 0) return record;
    const change: Change = (stored) => ({
      ...stored,
      messages: stored.messages.map((message) =>
        abandoned.has(message.id) && message.state === 'streaming'
          ? endedReply(message, 'cancelled', lastWrittenAt(message))
          : message,
      ),
    });
    const settled = (await this.update(record.sessionId, change).catch(() => null)) ?? change(record);
    // Whoever reads the chat need not wait for Git.
    void this.#recoverStep(settled).catch(this.#options.onUsageError);
    return settled;
  }

  /** Makes up for the end of a turn that was cut off with the runtime: what the agent did to the folder. */
  async #recoverStep({ sessionId, turns, messages }: PlanSessionRecord): Promise<void> {
    const turn = turns.at(-1);
    if (!turn?.snapshot || turn.endSnapshot) return;
    const calls = toolCalls(messages.slice(messages.findIndex(({ id }) => id === turn.messageId)));
    const step = calls.length > 0 && (await this.#options.snapshots.step(sessionId, turn.snapshot, calls));
    if (!step) return;
    const fields = { snapshot: step.before, endSnapshot: step.after };
    await this.update(sessionId, (record) => withTurnFields(record, turn.messageId, fields));
  }

  create(record: PlanSessionRecord): Promise<void> {
    return this.#writes.run(record.sessionId, () => this.#options.store.save(record));
  }

  /** Returns the record as written; null when the chat has none. */
  update(sessionId: string, change: Change): Promise<PlanSessionRecord | null> {
    return this.#writes.run(sessionId, async () => {
      const stored = await this.get(sessionId);
      if (!stored) return null;
      const record = change(stored);
      await this.#options.store.save(record);
      return record;
    });
  }

  /** Never rejects: the failure goes to `onUsageError`. */
  async quietUpdate(sessionId: string, change: Change): Promise<void> {
    await this.update(sessionId, change).catch(this.#options.onUsageError);
  }

  delete(sessionId: string): Promise<void> {
    return this.#writes.run(sessionId, () => this.#options.store.delete(sessionId));
  }
}
