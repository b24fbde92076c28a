import type { Field, Reader } from '../../values/record-reader.ts';
import { ProductContractError } from './refusal.ts';

export { named, nullable } from '../../values/field-kit.ts';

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
