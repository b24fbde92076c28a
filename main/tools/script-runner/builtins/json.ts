/*
 * Converts between JSON text and script values on top of the platform's `JSON`. Parsing builds the
 * complete script value first and then walks it if there is a reviver. In the other direction
 * `toJson` makes host data and receives a function replacer, which leaves key filtering and
 * indentation to the platform.
 */
import { messageOf } from '../../../contracts/values/errors.ts';
import type { Interpreter } from '../run/interpreter.ts';
import { fromJson, toJson } from '../values/boundary.ts';
import { syntaxError } from '../values/failures.ts';
import { Arr, type Callable } from '../values/kinds.ts';
import { boundedString } from '../values/limits.ts';
import { coerceToString, Obj, type Value } from '../values/object.ts';
import { isFunction } from '../values/references.ts';
import { methods, requireCallback } from './framework.ts';

/**
 * Works from the leaves up: members are revived before the value that holds them, and a member
 * whose result is `undefined` is removed.
 */
function revive(ctx: Interpreter, reviver: Callable, holder: Obj, key: string): Value {
  const value = holder.get(key);
  if (value instanceof Obj) {
    for (const name of value.keys()) {
      const revived = revive(ctx, reviver, value, name);
      if (revived === undefined) value.remove(name);
      else value.set(name, revived);
    }
  }
  return ctx.call(reviver, holder, [key, value]);
}

function parse(ctx: Interpreter, [text, reviver]: readonly Value[]): Value {
  let value;
  try {
    value = fromJson(ctx, JSON.parse(coerceToString(text)));
  } catch (error) {
    throw syntaxError(`JSON.parse received invalid JSON: ${messageOf(error)}`);
  }
  // The wrapping record gives the top-level value a holder as well, so the reviver's last call can
  // replace the whole result. A reviver that is not a function is ignored.
  return isFunction(reviver)
    ? revive(ctx, requireCallback(reviver, 'JSON.parse'), ctx.record({ '': value }), '')
    : value;
}

function stringify(ctx: Interpreter, [value, replacer, space]: readonly Value[]): Value {
  const isScalar = (item: Value) => typeof item === 'string' || typeof item === 'number';
  // An array acts as a list of the keys to keep, with entries other than strings and numbers
  // dropped; `null` means no filtering.
  const keys = replacer instanceof Arr ? replacer.items.filter(isScalar) : null;
  const data = toJson(
    ctx,
    value,
    isFunction(replacer) ? requireCallback(replacer, 'JSON.stringify') : undefined,
  );
  return data === undefined
    ? undefined
    : boundedString(JSON.stringify(data, keys, isScalar(space) ? space : undefined));
}

export function jsonGlobal(ctx: Interpreter): Value {
  return methods(ctx, ctx.object(), {
    parse: [2, (_self, args) => parse(ctx, args)],
    stringify: [3, (_self, args) => stringify(ctx, args)],
  });
}
