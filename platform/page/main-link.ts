/*
 * Exchanges calls, one-way messages and pushes with the main process over a channel that carries
 * only strings. `ask` keeps a promise under a fresh number until `receive` gets the answer or
 * failure with that number, while pushes go to the listeners that `hear` added under their name.
 * Outgoing values are encoded, written as JSON and cut into pieces; incoming pieces are joined
 * before parsing.
 */
import { decode, encode } from './values.ts';
import { cutMessage, MessageJoiner, type FromPage, type ToPage } from './messages.ts';

// Standard in the browser, not yet in the compiler's library.
interface Base64Bytes extends Uint8Array {
  toBase64(): string;
}
const toBase64 = (bytes: Uint8Array) => (bytes as Base64Bytes).toBase64();
const toBytes = (text: string) =>
  (Uint8Array as unknown as { fromBase64(text: string): Uint8Array }).fromBase64(text);

/** The bridge's end of the line to the main process. */
export class MainLink {
  readonly #transmit: (piece: string) => void;
  readonly #calls = new Map<number, PromiseWithResolvers<unknown>>();
  readonly #listeners = new Map<string, Set<(value: unknown) => void>>();
  readonly #joiner = new MessageJoiner();
  #lastCall = 0;

  constructor(transmit: (piece: string) => void) {
    this.#transmit = transmit;
  }

  ask(kind: 'ask' | 'request', name: string, values: readonly unknown[]): Promise<unknown> {
    const call = ++this.#lastCall;
    const settled = Promise.withResolvers<unknown>();
    this.#calls.set(call, settled);
    // A value that cannot be encoded throws in here; the caller then gets a rejected promise, and
    // no entry stays behind for an answer that will not come.
    try {
      this.#send([kind, call, name, encode(values, toBase64)]);
    } catch (error) {
      this.#calls.delete(call);
      settled.reject(error);
    }
    return settled.promise;
  }

  tell(kind: 'tell' | 'report', name: string, values: readonly unknown[]): void {
    this.#send([kind, name, encode(values, toBase64)]);
  }

  hear(name: string, listener: (value: unknown) => void): () => void {
    // A fresh wrapper lets the same function be added twice, with each returned function removing
    // its own entry only.
    const call = (value: unknown) => listener(value);
    const listeners = this.#listeners.get(name) ?? new Set();
    this.#listeners.set(name, listeners.add(call));
    return () => void listeners.delete(call);
  }

  receive(piece: string): void {
    const text = this.#joiner.add(piece);
    if (text === null) return;
    const message = JSON.parse(text) as ToPage;
    if (message[0] === 'push') {
      const value = decode(message[2], toBytes);
      // Copied first, so listeners added or removed during the push do not change this round.
      for (const listener of Array.from(this.#listeners.get(message[1]) ?? [])) {
        try {
          listener(value);
        } catch (error) {
          reportError(error);
        }
      }
      return;
    }
    const settled = this.#calls.get(message[1]);
    this.#calls.delete(message[1]);
    if (message[0] === 'answer') settled?.resolve(decode(message[2], toBytes));
    else settled?.reject(new Error(message[2]));
  }

  #send(message: FromPage): void {
    cutMessage(JSON.stringify(message), this.#transmit);
  }
}
