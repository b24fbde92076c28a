/*
 * Wraps a list parser so that repeated keys are refused with one fixed message, which leaves out
 * the field's label.
 */
import { hasDuplicates } from '../../values/distinct.ts';
import type { Field } from '../../values/record-reader.ts';
import { ProductContractError } from './refusal.ts';

/** A list in which no two items share a key. */
export function distinct<Item>(
  message: string,
  read: Field<readonly Item[]>,
  keyOf: (item: Item) => string,
): Field<readonly Item[]> {
  return (value, label) => {
    // The list is read first, so `keyOf` only gets items that passed their own parser.
    const items = read(value, label);
    if (hasDuplicates(items.map(keyOf))) throw new ProductContractError(message);
    return items;
  };
}

export function idOf({ id }: { readonly id: string }): string {
  return id;
}
