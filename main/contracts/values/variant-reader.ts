import { isPlainRecord } from './records.ts';
import type { Field, Fields, Reader, RecordOf } from './record-reader.ts';

/** The fields of each kind of a record, beside its `kind`. */
export type Kinds = Readonly<Record<string, Fields>>;
export type VariantOf<K extends Kinds> = {
  [Kind in keyof K & string]: RecordOf<{ readonly kind: Field<Kind> } & K[Kind]>;
}[keyof K & string];

/** The parser of a record whose `kind` decides which other fields it has; `refusal` is for any other value. */
export function variantReader<const K extends Kinds>(
  kinds: K,
  record: (fields: Fields) => Reader<unknown>,
  refusal: (value: unknown) => Error,
): Reader<VariantOf<K>> {
  const readers = new Map<unknown, Reader<unknown>>(
    Object.entries(kinds).map(([kind, fields]) => [kind, record({ kind: () => kind, ...fields })]),
  );
  return (value) => {
    const read = isPlainRecord(value) ? readers.get(value.kind) : undefined;
    if (!read) throw refusal(value);
    return read(value) as VariantOf<K>;
  };
}
