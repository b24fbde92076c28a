// The value model. A program's object is never an object of the platform: its keys live in Maps, so no name
// ("constructor", "__proto__") leads out of it.
import { typeError } from './failures.ts';

export type Key = string | symbol;
export type Value = undefined | null | boolean | number | string | symbol | Obj | ToolReference;

export const IteratorSymbol = Symbol('videvedo.iterator');
export const AsyncIteratorSymbol = Symbol('videvedo.async-iterator');

/** A path into the granted tools. Nothing is looked up until it is called or listed. */
export class ToolReference {
  readonly path: readonly string[];

  constructor(path: readonly string[]) {
    this.path = path;
  }
}

export const DONE: unique symbol = Symbol('done');

/** The one form of synchronous iteration. */
export interface Cursor {
  /** The next value, or `DONE`. */
  next(): Value;
  close(): void;
}

export const WRITABLE = 1;
export const ENUMERABLE = 2;
export const CONFIGURABLE = 4;
export const DATA = WRITABLE | ENUMERABLE | CONFIGURABLE;
export const HIDDEN = WRITABLE | CONFIGURABLE;
export const READONLY = CONFIGURABLE;
export const FROZEN = 0;

/** Only built-in prototypes have these, so reading a property never runs program code. */
interface Accessor {
  readonly get: (receiver: Value) => Value;
  readonly set?: ((receiver: Value, value: Value) => void) | undefined;
}

export interface Slot {
  value: Value;
  flags: number;
  readonly accessor: Accessor | undefined;
}

export const dataSlot = (value: Value, flags: number): Slot => ({ value, flags, accessor: undefined });

const MAX_ARRAY_INDEX = 4_294_967_295;

/** The index that a key names, or -1. */
export function parseArrayIndex(key: Key): number {
  if (typeof key !== 'string') return -1;
  const first = key.charCodeAt(0);
  if (!(first >= 48 && first <= 57)) return -1;
  const index = Number(key) >>> 0;
  return index < MAX_ARRAY_INDEX && String(index) === key ? index : -1;
}

/** Each shape copies the keys of its parent, which is quadratic. */
const MAX_SHAPE_KEYS = 32;
/** Keys that come from data would grow the tree of shapes for ever. */
const MAX_SHAPE_BRANCHES = 512;

/** The keys of all objects that got the same ordinary properties in the same order. */
export class Shape {
  readonly keys: readonly string[];
  readonly positions: ReadonlyMap<Key, number>;
  readonly #branches = new Map<Key, Shape>();

  constructor(keys: readonly string[]) {
    this.keys = keys;
    this.positions = new Map(keys.map((key, position) => [key, position]));
  }

  /** The shape with one more key, or null where the object needs a table of its own. */
  with(key: Key): Shape | null {
    let shape = this.#branches.get(key);
    if (shape) return shape;
    if (typeof key !== 'string' || parseArrayIndex(key) >= 0 || this.positions.has(key)) return null;
    if (this.keys.length >= MAX_SHAPE_KEYS || this.#branches.size >= MAX_SHAPE_BRANCHES) return null;
    shape = new Shape([...this.keys, key]);
    this.#branches.set(key, shape);
    return shape;
  }
}

const NO_VALUES: Value[] = [];

/**
 * Holds its properties in one of two ways: as `values` in the order of a shared `shape`, while all are ordinary and
 * none is an index; or else in a `table` of its own.
 */
export class Obj {
  // Declared only: field initializers would run a second time for every object that a program makes.
  declare readonly proto: Obj | null;
  declare shape: Shape | null;
  declare values: Value[];
  declare table: Map<Key, Slot> | null;
  declare extensible: boolean;
  /** Marks what a walk over data has seen. A set would make each of the many walks several times as slow. */
  declare lastWalk: object | null;

  constructor(proto: Obj | null, shape: Shape | null = null, values: Value[] = NO_VALUES) {
    this.proto = proto;
    this.shape = shape;
    this.values = values;
    this.table = null;
    this.extensible = true;
    this.lastWalk = null;
  }

  get tag(): string {
    return 'Object';
  }

  /** The words for this kind of value in a message. */
  get describe(): string {
    const { tag } = this;
    return tag === 'Object' ? 'a data object' : `${/^[AEIO]/.test(tag) ? 'an' : 'a'} ${tag}`;
  }

  /** The string form, without any method of the program. */
  toString(): string {
    return `[object ${this.tag}]`;
  }

  toNumber(): number {
    return Number(this.toString());
  }

  /** The console form. */
  inspect(item: (child: Value) => string): string {
    return `{${this.entries()
      .map(([key, value]) => `${JSON.stringify(key)}:${item(value)}`)
      .join(',')}}`;
  }

  /** A copy for a host function. */
  toHost(item: (child: Value) => unknown): unknown {
    const fields = this.entries().filter(([key]) => key !== '__proto__');
    return Object.fromEntries(fields.map(([key, value]) => [key, item(value)]));
  }

  /** The built-in iteration of this kind, which goes before any `Symbol.iterator` member. */
  iterator(_arrayPrototype: Obj): Cursor | undefined {
    return undefined;
  }

  /** Only a slot of the table may be written to; the others are copies. */
  own(key: Key): Slot | undefined {
    if (this.shape === null) return this.table?.get(key);
    const position = this.shape.positions.get(key);
    return position === undefined ? undefined : dataSlot(this.values[position], DATA);
  }

  getOwn(key: Key): Value {
    if (this.shape !== null) {
      const position = this.shape.positions.get(key);
      return position === undefined ? undefined : this.values[position];
    }
    const slot = this.own(key);
    return slot?.accessor ? slot.accessor.get(this) : slot?.value;
  }

  get(key: Key, receiver: Value = this): Value {
    if (this.shape !== null) {
      const position = this.shape.positions.get(key);
      if (position !== undefined) return this.values[position];
    } else {
      const slot = this.own(key);
      if (slot !== undefined) return slot.accessor === undefined ? slot.value : slot.accessor.get(receiver);
    }
    return this.proto === null ? undefined : this.proto.get(key, receiver);
  }

  has(key: Key): boolean {
    return this.#find(key) !== undefined;
  }

  inheritsFrom(prototype: Obj): boolean {
    for (let object = this.proto; object; object = object.proto) if (object === prototype) return true;
    return false;
  }

  /** A program's assignment. Returns false when it is refused. */
  set(key: Key, value: Value): boolean {
    const position = this.shape?.positions.get(key);
    if (position !== undefined) {
      this.values[position] = value;
      return true;
    }
    const own = this.own(key);
    const slot = own ?? (this.proto === null ? undefined : this.proto.#find(key));
    if (slot?.accessor) {
      slot.accessor.set?.(this, value);
      return slot.accessor.set !== undefined;
    }
    if (slot && !(slot.flags & WRITABLE)) return false;
    const written = this.writeElement(key, value);
    if (written !== undefined) return written;
    if (own) own.value = value;
    else {
      this.rejectAddition(key);
      this.define(key, value);
    }
    return true;
  }

  /** The engine's own definition: no setter runs and nothing refuses it. */
  define(key: Key, value: Value, flags: number = DATA): void {
    if (this.shape !== null && flags === DATA) {
      const position = this.shape.positions.get(key);
      const shape = position === undefined ? this.shape.with(key) : this.shape;
      if (shape !== null) {
        this.shape = shape;
        this.values[position ?? this.values.length] = value;
        return;
      }
    }
    if (this.writeElement(key, value) === undefined) this.ownTable().set(key, dataSlot(value, flags));
  }

  defineAccessor(key: Key, accessor: Accessor): void {
    this.ownTable().set(key, { value: undefined, flags: CONFIGURABLE, accessor });
  }

  /** A program's `delete`. Returns false when it is refused. */
  remove(key: Key): boolean {
    const slot = this.own(key);
    if (!slot) return true;
    return (slot.flags & CONFIGURABLE) !== 0 && this.ownTable().delete(key);
  }

  /**
   * The own keys with these attributes: indices in ascending order, then the other strings and at last the symbols,
   * as they were added.
   */
  ownKeys(required: 0 | typeof ENUMERABLE = 0): readonly Key[] {
    if (this.shape !== null) return this.shape.keys;
    const indices: number[] = [];
    const names: Key[] = [];
    const symbols: Key[] = [];
    this.table?.forEach(({ flags }, key) => {
      if ((flags & required) !== required) return;
      const index = parseArrayIndex(key);
      if (index >= 0) indices.push(index);
      else (typeof key === 'string' ? names : symbols).push(key);
    });
    const sorted: Key[] = indices.sort((left, right) => left - right).map(String);
    return sorted.concat(names, symbols);
  }

  isEnumerable(key: Key): boolean {
    return ((this.own(key)?.flags ?? 0) & ENUMERABLE) !== 0;
  }

  /** What spread and `Object.assign` copy. */
  enumerableKeys(): readonly Key[] {
    return this.ownKeys(ENUMERABLE);
  }

  keys(): readonly string[] {
    const keys = this.enumerableKeys();
    return typeof keys.at(-1) === 'symbol'
      ? keys.filter((key) => typeof key === 'string')
      : (keys as string[]);
  }

  entries(): [string, Value][] {
    return this.keys().map((key) => [key, this.getOwn(key)]);
  }

  /** The values of all own properties, in no order. */
  children(): readonly Value[] {
    return this.table === null ? this.values : Array.from(this.table.values(), (slot) => slot.value);
  }

  /** Takes attributes from every own property. */
  restrict(removedFlags: number): void {
    for (const slot of this.ownTable().values()) slot.flags &= ~removedFlags;
  }

  /** Writes what an indexed object keeps outside its table. Undefined where the key names nothing of that kind. */
  protected writeElement(_key: Key, _value: Value): boolean | undefined {
    return undefined;
  }

  protected rejectAddition(key: Key): void {
    if (!this.extensible) throw typeError(`Cannot add property ${String(key)}, object is not extensible.`);
  }

  protected ownTable(): Map<Key, Slot> {
    if (this.table !== null) return this.table;
    const { shape, values } = this;
    this.shape = null;
    this.values = NO_VALUES;
    this.table = new Map(shape?.keys.map((key, position) => [key, dataSlot(values[position], DATA)]));
    return this.table;
  }

  #find(key: Key): Slot | undefined {
    return this.own(key) ?? (this.proto === null ? undefined : this.proto.#find(key));
  }
}

/** The three coercions run no program code. */
export function coerceToString(value: Value): string {
  if (typeof value === 'string') return value;
  if (value instanceof ToolReference) return '[object Object]';
  return value instanceof Obj ? value.toString() : String(value);
}

export function coerceToNumber(value: Value): number {
  if (typeof value === 'number') return value;
  if (value instanceof ToolReference) return NaN;
  return value instanceof Obj ? value.toNumber() : Number(value);
}

export const coerceToInteger = (value: Value): number => Math.trunc(coerceToNumber(value)) || 0;

export const propertyKey = (value: Value): Key => (typeof value === 'symbol' ? value : coerceToString(value));

export const isNullish = (value: Value): value is null | undefined => value === null || value === undefined;

/** A cursor over an iterator of the platform, which needs no closing. */
export function hostCursor<Item>(items: Iterable<Item>, convert?: (item: Item) => Value): Cursor {
  const iterator = items[Symbol.iterator]();
  return {
    next() {
      const step = iterator.next();
      if (step.done) return DONE;
      return convert ? convert(step.value) : (step.value as Value);
    },
    close() {},
  };
}
