/*
 * Checks an item's values against its board's fields and returns the faults as a list, those for
 * unknown ids first, then at most one per field in field order.
 */
import type { WorkflowEntityData, WorkflowEntityField, WorkflowEntityValue } from './definition.ts';

/**
 * Keyed by every field type, so a type added to the field schema does not compile until it has its
 * check here.
 */
const FORMS: Readonly<Record<WorkflowEntityField['type'], (value: WorkflowEntityValue) => boolean>> = {
  text: (value) => typeof value === 'string',
  number: (value) => typeof value === 'number',
  boolean: (value) => typeof value === 'boolean',
  date: (value) => typeof value === 'string' && /^\d{4}-\d{2}-\d{2}$/.test(value),
  email: (value) => typeof value === 'string' && /^[^\s@]+@[^\s@]+$/.test(value),
  url: (value) => typeof value === 'string' && /^https?:\/\//.test(value),
  list: Array.isArray,
};

export function isEmptyFieldValue(value: WorkflowEntityValue | undefined): boolean {
  return (
    value === undefined || value === null || value === '' || (Array.isArray(value) && value.length === 0)
  );
}

/** The values of an item that belong to no field, have the wrong form or are missing. */
export function fieldValueFaults(
  fields: readonly WorkflowEntityField[],
  data: WorkflowEntityData,
): { readonly fieldId: string; readonly message: string }[] {
  const unknown = Object.keys(data).filter((fieldId) => !fields.some(({ id }) => id === fieldId));
  return [
    ...unknown.map((fieldId) => ({ fieldId, message: 'This item has no such field.' })),
    ...fields.flatMap(({ id: fieldId, name, type, required }) => {
      const value = data[fieldId];
      // Emptiness is settled before the form, so an optional email left as '' is no fault, while
      // false and 0 count as filled in.
      if (isEmptyFieldValue(value)) return required ? { fieldId, message: `${name} is required.` } : [];
      return FORMS[type](value ?? null) ? [] : { fieldId, message: `${name} is not a ${type}.` };
    }),
  ];
}
