import { useState } from 'react';
import type { Outcome } from './outcome.ts';

/**
 * What a member asks for has one identity until it is answered: sent again after a failure it is done once, and asked for
 * again after it was done it is done again.
 */
export class Intent {
  #current: { readonly id: string; readonly content: string } | null = null;

  async carryOut<Value>(
    payload: unknown,
    send: (commandId: string) => Promise<Outcome<Value>>,
  ): Promise<Outcome<Value>> {
    const content = JSON.stringify(payload);
    const intent = this.#current?.content === content ? this.#current : { id: crypto.randomUUID(), content };
    this.#current = intent;
    const outcome = await send(intent.id);
    const isOpen = !outcome.ok && outcome.fault !== 'saved' && outcome.retryable;
    if (!isOpen && this.#current === intent) this.#current = null;
    return outcome;
  }

  /**
   * Creates one thing, even if its content changes between two tries. The try before may have created it without an
   * answer: so that one is repeated, and `revise` gives what it created the new content.
   */
  async create<Payload, Value>(payload: Payload, { send, revise }: Creation<Payload, Value>) {
    const earlier = this.#current;
    if (earlier && earlier.content !== JSON.stringify(payload)) {
      const sent = JSON.parse(earlier.content) as Payload;
      const created = await this.carryOut(sent, (id) => send(sent, id));
      if (created.ok) {
        const revised = await revise(created.value, sent);
        if (!revised.ok && revised.fault !== 'saved') this.#current = earlier;
        return revised;
      }
      if (created.fault === 'saved') {
        // Without the created thing there is nothing to revise yet.
        this.#current = earlier;
        return { ok: false, fault: 'offline', retryable: true } as const;
      }
      if (this.#current) return created;
    }
    return this.carryOut(payload, (id) => send(payload, id));
  }
}

interface Creation<Payload, Value> {
  readonly send: (payload: Payload, commandId: string) => Promise<Outcome<Value>>;
  /** Gets what exists already, and what it was created from. */
  readonly revise: (created: Value, sent: Payload) => Promise<Outcome<Value>>;
}

/** One intent for each of several things that can be changed independently. */
export class Intents {
  readonly #byKey = new Map<string, Intent>();

  of(key: string): Intent {
    const intent = this.#byKey.get(key) ?? new Intent();
    this.#byKey.set(key, intent);
    return intent;
  }
}

export function useIntent(): Intent {
  return useState(() => new Intent())[0];
}
