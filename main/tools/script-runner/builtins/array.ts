/*
 * Builds the `Array` global of the script interpreter. A script's array is an `Arr` whose values
 * lie in a host array, `items`, so most methods convert their arguments and then use the host's
 * own method. Copying methods wrap a new host array with `ctx.array`. Changing methods get the
 * live one from `mutable`, which applies the rules for frozen and otherwise restricted arrays, and
 * refuse values that would make an array contain itself. Script callbacks run through `ctx.call`.
 */
import type { Interpreter } from '../run/interpreter.ts';
import { consume, iterate } from '../tasks/iteration.ts';
import { arrayLikeLength, invoke, toPrimitiveString } from '../values/conversions.ts';
import { invalidData, rangeError, typeError } from '../values/failures.ts';
import { Arr, GeneratorObj, PromiseObj } from '../values/kinds.ts';
import { checkArrayLength, checkStringLength, MAX_ARRAY_LENGTH } from '../values/limits.ts';
import {
  coerceToInteger,
  coerceToString,
  CONFIGURABLE,
  isNullish,
  Obj,
  type Value,
  WRITABLE,
} from '../values/object.ts';
import { describeValue, rejectCircularInsertion } from '../values/references.ts';
import {
  constructor,
  type Members,
  type Table,
  methods,
  optionalInteger,
  Prototype,
  requireCallback,
} from './framework.ts';
import { indexedMethods, sortArray } from './indexed.ts';

/** The elements of an array that may be changed so. Without `growth` the change is in place. */
function mutable({ items, elements, extensible }: Arr, growth?: number): Value[] {
  const { length } = items;
  // Only real growth needs an extensible array: `push()` without values has a growth of 0 and
  // passes this test.
  if (growth !== undefined && growth > 0 && !extensible) {
    throw typeError(`Cannot add property ${length}, object is not extensible.`);
  }
  // Shrinking deletes the last element, which must be configurable. An empty array has nothing to
  // delete, so `pop` passes here.
  if (growth !== undefined && growth < 0 && length > 0 && !(elements & CONFIGURABLE)) {
    throw typeError(`Cannot delete property '${length - 1}'.`);
  }
  // With read-only elements every change to a filled array fails. On an empty one, only calls that
  // give a growth fail, because they would write `length`: `pop` throws while `sort` does not.
  if (!(elements & WRITABLE) && (length > 0 || growth !== undefined)) {
    throw typeError(`Cannot assign to read only property '${length > 0 ? '0' : 'length'}'.`);
  }
  return items;
}

/**
 * Checks all the values before the caller adds the first, so a refused call leaves the array as it
 * was.
 */
function inserted(array: Arr, values: readonly Value[], label: string): readonly Value[] {
  for (const value of values) rejectCircularInsertion(array, value, label);
  return values;
}

function constructArray(ctx: Interpreter, args: readonly Value[]): Arr {
  const [length] = args;
  // Only a single number is a length: `Array(3)` has three gaps, but `Array('3')` and `Array(3,
  // 4)` hold their arguments.
  if (args.length !== 1 || typeof length !== 'number') return ctx.array([...args]);
  if (!Number.isInteger(length) || length < 0 || length > MAX_ARRAY_LENGTH)
    throw rangeError('Invalid array length.');
  const array = ctx.array([]);
  array.items.length = length;
  return array;
}

function arrayFrom(ctx: Interpreter, [source, mapper, thisArg]: readonly Value[]): Arr {
  const callback = mapper === undefined ? undefined : requireCallback(mapper, 'Array.from');
  const items: Value[] = [];
  const add = (item: Value, index: number) =>
    items.push(callback ? ctx.call(callback, thisArg, [item, index]) : item);
  // The iterable form goes first, and an object counts as array-like only when it has no cursor.
  // Generators without one and promises are refused by name, as they would otherwise pass for
  // objects without elements.
  const cursor = iterate(ctx, source);
  if (cursor) consume(ctx, cursor, add);
  else if (source instanceof GeneratorObj) {
    throw typeError(
      `Array.from expects a synchronous iterable or array-like value, received ${source.describe}.`,
    );
  } else if (!(source instanceof Obj) || source instanceof PromiseObj) {
    throw invalidData(
      `Array.from expects an iterable or array-like value, received ${describeValue(source)}.`,
    );
  } else {
    for (let index = 0, length = arrayLikeLength(source); index < length; index += 1) {
      ctx.tick();
      add(source.get(String(index)), index);
    }
  }
  return ctx.array(items);
}

function textsOf(items: readonly Value[], convert: (item: Value) => string): string[] {
  checkArrayLength(items.length);
  // `Array.from` also visits gaps, as `undefined`, so each position gets a text and null or
  // undefined becomes an empty one.
  return Array.from(items, (item) => (isNullish(item) ? '' : convert(item)));
}

function join(ctx: Interpreter, { items }: Arr, given: Value): string {
  const separator = given === undefined ? ',' : toPrimitiveString(ctx, given);
  const texts = textsOf(items, (item) => toPrimitiveString(ctx, item));
  // Works out the length first, so that a text over the limit is never built. Three texts of 2
  // characters with a separator of 2 give 6 + 2 * 2 = 10.
  checkStringLength(texts.reduce((sum, text) => sum + text.length, separator.length * (texts.length - 1)));
  return texts.join(separator);
}

function flatten(ctx: Interpreter, items: readonly Value[], depth: number, result: Value[]): Value[] {
  // `forEach` skips gaps, so they vanish from the result. The limit is tested after each push,
  // because the final size is not known beforehand.
  items.forEach((item) => {
    ctx.tick();
    if (depth > 0 && item instanceof Arr) flatten(ctx, item.items, depth - 1, result);
    else checkArrayLength(result.push(item));
  });
  return result;
}

/**
 * Resolves the arguments to a start inside the array and the count really removed. With a length
 * of 5, `splice(-2)` starts at 3, and its endless count is cut to 2. The number of arguments
 * decides, not `undefined`: only a lone start removes everything after it.
 */
function spliceRange(length: number, args: readonly Value[]): [start: number, count: number] {
  const given = coerceToInteger(args[0]);
  const start = given < 0 ? Math.max(length + given, 0) : Math.min(given, length);
  const count = args.length === 1 ? Infinity : Math.max(coerceToInteger(args[1]), 0);
  return [start, Math.min(count, length - start)];
}

function copyingMethods(ctx: Interpreter): Table<Arr> {
  return {
    join: [1, (self, [separator]) => join(ctx, self, separator)],
    toString: [0, (self) => join(ctx, self, undefined)],
    toLocaleString: [
      0,
      ({ items }) =>
        textsOf(items, (item) =>
          coerceToString(invoke(ctx, item, 'toLocaleString', 'Array.prototype.toLocaleString')),
        ).join(','),
    ],
    slice: [
      2,
      ({ items }, [start, end]) => ctx.array(items.slice(optionalInteger(start), optionalInteger(end))),
    ],
    concat: [
      1,
      ({ items }, args) => {
        // Wraps single values in an array, so that each part has a length to add up and the limit
        // is tested before anything is copied.
        const parts = args.map((part) => (part instanceof Arr ? part.items : [part]));
        checkArrayLength(parts.reduce((sum, part) => sum + part.length, items.length));
        return ctx.array(items.concat(...parts));
      },
    ],
    flat: [0, ({ items }, [depth]) => ctx.array(flatten(ctx, items, optionalInteger(depth) ?? 1, []))],
    flatMap: [
      1,
      (self, [given, thisArg]) => {
        const callback = requireCallback(given, 'Array.flatMap');
        const result: Value[] = [];
        // Wrapping the callback's result lets depth 1 open just that result: `[1, [2]]` adds `1`
        // and `[2]`, and a plain value is added as it is.
        self.items.forEach((item, index) =>
          flatten(ctx, [ctx.call(callback, thisArg, [item, index, self])], 1, result),
        );
        return ctx.array(result);
      },
    ],
    toSorted: [
      1,
      ({ items }, [comparator]) => ctx.array(sortArray(ctx, items, comparator, 'Array.toSorted')),
    ],
    toReversed: [0, ({ items }) => ctx.array(items.toReversed())],
    toSpliced: [
      2,
      ({ items }, args) => ctx.array(items.toSpliced(...spliceRange(items.length, args), ...args.slice(2))),
    ],
    with: [
      2,
      ({ items }, [given, value]) => {
        const index = coerceToInteger(given);
        // Negative indexes count from the end, so with a length of 3 the range is -3 to 2. Testing
        // it here gives the interpreter's own error instead of the host's.
        if (index < -items.length || index >= items.length)
          throw rangeError('Array.with index is out of range.');
        return ctx.array(items.with(index, value));
      },
    ],
  };
}

function changingMethods(ctx: Interpreter): Members<Arr> {
  // Makes a method return the array itself, whatever the change returns, so that calls can be
  // chained.
  const inPlace =
    (change: (self: Arr, args: readonly Value[]) => void) =>
    (self: Arr, args: readonly Value[]): Arr => {
      change(self, args);
      return self;
    };
  return {
    push: [
      1,
      (self, args) => {
        const items = mutable(self, args.length);
        for (const value of inserted(self, args, 'Array.push result')) items.push(value);
        return items.length;
      },
    ],
    unshift: [
      1,
      (self, args) => mutable(self, args.length).unshift(...inserted(self, args, 'Array.unshift result')),
    ],
    pop: [0, (self) => mutable(self, -1).pop()],
    shift: [0, (self) => mutable(self, -1).shift()],
    splice: [
      2,
      (self, args) => {
        // The growth needs the true count: on four elements, `splice(1, 9, 'a')` removes 3 and
        // adds 1, a growth of -2, so the elements must be configurable. Both checks come before
        // the change.
        const [start, count] = spliceRange(self.items.length, args);
        const values = inserted(self, args.slice(2), 'Array.splice result');
        return ctx.array(mutable(self, values.length - count).splice(start, count, ...values));
      },
    ],
    reverse: [0, inPlace((self) => self.items.length > 1 && mutable(self).reverse())],
    fill: [
      1,
      inPlace((self, [value, start, end]) => {
        const items = mutable(self);
        rejectCircularInsertion(self, value, 'Array.fill result');
        items.fill(value, optionalInteger(start), optionalInteger(end));
      }),
    ],
    copyWithin: [
      2,
      inPlace((self, [target, start, end]) =>
        mutable(self).copyWithin(coerceToInteger(target), coerceToInteger(start), optionalInteger(end)),
      ),
    ],
    sort: [
      1,
      inPlace((self, [comparator]) => {
        const items = mutable(self);
        // `reduce` skips gaps, so this counts real elements: `[3, , 1]` gives 2. After sorting,
        // indexes 0 and 1 are written and later ones deleted, which moves the gaps to the end.
        // Nothing is written until the comparator has finished.
        const present = items.reduce<number>((count) => count + 1, 0);
        sortArray(ctx, items, comparator, 'Array.sort').forEach((item, index) => {
          if (index < present) items[index] = item;
          else Reflect.deleteProperty(items, index);
        });
      }),
    ],
  };
}

export function arrayGlobal(ctx: Interpreter): Value {
  new Prototype(ctx, 'Array', Arr)
    .methods(copyingMethods(ctx))
    .methods(changingMethods(ctx))
    .methods(
      indexedMethods<Arr>(ctx, {
        label: 'Array',
        // Hands over the live array, while results are wrapped as new ones.
        items: (self) => self.items,
        make: (items) => ctx.array(items),
      }),
    )
    .iteratesBy('values');
  // Shared by both forms, so `Array(3)` and `new Array(3)` give the same.
  const construct = (args: readonly Value[]) => constructArray(ctx, args);
  return methods(
    ctx,
    constructor(ctx, { name: 'Array', length: 1, construct, call: (_self, args) => construct(args) }),
    {
      isArray: [1, (_self, [value]) => value instanceof Arr],
      of: [0, (_self, args) => ctx.array([...args])],
      from: [1, (_self, args) => arrayFrom(ctx, args)],
    },
  );
}
