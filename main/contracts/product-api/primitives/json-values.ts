/*
 * Holds free-form JSON to limits. `assertJsonBound` only measures a whole value, while the
 * template parsers walk it recursively and build a copy, with the depth raised by one at each
 * array or object. The first broken limit throws, so no partial copy is returned.
 */
import type { JsonValue } from '../../values/json.ts';
import type { PlainRecord } from '../../values/records.ts';
import { fitsJsonText } from '../../ipc/json-size.ts';
import { asRecord } from './records.ts';
import { ProductContractError } from './refusal.ts';

/** The longest JSON text of one product answer, and of one page. */
export const MAX_PRODUCT_AGGREGATE_JSON_CHARS = 8 * 1024 * 1024;

const DEEPEST = 20;
/**
 * Applies to each array and each object by itself, not to the whole tree.
 */
const MAX_ENTRIES = 2000;
const MAX_KEY_LENGTH = 256;
const FORBIDDEN_KEYS: ReadonlySet<string> = new Set(['__proto__', 'constructor', 'prototype']);

export type { JsonValue };
export type JsonObject = { readonly [key: string]: JsonValue };

/** Tested before any field is read, so that an oversized value costs no more than its measure. */
export function assertJsonBound(value: unknown, maximum: number, label: string): void {
  let fits: boolean;
  // Only the measuring stands inside the `try`, so the refusal for size below keeps its own
  // message.
  try {
    fits = fitsJsonText(value, maximum);
  } catch {
    throw new ProductContractError(`${label} is not serializable`);
  }
  if (!fits) throw new ProductContractError(`${label} exceeds its aggregate limit`);
}

/** Copies free-form content that the contract bounds but does not look into. */
export function parseTemplateJsonValue(value: unknown, label: string, depth = 0): JsonValue {
  // The outermost value has depth 0, so a number inside 20 nested arrays is at depth 20 and still
  // passes.
  if (depth > DEEPEST) throw new ProductContractError(`${label} is too deeply nested`);
  if (value === null || typeof value === 'boolean') return value;
  if (typeof value === 'number') {
    if (!Number.isFinite(value)) throw new ProductContractError(`${label} contains a non-finite number`);
    return value;
  }
  if (typeof value === 'string') {
    if (value.includes('\0')) throw new ProductContractError(`${label} contains an invalid string`);
    return value;
  }
  if (Array.isArray(value)) {
    if (value.length > MAX_ENTRIES) throw new ProductContractError(`${label} contains too many items`);
    // Unlike `map`, `Array.from` visits the holes of a sparse array, so each is judged as
    // `undefined` and not carried into the copy.
    return Array.from(value, (item) => parseTemplateJsonValue(item, label, depth + 1));
  }
  return copyObject(asRecord(value), label, depth);
}

export function parseTemplateJsonObject(value: unknown, label: string): JsonObject {
  const copy = parseTemplateJsonValue(value, label);
  if (typeof copy !== 'object' || copy === null || Array.isArray(copy)) {
    throw new ProductContractError(`${label} must be an object`);
  }
  return copy as JsonObject;
}

function copyObject(record: PlainRecord, label: string, depth: number): JsonObject {
  const keys = Object.keys(record);
  if (keys.length > MAX_ENTRIES) throw new ProductContractError(`${label} contains too many fields`);
  const copy: Record<string, JsonValue> = {};
  for (const key of keys) {
    // Has to come before the assignment below: writing to `copy['__proto__']` would reach the
    // prototype of the copy and add no field.
    if (key === '' || key.length > MAX_KEY_LENGTH || key.includes('\0') || FORBIDDEN_KEYS.has(key)) {
      throw new ProductContractError(`${label} contains an invalid field name`);
    }
    copy[key] = parseTemplateJsonValue(record[key], label, depth + 1);
  }
  return copy;
}
