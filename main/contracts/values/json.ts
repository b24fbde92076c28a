import { z } from 'zod';
import { isPlainRecord } from './records.ts';

export type JsonValue =
  | null
  | boolean
  | number
  | string
  | readonly JsonValue[]
  | { readonly [key: string]: JsonValue };

/** Deeper values overflow the stack of whoever writes or walks them later. */
const MAX_LEVELS = 500;

/**
 * Any value that JSON can carry, handed on as it is.
 * Unlike zod's own, it survives deep nesting and can be part of a tool's argument schema.
 */
export const JsonValueSchema: z.ZodType<JsonValue> = z
  .unknown()
  .refine(isJsonValue, 'Expected a JSON value.') as unknown as z.ZodType<JsonValue>;

export function isJsonValue(value: unknown): value is JsonValue {
  return isJsonWithin(value, MAX_LEVELS, new Set(), new Set());
}

/** `open` holds the containers around the value, so that a loop is found; `passed` those that need no second look. */
function isJsonWithin(value: unknown, levels: number, open: Set<unknown>, passed: Set<unknown>): boolean {
  if (value === null || typeof value === 'string' || typeof value === 'boolean') return true;
  if (typeof value === 'number') return Number.isFinite(value);
  if (passed.has(value)) return true;
  if (levels === 0 || open.has(value)) return false;
  const entries: unknown[] | null = Array.isArray(value)
    ? value
    : isPlainRecord(value)
      ? Object.values(value)
      : null;
  if (entries === null) return false;
  open.add(value);
  for (const entry of entries) if (!isJsonWithin(entry, levels - 1, open, passed)) return false;
  open.delete(value);
  passed.add(value);
  return true;
}

/** Returns undefined for a text that is not JSON. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
