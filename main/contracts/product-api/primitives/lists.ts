import { hasDuplicates } from '../../values/distinct.ts';
import type { Field } from '../../values/record-reader.ts';
import { ProductContractError, parseEnum, parseId } from './refusal.ts';

/** The items get the label of the list, for a field that brings none of its own. */
export function parseArray<Item>(
  value: unknown,
  parseItem: Field<Item>,
  maximumItems: number,
  label: string,
): Item[] {
  if (!Array.isArray(value) || value.length > maximumItems) {
    throw new ProductContractError(`${label} exceeds its item limit`);
  }
  return Array.from(value, (item) => parseItem(item, label));
}

export function parseIdArray(value: unknown, label: string, maximum: number): string[] {
  const ids = parseArray(value, parseId, maximum, label);
  refuseRepeats(ids, label);
  return ids;
}

/** What a member may do to an item, in the order received. */
export function parseActionSet<const Action extends string>(
  value: unknown,
  allowed: readonly Action[],
  label: string,
): ReadonlySet<Action> {
  if (!Array.isArray(value) || value.length > allowed.length) {
    throw new ProductContractError(`${label} is invalid`);
  }
  const actions = value.map((action) => parseEnum(action, allowed, label));
  refuseRepeats(actions, label);
  return new Set(actions);
}

/** The wire form of a view: the window gets its permitted actions as a list, in the order of the set. */
export function withActionList<Action, View extends { readonly allowedActions: Iterable<Action> }>(
  view: View,
): Omit<View, 'allowedActions'> & { readonly allowedActions: readonly Action[] } {
  return { ...view, allowedActions: [...view.allowedActions] };
}

export function list<Item>(parseItem: Field<Item>, maximumItems: number): Field<Item[]> {
  return (value, label) => parseArray(value, parseItem, maximumItems, label);
}

export function idList(maximum: number): Field<string[]> {
  return (value, label) => parseIdArray(value, label, maximum);
}

export function actionSet<const Action extends string>(
  allowed: readonly Action[],
): Field<ReadonlySet<Action>> {
  return (value, label) => parseActionSet(value, allowed, label);
}

function refuseRepeats(items: readonly string[], label: string): void {
  if (hasDuplicates(items)) throw new ProductContractError(`${label} contains duplicates`);
}
