// URL, URLSearchParams and Headers.
import type { Interpreter } from '../run/interpreter.ts';
import { collect, consume, iterate, requireIterable } from '../tasks/iteration.ts';
import { typeError } from '../values/failures.ts';
import type { NativeCall } from '../values/kinds.ts';
import { coerceToString, hostCursor, Obj, type Value } from '../values/object.ts';
import { isRuntimeReference } from '../values/references.ts';
import { HeadersObj, URLObj, URLSearchParamsObj } from '../values/wrappers.ts';
import { constructor, iteratorOver, type Members, methods, Prototype, requireCallback } from './framework.ts';

/**
 * The parts that a script can both read and assign. `origin` and `searchParams` get accessors
 * without a setter.
 */
const URL_PARTS = [
  'href',
  'protocol',
  'username',
  'password',
  'host',
  'hostname',
  'port',
  'pathname',
  'search',
  'hash',
] as const;

type Pair = [name: string, value: string];

/**
 * Keeps `undefined` as it is, so the host sees an omitted argument rather than text. `null` is
 * converted.
 */
const optionalString = (value: Value) => (value === undefined ? undefined : coerceToString(value));

/**
 * Throws `whenMissing` only if there are no arguments at all; an explicit `undefined` is converted
 * and parsed. Text that is not a valid URL gives null, because `URL.parse` does not throw for it,
 * and the callers decide what null means.
 */
function parseUrl(args: readonly Value[], whenMissing: string): URL | null {
  if (args.length === 0) throw typeError(whenMissing);
  return URL.parse(coerceToString(args[0]), optionalString(args[1]));
}

export function urlGlobal(ctx: Interpreter): Value {
  const prototype = new Prototype(ctx, 'URL', URLObj)
    .accessor('origin', ({ data }) => data.origin)
    .accessor('searchParams', ({ searchParams }) => searchParams)
    .methods({ toString: [0, ({ data }) => data.href], toJSON: [0, ({ data }) => data.href] });
  for (const name of URL_PARTS) {
    const assign = ({ data }: URLObj, value: Value) => {
      // Covers the conversion as well as the assignment, so a failure of either gives the same
      // message. Of the host's setters only `href` throws on a bad value; the others leave the URL
      // unchanged.
      try {
        data[name] = coerceToString(value);
      } catch {
        throw typeError(`URL.${name} received an invalid value.`);
      }
    };
    prototype.accessor(name, ({ data }) => data[name], assign);
  }
  const construct = (args: readonly Value[]) => {
    const url = parseUrl(args, 'new URL(...) requires a URL string and an optional base URL.');
    if (!url)
      throw typeError(`new URL(...) received an invalid URL${args[1] === undefined ? '' : ' or base URL'}.`);
    return new URLObj(ctx.builtins, url);
  };
  return methods(ctx, constructor(ctx, { name: 'URL', length: 1, construct }), {
    canParse: [1, (_self, args) => parseUrl(args, 'URL.canParse requires a URL argument.') !== null],
    parse: [
      1,
      (_self, args) => {
        const url = parseUrl(args, 'URL.parse requires a URL argument.');
        // Null for an unparsable URL passes straight to the script, where the constructor throws
        // instead.
        return url && new URLObj(ctx.builtins, url);
      },
    ],
  });
}

/** The pairs of an iterable or of a data object; undefined for anything else. */
function readPairs(ctx: Interpreter, init: Value, label: string): Pair[] | undefined {
  if (!(init instanceof Obj)) return undefined;
  // Iteration is tried first, so an iterable object is read through its iterator and not by its
  // own properties. Only an object without one is treated as a record.
  const cursor = iterate(ctx, init);
  if (!cursor) {
    return isRuntimeReference(init)
      ? undefined
      : init.entries().map(([name, value]) => [name, coerceToString(value)]);
  }
  const refusal = `${label} expects iterable [name, value] pairs.`;
  const pairs: string[][] = [];
  // An item must be iterable itself, and its parts are converted to strings as they are collected.
  // `[["a", 1]]` becomes `[["a", "1"]]`.
  consume(ctx, cursor, (item) =>
    pairs.push(collect(ctx, requireIterable(ctx, item, refusal)).map(coerceToString)),
  );
  // Runs after the whole input has been consumed. The item `["a"]` has length 1 and is refused, as
  // is one with three parts; the cast below relies on this.
  if (pairs.some(({ length }) => length !== 2)) throw typeError(refusal);
  return pairs as Pair[];
}

/** A member whose length is also the number of arguments that it demands. */
function demanding<Self extends Obj>(name: string, count: number, call: NativeCall<Self>): Members<Self> {
  // Counts the arguments given and does not look at their values, so an explicit `undefined`
  // satisfies the demand. `self.tag` puts the right class name in the message, since two classes
  // share these members.
  const checked: NativeCall<Self> = (self, args) => {
    if (args.length < count)
      throw typeError(`${self.tag}.${name} requires ${count} argument${count > 1 ? 's' : ''}.`);
    return call(self, args);
  };
  return { [name]: [count, checked] };
}

/**
 * Serves both classes because their host objects offer the same methods under `data`. The optional
 * second argument of `has` and `delete` narrows the choice by value in `URLSearchParams`;
 * `Headers` ignores it.
 */
function listMethods<Self extends URLSearchParamsObj | HeadersObj>(ctx: Interpreter): Members<Self> {
  const text = coerceToString;
  return {
    ...demanding<Self>('append', 2, ({ data }, [name, value]) => data.append(text(name), text(value))),
    ...demanding<Self>('set', 2, ({ data }, [name, value]) => data.set(text(name), text(value))),
    ...demanding<Self>('get', 1, ({ data }, [name]) => data.get(text(name))),
    ...demanding<Self>('has', 1, ({ data }, [name, value]) => data.has(text(name), optionalString(value))),
    ...demanding<Self>('delete', 1, ({ data }, [name, value]) =>
      data.delete(text(name), optionalString(value)),
    ),
    ...demanding<Self>('forEach', 1, (self, [given, thisArg]) => {
      const callback = requireCallback(given, `${self.tag}.forEach`);
      // Copied before the first call, so a callback that appends or deletes entries does not
      // change which pairs are visited.
      const snapshot = [...self.data];
      // The callback receives the value before the name, the reverse of the order in a pair.
      for (const [name, value] of snapshot) ctx.call(callback, thisArg, [value, name, self]);
    }),
    keys: [0, ({ data }) => iteratorOver(ctx, hostCursor(data.keys()))],
    values: [0, ({ data }) => iteratorOver(ctx, hostCursor(data.values()))],
    entries: [0, (self) => iteratorOver(ctx, self.iterator(ctx.builtins.Array))],
  };
}

function constructSearchParams(ctx: Interpreter, init: Value): URLSearchParams {
  const label = 'new URLSearchParams(...)';
  // Tested ahead of the primitives below, which are all converted to a query string.
  if (typeof init === 'symbol') {
    throw typeError(`${label} expects a query string, data object, iterable pairs, or URLSearchParams.`);
  }
  // `undefined` gives an empty list, while `null`, numbers and booleans are parsed as the text
  // they convert to.
  if (typeof init !== 'object' || init === null) return new URLSearchParams(optionalString(init));
  const pairs = readPairs(ctx, init, label);
  if (!pairs) throw typeError(`${label} expects a query string, data object, or synchronous iterable pairs.`);
  return new URLSearchParams(pairs);
}

export function urlSearchParamsGlobal(ctx: Interpreter): Value {
  // The chain runs for its effect on the prototype; the builder itself is not kept. `iteratesBy`
  // comes last because it names `entries`, which `listMethods` has added by then.
  new Prototype(ctx, 'URLSearchParams', URLSearchParamsObj)
    .accessor('size', ({ data }) => data.size)
    .methods(listMethods(ctx))
    .methods(demanding('getAll', 1, ({ data }, [name]) => ctx.array(data.getAll(coerceToString(name)))))
    .methods({ sort: [0, ({ data }) => data.sort()], toString: [0, (self) => self.toString()] })
    .iteratesBy('entries');
  return constructor(ctx, {
    name: 'URLSearchParams',
    construct: ([init]) =>
      new URLSearchParamsObj(ctx.builtins.URLSearchParams, constructSearchParams(ctx, init)),
  });
}

export function headersGlobal(ctx: Interpreter): Value {
  new Prototype(ctx, 'Headers', HeadersObj)
    .methods(listMethods(ctx))
    .methods({ getSetCookie: [0, ({ data }) => ctx.array(data.getSetCookie())] })
    .iteratesBy('entries');
  return constructor(ctx, {
    name: 'Headers',
    construct([init]) {
      const label = 'new Headers(...)';
      // Only `undefined` means no headers. `null` is not an `Obj`, so `readPairs` returns
      // undefined and the error below follows.
      const pairs = init === undefined ? [] : readPairs(ctx, init, label);
      if (!pairs)
        throw typeError(
          `${label} expects a record of names to values, iterable [name, value] pairs, or Headers.`,
        );
      // The host ignores the case of names and joins repeated ones, so the pairs `a: 1` and `A: 2`
      // read back as `1, 2`.
      return new HeadersObj(ctx.builtins.Headers, new Headers(pairs));
    },
  });
}
