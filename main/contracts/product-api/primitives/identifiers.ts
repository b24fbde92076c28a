/*
 * Parses identifiers, either opaque ones that may be null or strict UUIDs.
 */
import { isUuid } from '../../values/identifiers.ts';
import { parseId, ProductContractError } from './refusal.ts';
import { nullable } from './fields.ts';
import { boundedString } from './text.ts';

export const nullableId = nullable(parseId);

export function parseUuid(value: unknown, label: string): string {
  // 36 is the length of a UUID with its hyphens.
  const text = boundedString(value, label, 36);
  if (!isUuid(text)) throw new ProductContractError(`${label} must be an identifier`);
  return text;
}
