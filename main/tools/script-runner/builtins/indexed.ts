// What Array and Uint8Array share.
import type { Interpreter } from '../run/interpreter.ts';
import { pairCursor } from '../values/wrappers.ts';
import { typeError } from '../values/failures.ts';
import type { NativeCall } from '../values/kinds.ts';
import {
  coerceToInteger,
  coerceToNumber,
  coerceToString,
  hostCursor,
  type Obj,
  type Value,
} from '../values/object.ts';
import { iteratorOver, type Members, optionalInteger, requireCallback } from './framework.ts';

/** Stable, top-down, with the left item always as the first argument. */
function mergeSort(items: Value[], isAfter: (left: Value, right: Value) => boolean): void {
  // The two arrays swap roles at each level: the halves are sorted into `from` and then merged
  // back into `to`. Both must hold the same items at the start, because a run of one item is left
  // where it is.
  const spare = items.slice();
  const sort = (from: Value[], to: Value[], start: number, end: number): void => {
    if (end - start < 2) return;
    const middle = start + ((end - start) >> 1);
    sort(to, from, start, middle);
    sort(to, from, middle, end);
    for (let index = start, left = start, right = middle; index < end; index += 1) {
      // The left item goes first unless it is strictly after the right one, which keeps equal
      // items in order. Testing for an exhausted half comes first, so the comparator sees only
      // real items. Merging [3] with [1, 2] takes 1, then 2, and then 3 because the right half is
      // used up.
      const takesRight = left === middle || (right < end && isAfter(from[left], from[right]));
      to[index] = takesRight ? from[right++] : from[left++];
    }
  };
  sort(spare, items, 0, items.length);
}

/** A sorted copy, with holes as `undefined` and those last. */
export function sortArray(
  ctx: Interpreter,
  items: readonly Value[],
  comparator: Value,
  label: string,
): Value[] {
  const { length } = items;
  // `filter` skips holes as well as dropping `undefined`, so a comparator never receives either.
  // The length noted above tells how many to put back: [3, undefined, 1] sorts as [3, 1] and ends
  // as [1, 3, undefined].
  let sorted: Value[] = items.filter((item) => item !== undefined);
  if (comparator === undefined) {
    // Each item is coerced once, not at each comparison. The order is that of the text, so [10, 9,
    // 1] becomes [1, 10, 9].
    const keyed = sorted.map((item) => ({ item, text: coerceToString(item) }));
    keyed.sort((left, right) => (left.text < right.text ? -1 : left.text > right.text ? 1 : 0));
    sorted = keyed.map(({ item }) => item);
  } else {
    const compare = requireCallback(comparator, label);
    // Only a result above zero puts the right item first. Zero, a negative number and NaN all
    // leave the pair as it was.
    mergeSort(sorted, (left, right) => coerceToNumber(ctx.call(compare, undefined, [left, right])) > 0);
  }
  while (sorted.length < length) sorted.push(undefined);
  return sorted;
}

/**
 * What the shared methods need to know about a collection: how to name it in errors, how to reach
 * its elements and how to wrap a new list.
 */
interface IndexedKind<Self> {
  readonly label: string;
  /** The live elements. Only members that a byte array has too are used on them. */
  readonly items: (self: Self) => Value[];
  /**
   * Called with the results of `map` and `filter`. Those are ordinary arrays even when the source
   * is a typed array, because `Array.prototype.map` and `filter` create a typed one for no
   * receiver, so any narrowing to bytes is left to this function.
   */
  readonly make: (items: Value[]) => Value;
}

function callbackMethods<Self extends Obj>(
  ctx: Interpreter,
  { label, items, make }: IndexedKind<Self>,
): Members<Self> {
  type Visit = (item: Value, index: number) => Value;
  const visiting = (name: string, run: (list: Value[], visit: Visit) => Value | void): Members<Self> => ({
    [name]: [
      1,
      (self, [given, thisArg]) => {
        // Checked before any element is visited, so a bad callback is refused even on an empty
        // list.
        const callback = requireCallback(given, `${label}.${name}`);
        // The callback gets the script's own object as its third argument, and not the host list
        // behind it.
        return run(items(self), (item, index) => ctx.call(callback, thisArg, [item, index, self]));
      },
    ],
  });
  const reducing = (name: 'reduce' | 'reduceRight'): NativeCall<Self> => {
    return (self, args) => {
      const callback = requireCallback(args[0], `${label}.${name}`);
      const list = items(self);
      const step = (sum: Value, item: Value, index: number) =>
        ctx.call(callback, undefined, [sum, item, index, self]);
      // The number of arguments decides, so `reduce(f, undefined)` starts from `undefined` and
      // does not take the first element as its sum.
      if (args.length > 1) return list[name](step, args[1]);
      // `some` skips holes, so a list made only of holes counts as empty, just as it does for the
      // platform's `reduce`. Checking here gives the error the script's own wording.
      if (!list.some(() => true))
        throw typeError(`${label}.${name} of an empty array with no initial value.`);
      return list[name](step);
    };
  };
  // The platform's own methods read the length once and the elements live, and treat holes as the standard says.
  return {
    ...visiting('map', (list, visit) => make(Array.prototype.map.call(list, visit) as Value[])),
    ...visiting('filter', (list, visit) => make(Array.prototype.filter.call(list, visit) as Value[])),
    ...visiting('find', (list, visit) => list.find(visit)),
    ...visiting('findIndex', (list, visit) => list.findIndex(visit)),
    ...visiting('findLast', (list, visit) => list.findLast(visit)),
    ...visiting('findLastIndex', (list, visit) => list.findLastIndex(visit)),
    ...visiting('some', (list, visit) => list.some(visit)),
    ...visiting('every', (list, visit) => list.every(visit)),
    ...visiting('forEach', (list, visit) => list.forEach(visit)),
    reduce: [1, reducing('reduce')],
    reduceRight: [1, reducing('reduceRight')],
  };
}

/**
 * In `lastIndexOf`, a missing start means -1, the last element, whereas an explicit `undefined` is
 * coerced like any other value. That is why it counts its arguments where `indexOf` uses
 * `optionalInteger`.
 */
export function indexedMethods<Self extends Obj>(ctx: Interpreter, kind: IndexedKind<Self>): Members<Self> {
  const { items } = kind;
  return {
    ...callbackMethods(ctx, kind),
    at: [1, (self, [index]) => items(self).at(coerceToInteger(index))],
    includes: [1, (self, [item, from]) => items(self).includes(item, optionalInteger(from))],
    indexOf: [1, (self, [item, from]) => items(self).indexOf(item, optionalInteger(from))],
    lastIndexOf: [
      1,
      (self, args) => items(self).lastIndexOf(args[0], args.length > 1 ? coerceToInteger(args[1]) : -1),
    ],
    keys: [0, (self) => iteratorOver(ctx, hostCursor(items(self).keys()))],
    values: [0, (self) => iteratorOver(ctx, hostCursor(items(self)))],
    entries: [0, (self) => iteratorOver(ctx, pairCursor(items(self).entries(), ctx.builtins.Array))],
  };
}
