import type { Field, Reader } from '../../values/record-reader.ts';
import { ProductContractError, parseEnum } from './refusal.ts';

/** Gives a field the label that its refusals name, in place of its key. */
export function named<Value>(label: string, read: Field<Value>): Reader<Value> {
  return (value) => read(value, label);
}

/** Null, or what `read` accepts; it needs a label exactly when `read` does. */
export function nullable<Value>(read: Reader<Value>): Reader<Value | null>;
export function nullable<Value>(read: Field<Value>): Field<Value | null>;
export function nullable<Value>(read: Field<Value>): Field<Value | null> {
  return (value, label) => (value === null ? null : read(value, label));
}

export function oneOf<const Value extends string>(values: readonly Value[]): Field<Value> {
  return (value, label) => parseEnum(value, values, label);
}

/** The one value that a field may have. */
export function exactly<const Value extends string | number | boolean>(expected: Value): Field<Value> {
  return (value, label) => {
    if (value !== expected) throw new ProductContractError(`${label} is invalid`);
    return expected;
  };
}

/** Refuses in one fixed sentence whatever `read` refuses. */
export function refusedAs<Value>(message: string, read: Field<Value>): Reader<Value> {
  return (value) => {
    try {
      return read(value, '');
    } catch {
      throw new ProductContractError(message);
    }
  };
}
