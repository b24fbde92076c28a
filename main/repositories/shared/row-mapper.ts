import type { PlainRecord } from '../../contracts/values/records.ts';

type ColumnReader<Value> = (value: unknown, column: string) => Value;

interface NamedColumn<Value> {
  readonly column: string;
  readonly read: ColumnReader<Value>;
}

interface WholeRow<Value> {
  readonly readRow: (row: PlainRecord) => Value;
}

type Field<Value> = ColumnReader<Value> | NamedColumn<Value> | WholeRow<Value>;
type Fields = Readonly<Record<string, Field<unknown>>>;

type RecordOf<Shape extends Fields> = {
  readonly [Name in keyof Shape]: Shape[Name] extends Field<infer Value> ? Value : never;
};

/** For a field that takes its value from a column of another name. */
export function column<Value>(name: string, read: ColumnReader<Value>): NamedColumn<Value> {
  return { column: name, read };
}

/** For a field that several columns decide together. */
export function wholeRow<Value>(readRow: (row: PlainRecord) => Value): WholeRow<Value> {
  return { readRow };
}

/**
 * Makes the function from a row to its record. Each field names the reader of its column, which has the
 * field's name in snake case. The record's type follows from the readers.
 */
export function rowMapper<const Shape extends Fields>(fields: Shape): (row: PlainRecord) => RecordOf<Shape> {
  const readers = Object.entries(fields).map(([name, field]) => ({ name, read: rowReader(name, field) }));
  // Copies of one record share its layout; a record that grows field by field ends up as a slow dictionary.
  const blank: Readonly<Record<string, unknown>> = Object.fromEntries(
    readers.map(({ name }) => [name, null]),
  );
  return (row) => {
    const record: Record<string, unknown> = { ...blank };
    for (const { name, read } of readers) record[name] = read(row);
    return record as RecordOf<Shape>;
  };
}

function rowReader(name: string, field: Field<unknown>): (row: PlainRecord) => unknown {
  if ('readRow' in field) return field.readRow;
  const { column: from, read } = typeof field === 'function' ? column(snakeCase(name), field) : field;
  return (row) => read(row[from], from);
}

function snakeCase(name: string): string {
  return name.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`);
}
