// Function and Symbol.
import type { Interpreter } from '../run/interpreter.ts';
import { arrayLikeLength } from '../values/conversions.ts';
import { typeError } from '../values/failures.ts';
import { Arr, Callable } from '../values/kinds.ts';
import {
  AsyncIteratorSymbol,
  coerceToString,
  isNullish,
  IteratorSymbol,
  Obj,
  type Value,
} from '../values/object.ts';
import { constants, constructor, native, Prototype } from './framework.ts';

/**
 * A missing list means no arguments. An array is copied with its holes turned into `undefined`;
 * for another object, a length of 2 reads the keys '0' and '1'.
 */
function listFromArrayLike(list: Value): Value[] {
  if (isNullish(list)) return [];
  if (!(list instanceof Obj))
    throw typeError('Function.prototype.apply expects an array-like argument list.');
  const length = arrayLikeLength(list);
  return list instanceof Arr
    ? [...list.items]
    : Array.from({ length }, (_, index) => list.get(String(index)));
}

/**
 * A bound function's length is what remains to be passed: binding one argument of a
 * three-parameter function gives 2, and binding more than it declares gives 0.
 */
export function functionGlobal(ctx: Interpreter): Value {
  new Prototype<Callable>(ctx, 'Function', Callable).methods({
    call: [1, (target, args) => ctx.call(target, args[0], args.slice(1))],
    apply: [2, (target, [self, list]) => ctx.call(target, self, listFromArrayLike(list))],
    bind: [
      1,
      (target, [self, ...bound]) =>
        native(ctx, {
          name: `bound ${coerceToString(target.get('name'))}`,
          length: Math.max(0, target.length - bound.length),
          // The receiver of the later call is ignored, and bound arguments go first: `f.bind(o,
          // 1)(2)` calls `f` on `o` with 1, 2.
          call: (_self, args) => ctx.call(target, self, [...bound, ...args]),
        }),
    ],
  });
  // Serves both ways of calling, so that `Function()` does not get the default message asking for
  // `new`.
  const refuse = () => {
    throw typeError('The Function constructor is not supported; write the function inline.');
  };
  return constructor(ctx, { name: 'Function', length: 1, call: refuse, construct: refuse });
}

export function symbolGlobal(ctx: Interpreter): Value {
  const call = () => {
    throw typeError('Symbol is not callable; only Symbol.asyncIterator and Symbol.iterator are available.');
  };
  // With `callback: false`, `isSupportedCallback` turns this function down wherever a callback is
  // expected.
  const made = native(ctx, { name: 'Symbol', call, callback: false });
  constants(made, { asyncIterator: AsyncIteratorSymbol, iterator: IteratorSymbol });
  return made;
}
