export { optional, type Reader } from './record-reader.ts';
import { recordReader, type Fields, type Reader, type RecordOf } from './record-reader.ts';
import { variantReader, type Kinds, type VariantOf } from './variant-reader.ts';
import { isPlainRecord, isWholeNumberWithin } from './records.ts';

// For the contracts whose every refusal is "Invalid" and the name of what broke, never the value itself.

export function invalid(what: string): TypeError {
  return new TypeError(`Invalid ${what}`);
}

/** The parser of a record with exactly these fields, read in the order written. Each field names its own fault. */
export function strictRecord<const F extends Fields>(
  what: string,
  fields: F,
  wrongKeys = what,
): Reader<RecordOf<F>> {
  class Refusal extends TypeError {
    constructor() {
      super(`Invalid ${wrongKeys}`);
    }
  }
  const read = recordReader({ Refusal, mayLack: () => false }, fields);
  return (value) => {
    if (!isPlainRecord(value)) throw invalid(what);
    return read(value);
  };
}

/** The parser of a record whose `kind` decides which other fields it has. */
export function strictVariants<const K extends Kinds>(what: string, kinds: K): Reader<VariantOf<K>> {
  return variantReader(
    kinds,
    (fields) => strictRecord(what, fields),
    () => invalid(what),
  );
}

export function listOf<Item>(what: string, most: number, read: Reader<Item>): Reader<readonly Item[]> {
  return (value) => {
    if (!Array.isArray(value) || value.length > most) throw invalid(what);
    return Array.from(value, (item) => read(item));
  };
}

export function nullOr<Value>(read: Reader<Value>): Reader<Value | null> {
  return (value) => (value === null ? null : read(value));
}

export function choice<const Choice extends string | number | boolean>(
  what: string,
  choices: readonly Choice[],
): Reader<Choice> {
  return (value) => {
    const chosen = choices.find((known) => known === value);
    if (chosen === undefined) throw invalid(what);
    return chosen;
  };
}

export function flag(what: string): Reader<boolean> {
  return (value) => {
    if (typeof value !== 'boolean') throw invalid(what);
    return value;
  };
}

export function wholeNumber(what: string, least = 0, most: number = Number.MAX_SAFE_INTEGER): Reader<number> {
  return (value) => {
    if (!isWholeNumberWithin(value, least, most)) throw invalid(what);
    return value;
  };
}

/** A text of `least` to `most` UTF-16 units that matches the pattern, when there is one. */
export function boundedText(what: string, most: number, least = 0, pattern?: RegExp): Reader<string> {
  return (value) => {
    if (typeof value !== 'string' || value.length < least || value.length > most) throw invalid(what);
    if (pattern && !pattern.test(value)) throw invalid(what);
    return value;
  };
}
