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
