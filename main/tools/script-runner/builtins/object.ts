/*
 * Builds the global `Object`: its prototype methods, its constructor and its statics. Reading
 * statics go through `enumerableSource`, which yields the view whose keys and entries are listed,
 * while the freezing family works directly on an object's `extensible` mark and property flags.
 * Values that aren't an `Obj` are handled case by case: some functions return them unchanged,
 * others throw a type error that names the call.
 */
import type { Interpreter } from '../run/interpreter.ts';
import { consume, requireIterable } from '../tasks/iteration.ts';
import { enumerableSource, invoke, primitivePrototype } from '../values/conversions.ts';
import { typeError } from '../values/failures.ts';
import {
  coerceToString,
  CONFIGURABLE,
  isNullish,
  Obj,
  propertyKey,
  ToolReference,
  type Value,
  WRITABLE,
} from '../values/object.ts';
import { containsOpaqueReference, describeValue, rejectCircularInsertion } from '../values/references.ts';
import { Bytes } from '../values/wrappers.ts';
import { constructor, type Members, methods, Prototype } from './framework.ts';
import { objectGroupBy } from './maps.ts';

/** The attributes that each level takes from every property. */
const RESTRICTIONS = { seal: CONFIGURABLE, freeze: CONFIGURABLE | WRITABLE };

/**
 * The label inside `[object ...]`. An `Obj` carries its own tag; a value that is neither an `Obj`
 * nor one of the primitives tested here falls back to 'Object'.
 */
function classTag(value: Value): string {
  if (value instanceof Obj) return value.tag;
  if (isNullish(value)) return value === null ? 'Null' : 'Undefined';
  if (typeof value === 'string') return 'String';
  if (typeof value === 'number') return 'Number';
  return typeof value === 'boolean' ? 'Boolean' : 'Object';
}

/**
 * Copies source by source, left to right, so a later source overwrites an earlier one: {a: 1} then
 * {a: 2} leaves a at 2. Null and undefined sources are skipped. There is no rollback: when a key
 * is refused, the keys before it stay copied.
 */
function objectAssign(ctx: Interpreter, [target, ...sources]: readonly Value[]): Obj {
  if (!(target instanceof Obj)) {
    throw typeError(
      `Object.assign expects a data object or array target, received ${describeValue(target)}.`,
    );
  }
  for (const given of sources) {
    if (isNullish(given)) continue;
    const source = enumerableSource(ctx, 'Object.assign(...)', given);
    for (const key of source.enumerableKeys()) {
      const value = source.getOwn(key);
      // Must come before the write, so that a value which would make the target contain itself is
      // refused while the target is still unchanged by it.
      rejectCircularInsertion(target, value, 'Object.assign result');
      if (!target.set(key, value)) throw typeError(`Cannot assign to read only property '${String(key)}'.`);
    }
  }
  return target;
}

function objectFromEntries(ctx: Interpreter, source: Value): Obj {
  const result = ctx.object();
  const cursor = requireIterable(
    ctx,
    source,
    'Object.fromEntries expects a synchronous iterable of entries.',
  );
  // An entry needn't be an array: an `Obj` with the own properties '0' and '1' will do. Keys are
  // turned into strings.
  consume(ctx, cursor, (entry) => {
    if (!(entry instanceof Obj) || containsOpaqueReference(entry)) {
      throw typeError('Object.fromEntries expects [key, value] entry objects.');
    }
    result.define(coerceToString(entry.getOwn('0')), entry.getOwn('1'));
  });
  return result;
}

/**
 * Without a level this only stops new properties, as `preventExtensions` needs. With one, it also
 * takes the level's attributes from the existing properties. A value that isn't an `Obj` has
 * nothing to restrict and comes back as it is.
 */
function restrict(value: Value, level?: keyof typeof RESTRICTIONS): Value {
  if (!(value instanceof Obj)) return value;
  value.extensible = false;
  if (!level) return value;
  // Elements of a byte array live in `data`, not in properties with flags, so taking attributes
  // away couldn't hold them fixed. An empty one passes.
  if (value instanceof Bytes && value.data.length > 0)
    throw typeError(`Cannot ${level} array buffer views with elements.`);
  value.restrict(RESTRICTIONS[level]);
  return value;
}

/**
 * Tests the state rather than remembering a call: a non-extensible object without properties
 * counts as sealed and frozen at once. For 'freeze' the mask holds two bits, and one of them left
 * on a single property is enough to answer false.
 */
function isRestricted(value: Value, level: keyof typeof RESTRICTIONS): boolean {
  if (!(value instanceof Obj)) return true;
  return (
    !value.extensible && value.ownKeys().every((key) => !((value.own(key)?.flags ?? 0) & RESTRICTIONS[level]))
  );
}

/**
 * Null is a proper answer here, the end of a chain. Only `undefined`, meaning that no prototype
 * was found for a primitive, is refused.
 */
function prototypeOf(ctx: Interpreter, value: Value): Obj | null {
  const prototype = value instanceof Obj ? value.proto : primitivePrototype(ctx, value);
  if (prototype !== undefined) return prototype;
  throw typeError(`Object.getPrototypeOf cannot convert ${describeValue(value)} to an object.`);
}

/**
 * The prototype must be given explicitly: leaving it out passes `undefined`, which is refused,
 * whereas null makes an object without a prototype.
 */
function create(ctx: Interpreter, [prototype, properties]: readonly Value[]): Obj {
  if (prototype !== null && !(prototype instanceof Obj))
    throw typeError('Object prototype may only be an Object or null.');
  if (properties !== undefined) {
    throw typeError(
      'Object.create property descriptors are not supported; assign the fields after creating the object.',
    );
  }
  return ctx.object(prototype);
}

function statics(ctx: Interpreter): Members {
  const view = (name: string, value: Value) => enumerableSource(ctx, `Object.${name}(...)`, value);
  // A tool reference lists the names that `ctx.tools` keeps under its path; other values go
  // through the enumerable view.
  const keysOf = (value: Value) =>
    value instanceof ToolReference ? ctx.tools.keys(value.path) : view('keys', value).keys();
  // `values` and `entries` differ only in `make`, which turns each key and value pair into one
  // element of the resulting array.
  const entriesOf = (name: string, value: Value, make: (entry: [string, Value]) => Value) =>
    ctx.array(view(name, value).entries().map(make));
  return {
    keys: [1, (_self, [value]) => ctx.array([...keysOf(value)])],
    values: [1, (_self, [value]) => entriesOf('values', value, (entry) => entry[1])],
    entries: [1, (_self, [value]) => entriesOf('entries', value, (entry) => ctx.array(entry))],
    hasOwn: [2, (_self, [value, key]) => view('hasOwn', value).own(propertyKey(key)) !== undefined],
    is: [2, (_self, [left, right]) => Object.is(left, right)],
    assign: [2, (_self, args) => objectAssign(ctx, args)],
    fromEntries: [1, (_self, [source]) => objectFromEntries(ctx, source)],
    freeze: [1, (_self, [value]) => restrict(value, 'freeze')],
    seal: [1, (_self, [value]) => restrict(value, 'seal')],
    preventExtensions: [1, (_self, [value]) => restrict(value)],
    isFrozen: [1, (_self, [value]) => isRestricted(value, 'freeze')],
    isSealed: [1, (_self, [value]) => isRestricted(value, 'seal')],
    isExtensible: [1, (_self, [value]) => value instanceof Obj && value.extensible],
    getPrototypeOf: [1, (_self, [value]) => prototypeOf(ctx, value)],
    create: [2, (_self, args) => create(ctx, args)],
    groupBy: [2, (_self, args) => objectGroupBy(ctx, args)],
  };
}

export function objectGlobal(ctx: Interpreter): Value {
  new Prototype(ctx, 'Object', Obj).methods({
    hasOwnProperty: [1, (self, [key]) => self.own(propertyKey(key)) !== undefined],
    isPrototypeOf: [1, (self, [value]) => value instanceof Obj && value.inheritsFrom(self)],
    propertyIsEnumerable: [1, (self, [key]) => self.isEnumerable(propertyKey(key))],
  });
  // Registered apart from the methods above, whose `self` is typed as an `Obj`: these also deal
  // with primitive receivers, and `toString` even with null and undefined.
  methods(ctx, ctx.builtins.Object, {
    toString: [0, (self) => `[object ${classTag(self)}]`],
    toLocaleString: [0, (self) => invoke(ctx, self, 'toString', 'Object.prototype.toLocaleString')],
    valueOf: [
      0,
      (self) => {
        if (isNullish(self)) throw typeError('Object.prototype.valueOf called on null or undefined.');
        return self;
      },
    ],
  });
  // Serves both `Object(x)` and `new Object(x)`. An object is returned itself, not copied, so
  // changes through the result show in the argument.
  const construct = ([value]: readonly Value[]) => {
    if (isNullish(value)) return ctx.object();
    if (typeof value === 'object') return value;
    throw typeError(
      `Object(${typeof value}) wrapper objects are not supported; use the primitive value directly.`,
    );
  };
  const made = constructor(ctx, {
    name: 'Object',
    length: 1,
    construct,
    call: (_self, args) => construct(args),
  });
  return methods(ctx, made, statics(ctx));
}
