// Arrays, errors and the values that carry no data.
import type { Node } from 'acorn';
import { type PendingThrow, rangeError } from './failures.ts';
import { checkArrayLength, MAX_ARRAY_LENGTH } from './limits.ts';
import {
  coerceToNumber,
  coerceToString,
  CONFIGURABLE,
  type Cursor,
  DATA,
  dataSlot,
  type ENUMERABLE,
  HIDDEN,
  hostCursor,
  isNullish,
  type Key,
  Obj,
  parseArrayIndex,
  READONLY,
  type Slot,
  type Value,
  WRITABLE,
} from './object.ts';

/**
 * Nested arrays end up in one flat text, because `coerceToString` calls their own `toString`: [1,
 * [2, 3]] joined with a comma gives 1,2,3. Holes survive `map`, and `join` writes nothing for
 * them.
 */
const joinItems = (items: readonly Value[], separator: string): string =>
  items.map((item) => (isNullish(item) ? '' : coerceToString(item))).join(separator);

/**
 * Elements and `length` live in the platform array `items`, other keys in the inherited table. The
 * overrides below must agree on that split, since `get`, `set` and `define` of `Obj` reach
 * elements through `own` and `writeElement`.
 */
export class Arr extends Obj {
  /** May have holes. */
  declare readonly items: Value[];
  /** The attributes that all elements share. */
  declare elements: number;

  constructor(proto: Obj, items: Value[]) {
    // Passing no shape leaves `shape` null. With one, `get` would look there and never call the
    // `own` override, so elements would not be found.
    super(proto);
    // The array is kept, not copied, so a later change to it by the caller shows in this object.
    this.items = items;
    this.elements = DATA;
  }

  override get tag(): string {
    return 'Array';
  }

  override get describe(): string {
    return 'an array';
  }

  override toString(): string {
    return joinItems(this.items, ',');
  }

  override inspect(item: (child: Value) => string): string {
    return `[${this.items.map((child) => item(child)).join(',')}]`;
  }

  override toHost(item: (child: Value) => unknown): unknown {
    return this.items.map((child) => item(child));
  }

  /**
   * The platform iterator reads the live array: elements appended during a loop are still visited,
   * and a hole yields undefined.
   */
  override iterator(): Cursor {
    return hostCursor(this.items);
  }

  override own(key: Key): Slot | undefined {
    // The mask leaves `length` neither enumerable nor deletable. It turns read-only together with
    // the elements, once `restrict` takes WRITABLE away.
    if (key === 'length') return dataSlot(this.items.length, this.elements & WRITABLE);
    const index = parseArrayIndex(key);
    if (index < 0) return this.table?.get(key);
    // A hole is not an own property, so `get` goes on to the prototype. Testing with `in` tells it
    // apart from an element that holds undefined.
    return index in this.items ? dataSlot(this.items[index], this.elements) : undefined;
  }

  override remove(key: Key): boolean {
    const index = parseArrayIndex(key);
    if (index < 0) return super.remove(key);
    if (index in this.items && !(this.elements & CONFIGURABLE)) return false;
    // Deleting leaves a hole and does not shorten the array: removing index 1 of three elements
    // keeps `length` at 3.
    return Reflect.deleteProperty(this.items, index);
  }

  override ownKeys(required: 0 | typeof ENUMERABLE = 0): readonly Key[] {
    // `Object.keys` lists the indices in ascending order without holes. `length` is not
    // enumerable, so it appears only when no attribute is required.
    return [...Object.keys(this.items), ...(required === 0 ? ['length'] : []), ...super.ownKeys(required)];
  }

  override children(): readonly Value[] {
    // One write far beyond the end makes billions of holes.
    const items = this.items.length > MAX_ARRAY_LENGTH ? Object.values(this.items) : this.items;
    // Without a table this is the live array itself, so callers may only read it.
    return this.table === null ? items : items.concat(super.children());
  }

  override restrict(removedFlags: number): void {
    super.restrict(removedFlags);
    // One number covers all elements, so freezing a long array needs no pass over it, and elements
    // added later get the same attributes.
    this.elements &= ~removedFlags;
  }

  /**
   * True means written, false refused, and undefined that the key belongs in the table. `set` has
   * checked WRITABLE before it calls this.
   */
  protected override writeElement(key: Key, value: Value): boolean | undefined {
    const index = parseArrayIndex(key);
    if (index >= 0) {
      // Only a new index, or the filling of a hole, counts as an addition. Existing elements stay
      // writable after the object stops being extensible.
      if (!(index in this.items)) this.rejectAddition(key);
      // An index beyond the end lengthens the array: writing index 5 when `length` is 2 makes it
      // 6, with holes at 2 to 4.
      this.items[index] = value;
      return true;
    }
    if (key !== 'length') return undefined;
    const length = coerceToNumber(value);
    // The string "3" has become 3 by now and passes, while 2.5, -1 and NaN throw.
    if (!Number.isInteger(length) || length < 0) throw rangeError('Invalid array length');
    // Shortening deletes elements, so it needs CONFIGURABLE. Growing only adds holes.
    if (length < this.items.length && !(this.elements & CONFIGURABLE)) return false;
    checkArrayLength(length);
    this.items.length = length;
    return true;
  }
}

/**
 * The colon appears only between two non-empty parts: TypeError and "bad" give "TypeError: bad",
 * while a lone part stands by itself.
 */
export function joinNameAndMessage(name: string, message: string): string {
  return name && message ? `${name}: ${message}` : name || message;
}

export class ErrorObj extends Obj {
  /** The engine's error that this was made from. Thrown again, it reports that one's kind and location. */
  host: PendingThrow | undefined;

  constructor(proto: Obj, message: string | undefined) {
    super(proto);
    // With no message given, no own property is made and lookup falls through to the prototype's.
    // HIDDEN keeps the message out of `keys` and `entries`.
    if (message !== undefined) this.define('message', message, HIDDEN);
  }

  override get tag(): string {
    return 'Error';
  }

  /**
   * Both lookups follow the prototype chain, so a name set on a prototype counts. Values that are
   * not strings are replaced rather than coerced.
   */
  override toString(): string {
    const name = this.get('name');
    const message = this.get('message');
    return joinNameAndMessage(
      typeof name === 'string' ? name : 'Error',
      typeof message === 'string' ? message : '',
    );
  }

  override inspect(): string {
    return this.toString();
  }
}

export class Arguments extends Obj {
  constructor(proto: Obj, args: readonly Value[]) {
    super(proto);
    // The arguments are copied into ordinary table entries, so assigning to one does not change
    // `args`.
    args.forEach((value, index) => this.define(String(index), value));
    this.define('length', args.length, HIDDEN);
  }

  override get tag(): string {
    return 'Arguments';
  }

  override iterator(): Cursor {
    // The keys are listed once, when iteration starts, but each value is read at its own step, so
    // a change made during the loop is seen. `length` is hidden and therefore not yielded.
    return hostCursor(this.keys(), (key) => this.getOwn(key));
  }
}

/** A value that carries no data: operators and the boundary refuse it. */
export abstract class Opaque extends Obj {
  override inspect(): string {
    return '[opaque reference]';
  }
}

export abstract class Callable extends Opaque {
  declare readonly name: string;
  declare readonly length: number;

  constructor(proto: Obj, name: string, length: number) {
    super(proto);
    this.name = name;
    this.length = length;
  }

  override get tag(): string {
    return 'Function';
  }

  override get describe(): string {
    return 'a function';
  }

  override own(key: Key): Slot | undefined {
    // Only these two keys force the table into being. A lookup of another key on an untouched
    // function finds no table and goes on to the prototype.
    return (key === 'length' || key === 'name' ? this.ownTable() : this.table)?.get(key);
  }

  override ownKeys(required: 0 | typeof ENUMERABLE = 0): readonly Key[] {
    // Builds the table first, or an untouched function would list neither `length` nor `name`.
    this.ownTable();
    return super.ownKeys(required);
  }

  /** Few functions are ever asked for a property, so theirs are made on first use. */
  protected override ownTable(): Map<Key, Slot> {
    // An existing table is never refilled, so a deleted `name` does not come back. The fields
    // `name` and `length` keep their first values whatever happens to the slots.
    return (this.table ??= new Map([
      ['length', dataSlot(this.length, READONLY)],
      ['name', dataSlot(this.name, READONLY)],
    ]));
  }
}

/** The variables of one activation or loop turn. The first entry is the enclosing one. */
export type Env = unknown[];
/**
 * The callee comes in as an argument, so one body can serve several closures and find the
 * variables of each in `callee.env`.
 */
export type FunctionBody = (callee: Fn, self: Value, args: readonly Value[]) => Value;

/** A function of the program. */
export class Fn extends Callable {
  declare readonly body: FunctionBody;
  declare readonly env: Env;

  constructor(proto: Obj, name: string, length: number, body: FunctionBody, env: Env) {
    super(proto, name, length);
    this.body = body;
    this.env = env;
  }
}

export type NativeCall<Self = Value> = (self: Self, args: readonly Value[]) => Value | void;

export interface NativeOptions {
  readonly name: string;
  readonly length?: number;
  readonly call: NativeCall;
  readonly construct?: (args: readonly Value[]) => Value;
  /** False where collection methods and promise reactions refuse it as a callback. */
  readonly callback?: boolean;
}

/** A built-in function. */
export class Native extends Callable {
  readonly call: NativeCall;
  readonly construct: NativeOptions['construct'];
  readonly callback: boolean;

  /**
   * Left out, `length` is 0 and `callback` is true, so a built-in must opt out of being a
   * callback. `construct` stays undefined unless given.
   */
  constructor(proto: Obj, { name, length = 0, call, construct, callback = true }: NativeOptions) {
    super(proto, name, length);
    this.call = call;
    this.construct = construct;
    this.callback = callback;
  }
}

export interface Reaction {
  readonly onValue: (value: Value) => void;
  readonly onFailure: (failure: unknown) => void;
}

/** Only the scheduler changes it. */
export class PromiseObj extends Opaque {
  readonly id: number;
  /** The built-in call that made it, where its failures are located. */
  readonly site: Node | undefined;
  state: 'pending' | 'fulfilled' | 'rejected' = 'pending';
  value: Value;
  failure: unknown;
  reactions: Reaction[] = [];

  constructor(proto: Obj, id: number, site: Node | undefined) {
    super(proto);
    this.id = id;
    this.site = site;
  }

  override get tag(): string {
    return 'Promise';
  }

  override get describe(): string {
    return 'an un-awaited Promise';
  }

  override inspect(): string {
    return '[Promise (await it to get its value)]';
  }
}

export type RequestKind = 'next' | 'return' | 'throw';
/** Returns an iterator result, or the promise of one from an asynchronous generator. */
export type GeneratorRequest = (kind: RequestKind, value: Value) => Value;

export class GeneratorObj extends Opaque {
  /**
   * One function takes all three kinds of request, with `value` as what is sent in, returned or
   * thrown.
   */
  readonly request: GeneratorRequest;

  constructor(proto: Obj, request: GeneratorRequest) {
    super(proto);
    this.request = request;
  }

  override get tag(): string {
    return 'Generator';
  }

  override get describe(): string {
    return 'a generator';
  }
}

export class IteratorObj extends Opaque {
  readonly cursor: Cursor;

  constructor(proto: Obj, cursor: Cursor) {
    super(proto);
    this.cursor = cursor;
  }

  override get tag(): string {
    return 'Iterator';
  }

  override get describe(): string {
    return 'an iterator';
  }

  /**
   * Hands out the same cursor each time, so a second loop continues where the first one stopped.
   * An `Arr` starts afresh instead.
   */
  override iterator(): Cursor {
    return this.cursor;
  }
}
