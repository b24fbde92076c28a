import { isPlainRecord } from '../values/records.ts';
import { strictRecord } from '../values/strict-records.ts';
import type { Fields, Reader, RecordOf } from '../values/record-reader.ts';

/** The parser of a record that may hold more than these fields; what it adds is left behind. */
export function openRecord<const F extends Fields>(what: string, fields: F): Reader<RecordOf<F>> {
  const read = strictRecord(what, fields);
  const keys = Object.keys(fields);
  return (value) =>
    read(
      isPlainRecord(value)
        ? Object.fromEntries(keys.filter((key) => key in value).map((key) => [key, value[key]]))
        : value,
    );
}
