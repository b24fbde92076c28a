import type { EngineToolPart } from '../../contracts/engine/parts.ts';
import { withTurnFields, type TurnEntry } from '../records/record.ts';
import type { PlanContext } from './context.ts';

/** Records what the agent did to the chat's folder for each message of a turn, so that going back can undo it. */
export class TurnFiles {
  readonly #context: PlanContext;
  readonly #sessionId: string;
  /** All tool calls of the turn so far. */
  readonly #calls: () => readonly EngineToolPart[];
  /** The snapshot from before the message that is being answered. Never rejects. */
  #before: Promise<string | null>;

  constructor(
    context: PlanContext,
    sessionId: string,
    before: string | null,
    calls: () => readonly EngineToolPart[],
  ) {
    this.#context = context;
    this.#sessionId = sessionId;
    this.#calls = calls;
    this.#before = Promise.resolve(before);
  }

  /** Call it when the agent goes on with the next message. */
  continueWith(messageId: string, answeredId: string): void {
    this.#before = this.#before.then(async (before) => {
      const changes = await this.#changesSince(before);
      const snapshot = changes ? changes.endSnapshot : await this.#context.snapshot(this.#sessionId);
      if (snapshot === null) return null;
      await this.#context.records.quietUpdate(this.#sessionId, (record) =>
        withTurnFields(withTurnFields(record, answeredId, { ...changes }), messageId, { snapshot }),
      );
      return snapshot;
    });
  }

  /** Returns what to store with the last message; null when no tool ran for it, or there are no snapshots. */
  async finish(): Promise<Partial<TurnEntry> | null> {
    return this.#changesSince(await this.#before);
  }

  /** Leaves out what others have changed meanwhile. */
  async #changesSince(before: string | null) {
    const calls = this.#calls();
    if (before === null || calls.length === 0) return null;
    const step = await this.#context.step(this.#sessionId, before, calls);
    return step && { snapshot: step.before, endSnapshot: step.after };
  }
}
