// Map, WeakMap, and the grouping that Map and Object share.
import type { Interpreter } from '../run/interpreter.ts';
import { consume, requireIterable } from '../tasks/iteration.ts';
import { toPrimitiveString } from '../values/conversions.ts';
import { invalidData, typeError } from '../values/failures.ts';
import { type Arr, PromiseObj } from '../values/kinds.ts';
import { hostCursor, isNullish, Obj, type Value } from '../values/object.ts';
import { describeValue, isOpaque } from '../values/references.ts';
import { MapObj, WeakMapObj, type Wrapper } from '../values/wrappers.ts';
import { constructor, iteratorOver, type Members, methods, Prototype, requireCallback } from './framework.ts';

/**
 * The operations that host `Map` and `WeakMap` have in common, which lets one table of methods
 * serve both.
 */
interface Keyed {
  get(key: Value): Value;
  has(key: Value): boolean;
  set(key: Value, value: Value): unknown;
  delete(key: Value): boolean;
}

/**
 * Returns the key to store, or throws if the collection cannot hold it.
 */
type KeyCheck = (key: Value) => Value;

export function weakKey(key: Value, context: string): Obj {
  if (key instanceof Obj) return key;
  throw typeError(`Invalid value used ${context}: ${describeValue(key)} cannot be held weakly.`);
}

/**
 * As -0 equals 0, this turns -0 into 0. The callback of `getOrInsertComputed` receives the
 * converted key too.
 */
const mapKey: KeyCheck = (key) => (key === 0 ? 0 : key);
const weakMapKey: KeyCheck = (key) => weakKey(key, 'as weak map key');

function filled<Made extends Wrapper<Keyed>>(
  ctx: Interpreter,
  made: Made,
  source: Value,
  keyOf: KeyCheck,
): Made {
  // Without a source, or with `null`, the new collection stays empty.
  if (isNullish(source)) return made;
  const label = `new ${made.tag}(...)`;
  const cursor = requireIterable(
    ctx,
    source,
    `${label} expects an iterable of [key, value] pairs, received {value}.`,
  );
  consume(ctx, cursor, (entry) => {
    if (!(entry instanceof Obj)) throw typeError(`${label} expects [key, value] pairs as entry objects.`);
    // Only the entry's own members '0' and '1' are read. When a key occurs twice, the later value
    // replaces the earlier one.
    made.data.set(keyOf(entry.getOwn('0')), entry.getOwn('1'));
  });
  return made;
}

/**
 * Keys are checked only where they may be stored. Looking up or deleting a primitive in a WeakMap
 * is therefore no error: it simply finds nothing.
 */
function keyedMethods(ctx: Interpreter, label: string, keyOf: KeyCheck): Members<Wrapper<Keyed>> {
  const getOrInsert = (data: Keyed, key: Value, make: () => Value) => {
    // Asks `has` and not for a value, so a key stored with `undefined` counts as present. `make`
    // runs only for an absent key and before the insertion, so its result replaces anything the
    // callback itself stored under that key.
    if (!data.has(key)) data.set(key, make());
    return data.get(key);
  };
  return {
    get: [1, ({ data }, args) => data.get(args[0])],
    has: [1, ({ data }, args) => data.has(args[0])],
    delete: [1, ({ data }, args) => data.delete(args[0])],
    set: [
      2,
      (self, args) => {
        self.data.set(keyOf(args[0]), args[1]);
        return self;
      },
    ],
    getOrInsert: [2, ({ data }, [key, value]) => getOrInsert(data, keyOf(key), () => value)],
    getOrInsertComputed: [
      2,
      ({ data }, [given, compute]) => {
        // Comes before the callback check and call, so an unusable weak key is refused without
        // running any script code.
        const key = keyOf(given);
        const callback = requireCallback(compute, `${label}.getOrInsertComputed`);
        return getOrInsert(data, key, () => ctx.call(callback, undefined, [key]));
      },
    ],
  };
}

/**
 * Groups appear in the order in which their keys first occur, and items keep their order within
 * each. Grouping 1, 2, 3 by `n % 2` gives 1 with [1, 3], then 0 with [2]. `keyOf` decides which
 * callback results count as the same key.
 */
function groupBy<Key>(ctx: Interpreter, label: string, args: readonly Value[], keyOf: (key: Value) => Key) {
  const [items, given] = args;
  const refusal = `${label}.groupBy expects an iterable collection.`;
  if (isNullish(items)) throw typeError(refusal);
  // Checked before the collection is opened, so a bad callback leaves no iterator to be closed.
  const callback = requireCallback(given, `${label}.groupBy`);
  const groups = new Map<Key, Arr>();
  consume(ctx, requireIterable(ctx, items, refusal), (item, index) => {
    const key = keyOf(ctx.call(callback, undefined, [item, index]));
    const group = groups.get(key);
    if (group) group.items.push(item);
    else groups.set(key, ctx.array([item]));
  });
  return groups;
}

export function objectGroupBy(ctx: Interpreter, args: readonly Value[]): Obj {
  const groups = groupBy(ctx, 'Object', args, (key) => {
    // Opaque values are refused as property names. Promises are exempt from this check and are
    // left to `toPrimitiveString`.
    if (isOpaque(key) && !(key instanceof PromiseObj)) {
      throw invalidData(`Object.groupBy callback must return a data value, received ${describeValue(key)}.`);
    }
    return toPrimitiveString(ctx, key);
  });
  // Has no prototype, so a group named 'constructor' or 'toString' cannot be confused with an
  // inherited member.
  const result = ctx.object(null);
  for (const [key, group] of groups) result.define(key, group);
  return result;
}

export function mapGlobal(ctx: Interpreter): Value {
  const { builtins } = ctx;
  // `iteratesBy` has to stay at the end of this chain, because it looks up the `entries` member
  // that `methods` defines. `forEach` passes the value before the key, and as the host map is
  // walked live, entries added by the callback are visited too.
  new Prototype(ctx, 'Map', MapObj)
    .accessor('size', ({ data }) => data.size)
    .methods({
      ...keyedMethods(ctx, 'Map', mapKey),
      clear: [0, ({ data }) => data.clear()],
      keys: [0, ({ data }) => iteratorOver(ctx, hostCursor(data.keys()))],
      values: [0, ({ data }) => iteratorOver(ctx, hostCursor(data.values()))],
      entries: [0, (self) => iteratorOver(ctx, self.iterator(builtins.Array))],
      forEach: [
        1,
        (self, [given, thisArg]) => {
          const callback = requireCallback(given, 'Map.forEach');
          self.data.forEach((value, key) => ctx.call(callback, thisArg, [value, key, self]));
        },
      ],
    })
    .iteratesBy('entries');
  const construct = ([source]: readonly Value[]) =>
    filled(ctx, new MapObj(builtins.Map, new Map()), source, mapKey);
  // `Map.groupBy` hands the host map made by `groupBy` straight to the new object; nothing else
  // refers to it.
  return methods(ctx, constructor(ctx, { name: 'Map', construct }), {
    groupBy: [2, (_self, args) => new MapObj(builtins.Map, groupBy(ctx, 'Map', args, mapKey))],
  });
}

/**
 * Weak maps get only the shared keyed methods. Their contents cannot be listed, so there is no
 * size, iteration or `clear`.
 */
export function weakMapGlobal(ctx: Interpreter): Value {
  new Prototype(ctx, 'WeakMap', WeakMapObj).methods(keyedMethods(ctx, 'WeakMap', weakMapKey));
  return constructor(ctx, {
    name: 'WeakMap',
    construct: ([source]) =>
      filled(ctx, new WeakMapObj(ctx.builtins.WeakMap, new WeakMap()), source, weakMapKey),
  });
}
