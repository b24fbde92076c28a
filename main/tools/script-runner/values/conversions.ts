// Conversions that may run methods of the program, and the views of a value as an object.
import type { Node } from 'acorn';
import type { Interpreter } from '../run/interpreter.ts';
import { invalidData, locate, typeError } from './failures.ts';
import { Callable, Opaque, PromiseObj } from './kinds.ts';
import { checkArrayLength } from './limits.ts';
import {
  coerceToInteger,
  coerceToNumber,
  coerceToString,
  isNullish,
  type Key,
  Obj,
  propertyKey,
  ToolReference,
  type Value,
} from './object.ts';
import { describeValue } from './references.ts';
import { DateObj } from './wrappers.ts';

export type Hint = 'default' | 'number' | 'string';

const STRING_FIRST = ['toString', 'valueOf'];
const NUMBER_FIRST = ['valueOf', 'toString'];

/** An opaque value stays as it is: the caller decides what it means. */
export function toPrimitive(ctx: Interpreter, value: Value, hint: Hint, node?: Node): Value {
  if (!(value instanceof Obj) || value instanceof Opaque) return value;
  // As in JavaScript, a date under the 'default' hint prefers its text, while other objects try
  // `valueOf` first.
  const stringFirst = hint === 'string' || (hint === 'default' && value instanceof DateObj);
  try {
    for (const name of stringFirst ? STRING_FIRST : NUMBER_FIRST) {
      const method = value.get(name);
      // A missing method is passed over, and so is one that returns an object. Under 'number', an
      // object whose `valueOf` returns itself and whose `toString` returns '5' gives '5'.
      if (!(method instanceof Callable)) continue;
      const result = ctx.call(method, value, [], node);
      if (!(result instanceof Obj)) return result;
    }
  } catch (error) {
    // An engine or platform error gets the position of `node` unless it already has one. A value
    // that the program threw passes unchanged.
    throw locate(error, node);
  }
  throw typeError('Cannot convert object to primitive value.', node);
}

export const toPrimitiveString = (ctx: Interpreter, value: Value, node?: Node): string =>
  typeof value === 'string' ? value : coerceToString(toPrimitive(ctx, value, 'string', node));

/**
 * Takes no node, so a failure leaves here without a position unless the called code gave it one.
 */
export const toPrimitiveNumber = (ctx: Interpreter, value: Value): number =>
  typeof value === 'number' ? value : coerceToNumber(toPrimitive(ctx, value, 'number'));

/**
 * The 'string' hint makes an object used as a key answer with `toString` before `valueOf`. A
 * string, the common key, skips both steps.
 */
export const toPropertyKey = (ctx: Interpreter, value: Value, node: Node): Key =>
  typeof value === 'string' ? value : propertyKey(toPrimitive(ctx, value, 'string', node));

/**
 * Null and undefined have no prototype and give undefined, which `invoke` turns into a TypeError.
 */
export function primitivePrototype({ builtins }: Interpreter, value: Value): Obj | undefined {
  if (typeof value === 'string') return builtins.String;
  if (typeof value === 'number') return builtins.Number;
  return typeof value === 'boolean' ? builtins.Boolean : undefined;
}

/** Calls a method of any value, without arguments. */
export function invoke(ctx: Interpreter, value: Value, name: string, label: string): Value {
  const holder = value instanceof Obj ? value : primitivePrototype(ctx, value);
  if (!holder) throw typeError(`${label} called on null or undefined.`);
  // The method is looked up on the prototype of a primitive, but the primitive itself is passed as
  // `self`.
  return ctx.call(holder.get(name, value), value, []);
}

/** The object whose keys `Object.keys`, spread and `for...in` list for a value. */
export function enumerableSource(ctx: Interpreter, label: string, value: Value, node?: Node): Obj {
  if (isNullish(value))
    throw typeError(`${label} cannot convert ${describeValue(value)} to an object.`, node);
  if (value instanceof PromiseObj) {
    throw invalidData(
      `${label} received an un-awaited Promise; await it before inspecting the result.`,
      node,
    );
  }
  if (value instanceof ToolReference) {
    throw invalidData(
      `${label} cannot read tool references: they are not plain data. Use Object.keys(tools) for names, or search({ query }) for signatures.`,
      node,
    );
  }
  // Array.from splits by code points, so a character made of two surrogates takes one index.
  if (typeof value === 'string') return ctx.array(Array.from(value));
  // Numbers and booleans have no keys to list, so an empty object stands in for them.
  return value instanceof Obj ? value : ctx.object();
}

/**
 * A negative length counts as 0: -3 gives 0. The limit is checked before the caller gets a number
 * to loop over or allocate by.
 */
export function arrayLikeLength(source: Obj): number {
  const length = Math.max(0, coerceToInteger(source.get('length')));
  checkArrayLength(length);
  return length;
}
