// Set and WeakSet.
import type { Interpreter } from '../run/interpreter.ts';
import { collect, consume, iterateDirect, requireIterable } from '../tasks/iteration.ts';
import { toPrimitiveNumber } from '../values/conversions.ts';
import { typeError } from '../values/failures.ts';
import { Arr } from '../values/kinds.ts';
import { hostCursor, isNullish, Obj, type Value } from '../values/object.ts';
import { MapObj, pairCursor, SetObj, WeakSetObj, type Wrapper } from '../values/wrappers.ts';
import {
  constructor,
  forNames,
  isSupportedCallback,
  iteratorOver,
  type Members,
  Prototype,
  requireCallback,
} from './framework.ts';
import { weakKey } from './maps.ts';

/**
 * The part that host `Set` and `WeakSet` have in common, so that `filled` and `memberMethods` can
 * serve both.
 */
interface Membership {
  add(member: Value): unknown;
  has(member: Value): boolean;
  delete(member: Value): boolean;
}

/**
 * What the set operations need to know of their other operand, be it a Set, a Map or an object of
 * the program's own.
 */
interface SetRecord {
  readonly size: number;
  readonly has: (member: Value) => boolean;
  readonly keys: () => Value[];
}

/**
 * For a Set or a Map the host data answers directly, with a Map standing for its keys. For other
 * objects `size`, `has` and `keys` are read once, here, and the two functions are called later
 * with the object as `this`.
 */
function loadSetRecord(ctx: Interpreter, other: Value, label: string): SetRecord {
  if (other instanceof SetObj || other instanceof MapObj) {
    const { data } = other;
    return { size: data.size, has: (member) => data.has(member), keys: () => [...data.keys()] };
  }
  if (!(other instanceof Obj)) throw typeError(`${label} expects a Set-like object.`);
  const size = toPrimitiveNumber(ctx, other.get('size'));
  // A missing or non-numeric size usually ends up as NaN, which would make every size comparison
  // below false.
  if (Number.isNaN(size)) throw typeError(`${label} received a Set-like object with an invalid size.`);
  const has = other.get('has');
  const keys = other.get('keys');
  if (!isSupportedCallback(has) || !isSupportedCallback(keys)) {
    throw typeError(`${label} expects callable 'has' and 'keys' methods.`);
  }
  // Fractions are cut and negatives raised to 0, so 2.7 counts as 2 and -3 as 0. Infinity stays,
  // and then `shared` walks the own set.
  return {
    size: Math.max(0, Math.trunc(size)),
    has: (member) => Boolean(ctx.call(has, other, [member])),
    // An array's items are copied as they are; anything else is taken as an iterator and run to
    // its end.
    keys() {
      const source = ctx.call(keys, other, []);
      return source instanceof Arr ? [...source.items] : collect(ctx, iterateDirect(ctx, source));
    },
  };
}

/** Asks the smaller side about the larger one. */
function shared(own: Set<Value>, other: SetRecord): IteratorObject<Value> {
  // With 3 own members and 1000 others, this makes 3 calls of `has` and never lists the other
  // side. The order of the result follows the side walked. Both branches are lazy, so members are
  // tested as the caller draws them.
  if (own.size <= other.size) return own.values().filter(other.has);
  return other
    .keys()
    .values()
    .filter((key) => own.has(key));
}

/**
 * None of these changes `own`: they return a new set or a boolean. `own` is the receiver's live
 * data, so editing it here would alter the program's set.
 */
const SET_OPERATIONS: Record<string, (own: Set<Value>, other: SetRecord) => Set<Value> | boolean> = {
  union: (own, other) => new Set([...own, ...other.keys()]),
  intersection: (own, other) => new Set(shared(own, other)),
  difference(own, other) {
    const result = new Set(own);
    // Removing the current member while `shared` walks `result` is fine, as a Set's iterator copes
    // with deletion.
    for (const member of shared(result, other)) result.delete(member);
    return result;
  },
  symmetricDifference(own, other) {
    const result = new Set(own);
    // Asks `own` and not `result`, so a key listed twice doesn't flip back: own {1} with keys 2, 2
    // gives {1, 2}.
    for (const key of other.keys()) result[own.has(key) ? 'delete' : 'add'](key);
    return result;
  },
  // The size test comes first, so a set that is too large is refused without a single call of
  // `has`.
  isSubsetOf: (own, other) => own.size <= other.size && own.values().every(other.has),
  isSupersetOf: (own, other) => own.size >= other.size && other.keys().every((key) => own.has(key)),
  // Draws at most one shared member, so the search ends at the first hit.
  isDisjointFrom: (own, other) => shared(own, other).next().done === true,
};

type MemberCheck = (member: Value) => Value;
const anyMember: MemberCheck = (member) => member;
/**
 * Weak sets run each new member through `weakKey` before it is stored; ordinary sets take any
 * value.
 */
const weakMember: MemberCheck = (member) => weakKey(member, 'in weak set');

/**
 * Null and undefined leave the collection empty, as in `new Set(null)`. Members are added as they
 * are drawn, and `made` itself is returned.
 */
function filled(ctx: Interpreter, made: Wrapper<Membership>, source: Value, check: MemberCheck): Value {
  if (isNullish(source)) return made;
  const refusal = `new ${made.tag}(...) expects a synchronous iterable, received {value}.`;
  consume(ctx, requireIterable(ctx, source, refusal), (member) => made.data.add(check(member)));
  return made;
}

/**
 * Only `add` runs the check. For `has` and `delete` a value that a weak set can't hold is simply
 * absent, and the host answers false.
 */
function memberMethods(check: MemberCheck): Members<Wrapper<Membership>> {
  return {
    has: [1, ({ data }, args) => data.has(args[0])],
    delete: [1, ({ data }, args) => data.delete(args[0])],
    add: [
      1,
      (self, args) => {
        self.data.add(check(args[0]));
        return self;
      },
    ],
  };
}

export function setGlobal(ctx: Interpreter): Value {
  const setOf = (data: Set<Value>) => new SetObj(ctx.builtins.Set, data);
  new Prototype(ctx, 'Set', SetObj)
    .accessor('size', ({ data }) => data.size)
    .methods({
      ...memberMethods(anyMember),
      clear: [0, ({ data }) => data.clear()],
      keys: [0, ({ data }) => iteratorOver(ctx, hostCursor(data))],
      values: [0, ({ data }) => iteratorOver(ctx, hostCursor(data))],
      entries: [0, ({ data }) => iteratorOver(ctx, pairCursor(data.entries(), ctx.builtins.Array))],
      forEach: [
        1,
        (self, [given, thisArg]) => {
          // Checked before the walk, so an unusable callback is refused even for an empty set.
          const callback = requireCallback(given, 'Set.forEach');
          // Walks the live host set, so members added by the callback are visited as well. The
          // member is passed twice, in the places where a map has value and key.
          self.data.forEach((member) => ctx.call(callback, thisArg, [member, member, self]));
        },
      ],
    })
    .methods(
      forNames(Object.keys(SET_OPERATIONS), (name) => [
        1,
        ({ data }, [other]) => {
          // Results that are host sets are wrapped as new program Sets; booleans are returned as
          // they are.
          const result = SET_OPERATIONS[name]!(data, loadSetRecord(ctx, other, `Set.${name}`));
          return typeof result === 'boolean' ? result : setOf(result);
        },
      ]),
    )
    .iteratesBy('values');
  return constructor(ctx, {
    name: 'Set',
    construct: ([source]) => filled(ctx, setOf(new Set()), source, anyMember),
  });
}

/**
 * Has no size, iteration or `clear`, since a host `WeakSet` can't list its members.
 */
export function weakSetGlobal(ctx: Interpreter): Value {
  new Prototype(ctx, 'WeakSet', WeakSetObj).methods(memberMethods(weakMember));
  return constructor(ctx, {
    name: 'WeakSet',
    construct: ([source]) =>
      filled(ctx, new WeakSetObj(ctx.builtins.WeakSet, new WeakSet()), source, weakMember),
  });
}
