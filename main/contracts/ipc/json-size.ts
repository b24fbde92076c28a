interface Bound {
  /** What a string takes within its quotation marks, and what any other scalar takes. */
  readonly text: (value: string) => number;
  readonly scalar: number;
  readonly deepest: number;
  /** An upper bound gives up on what it cannot judge; a lower bound counts it as nothing. */
  readonly upper: boolean;
}
const MOST: Bound = { text: (value) => 6 * value.length, scalar: 32, deepest: 64, upper: true };
const LEAST: Bound = { text: (value) => value.length, scalar: 1, deepest: 1000, upper: false };
/** Many texts are written much faster one by one than as a single long one. */
const CLOSE: Bound = { ...MOST, text: (value) => JSON.stringify(value).length - 2 };

/**
 * Whether a value's compact JSON text has at most `maximum` units. Throws for a value that has none, holds itself or is
 * nested beyond all use. Writing that text costs several times its parsing, and a small value can be made to write
 * gigabytes (a list of holes, one list held a thousand times), so it is written only when no estimate settles the
 * question.
 */
export function fitsJsonText(value: unknown, maximum: number): boolean {
  if (value === undefined) throw new TypeError('The value has no JSON text');
  if (roomLeft(value, maximum, MOST, 0) >= 0) return true;
  if (roomLeft(value, maximum, LEAST, 0) < 0) return false;
  if (roomLeft(value, maximum, CLOSE, 0) >= 0) return true;
  const text = JSON.stringify(value) as string | undefined;
  if (text === undefined) throw new TypeError('The value has no JSON text');
  return text.length <= maximum;
}

/** What `room` leaves after the value's text; negative when it does not fit or cannot be judged. */
function roomLeft(value: unknown, room: number, bound: Bound, depth: number): number {
  if (typeof value === 'string') return room - bound.text(value) - 2;
  if (typeof value === 'bigint') return bound.upper ? -1 : room;
  if (typeof value !== 'object' || value === null) return room - bound.scalar;
  if (depth > bound.deepest) {
    if (bound.upper) return -1;
    throw new RangeError('The value is nested too deeply');
  }
  let left = room - 2;
  let separator = 0;
  if (Array.isArray(value)) {
    for (const item of value) {
      left = roomLeft(item, left - separator, bound, depth + 1);
      if (left < 0) return left;
      separator = 1;
    }
    return left;
  }
  const prototype: unknown = Object.getPrototypeOf(value);
  if (prototype !== Object.prototype && prototype !== null) {
    if (bound.upper) return -1;
    return ArrayBuffer.isView(value) ? left - value.byteLength / 2 : left;
  }
  for (const key in value) {
    const member = (value as Record<string, unknown>)[key];
    if (member === undefined || typeof member === 'function') continue;
    left = roomLeft(member, left - bound.text(key) - 3 - separator, bound, depth + 1);
    if (left < 0) return left;
    separator = 1;
  }
  return left;
}
