/*
 * Fills the interpreter's `Math` object with constants and functions that mostly hand the work to
 * the host's `Math`. Arguments go through `toPrimitiveNumber` first, so the host functions receive
 * plain numbers. `sumPrecise` is the exception: it refuses items that aren't numbers, adds the
 * rest as exact big integers and rounds once at the end.
 */
import type { Interpreter } from '../run/interpreter.ts';
import { consume, requireIterable } from '../tasks/iteration.ts';
import { toPrimitiveNumber } from '../values/conversions.ts';
import { typeError } from '../values/failures.ts';
import type { Value } from '../values/object.ts';
import { constants, forNames, methods } from './framework.ts';

const UNARY =
  `abs acos acosh asin asinh atan atanh floor ceil round trunc sign sqrt cbrt cos cosh sin sinh tan tanh
  log log2 log10 log1p exp expm1 f16round fround clz32`.split(/\s+/);

/** Every double is a whole multiple of 2 to the minus this. */
const SCALE = 1074;

/**
 * Reads the bits of the absolute value, so the sign bit is clear and the shift leaves the exponent
 * alone. Exponent 0 means zero or a subnormal, whose fraction is already in units of 2 to the
 * minus 1074. Otherwise the implicit leading bit is added: 1 has exponent 1023, giving 2^52
 * shifted by 1022, or 2^1074.
 */
function toScaled(number: number): bigint {
  const bits = new BigUint64Array(Float64Array.of(Math.abs(number)).buffer)[0]!;
  const exponent = bits >> 52n;
  const fraction = BigInt.asUintN(52, bits);
  const magnitude = exponent === 0n ? fraction : (fraction | (1n << 52n)) << (exponent - 1n);
  return number < 0 ? -magnitude : magnitude;
}

function fromScaled(scaled: bigint): number {
  if (scaled < 0n) return -fromScaled(-scaled);
  // The leading 64 bits, the last of which tells whether anything followed: so `Number` rounds as for the whole.
  const dropped = Math.max(0, scaled.toString(2).length - 64);
  const leading = (scaled >> BigInt(dropped)) | (BigInt.asUintN(dropped, scaled) === 0n ? 0n : 1n);
  return Number(leading) * 2 ** (dropped - SCALE);
}

/**
 * Because nothing is rounded on the way, [1e20, 0.1, -1e20] yields 0.1, where repeated `+` yields
 * 0. An empty source yields -0, as does one holding nothing but -0.
 */
function sumPrecise(ctx: Interpreter, items: Value): number {
  let sum = 0n;
  // Infinities and NaN have no scaled form, so they are added apart. Opposite infinities make NaN
  // here, which also differs from 0 and so is returned.
  let nonFinite = 0;
  let allNegativeZero = true;
  consume(ctx, requireIterable(ctx, items, 'Math.sumPrecise expects a synchronous iterable.'), (item) => {
    if (typeof item !== 'number') throw typeError('Math.sumPrecise expects an iterable of numbers.');
    allNegativeZero &&= Object.is(item, -0);
    if (Number.isFinite(item)) sum += toScaled(item);
    else nonFinite += item;
  });
  if (nonFinite !== 0) return nonFinite;
  return allNegativeZero ? -0 : fromScaled(sum);
}

export function mathGlobal(ctx: Interpreter): Value {
  const number = (value: Value) => toPrimitiveNumber(ctx, value);
  const math = ctx.object();
  constants(
    math,
    forNames(['PI', 'E', 'LN2', 'LN10', 'LOG2E', 'LOG10E', 'SQRT2', 'SQRT1_2'], (name) => Math[name]),
  );
  methods(
    ctx,
    math,
    forNames(UNARY, (name) => {
      const apply = Math[name as 'abs'].bind(Math);
      return [1, (_self, args) => apply(number(args[0]))];
    }),
  );
  methods(
    ctx,
    math,
    forNames(['atan2', 'pow', 'imul'], (name) => [
      2,
      (_self, args) => Math[name](number(args[0]), number(args[1])),
    ]),
  );
  methods(
    ctx,
    math,
    forNames(['max', 'min', 'hypot'], (name) => [2, (_self, args) => Math[name](...args.map(number))]),
  );
  return methods(ctx, math, {
    random: [0, () => Math.random()],
    sumPrecise: [1, (_self, [items]) => sumPrecise(ctx, items)],
  });
}
