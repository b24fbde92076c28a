import { compareKeys } from '../../support/canonical-json.ts';

/**
 * The text that approval keys are made from. Stored grants rest on it, so it must not change: unlike canonical
 * JSON it writes an absent value as null and gives number-like keys no place of their own.
 */
export function stable(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(stable).join(',')}]`;
  if (typeof value !== 'object' || value === null) return JSON.stringify(value) ?? 'null';
  const entries = Object.entries(value)
    .toSorted(([left], [right]) => compareKeys(left, right))
    .map(([key, entry]) => `${JSON.stringify(key)}:${stable(entry)}`);
  return `{${entries.join(',')}}`;
}
