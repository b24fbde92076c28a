// Deep copies between a program and its host functions. Nothing is ever shared.
import { errorTypeOf, PendingThrow, typeError } from '../values/failures.ts';
import { ErrorObj } from '../values/kinds.ts';
import { MAX_VALUE_DEPTH } from '../values/limits.ts';
import { coerceToString, DATA, HIDDEN, Obj, type Value } from '../values/object.ts';
import { describeValue, isOpaque } from '../values/references.ts';
import {
  Bytes,
  DateObj,
  HeadersObj,
  MapObj,
  RegExpObj,
  SetObj,
  URLObj,
  URLSearchParamsObj,
} from '../values/wrappers.ts';
import type { Interpreter } from './interpreter.ts';

export type HostFunction = (...args: unknown[]) => unknown;

/**
 * These keys stay behind in both directions: `copyErrorFields` skips them whether the error goes
 * to the host or comes from it.
 */
const UNCROSSED = new Set(['stack', 'constructor', 'toString', '__proto__']);

const isScalar = (value: unknown): value is undefined | null | string | number | boolean =>
  value === null || ['undefined', 'string', 'number', 'boolean'].includes(typeof value);

/**
 * `path` holds the ancestors of the value, so the root arrives with length 0 and a value with
 * exactly MAX_VALUE_DEPTH ancestors still passes.
 */
function checkDepth(path: readonly unknown[], label: string): void {
  if (path.length > MAX_VALUE_DEPTH)
    throw typeError(`${label} exceeds the maximum value depth of ${MAX_VALUE_DEPTH}.`);
}

/** A field that is refused is left out, and the error still crosses. */
function copyErrorFields(keys: readonly string[], copy: (key: string) => void): void {
  // `cause` is named here because it is usually not enumerable on a host error, so `Object.keys`
  // would miss it. The Set keeps it from being copied twice when `keys` lists it too.
  for (const key of new Set(['cause', ...keys])) {
    try {
      if (!UNCROSSED.has(key)) copy(key);
    } catch (error) {
      // Only a PendingThrow counts as a refusal of one field. Any other failure ends the whole
      // conversion.
      if (!(error instanceof PendingThrow)) throw error;
    }
  }
}

function errorToHost(source: ErrorObj, item: (child: Value) => unknown): Error {
  const type = errorTypeOf(coerceToString(source.get('name')));
  const given = source.get('message');
  const message = given === undefined ? '' : coerceToString(given);
  // AggregateError takes its list of errors before the message, so it cannot share the call of the
  // other constructors.
  const error = type === 'AggregateError' ? new AggregateError([], message) : new globalThis[type](message);
  copyErrorFields(source.keys(), (key) => {
    // `cause` is tried even when the error has none. Without this check the host error would gain
    // an own `cause` of undefined.
    if (!source.has(key)) return;
    const value = item(source.get(key));
    // Defining the field makes it an own property whatever the prototype holds, and keeps `cause`
    // out of enumeration, as on a native error.
    Object.defineProperty(error, key, {
      value,
      writable: true,
      configurable: true,
      enumerable: key !== 'cause',
    });
  });
  return error;
}

/**
 * Copies depth first, and `path` carries the ancestors only, not everything visited. So an object
 * that occurs twice side by side is copied twice and accepted, while one that contains itself is
 * refused.
 */
export function toHost(value: Value, label: string, path: readonly Obj[] = []): unknown {
  checkDepth(path, label);
  if (isScalar(value)) return value;
  if (!(value instanceof Obj) || isOpaque(value)) {
    throw typeError(`${label} contains ${describeValue(value)}, which cannot be passed to an extension.`);
  }
  if (path.includes(value)) throw typeError(`${label} contains a circular value.`);
  const inner = [...path, value];
  // The label is passed on unchanged, so a failure deep inside still names the whole value, unlike
  // in `fromHost`, where the label grows with the path.
  const item = (child: Value) => toHost(child, label, inner);
  return value instanceof ErrorObj ? errorToHost(value, item) : value.toHost(item);
}

function describeHostValue(value: unknown): string {
  if (typeof value !== 'object') return `a ${typeof value}`;
  const name = (value as { constructor?: { name?: string } }).constructor?.name;
  return name ? `a ${name}` : 'an object';
}

/**
 * Accepts object literals and objects without a prototype. An instance of a class fails here and
 * must match one of the kinds in `convertWrapped`.
 */
const isPlainObject = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && [Object.prototype, null].includes(Object.getPrototypeOf(value));

/**
 * The way back from the host: `convert` walks plain data, arrays and errors itself and leaves the
 * other kinds to `convertWrapped`. `wrap` decides what a function becomes, at whatever depth it is
 * found outside an error's own fields.
 */
export function fromHost(
  ctx: Interpreter,
  wrap: (host: HostFunction, label: string) => Value,
  root: unknown,
  rootLabel: string,
): Value {
  const { builtins } = ctx;

  function convert(value: unknown, label: string, path: readonly unknown[]): Value {
    checkDepth(path, label);
    if (isScalar(value)) return value;
    if (typeof value === 'function') return wrap(value as HostFunction, label);
    const inner = [...path, value];
    // The label grows on the way down: for a root labelled `list`, the `name` of the third item is
    // reported as `list[2].name`.
    const child = (item: unknown, suffix = '') => convert(item, label + suffix, inner);
    // This comes before the circular check, so a Map or Set that contains itself is stopped by the
    // depth limit instead.
    if (!(Array.isArray(value) || isPlainObject(value) || value instanceof Error))
      return convertWrapped(value, label, child);
    if (path.includes(value)) throw typeError(`${label} produced a circular value.`);
    if (Array.isArray(value)) return ctx.array(value.map((item, index) => child(item, `[${index}]`)));
    if (!(value instanceof Error)) {
      const object = ctx.object();
      // `Object.entries` takes own enumerable string keys, so fields under symbols do not cross.
      for (const [key, field] of Object.entries(value)) object.define(key, child(field, `.${key}`));
      return object;
    }
    const error = new ErrorObj(builtins[errorTypeOf(value.name)], value.message);
    copyErrorFields(Object.keys(value), (key) => {
      const field: unknown = Reflect.get(value, key);
      // A function on an error is skipped rather than wrapped, and `in` keeps an absent `cause`
      // from being defined as undefined.
      if (key in value && typeof field !== 'function')
        error.define(key, child(field, `.${key}`), key === 'cause' ? HIDDEN : DATA);
    });
    return error;
  }

  function convertWrapped(value: unknown, label: string, child: (item: unknown) => Value): Value {
    if (value instanceof Date) return new DateObj(builtins.Date, new Date(value));
    if (value instanceof RegExp) return new RegExpObj(builtins.RegExp, new RegExp(value));
    // The copy is a plain Uint8Array even when the host gave a subclass such as Buffer.
    if (value instanceof Uint8Array) return new Bytes(builtins.Uint8Array, new Uint8Array(value));
    // A Uint8Array over an ArrayBuffer is only a view, so `slice` is what separates the program's
    // bytes from the host's.
    if (value instanceof ArrayBuffer) return new Bytes(builtins.Uint8Array, new Uint8Array(value.slice(0)));
    if (value instanceof URL) return new URLObj(builtins, new URL(value.href));
    if (value instanceof URLSearchParams)
      return new URLSearchParamsObj(builtins.URLSearchParams, new URLSearchParams(value));
    if (value instanceof Headers) return new HeadersObj(builtins.Headers, new Headers(value));
    if (value instanceof Map) {
      // Keys are converted like values, so an object used as a key becomes a new object of the
      // program.
      return new MapObj(builtins.Map, new Map(Array.from(value, ([key, item]) => [child(key), child(item)])));
    }
    if (value instanceof Set)
      return new SetObj(builtins.Set, new Set(Array.from(value, (item) => child(item))));
    throw typeError(`${label} produced ${describeHostValue(value)}, which the program cannot hold.`);
  }

  return convert(root, rootLabel, []);
}
