import { isUuid } from '../../values/identifiers.ts';
import { SHA256_HEX_PATTERN } from '../../values/text-forms.ts';
import { ProductContractError } from './refusal.ts';
import { nullable } from './fields.ts';
import { parseId } from './refusal.ts';
import { boundedString } from './text.ts';

export const nullableId = nullable(parseId);

export function parseUuid(value: unknown, label: string): string {
  const text = boundedString(value, label, 36);
  if (!isUuid(text)) throw new ProductContractError(`${label} must be an identifier`);
  return text;
}

export function parseContentHash(value: unknown, label: string): string {
  if (typeof value !== 'string' || !SHA256_HEX_PATTERN.test(value)) {
    throw new ProductContractError(`${label} is invalid`);
  }
  return value;
}
