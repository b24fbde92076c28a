// Program values to JSON data and back: for tool calls, the program's result, and the JSON global.
import type { JsonValue } from '../../../contracts/values/json.ts';
import type { Scheduler, Task } from '../tasks/scheduler.ts';
import { invalidData, rangeError, typeError } from './failures.ts';
import { Arr, Callable, ErrorObj, PromiseObj } from './kinds.ts';
import { MAX_VALUE_DEPTH } from './limits.ts';
import { Obj, type Value } from './object.ts';
import { isFunction } from './references.ts';
import { Bytes, HeadersObj, SetObj, URLSearchParamsObj } from './wrappers.ts';

/** Undefined tells the container to leave the entry out. */
export type Converted = JsonValue | undefined;

export const AWAIT_HINT = 'await it first - e.g. `const result = await tools.ns.tool(...)`.';

/** What a conversion uses of its run. */
interface Context {
  readonly scheduler: Pick<Scheduler, 'markObserved'>;
  tick(): void;
  call(callee: Value, self: Value, args: readonly Value[]): Value;
  array(items: Value[]): Arr;
  object(): Obj;
  record(fields: Readonly<Record<string, Value>>): Obj;
}

/**
 * One instance serves one conversion. If a failure unwinds the walk, nothing empties #path again,
 * so each entry point below makes a new Walk.
 */
class Walk {
  readonly #ctx: Context;
  readonly #forHost: boolean;
  readonly #replacer: Callable | undefined;
  /**
   * Holds the containers from the root down to the one being converted, not all that were seen. An
   * object that sits in two sibling fields is therefore converted twice, and just a container
   * inside itself counts as circular.
   */
  readonly #path = new Set<Obj>();

  constructor(ctx: Context, mode: 'boundary' | 'json', replacer?: Callable) {
    this.#ctx = ctx;
    this.#forHost = mode === 'boundary';
    this.#replacer = replacer;
  }

  /**
   * The root gets a holder too, with the empty string as its key, because JSON.stringify also
   * calls a replacer for the root that way.
   */
  run(value: Value): Task<Converted> {
    return this.#visit(this.#ctx.record({ '': value }), '', value, 0);
  }

  /**
   * Pauses at promises alone: whoever drives the walk sends back the fulfilled value, or throws
   * the failure in at the yield. The order matters: promise first, then `toJSON`, then the
   * replacer, and the checks by type see what those left.
   */
  *#visit(holder: Obj, key: string, found: Value, depth: number): Task<Converted> {
    const ctx = this.#ctx;
    ctx.tick();
    // The root has depth 0 and its direct entries depth 1. A value at exactly MAX_VALUE_DEPTH
    // still passes.
    if (depth > MAX_VALUE_DEPTH) throw rangeError(`Value exceeds the maximum depth of ${MAX_VALUE_DEPTH}.`);
    let value = found instanceof PromiseObj ? yield found : found;
    const toJSON = value instanceof Obj ? value.get('toJSON') : undefined;
    if (toJSON instanceof Callable) value = ctx.call(toJSON, value, [key]);
    // The replacer receives what `toJSON` returned, with the container as its `this`.
    if (this.#replacer) value = ctx.call(this.#replacer, holder, [key, value]);

    if (value === undefined || isFunction(value)) return undefined;
    if (typeof value === 'number') return Number.isFinite(value) ? value : null;
    if (value === null || typeof value === 'string' || typeof value === 'boolean') return value;
    if (!(value instanceof Obj)) return {};
    if (value instanceof HeadersObj) return Object.fromEntries(value.data);
    if (this.#forHost && value instanceof URLSearchParamsObj) return value.toString();
    if (this.#forHost && value instanceof Bytes) {
      throw invalidData(
        'A Uint8Array cannot cross to the host; pass text instead, e.g. `new TextDecoder().decode(bytes)` or `bytes.toBase64()`.',
      );
    }

    // The new array, not the set, goes on #path. A set that contains itself is therefore stopped
    // by the depth limit instead of the circularity check.
    const container = this.#forHost && value instanceof SetObj ? ctx.array([...value.data]) : value;
    if (this.#path.has(container)) throw typeError('Converting circular structure to JSON.');
    this.#path.add(container);
    const data = yield* container instanceof Arr
      ? this.#list(container, depth + 1)
      : this.#map(container, depth + 1);
    this.#path.delete(container);
    return data;
  }

  /** Spares most values of a large result a generator of their own. */
  #isFinal(value: Value, depth: number): value is string | number {
    // NaN and the infinities must go through #visit to become null, and a value beyond the depth
    // limit must go there to be refused. With a replacer nothing is final, since it has to see
    // each entry.
    return (
      (typeof value === 'string' || Number.isFinite(value)) && !this.#replacer && depth <= MAX_VALUE_DEPTH
    );
  }

  *#list(array: Arr, depth: number): Task<JsonValue> {
    const list: JsonValue[] = [];
    // The length is read once, so items that a `toJSON` method appends meanwhile are not visited.
    for (let index = 0, { length } = array.items; index < length; index += 1) {
      const item = array.items[index];
      // A list cannot leave an entry out without shifting the rest, so undefined becomes null: [1,
      // undefined, NaN] gives [1, null, null].
      list.push(
        this.#isFinal(item, depth) ? item : ((yield* this.#visit(array, String(index), item, depth)) ?? null),
      );
    }
    return list;
  }

  *#map(object: Obj, depth: number): Task<JsonValue> {
    const entries: [string, JsonValue][] = [];
    // An error puts its name and message first. Should `keys()` repeat one of them,
    // Object.fromEntries keeps a single field.
    for (const key of object instanceof ErrorObj ? ['name', 'message', ...object.keys()] : object.keys()) {
      // In JSON mode the key stays, and Object.fromEntries defines it as an ordinary own field
      // instead of setting a prototype.
      if (this.#forHost && key === '__proto__') continue;
      const field = object.get(key);
      const data = this.#isFinal(field, depth) ? field : yield* this.#visit(object, key, field, depth);
      if (data !== undefined) entries.push([key, data]);
    }
    return Object.fromEntries(entries);
  }
}

/** Awaits the promises that it finds. */
export const toBoundary = (ctx: Context, value: Value): Task<Converted> =>
  new Walk(ctx, 'boundary').run(value);

/** For a plain call, which cannot wait: it takes the outcome of a settled promise and refuses a pending one. */
export function toBoundaryNow(ctx: Context, value: Value, label: string): Converted {
  const walk = toBoundary(ctx, value);
  // Drives the generator by hand, with the outcome of each promise as the reply to its yield.
  for (let step = walk.next(); ;) {
    if (step.done) return step.value;
    const promise = step.value as PromiseObj;
    if (promise.state === 'pending')
      throw invalidData(`${label} received an un-awaited Promise; ${AWAIT_HINT}`);
    ctx.scheduler.markObserved(promise);
    // #visit does not catch at its yield, so a rejection thrown in here comes straight out of this
    // function.
    step = promise.state === 'fulfilled' ? walk.next(promise.value) : walk.throw(promise.failure);
  }
}

/**
 * A single `next()` runs the whole walk unless it meets a promise. Even a settled promise is
 * refused here, unlike in `toBoundaryNow`.
 */
export function toJson(ctx: Context, value: Value, replacer?: Callable): Converted {
  const step = new Walk(ctx, 'json', replacer).run(value).next();
  if (!step.done) throw invalidData(`JSON.stringify received an un-awaited Promise; ${AWAIT_HINT}`);
  return step.value;
}

export function fromJson(ctx: Context, data: Converted): Value {
  if (typeof data !== 'object' || data === null) return data;
  if (Array.isArray(data)) return ctx.array(data.map((item: JsonValue) => fromJson(ctx, item)));
  const object = ctx.object();
  for (const [key, field] of Object.entries(data)) object.define(key, fromJson(ctx, field));
  return object;
}
