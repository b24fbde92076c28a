import { isPlainRecord, type PlainRecord } from './records.ts';

/** What tells one boundary contract from another: its refusal, and the keys that a record may lack anywhere. */
export interface Contract {
  readonly refusal: (message: string) => Error;
  readonly mayLack: (key: string) => boolean;
}

/** Reads one untyped value or refuses it. The label names the value in the refusal. */
export type Field<Value> = (value: unknown, label: string) => Value;

/** A field that needs no label, since it brings its own. */
export type Reader<Value> = (value: unknown) => Value;

interface OptionalField<Value> {
  readonly read: Field<Value>;
}
interface DefaultedField<Value> extends OptionalField<Value> {
  readonly fallback: Value;
}

/** A key that may be absent, and then is absent in the result. */
export function optional<Value>(read: Field<Value>): OptionalField<Value> {
  return { read };
}

/** A key that may be absent and then reads as `fallback`. */
export function absentAs<Value>(fallback: Value, read: Field<Value>): DefaultedField<Value> {
  return { read, fallback };
}

export type Fields = Readonly<Record<string, Field<unknown> | OptionalField<unknown>>>;

type OptionalKeys<F extends Fields> = {
  [Key in keyof F]: F[Key] extends DefaultedField<unknown>
    ? never
    : F[Key] extends OptionalField<unknown>
      ? Key
      : never;
}[keyof F];
type ValueOf<F> = F extends Field<infer Value> ? Value : F extends OptionalField<infer Value> ? Value : never;
type Flat<T> = { readonly [Key in keyof T]: T[Key] };
export type RecordOf<F extends Fields> = Flat<
  { [Key in Exclude<keyof F, OptionalKeys<F>>]: ValueOf<F[Key]> } & {
    [Key in OptionalKeys<F>]?: ValueOf<F[Key]>;
  }
>;

export function plainRecord(value: unknown, { refusal }: Contract): PlainRecord {
  if (!isPlainRecord(value)) throw refusal('Expected a plain object');
  return value;
}

/** Names the first key that is not listed, else the first listed one that is missing. */
export function requireKeys(
  record: PlainRecord,
  listed: { has(key: string): boolean },
  required: readonly string[],
  { refusal, mayLack }: Contract,
): void {
  for (const key of Object.keys(record)) {
    if (!listed.has(key)) throw refusal(`Unexpected field: ${key}`);
  }
  for (const key of required) {
    if (record[key] === undefined && !mayLack(key)) throw refusal(`Missing field: ${key}`);
  }
}

/**
 * Builds the parser of a record from its fields. They are read in the order written, the first refusal ends the
 * parse, and the label of a field is its key unless the field brings its own. A key without a value counts as absent.
 */
export function recordReader<F extends Fields>(contract: Contract, fields: F): Reader<RecordOf<F>> {
  const entries = Object.entries(fields).map(([key, field]) =>
    typeof field === 'function'
      ? { key, read: field, required: true, fallback: undefined }
      : {
          key,
          read: field.read,
          required: false,
          fallback: 'fallback' in field ? field.fallback : undefined,
        },
  );
  const listed = new Set(entries.map(({ key }) => key));
  const required = entries.filter((entry) => entry.required).map(({ key }) => key);
  // Copying a prepared shape keeps wide records fast: adding their keys one by one turns them into hash tables.
  const shape = Object.fromEntries(
    entries
      .filter((entry) => entry.required || entry.fallback !== undefined)
      .map(({ key, fallback }) => [key, fallback]),
  );
  return (value) => {
    const record = plainRecord(value, contract);
    requireKeys(record, listed, required, contract);
    const result: Record<string, unknown> = { ...shape };
    for (const entry of entries) {
      const given = record[entry.key];
      if (given !== undefined || entry.required) result[entry.key] = entry.read(given, entry.key);
    }
    return result as RecordOf<F>;
  };
}
