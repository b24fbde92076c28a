// Uint8Array, TextEncoder and TextDecoder.
import { Buffer } from 'node:buffer';
import type { Interpreter } from '../run/interpreter.ts';
import { requireIterable } from '../tasks/iteration.ts';
import { rangeError, syntaxError, typeError } from '../values/failures.ts';
import { boundedString, checkArrayLength } from '../values/limits.ts';
import { coerceToInteger, coerceToNumber, coerceToString, DONE, Obj, type Value } from '../values/object.ts';
import { describeValue } from '../values/references.ts';
import { Bytes } from '../values/wrappers.ts';
import {
  constructor,
  type Members,
  type Table,
  methods,
  optionalInteger,
  Prototype,
  requireCallback,
} from './framework.ts';
import { indexedMethods, sortArray } from './indexed.ts';

/**
 * Names for UTF-8 that `TextDecoder` accepts, in lower case because a label is lowercased before
 * it is looked up.
 */
const UTF8_LABELS = [
  'unicode-1-1-utf-8',
  'unicode11utf8',
  'unicode20utf8',
  'utf-8',
  'utf8',
  'x-unicode20utf8',
];

const bytesOf = (ctx: Interpreter, data: Uint8Array) => new Bytes(ctx.builtins.Uint8Array, data);
/**
 * Storing wraps each number to a byte: 257 becomes 1 and -1 becomes 255.
 */
const fromValues = (values: readonly Value[]) => Uint8Array.from(values, coerceToNumber);

/**
 * Gathers bytes for the constructor, `from` and `set`; `label` names the caller in error messages.
 */
function collectBytes(
  ctx: Interpreter,
  label: string,
  [source, mapper, thisArg]: readonly Value[],
): Uint8Array {
  const callback = mapper === undefined ? undefined : requireCallback(mapper, label);
  // A copy, so that later changes to the source don't show in the result.
  if (source instanceof Bytes && !callback) return source.data.slice();
  const refusal = `${label} expects a Uint8Array, an array, or an iterable of numbers, received {value}.`;
  const cursor = requireIterable(ctx, source, refusal);
  const values: Value[] = [];
  // Compares with `DONE` because `undefined` is a valid element. The limit is tested with each
  // value, so an endless iterable can't fill the memory.
  for (let value; (value = cursor.next()) !== DONE;) checkArrayLength(values.push(value));
  // The mapper starts only once the source has been read to its end.
  return fromValues(
    callback ? values.map((value, index) => ctx.call(callback, thisArg, [value, index])) : values,
  );
}

function constructBytes(ctx: Interpreter, source: Value): Uint8Array {
  // An object supplies the contents and anything else a length: `new Uint8Array([3])` holds one
  // byte, `new Uint8Array(3)` holds three zeros.
  if (typeof source === 'object' && source !== null)
    return collectBytes(ctx, 'new Uint8Array(...)', [source]);
  const length = source === undefined ? 0 : coerceToNumber(source);
  if (!Number.isInteger(length) || length < 0)
    throw rangeError(`Invalid typed array length: ${String(source)}`);
  // Must come before the allocation, which would otherwise take whatever size a script asks for.
  checkArrayLength(length);
  return new Uint8Array(length);
}

// Both copy: a small Buffer is a view on a pool that holds other data of the process.
function fromBase64(text: string): Uint8Array | undefined {
  // `atob` throws on invalid text, whereas `Buffer` would skip the bad characters in silence. It
  // gives one character per byte, which `latin1` turns back into that byte.
  try {
    return new Uint8Array(Buffer.from(atob(text), 'latin1'));
  } catch {
    return undefined;
  }
}

function fromHex(text: string): Uint8Array | undefined {
  // Tested beforehand because `Buffer` stops at the first bad pair without an error: `abc` would
  // give one byte instead of being refused.
  return text.length % 2 === 0 && !/[^\da-f]/i.test(text)
    ? new Uint8Array(Buffer.from(text, 'hex'))
    : undefined;
}

function byteMethods(ctx: Interpreter): Table<Bytes> {
  const range = ([start, end]: readonly Value[]) => [optionalInteger(start), optionalInteger(end)] as const;
  return {
    ...indexedMethods<Bytes>(ctx, {
      label: 'Uint8Array',
      // The cast is for the type checker only: the shared methods get the byte array itself, whose
      // elements are plain numbers.
      items: ({ data }) => data as unknown as Value[],
      // Results of the shared methods become bytes again, so a mapped 256 is stored as 0.
      make: (items) => bytesOf(ctx, fromValues(items)),
    }),
    slice: [2, ({ data }, args) => bytesOf(ctx, data.slice(...range(args)))],
    subarray: [2, ({ data }, args) => bytesOf(ctx, data.subarray(...range(args)))],
    set: [
      1,
      ({ data }, [source, given]) => {
        const offset = coerceToInteger(given);
        // Collects the whole source before testing the range and writing, so a failure leaves the
        // target unchanged. With 4 bytes and an offset of 2, a source of 3 is refused, since 2 + 3
        // exceeds 4.
        const bytes = collectBytes(ctx, 'Uint8Array.set', [source]);
        if (offset < 0 || offset + bytes.length > data.length) {
          throw rangeError('Uint8Array.set: the source does not fit at that offset.');
        }
        data.set(bytes, offset);
      },
    ],
    fill: [
      1,
      (self, [value, ...bounds]) => {
        self.data.fill(coerceToNumber(value), ...range(bounds));
        return self;
      },
    ],
    reverse: [
      0,
      (self) => {
        self.data.reverse();
        return self;
      },
    ],
    sort: [
      1,
      (self, [comparator]) => {
        // The host sorts bytes by number. A comparator works on a copy, so if it throws, the bytes
        // keep their old order.
        if (comparator === undefined) self.data.sort();
        else self.data.set(fromValues(sortArray(ctx, [...self.data], comparator, 'Uint8Array.sort')));
        return self;
      },
    ],
    join: [1, ({ data }, [separator = ',']) => boundedString(data.join(coerceToString(separator)))],
    toString: [0, (self) => self.toString()],
    toBase64: [0, ({ data }) => Buffer.from(data).toString('base64')],
    toHex: [0, ({ data }) => Buffer.from(data).toString('hex')],
  };
}

export function uint8ArrayGlobal(ctx: Interpreter): Value {
  new Prototype(ctx, 'Uint8Array', Bytes)
    .accessor('length', ({ data }) => data.length)
    .methods(byteMethods(ctx))
    .iteratesBy('values');
  // Makes a static method from a decoder that returns `undefined` for invalid text, which becomes
  // a syntax error here. Values other than strings are refused, not converted.
  const decoding = (name: string, format: string, decode: typeof fromHex): Members => ({
    [name]: [
      1,
      (_self, [text]) => {
        if (typeof text !== 'string') throw typeError(`Uint8Array.${name} expects a string.`);
        const data = decode(text);
        if (!data) throw syntaxError(`Uint8Array.${name}: the string is not valid ${format}.`);
        return bytesOf(ctx, data);
      },
    ],
  });
  const construct = ([source]: readonly Value[]) => bytesOf(ctx, constructBytes(ctx, source));
  return methods(ctx, constructor(ctx, { name: 'Uint8Array', length: 3, construct }), {
    from: [1, (_self, args) => bytesOf(ctx, collectBytes(ctx, 'Uint8Array.from', args))],
    of: [0, (_self, args) => bytesOf(ctx, fromValues(args))],
    ...decoding('fromBase64', 'base64', fromBase64),
    ...decoding('fromHex', 'hex', fromHex),
  });
}

export function textEncoderGlobal(ctx: Interpreter): Value {
  // An encoder has no state, so its methods ignore the receiver and no class of its own is needed.
  const prototype = ctx.builtins.TextEncoder;
  prototype.defineAccessor('encoding', { get: () => 'utf-8' });
  methods(ctx, prototype, {
    encode: [0, (_self, [text]) => bytesOf(ctx, new TextEncoder().encode(coerceToString(text ?? '')))],
  });
  return constructor(ctx, { name: 'TextEncoder', construct: () => ctx.object(prototype) });
}

/**
 * Keeps a host decoder with the options it was built with, which the accessors read back.
 */
class TextDecoderObj extends Obj {
  readonly decoder: InstanceType<typeof TextDecoder>;

  constructor(proto: Obj, options: Value) {
    super(proto);
    // Options that are no object count as absent, which leaves both flags false.
    const flag = (name: string) => options instanceof Obj && Boolean(options.get(name));
    this.decoder = new TextDecoder('utf-8', { fatal: flag('fatal'), ignoreBOM: flag('ignoreBOM') });
  }

  decode(input: Value): string {
    if (input === undefined) return '';
    if (!(input instanceof Bytes)) {
      throw typeError(`TextDecoder.decode expects a Uint8Array, received ${describeValue(input)}.`);
    }
    try {
      // Decodes without the `stream` option, so each call stands alone and a character split over
      // two calls is not joined. Only a `fatal` decoder throws on invalid bytes; otherwise they
      // become replacement characters.
      return this.decoder.decode(input.data);
    } catch {
      throw typeError('TextDecoder.decode: the input is not valid utf-8.');
    }
  }
}

export function textDecoderGlobal(ctx: Interpreter): Value {
  new Prototype(ctx, 'TextDecoder', TextDecoderObj)
    .accessor('encoding', () => 'utf-8')
    .accessor('fatal', ({ decoder }) => decoder.fatal)
    .accessor('ignoreBOM', ({ decoder }) => decoder.ignoreBOM)
    .methods({ decode: [0, (self, [input]) => self.decode(input)] });
  return constructor(ctx, {
    name: 'TextDecoder',
    construct([given = 'utf-8', options]) {
      // Spaces and capitals don't matter: ` UTF8 ` is looked up as `utf8`.
      const label = coerceToString(given).trim().toLowerCase();
      if (!UTF8_LABELS.includes(label))
        throw rangeError(`The "${label}" encoding is not supported; only UTF-8 is.`);
      return new TextDecoderObj(ctx.builtins.TextDecoder, options);
    },
  });
}
