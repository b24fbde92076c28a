/*
 * Builds the constructor for one error type at a time and ties it to the matching prototype in
 * `ctx.builtins`. Calling it with or without `new` goes through the same function, so both give
 * the same kind of object. The pass for `Error` also adds the static `isError` and the prototype's
 * `toString`.
 */
import type { Interpreter } from '../run/interpreter.ts';
import { collect, requireIterable } from '../tasks/iteration.ts';
import { toPrimitiveString } from '../values/conversions.ts';
import { createAggregateError, errorToString } from '../values/errors.ts';
import type { ErrorType } from '../values/failures.ts';
import { ErrorObj, Native } from '../values/kinds.ts';
import { HIDDEN, Obj, type Value } from '../values/object.ts';
import { link, methods, Prototype } from './framework.ts';

function constructError(ctx: Interpreter, type: ErrorType, args: readonly Value[]): ErrorObj {
  const isAggregate = type === 'AggregateError';
  // AggregateError takes its errors first, so its arguments shift by one: in `(list, 'm', opts)`
  // the message and options land where the other types have them.
  const [given, options] = isAggregate ? args.slice(1) : args;
  const message = given === undefined ? undefined : toPrimitiveString(ctx, given);
  const refusal = 'new AggregateError(...) expects a synchronous iterable of errors.';
  const error = isAggregate
    ? createAggregateError(ctx.builtins, collect(ctx, requireIterable(ctx, args[0], refusal)), message ?? '')
    : new ErrorObj(ctx.builtins[type], message);
  // Testing for presence rather than for a value means that `{ cause: undefined }` still defines a
  // cause.
  if (options instanceof Obj && options.has('cause')) error.define('cause', options.get('cause'), HIDDEN);
  return error;
}

/** `Error` is made first: the other constructors inherit from it. */
export function errorGlobal(ctx: Interpreter, type: ErrorType): Value {
  const { builtins } = ctx;
  const construct = (args: readonly Value[]) => constructError(ctx, type, args);
  // The cast hides a dependency: this member exists only once `link` has run for `Error`.
  const parent = type === 'Error' ? builtins.Function : (builtins.Error.getOwn('constructor') as Obj);
  const length = type === 'AggregateError' ? 2 : 1;
  const made = new Native(parent, { name: type, length, construct, call: (_self, args) => construct(args) });
  if (type === 'Error') {
    methods(ctx, made, { isError: [1, (_self, [value]) => value instanceof ErrorObj] });
    new Prototype(ctx, 'Error', Obj).methods({ toString: [0, errorToString] });
  }
  return link(made, builtins[type]);
}
