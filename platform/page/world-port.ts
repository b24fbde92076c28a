// The page and the bridge live in two worlds of one document that share no objects. Both hold a private node of the
// document; an event on it reaches the other world at once and carries copies of plain values. Functions and promises
// stay where they are and cross as numbers.
import { isPlainRecord } from '../../main/contracts/values/records.ts';

type AnyFunction = (...values: never[]) => unknown;
type Key = string | number;
type Mutable = Record<Key, unknown>;

/** Where a function or promise stood in a value, and its number. */
type Part = readonly [path: readonly Key[], kind: 'function' | 'promise', id: number];
interface Packed {
  readonly value: unknown;
  readonly parts: readonly Part[];
}
interface PlainError {
  readonly name: string;
  readonly message: string;
  readonly code?: unknown;
}
type Message =
  | { readonly kind: 'call'; readonly id: number; readonly values: Packed }
  | { readonly kind: 'returned'; readonly value: Packed }
  | { readonly kind: 'thrown'; readonly error: PlainError }
  | { readonly kind: 'resolved'; readonly id: number; readonly value: Packed }
  | { readonly kind: 'rejected'; readonly id: number; readonly error: PlainError }
  | { readonly kind: 'dropped'; readonly id: number };

const ROOT = 0;
// Taken before the page can replace it.
const { parse } = JSON;

export class WorldPort {
  readonly #dispatch: (event: Event) => boolean;
  readonly #target: string;
  readonly #functions = new Map<number, AnyFunction>();
  readonly #promises = new Map<number, PromiseWithResolvers<unknown>>();
  readonly #collected = new FinalizationRegistry<number>((id) => this.#send({ kind: 'dropped', id }));
  #lastId = ROOT;
  #reply: Message | undefined;

  /** `root` is the one function that the other world can call from the start. */
  constructor(node: EventTarget, own: string, other: string, root: AnyFunction) {
    // Bound now: what the page does to the built-in functions later must not hand it the node.
    this.#dispatch = node.dispatchEvent.bind(node);
    this.#target = other;
    this.#functions.set(ROOT, root);
    node.addEventListener(own, (event) => {
      const { detail } = event as CustomEvent<Message | string | null>;
      this.#receive(typeof detail === 'string' ? (parse(detail) as Message) : detail);
    });
  }

  callRoot(...values: unknown[]): unknown {
    return this.#call(ROOT, values);
  }

  #send(message: Message | string): void {
    this.#dispatch(new CustomEvent(this.#target, { detail: message }));
  }

  /** Answers can be long, and the browser copies text many times faster than objects. */
  #resolve(id: number, result: unknown): void {
    const message: Message = { kind: 'resolved', id, value: this.#pack(result) };
    // What the page sends goes as it is: its own way of writing objects must not matter.
    this.#send(this.#target === 'page' && isJson(message.value.value) ? JSON.stringify(message) : message);
  }

  #call(id: number, values: readonly unknown[]): unknown {
    this.#reply = undefined;
    this.#send({ kind: 'call', id, values: this.#pack(values) });
    const reply = this.#reply as Message | undefined;
    this.#reply = undefined;
    if (reply?.kind === 'returned') return this.#unpack(reply.value);
    if (reply?.kind === 'thrown') throw rebuildError(reply.error);
    throw new TypeError('Only plain values, bytes and functions can be sent.');
  }

  #receive(message: Message | null): void {
    // A value that cannot be copied takes the whole message with it; the caller notices the missing reply.
    if (message === null) return;
    switch (message.kind) {
      case 'call':
        this.#send(this.#run(message.id, message.values));
        break;
      case 'resolved':
        this.#promises.get(message.id)?.resolve(this.#unpack(message.value));
        this.#promises.delete(message.id);
        break;
      case 'rejected':
        this.#promises.get(message.id)?.reject(rebuildError(message.error));
        this.#promises.delete(message.id);
        break;
      case 'dropped':
        if (message.id !== ROOT) this.#functions.delete(message.id);
        break;
      default:
        this.#reply = message;
    }
  }

  #run(id: number, values: Packed): Message {
    try {
      // A listener that has ended hears nothing more.
      const result: unknown = this.#functions.get(id)?.(...(this.#unpack(values) as never[]));
      return { kind: 'returned', value: this.#pack(this.#endOf(result, values.parts)) };
    } catch (error) {
      return { kind: 'thrown', error: plainError(error) };
    }
  }

  /**
   * A function that answers a call with a listener ends its subscription. The listener usually knows that function, and
   * the function the listener: a circle through both worlds, which no garbage collection finds. So the end drops it.
   */
  #endOf(result: unknown, taken: readonly Part[]): unknown {
    const listeners = taken.filter(([, kind]) => kind === 'function');
    if (typeof result !== 'function' || listeners.length === 0) return result;
    return () => {
      const value: unknown = (result as AnyFunction)();
      for (const [, , id] of listeners) this.#send({ kind: 'dropped', id });
      return value;
    };
  }

  #pack(value: unknown): Packed {
    const parts: Part[] = [];
    return { value: this.#strip(value, [], parts), parts };
  }

  #strip(value: unknown, path: Key[], parts: Part[]): unknown {
    if (typeof value === 'function') {
      const id = ++this.#lastId;
      this.#functions.set(id, value as AnyFunction);
      parts.push([[...path], 'function', id]);
      return null;
    }
    if (typeof value !== 'object' || value === null) return value;
    if (value instanceof Promise) {
      const id = ++this.#lastId;
      parts.push([[...path], 'promise', id]);
      value.then(
        (result) => this.#resolve(id, result),
        (error: unknown) => this.#send({ kind: 'rejected', id, error: plainError(error) }),
      );
      return null;
    }
    const list = Array.isArray(value);
    if (!list && !isPlainRecord(value)) return value;
    const whole = value as Mutable;
    let result = whole;
    for (const key of list ? value.keys() : Object.keys(value)) {
      const part = whole[key];
      if (typeof part !== 'function' && (typeof part !== 'object' || part === null)) continue;
      path.push(key);
      const stripped = this.#strip(part, path, parts);
      path.pop();
      if (stripped === part) continue;
      if (result === whole) result = (list ? [...value] : { ...whole }) as Mutable;
      result[key] = stripped;
    }
    return result;
  }

  #unpack({ value, parts }: Packed): unknown {
    let whole = value;
    for (const [path, kind, id] of parts) {
      const part = kind === 'function' ? this.#remoteFunction(id) : this.#remotePromise(id);
      if (path.length === 0) whole = part;
      else setWithin(whole, path, part);
    }
    return whole;
  }

  #remoteFunction(id: number): AnyFunction {
    const remote = (...values: unknown[]) => this.#call(id, values);
    this.#collected.register(remote, id);
    return remote;
  }

  #remotePromise(id: number): Promise<unknown> {
    const settled = Promise.withResolvers<unknown>();
    this.#promises.set(id, settled);
    return settled.promise;
  }
}

/** Whether the value is the same after a way as text. */
function isJson(value: unknown): boolean {
  switch (typeof value) {
    case 'string':
    case 'boolean':
      return true;
    case 'number':
      return Number.isFinite(value) && !Object.is(value, -0);
    case 'object':
      if (value === null) return true;
      return (Array.isArray(value) || isPlainRecord(value)) && Object.values(value).every(isJson);
    default:
      return false;
  }
}

/** Follows own members only: a path that the page made up cannot lead to what all objects share. */
function setWithin(whole: unknown, path: readonly Key[], part: unknown): void {
  let place = whole;
  for (const [depth, key] of path.entries()) {
    if (typeof place !== 'object' || place === null || !Object.hasOwn(place, key)) return;
    if (depth === path.length - 1) (place as Mutable)[key] = part;
    else place = (place as Mutable)[key];
  }
}

function plainError(error: unknown): PlainError {
  if (!(error instanceof Error)) return { name: 'Error', message: String(error) };
  const { name, message } = error;
  const { code } = error as { code?: unknown };
  return typeof code === 'string' || typeof code === 'number' ? { name, message, code } : { name, message };
}

function rebuildError({ name, message, code }: PlainError): Error {
  const error = new Error(message);
  error.name = name;
  return code === undefined ? error : Object.assign(error, { code });
}
