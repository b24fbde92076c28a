import type {
  WorkflowBoardDefinition,
  WorkflowEntityData,
  WorkflowEntityValue,
} from '../../../main/contracts/boards/definition.ts';
import { refuse } from '../http/errors.ts';

type Field = WorkflowBoardDefinition['entity']['fields'][number];

const isEmpty = (value: WorkflowEntityValue | undefined): boolean =>
  value === undefined || value === null || value === '' || (Array.isArray(value) && value.length === 0);

export const sameValue = (left: WorkflowEntityValue | undefined, right: WorkflowEntityValue | undefined) =>
  (isEmpty(left) && isEmpty(right)) || JSON.stringify(left) === JSON.stringify(right);

const FORMS: Readonly<Record<Field['type'], (value: WorkflowEntityValue) => boolean>> = {
  text: (value) => typeof value === 'string',
  number: (value) => typeof value === 'number',
  boolean: (value) => typeof value === 'boolean',
  date: (value) => typeof value === 'string' && /^\d{4}-\d{2}-\d{2}$/.test(value),
  email: (value) => typeof value === 'string' && /^[^\s@]+@[^\s@]+$/.test(value),
  url: (value) => typeof value === 'string' && /^https?:\/\//.test(value),
  list: Array.isArray,
};

/** Refuses values of no field, of the wrong form or missing, in the words that the member reads. */
export function checkValues(fields: readonly Field[], data: WorkflowEntityData): void {
  const known = new Set(fields.map(({ id }) => id));
  if (Object.keys(data).some((id) => !known.has(id))) throw refuse.argument('This item has no such field.');
  for (const { id, name, type, required } of fields) {
    const value = data[id];
    if (isEmpty(value)) {
      if (required) throw refuse.argument(`${name} is required.`);
    } else if (!FORMS[type](value ?? null)) throw refuse.argument(`${name} is not a ${type}.`);
  }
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
  return identity.length > 0 && identity.every(({ id }) => sameValue(left[id], right[id]));
};

/** Two records of one thing: what the existing one lacks is filled in, what it has stays. */
export function mergeValues(
  fields: readonly Field[],
  existing: WorkflowEntityData,
  yours: WorkflowEntityData,
): IdentityMatch {
  const offered = fields.filter(({ id }) => !isEmpty(yours[id]) && !sameValue(existing[id], yours[id]));
  const filled = offered.filter(({ id }) => isEmpty(existing[id]));
  return {
    data: { ...existing, ...Object.fromEntries(filled.map(({ id }) => [id, yours[id] ?? null])) },
    filled: filled.map(({ name }) => name),
    differing: offered
      .filter((field) => !filled.includes(field))
      .map(({ id, name }) => ({ field: name, existing: existing[id] ?? null, yours: yours[id] ?? null })),
  };
}
