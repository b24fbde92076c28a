/*
 * Compares, checks and merges the values that board items hold in their fields. When an item is
 * launched, its values are checked first, then held against those of existing items through the
 * identity fields, and on a match merged into the existing record. Comparing and merging share one
 * notion of sameness, in which two empty values are equal.
 */
import type {
  WorkflowBoardDefinition,
  WorkflowEntityData,
  WorkflowEntityValue,
} from '../../../main/contracts/boards/definition.ts';
import { fieldValueFaults, isEmptyFieldValue } from '../../../main/contracts/boards/field-values.ts';
import { refuse } from '../http/errors.ts';

type Field = WorkflowBoardDefinition['entity']['fields'][number];

/**
 * Empty values count as equal even if their JSON differs. All others are compared as JSON text, so
 * lists match only in the same order.
 */
export const sameValue = (left: WorkflowEntityValue | undefined, right: WorkflowEntityValue | undefined) =>
  (isEmptyFieldValue(left) && isEmptyFieldValue(right)) || JSON.stringify(left) === JSON.stringify(right);

/** Refuses values of no field, of the wrong form or missing, in the words that the member reads. */
export function checkValues(fields: readonly Field[], data: WorkflowEntityData): void {
  // Only the first fault is reported; the others show once that one is mended.
  const [fault] = fieldValueFaults(fields, data);
  if (fault) throw refuse.argument(fault.message);
}

interface IdentityMatch {
  readonly data: WorkflowEntityData;
  readonly filled: readonly string[];
  readonly differing: readonly { field: string; existing: WorkflowEntityValue; yours: WorkflowEntityValue }[];
}

export const hasSameIdentity = (
  fields: readonly Field[],
  left: WorkflowEntityData,
  right: WorkflowEntityData,
): boolean => {
  const identity = fields.filter((field) => field.identity === true);
  // The length check matters: `every` is true for an empty list, so without it a board with no
  // identity fields would match any two records.
  return identity.length > 0 && identity.every(({ id }) => sameValue(left[id], right[id]));
};

/** Two records of one thing: what the existing one lacks is filled in, what it has stays. */
export function mergeValues(
  fields: readonly Field[],
  existing: WorkflowEntityData,
  yours: WorkflowEntityData,
): IdentityMatch {
  const offered = fields.filter(
    ({ id }) => !isEmptyFieldValue(yours[id]) && !sameValue(existing[id], yours[id]),
  );
  // With an existing Origin that is empty, an offered "Peru" is filled in. With an existing
  // "Brazil" it lands in `differing`, and `data` keeps "Brazil".
  const filled = offered.filter(({ id }) => isEmptyFieldValue(existing[id]));
  return {
    data: { ...existing, ...Object.fromEntries(filled.map(({ id }) => [id, yours[id] ?? null])) },
    filled: filled.map(({ name }) => name),
    differing: offered
      .filter((field) => !filled.includes(field))
      .map(({ id, name }) => ({ field: name, existing: existing[id] ?? null, yours: yours[id] ?? null })),
  };
}
