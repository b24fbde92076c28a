// Every name that a program starts with. There is no global object.
import { messageOf } from '../../../contracts/values/errors.ts';
import type { Interpreter } from '../run/interpreter.ts';
import { fromJson, toBoundaryNow } from '../values/boundary.ts';
import { ERROR_TYPES, typeError, uriError } from '../values/failures.ts';
import { formatConsoleTable, formatValue } from '../values/format.ts';
import type { NativeCall } from '../values/kinds.ts';
import { coerceToString, ToolReference, type Value } from '../values/object.ts';
import { describeValue } from '../values/references.ts';
import { Bytes } from '../values/wrappers.ts';
import { arrayGlobal } from './array.ts';
import { textDecoderGlobal, textEncoderGlobal, uint8ArrayGlobal } from './bytes.ts';
import { dateGlobal } from './date.ts';
import { errorGlobal } from './error.ts';
import { forNames, type Members, methods, native } from './framework.ts';
import { functionGlobal, symbolGlobal } from './function.ts';
import { equipGenerators, iteratorGlobal } from './iterator.ts';
import { jsonGlobal } from './json.ts';
import { mapGlobal, weakMapGlobal } from './maps.ts';
import { mathGlobal } from './math.ts';
import { booleanGlobal, numberFunctions, numberGlobal } from './number.ts';
import { objectGlobal } from './object.ts';
import { promiseGlobal } from './promise.ts';
import { regexpGlobal } from './regexp.ts';
import { setGlobal, weakSetGlobal } from './sets.ts';
import { stringGlobal } from './string.ts';
import { cloneValue } from './structured-clone.ts';
import { headersGlobal, urlGlobal, urlSearchParamsGlobal } from './web.ts';

/**
 * Receives the name it is registered under, so that one factory can serve several names and use
 * the right one in its messages.
 */
type Factory = (ctx: Interpreter, name: string) => Value;

/**
 * `make` runs once, when the globals are created, and not at each call of the resulting function.
 */
const plainFunction =
  (make: (ctx: Interpreter, name: string) => Members[string]): Factory =>
  (ctx, name) => {
    const [length, call] = make(ctx, name);
    return native(ctx, { name, length, call });
  };

/**
 * Arguments are turned into boundary data on the way out and the answer into script values on the
 * way back. As it is marked `callback: false`, it cannot be passed directly to methods such as
 * `map`; it needs an arrow function around it.
 */
function searchGlobal(ctx: Interpreter, name: string): Value {
  const call: NativeCall = (_self, args) =>
    fromJson(ctx, ctx.tools.search(args.map((argument) => toBoundaryNow(ctx, argument, name))));
  return native(ctx, { name, call, callback: false });
}

/**
 * `log` and `info` write the bare text, while the other levels put their name in front:
 * `console.warn('full')` logs `[warn] full`. The methods differ only in how they format their
 * arguments, and each adds one entry to `ctx.log` per call.
 */
function consoleGlobal(ctx: Interpreter): Value {
  const writing = (format: (args: readonly Value[]) => string): Members[string] => [
    0,
    (_self, args) => ctx.log.add(format(args)),
  ];
  const line = (prefix: string) => writing((args) => prefix + args.map(formatValue).join(' '));
  return methods(ctx, ctx.object(), {
    ...forNames(['log', 'info'], () => line('')),
    ...forNames(['debug', 'warn', 'error'], (level) => line(`[${level}] `)),
    dir: writing(([value]) => formatValue(value)),
    table: writing(([data, columns]) => formatConsoleTable(data, columns)),
  });
}

/**
 * The thrown error names the global that was called, since `name` comes from the registration and
 * not from `convert`.
 */
const uriFunction = (convert: (text: string) => string) =>
  plainFunction((_ctx, name) => [
    1,
    (_self, [value]) => {
      // Coercion stays outside the `try`, so that its failure keeps its own error and is not
      // reported as malformed URI data.
      const text = coerceToString(value);
      try {
        // The platform throws here for a broken escape such as a lone `%` when decoding, and for a
        // lone surrogate when encoding.
        return convert(text);
      } catch (error) {
        throw uriError(`${name} received malformed URI data: ${messageOf(error)}`);
      }
    },
  ]);

const base64Function = (convert: (text: string) => string) =>
  plainFunction((_ctx, name) => [
    1,
    (_self, args) => {
      // Counts arguments instead of testing the value, so an explicit `undefined` is not refused
      // here but goes on to be coerced to text.
      if (args.length === 0) throw typeError(`${name} requires 1 argument (a string)`);
      const text = coerceToString(args[0]);
      try {
        // `btoa` throws for characters above U+00FF and `atob` for text that is not valid base64.
        // Either host exception is replaced by a script type error.
        return convert(text);
      } catch {
        throw typeError('The string contains invalid characters.');
      }
    },
  ]);

function cryptoGlobal(ctx: Interpreter): Value {
  return methods(ctx, ctx.object(), {
    randomUUID: [0, () => crypto.randomUUID()],
    getRandomValues: [
      1,
      (_self, [bytes]) => {
        if (!(bytes instanceof Bytes)) {
          throw typeError(`crypto.getRandomValues expects a Uint8Array, received ${describeValue(bytes)}.`);
        }
        // Filling a separate buffer first means that a failure, such as exceeding the platform's
        // limit of 65,536 bytes per call, leaves the script's array unchanged.
        bytes.data.set(crypto.getRandomValues(new Uint8Array(bytes.data.length)));
        return bytes;
      },
    ],
  });
}

/**
 * The factories run in the order of these entries, so one that reads what another has set up must
 * come after it. The error types rely on this among themselves: `Error` has to precede the rest in
 * `ERROR_TYPES`.
 */
const GLOBALS: Readonly<Record<string, Factory>> = {
  tools: () => new ToolReference([]),
  search: searchGlobal,
  // In the language these three are ordinary identifiers and not literals, so they need entries to
  // resolve.
  undefined: () => undefined,
  NaN: () => NaN,
  Infinity: () => Infinity,
  Object: objectGlobal,
  Function: functionGlobal,
  Array: arrayGlobal,
  Math: mathGlobal,
  JSON: jsonGlobal,
  console: consoleGlobal,
  Promise: promiseGlobal,
  Symbol: symbolGlobal,
  Iterator: iteratorGlobal,
  Number: numberGlobal,
  String: stringGlobal,
  Boolean: booleanGlobal,
  ...forNames(['parseInt', 'parseFloat', 'isFinite', 'isNaN'], () =>
    plainFunction((ctx, name) => numberFunctions(ctx)[name]!),
  ),
  Date: dateGlobal,
  RegExp: regexpGlobal,
  Map: mapGlobal,
  Set: setGlobal,
  WeakMap: weakMapGlobal,
  WeakSet: weakSetGlobal,
  URL: urlGlobal,
  URLSearchParams: urlSearchParamsGlobal,
  Headers: headersGlobal,
  Uint8Array: uint8ArrayGlobal,
  TextEncoder: textEncoderGlobal,
  TextDecoder: textDecoderGlobal,
  encodeURI: uriFunction(encodeURI),
  encodeURIComponent: uriFunction(encodeURIComponent),
  decodeURI: uriFunction(decodeURI),
  decodeURIComponent: uriFunction(decodeURIComponent),
  atob: base64Function(atob),
  btoa: base64Function(btoa),
  crypto: cryptoGlobal,
  structuredClone: plainFunction((ctx) => [
    1,
    (_self, args) => {
      // Only a call without arguments is refused; an explicit `undefined` is passed on to be
      // cloned.
      if (args.length === 0) throw typeError('structuredClone requires 1 argument');
      return cloneValue(ctx, args[0]);
    },
  ]),
  ...forNames(
    ERROR_TYPES,
    (type): Factory =>
      (ctx) =>
        errorGlobal(ctx, type),
  ),
};

/**
 * Available without an interpreter, since no factory has to run. It lacks `this`, which
 * `createGlobals` adds by itself.
 */
export const GLOBAL_NAMES: readonly string[] = Object.keys(GLOBALS);

/**
 * Generator prototypes have no global name and hence no factory, so they are equipped separately
 * here. The top-level `this` is bound to `undefined`, and every other entry holds whatever its
 * factory returns for this interpreter.
 */
export function createGlobals(ctx: Interpreter): Map<string, Value> {
  equipGenerators(ctx);
  const globals = new Map<string, Value>([['this', undefined]]);
  for (const [name, make] of Object.entries(GLOBALS)) globals.set(name, make(ctx, name));
  return globals;
}
