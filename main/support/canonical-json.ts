import type { JsonValue } from '../contracts/values/json.ts';
import { isPlainRecord } from '../contracts/values/records.ts';

export interface JsonLimits {
  /** The canonical text in UTF-8. */
  readonly maximumBytes: number;
  /** The top value lies at depth 0. */
  readonly maximumDepth: number;
  /** Members of all objects together. */
  readonly maximumKeys: number;
}

export const DEFAULT_JSON_LIMITS: JsonLimits = {
  maximumBytes: 1_048_576,
  maximumDepth: 32,
  maximumKeys: 10_000,
};

/**
 * The order of member names: English collation, not code units. Stored texts and digests rest on it.
 * Names that it ranks equal keep the order in which they came.
 */
export const compareKeys: (left: string, right: string) => number = new Intl.Collator('en').compare;

/** Verifies a value of unknown origin and answers it with every object's members in canonical order. */
function normalizeJson(
  value: unknown,
  limits: JsonLimits = DEFAULT_JSON_LIMITS,
  depth = 0,
  count: { members: number } = { members: 0 },
): JsonValue {
  if (depth > limits.maximumDepth) {
    throw new RangeError(`JSON exceeds the maximum depth of ${limits.maximumDepth}.`);
  }
  if (value === null || typeof value === 'boolean' || typeof value === 'string') return value;
  if (typeof value === 'number') {
    if (!Number.isFinite(value)) throw new TypeError('JSON numbers must be finite.');
    return value;
  }
  if (Array.isArray(value)) {
    return Array.from(value, (element) => normalizeJson(element, limits, depth + 1, count));
  }
  if (typeof value !== 'object') throw new TypeError('Value is not JSON-compatible.');
  if (!isPlainRecord(value)) throw new TypeError('JSON objects must have a plain or null prototype.');
  const result: Record<string, JsonValue> = {};
  for (const name of Object.keys(value).toSorted(compareKeys)) {
    if (name.includes('\0')) throw new TypeError('JSON keys cannot contain NUL bytes.');
    count.members += 1;
    if (count.members > limits.maximumKeys) {
      throw new RangeError(`JSON exceeds the maximum key count of ${limits.maximumKeys}.`);
    }
    setMember(result, name, normalizeJson(value[name], limits, depth + 1, count));
  }
  return result;
}

/** Assigning "__proto__" would set the prototype and lose the member. */
export function setMember<Value>(record: Record<string, Value>, name: string, value: Value): void {
  if (name === '__proto__') {
    Object.defineProperty(record, name, { value, enumerable: true, configurable: true, writable: true });
  } else {
    record[name] = value;
  }
}

interface CanonicalJson {
  readonly json: string;
  readonly value: JsonValue;
}

/** The one byte-exact text of a value: equal values have equal texts, so that texts can be compared and digested. */
export function canonicalJson(value: unknown, limits: JsonLimits = DEFAULT_JSON_LIMITS): CanonicalJson {
  if (!Number.isSafeInteger(limits.maximumBytes) || limits.maximumBytes < 2) {
    throw new RangeError('maximumBytes must be a positive safe integer.');
  }
  const normalized = normalizeJson(value, limits);
  const json = JSON.stringify(normalized);
  assertJsonSize(json, limits);
  return { json, value: normalized };
}

/** Whether two JSON values have the same canonical text. Writing long texts to compare them would take far longer. */
export function isSameJson(left: unknown, right: unknown): boolean {
  if (left === right) return true;
  if (Array.isArray(left) && Array.isArray(right)) {
    return left.length === right.length && left.every((item, index) => isSameJson(item, right[index]));
  }
  if (!isPlainRecord(left) || !isPlainRecord(right)) return false;
  const names = Object.keys(left);
  return (
    names.length === Object.keys(right).length &&
    names.every((name) => Object.hasOwn(right, name) && isSameJson(left[name], right[name]))
  );
}

/** Reads a text of unknown origin. An oversized one is refused before it is parsed. */
export function parseBoundedJson(text: string, limits: JsonLimits = DEFAULT_JSON_LIMITS): JsonValue {
  assertJsonSize(text, limits);
  return normalizeJson(JSON.parse(text), limits);
}

export function assertJsonSize(text: string, { maximumBytes }: Pick<JsonLimits, 'maximumBytes'>): void {
  // A UTF-16 unit takes at most three bytes, so most texts need no counting.
  if (text.length * 3 > maximumBytes && Buffer.byteLength(text) > maximumBytes) {
    throw new RangeError(`JSON exceeds the maximum UTF-8 size of ${maximumBytes} bytes.`);
  }
}
