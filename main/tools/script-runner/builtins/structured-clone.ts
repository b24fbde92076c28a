/*
 * Makes a deep copy of a script value, using the current interpreter's prototypes for the wrapper
 * objects. `clone` passes primitives through and sends objects to `cloneObject`, which picks a
 * copy by kind and calls `clone` again for nested values. Both share the `copies` map, so an
 * object reached twice is copied once and cycles end. Symbols and runtime references raise a
 * `DataCloneError`.
 */
import type { Interpreter } from '../run/interpreter.ts';
import { errorTypeOf, typeError } from '../values/failures.ts';
import { Arr, ErrorObj } from '../values/kinds.ts';
import { coerceToString, HIDDEN, Obj, type Value } from '../values/object.ts';
import { describeValue, isRuntimeReference } from '../values/references.ts';
import { Bytes, DateObj, MapObj, RegExpObj, SetObj } from '../values/wrappers.ts';

const uncloneable = (value: Value) =>
  typeError(`DataCloneError: ${describeValue(value)} could not be cloned.`);

export function cloneValue(ctx: Interpreter, root: Value): Value {
  const { builtins } = ctx;
  const copies = new Map<Obj, Obj>();

  function clone(value: Value): Value {
    if (value instanceof Obj) return copies.get(value) ?? cloneObject(value);
    if (typeof value === 'symbol' || isRuntimeReference(value)) throw uncloneable(value);
    return value;
  }

  function cloneObject(source: Obj): Obj {
    // Registers a container's copy before its contents are cloned. If that came later, an object
    // that contains itself would recurse without end.
    const keep = <Copy extends Obj>(copy: Copy) => {
      copies.set(source, copy);
      return copy;
    };
    if (source instanceof DateObj) return keep(new DateObj(builtins.Date, source.toHost()));
    if (source instanceof RegExpObj) return keep(new RegExpObj(builtins.RegExp, source.toHost()));
    if (source instanceof Bytes) return keep(new Bytes(builtins.Uint8Array, source.toHost()));
    if (source instanceof MapObj) {
      const copy = keep(new MapObj(builtins.Map, new Map()));
      for (const [key, value] of source.data) copy.data.set(clone(key), clone(value));
      return copy;
    }
    if (source instanceof SetObj) {
      const copy = keep(new SetObj(builtins.Set, new Set()));
      for (const member of source.data) copy.data.add(clone(member));
      return copy;
    }
    if (source instanceof ErrorObj) {
      const message = source.get('message');
      const prototype = builtins[errorTypeOf(source.get('name'))];
      const copy = keep(new ErrorObj(prototype, message === undefined ? undefined : coerceToString(message)));
      // `stack` and `cause` are taken only when the error itself owns them, and they stay hidden
      // on the copy. `own` tells a `cause` that is present but undefined from one that is absent.
      if (typeof source.getOwn('stack') === 'string') copy.define('stack', source.getOwn('stack'), HIDDEN);
      if (source.own('cause')) copy.define('cause', clone(source.getOwn('cause')), HIDDEN);
      return copy;
    }
    if (isRuntimeReference(source)) throw uncloneable(source);
    const copy = keep(source instanceof Arr ? ctx.array([]) : ctx.object());
    for (const [key, value] of source.entries()) copy.define(key, clone(value));
    // Trailing holes in an array have no entry to copy, so the length is set separately: `[1, ,
    // ,]` must keep its length of 3.
    if (source instanceof Arr) (copy as Arr).items.length = source.items.length;
    return copy;
  }

  return clone(root);
}
