/*
 * Turns a binary operator and the closures of its two operands into one closure that evaluates
 * left before right. The operator is chosen once, while compiling: equality, `in` and `instanceof`
 * have checks of their own, and the rest share `arithmetic`, which reduces objects to primitives
 * and then applies the platform's operator from a table. `+`, `-`, `*` and `<` skip that path when
 * both operands are numbers. Operands of unary operators are converted separately, by
 * `numericOperand`.
 */
import type { BinaryOperator, Node } from 'acorn';
import type { Interpreter } from '../run/interpreter.ts';
import { toPrimitive, toPropertyKey } from '../values/conversions.ts';
import { invalidData, typeError } from '../values/failures.ts';
import { Callable } from '../values/kinds.ts';
import { boundedString } from '../values/limits.ts';
import { isNullish, Obj, type Value } from '../values/object.ts';
import { isOpaque } from '../values/references.ts';
import type { Eval } from './compiler.ts';

type Operation = (left: Value, right: Value) => Value;
type Arithmetic = Exclude<BinaryOperator, '==' | '!=' | '===' | '!==' | 'in' | 'instanceof'>;

/** Typed for numbers, but given any primitives: the platform's operators convert them as the standard says. */
const ARITHMETIC: Record<Arithmetic, (left: number, right: number) => Value> = {
  '+': (left, right) => left + right,
  '-': (left, right) => left - right,
  '*': (left, right) => left * right,
  '/': (left, right) => left / right,
  '%': (left, right) => left % right,
  '**': (left, right) => left ** right,
  '<': (left, right) => left < right,
  '<=': (left, right) => left <= right,
  '>': (left, right) => left > right,
  '>=': (left, right) => left >= right,
  '&': (left, right) => left & right,
  '|': (left, right) => left | right,
  '^': (left, right) => left ^ right,
  '<<': (left, right) => left << right,
  '>>': (left, right) => left >> right,
  '>>>': (left, right) => left >>> right,
};

const isReference = (value: Value) => typeof value === 'object' && value !== null;
const needsData = (node: Node) => invalidData('Binary operators require data values.', node);

/**
 * Two objects are equal only if they are the same one. Null and undefined equal each other and
 * nothing else, so `null == 0` is false without any conversion. After these two tests at most one
 * side is still an object.
 */
function looselyEqual(ctx: Interpreter, left: Value, right: Value, node: Node): boolean {
  if (isReference(left) && isReference(right)) return left === right;
  if (isNullish(left) || isNullish(right)) return isNullish(left) && isNullish(right);
  const a = toPrimitive(ctx, left, 'default', node);
  const b = toPrimitive(ctx, right, 'default', node);
  if (isReference(a) || isReference(b)) throw needsData(node);
  // The loose operator is intended: both sides are primitives by now, and the platform makes `1 ==
  // '1'` true.
  return a == b;
}

/**
 * An opaque key is refused even when the right-hand side is a proper object; the last error is
 * left for right-hand sides such as a number or a string.
 */
function hasProperty(ctx: Interpreter, key: Value, object: Value, node: Node): boolean {
  if (object instanceof Obj && !isOpaque(key)) return object.has(toPropertyKey(ctx, key, node));
  if (isOpaque(key) || isOpaque(object)) throw needsData(node);
  throw typeError("The 'in' operator requires a data object on the right-hand side.", node);
}

/**
 * The right-hand side is checked first, so a bad one fails whatever the value is. A primitive on
 * the left is never an instance.
 */
function isInstance(value: Value, constructor: Value, node: Node): boolean {
  if (!(constructor instanceof Callable))
    throw typeError("The right-hand side of 'instanceof' is not callable.", node);
  const prototype = constructor.get('prototype');
  if (!(prototype instanceof Obj)) {
    throw typeError("The right-hand side of 'instanceof' has no 'prototype' object.", node);
  }
  return value instanceof Obj && value.inheritsFrom(prototype);
}

function arithmetic(ctx: Interpreter, operator: Arithmetic, node: Node): Operation {
  const apply = ARITHMETIC[operator];
  // `+` may join text, so it leaves the choice of primitive to the object, while the others ask
  // for a number: `[1] + 1` is '11', but `[3] - 1` is 2.
  const hint = operator === '+' ? 'default' : 'number';
  return (left, right) => {
    let a = left;
    let b = right;
    if (isReference(a) || isReference(b)) {
      a = toPrimitive(ctx, a, hint, node);
      b = toPrimitive(ctx, b, hint, node);
      // A conversion can still leave a reference, which the platform's operator must not be given.
      if (isReference(a) || isReference(b)) throw needsData(node);
    }
    const result = apply(a as number, b as number);
    // Only `+` can give a string. Its result passes through `boundedString`, so joining text again
    // and again stays subject to that function.
    return typeof result === 'string' ? boundedString(result) : result;
  };
}

/** The frequent operators get a closure each, so that the platform compiles them for numbers. */
export function binary(
  ctx: Interpreter,
  operator: BinaryOperator,
  left: Eval,
  right: Eval,
  node: Node,
): Eval {
  if (operator === '===') return (env) => left(env) === right(env);
  if (operator === '!==') return (env) => left(env) !== right(env);
  if (operator === '==') return (env) => looselyEqual(ctx, left(env), right(env), node);
  if (operator === '!=') return (env) => !looselyEqual(ctx, left(env), right(env), node);
  if (operator === 'in') return (env) => hasProperty(ctx, left(env), right(env), node);
  if (operator === 'instanceof') return (env) => isInstance(left(env), right(env), node);
  // Built once for this place in the source, not on each run.
  const general = arithmetic(ctx, operator, node);
  switch (operator) {
    case '+':
      return (env) => {
        const a = left(env);
        const b = right(env);
        // The operands are already evaluated, so the general path gets their values and no side
        // effect happens twice. A sum of two numbers is no string and needs no bound.
        return typeof a === 'number' && typeof b === 'number' ? a + b : general(a, b);
      };
    case '-':
      return (env) => {
        const a = left(env);
        const b = right(env);
        return typeof a === 'number' && typeof b === 'number' ? a - b : general(a, b);
      };
    case '*':
      return (env) => {
        const a = left(env);
        const b = right(env);
        return typeof a === 'number' && typeof b === 'number' ? a * b : general(a, b);
      };
    case '<':
      return (env) => {
        const a = left(env);
        const b = right(env);
        return typeof a === 'number' && typeof b === 'number' ? a < b : general(a, b);
      };
    default:
      return (env) => general(left(env), right(env));
  }
}

/** The operand of a sign, of `~`, or of an increment. */
export function numericOperand(ctx: Interpreter, value: Value, refusal: string, node: Node): number {
  // Numbers return at once; other values are reduced to a primitive first, so '12' gives 12 and
  // 'x' gives NaN.
  if (typeof value === 'number') return value;
  const primitive = toPrimitive(ctx, value, 'number', node);
  if (isOpaque(primitive)) throw invalidData(refusal, node);
  return Number(primitive);
}
