// Number, Boolean, and the global functions that read numbers.
import type { Interpreter } from '../run/interpreter.ts';
import { toPrimitiveNumber, toPrimitiveString } from '../values/conversions.ts';
import { typeError } from '../values/failures.ts';
import type { Value } from '../values/object.ts';
import { constants, constructor, forNames, type Members, methods } from './framework.ts';

const CONSTANTS = [
  'MAX_SAFE_INTEGER',
  'MIN_SAFE_INTEGER',
  'MAX_VALUE',
  'MIN_VALUE',
  'EPSILON',
  'NaN',
  'POSITIVE_INFINITY',
  'NEGATIVE_INFINITY',
] as const;

/**
 * Shared by the global functions and the statics of `Number`. A radix that converts to NaN or 0
 * leaves the host to pick the base from the text.
 */
function parsers(ctx: Interpreter): Members {
  return {
    parseInt: [
      2,
      (_self, [text, radix]) => parseInt(toPrimitiveString(ctx, text), toPrimitiveNumber(ctx, radix)),
    ],
    parseFloat: [1, (_self, [text]) => parseFloat(toPrimitiveString(ctx, text))],
  };
}

/**
 * These `isFinite` and `isNaN` convert their argument first, unlike the statics of the same name
 * in `numberGlobal`, which pass it on unconverted and so answer false for a string.
 */
export function numberFunctions(ctx: Interpreter): Members {
  return {
    ...parsers(ctx),
    isFinite: [1, (_self, [value]) => Number.isFinite(toPrimitiveNumber(ctx, value))],
    isNaN: [1, (_self, [value]) => Number.isNaN(toPrimitiveNumber(ctx, value))],
  };
}

export function numberGlobal(ctx: Interpreter): Value {
  const receiver = (self: Value, name: string) => {
    if (typeof self !== 'number')
      throw typeError(`Number.prototype.${name} requires that 'this' be a Number.`);
    return self;
  };
  // The locale is fixed, so the grouping and decimal signs don't depend on the host's settings.
  const prototype = methods(ctx, ctx.builtins.Number, {
    toLocaleString: [0, (self) => receiver(self, 'toLocaleString').toLocaleString('en-US')],
    valueOf: [0, (self) => receiver(self, 'valueOf')],
  });
  // Missing digits must reach the host as `undefined`, which selects its default, such as radix 10
  // for `toString`. Converting them to NaN instead would make `toString` throw a RangeError.
  methods(
    ctx,
    prototype,
    forNames(['toFixed', 'toExponential', 'toPrecision', 'toString'], (name) => [
      1,
      (self, [digits]) =>
        receiver(self, name)[name](digits === undefined ? undefined : toPrimitiveNumber(ctx, digits)),
    ]),
  );
  const made = constructor(ctx, {
    name: 'Number',
    length: 1,
    // Counting the arguments keeps `Number()`, which is 0, apart from `Number(undefined)`, which
    // goes through the conversion.
    call: (_self, args) => (args.length === 0 ? 0 : toPrimitiveNumber(ctx, args[0])),
  });
  constants(
    made,
    forNames(CONSTANTS, (name) => Number[name]),
  );
  methods(
    ctx,
    made,
    forNames(['isInteger', 'isFinite', 'isNaN', 'isSafeInteger'], (name) => [
      1,
      (_self, [value]) => Number[name](value),
    ]),
  );
  return methods(ctx, made, parsers(ctx));
}

/**
 * Both prototype methods accept primitive booleans alone and then call the host method of the same
 * name. The constructor entry has a `call` but no `construct`, and a missing argument gives false.
 */
export function booleanGlobal(ctx: Interpreter): Value {
  methods(
    ctx,
    ctx.builtins.Boolean,
    forNames(['toString', 'valueOf'], (name) => [
      0,
      (self) => {
        if (typeof self !== 'boolean')
          throw typeError(`Boolean.prototype.${name} requires that 'this' be a Boolean.`);
        return self[name]();
      },
    ]),
  );
  return constructor(ctx, { name: 'Boolean', length: 1, call: (_self, [value]) => Boolean(value) });
}
