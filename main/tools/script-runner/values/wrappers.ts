// Values that keep their data in an object of the platform, which a program never gets hold of.
import { Arr } from './kinds.ts';
import {
  coerceToNumber,
  type Cursor,
  DATA,
  dataSlot,
  type ENUMERABLE,
  hostCursor,
  type Key,
  Obj,
  parseArrayIndex,
  type Slot,
  type Value,
} from './object.ts';

type Show = (child: Value) => string;
type Convert = (child: Value) => unknown;

/**
 * Every step wraps its pair in a new `Arr`, which needs the run's array prototype. Writing to that
 * pair does not change the collection it came from.
 */
export const pairCursor = (pairs: Iterable<[Value, Value]>, arrayPrototype: Obj): Cursor =>
  hostCursor(pairs, (pair) => new Arr(arrayPrototype, pair));

/**
 * The platform object is held in `data`, while properties that a program adds go to the inherited
 * table. `children` therefore reports the added properties only, not the contents of a map or set.
 */
export abstract class Wrapper<Data = unknown> extends Obj {
  readonly data: Data;

  constructor(proto: Obj, data: Data) {
    // `shape` stays null, and it must: the search in `references.ts` tests for a runtime reference
    // only where `shape` is null, and would walk into this object otherwise.
    super(proto);
    this.data = data;
  }

  override inspect(_item: Show): string {
    return this.toString();
  }
}

export class DateObj extends Wrapper<Date> {
  override get tag(): string {
    return 'Date';
  }

  override toString(): string {
    // `toISOString` throws for an invalid date, so that case is answered first.
    return Number.isNaN(this.data.getTime()) ? 'Invalid Date' : this.data.toISOString();
  }

  /**
   * Without this, the inherited version would parse the ISO text and give NaN. One second after
   * the epoch gives 1000; an invalid date still gives NaN.
   */
  override toNumber(): number {
    return this.data.getTime();
  }

  override toHost(): Date {
    return new Date(this.data);
  }
}

export class RegExpObj extends Wrapper<RegExp> {
  override get tag(): string {
    return 'RegExp';
  }

  override toString(): string {
    return String(this.data);
  }

  override toHost(): RegExp {
    // The copy has the same pattern and flags, but its `lastIndex` starts at 0, and matching by
    // the host does not move the program's own.
    return new RegExp(this.data);
  }
}

export class MapObj extends Wrapper<Map<Value, Value>> {
  override get tag(): string {
    return 'Map';
  }

  override inspect(item: Show): string {
    const entries = Array.from(this.data, ([key, value]) => `[${item(key)},${item(value)}]`);
    return `Map(${this.data.size}) [${entries.join(',')}]`;
  }

  override toHost(item: Convert): unknown {
    // Keys are converted as well as values. If two keys convert to the same value, the later entry
    // replaces the earlier one.
    return new Map(Array.from(this.data, ([key, value]) => [item(key), item(value)]));
  }

  override iterator(arrayPrototype: Obj): Cursor {
    return pairCursor(this.data, arrayPrototype);
  }
}

export class SetObj extends Wrapper<Set<Value>> {
  override get tag(): string {
    return 'Set';
  }

  override inspect(item: Show): string {
    return `Set(${this.data.size}) [${Array.from(this.data, (member) => item(member)).join(',')}]`;
  }

  override toHost(item: Convert): unknown {
    return new Set(Array.from(this.data, (member) => item(member)));
  }

  override iterator(): Cursor {
    // Iterates the live set, so members added during a loop are visited too.
    return hostCursor(this.data);
  }
}

export class WeakMapObj extends Wrapper<WeakMap<Obj, Value>> {
  override get tag(): string {
    return 'WeakMap';
  }

  /**
   * A weak collection cannot be enumerated by the platform, so the text is fixed.
   */
  override inspect(): string {
    return 'WeakMap { <items unknown> }';
  }
}

export class WeakSetObj extends Wrapper<WeakSet<Obj>> {
  override get tag(): string {
    return 'WeakSet';
  }

  override inspect(): string {
    return 'WeakSet { <items unknown> }';
  }
}

export class URLSearchParamsObj extends Wrapper<URLSearchParams> {
  override get tag(): string {
    return 'URLSearchParams';
  }

  override toString(): string {
    return this.data.toString();
  }

  override toHost(): URLSearchParams {
    return new URLSearchParams(this.data);
  }

  override iterator(arrayPrototype: Obj): Cursor {
    return pairCursor(this.data, arrayPrototype);
  }
}

export class HeadersObj extends Wrapper<Headers> {
  override get tag(): string {
    return 'Headers';
  }

  override inspect(): string {
    // The platform yields header names in lower case and sorted, so the order in which they were
    // set does not show.
    return `Headers ${JSON.stringify(Object.fromEntries(this.data))}`;
  }

  override toHost(): Headers {
    return new Headers(this.data);
  }

  override iterator(arrayPrototype: Obj): Cursor {
    return pairCursor(this.data, arrayPrototype);
  }
}

export class URLObj extends Wrapper<URL> {
  readonly searchParams: URLSearchParamsObj;

  constructor(prototypes: Readonly<Record<'URL' | 'URLSearchParams', Obj>>, url: URL) {
    super(prototypes.URL, url);
    // The platform ties `url.searchParams` to its URL, so a change through this wrapper alters
    // `href` as well. Making the wrapper once gives the same object at each read.
    this.searchParams = new URLSearchParamsObj(prototypes.URLSearchParams, url.searchParams);
  }

  override get tag(): string {
    return 'URL';
  }

  override toString(): string {
    return this.data.href;
  }

  override toHost(): URL {
    return new URL(this.data.href);
  }
}

/**
 * Bytes stay in `data` and never enter the table, so the overrides of `own`, `remove`, `ownKeys`
 * and `writeElement` each handle indices before they turn to the inherited behaviour.
 */
export class Bytes extends Wrapper<Uint8Array> {
  override get tag(): string {
    return 'Uint8Array';
  }

  override toString(): string {
    return this.data.join(',');
  }

  override inspect(): string {
    return `Uint8Array(${this.data.length}) [${this.toString()}]`;
  }

  override toHost(): Uint8Array {
    // `slice` copies the bytes, so writes by the host do not reach the program's array.
    return this.data.slice();
  }

  override iterator(): Cursor {
    return hostCursor(this.data);
  }

  override own(key: Key): Slot | undefined {
    const index = parseArrayIndex(key);
    if (index < 0) return super.own(key);
    // The slot is a copy, so changing it does not change the byte; writes go through
    // `writeElement`.
    return index < this.data.length ? dataSlot(this.data[index], DATA) : undefined;
  }

  override remove(key: Key): boolean {
    const index = parseArrayIndex(key);
    // A byte cannot be deleted, but an index past the end has nothing to delete and succeeds. With
    // three bytes, "1" gives false and "3" gives true.
    return index < 0 ? super.remove(key) : index >= this.data.length;
  }

  override ownKeys(required: 0 | typeof ENUMERABLE = 0): readonly Key[] {
    return [...Object.keys(this.data), ...super.ownKeys(required)];
  }

  protected override writeElement(key: Key, value: Value): boolean | undefined {
    const index = parseArrayIndex(key);
    if (index < 0) return undefined;
    // The platform array wraps numbers to a byte: 300 is stored as 44, -1 as 255 and NaN as 0. It
    // ignores an index past the end, and the result is still true, which keeps `set` from adding
    // that index to the table.
    this.data[index] = coerceToNumber(value);
    return true;
  }
}
