/*
 * Finds the functions for a page's message by the name of its channel. A name has at most one
 * handler, whose value or error goes back through ask, and any number of listeners, which tell
 * calls without a result. Each registration returns the function that undoes it.
 */
import type { ChannelsPort, Remove, Sender } from '../ports.ts';

type Handler = (sender: Sender, ...values: unknown[]) => unknown;
type Listener = (sender: Sender, ...values: unknown[]) => void;

/** Routes the messages of all pages to the handlers and listeners of their channels. */
export class Channels implements ChannelsPort {
  readonly #handlers = new Map<string, Handler>();
  readonly #listeners = new Map<string, Set<Listener>>();
  readonly #report: (fault: unknown) => void;

  constructor(report: (fault: unknown) => void) {
    this.#report = report;
  }

  answer(name: string, handler: Handler): Remove {
    if (this.#handlers.has(name)) throw new Error(`"${name}" is answered already.`);
    this.#handlers.set(name, handler);
    return () => {
      // The name may belong to a later handler by now.
      if (this.#handlers.get(name) === handler) this.#handlers.delete(name);
    };
  }

  hear(name: string, listener: Listener): Remove {
    // The wrapper makes each registration distinct: the same listener added twice is called twice,
    // and each remover takes away only its own.
    const call: Listener = (...values) => listener(...values);
    const listeners = this.#listeners.get(name) ?? new Set();
    this.#listeners.set(name, listeners.add(call));
    return () => void listeners.delete(call);
  }

  async ask(sender: Sender, name: string, values: readonly unknown[]): Promise<unknown> {
    const handler = this.#handlers.get(name);
    if (handler === undefined) throw new Error(`Nothing answers "${name}".`);
    return await handler(sender, ...values);
  }

  tell(sender: Sender, name: string, values: readonly unknown[]): void {
    // The copy keeps a listener that adds or removes others from changing the round in progress.
    for (const listener of Array.from(this.#listeners.get(name) ?? [])) {
      try {
        listener(sender, ...values);
      } catch (error) {
        this.#report(error);
      }
    }
  }
}
