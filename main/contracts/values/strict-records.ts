export { optional, type Reader } from './record-reader.ts';
import { fieldKit, named } from './field-kit.ts';
import { recordReader, type Fields, type Reader, type RecordOf } from './record-reader.ts';
import { variantReader, type Kinds, type VariantOf } from './variant-reader.ts';
import { isPlainRecord } from './records.ts';

// For the contracts whose every refusal is "Invalid" and the name of what broke, never the value itself.

export function invalid(what: string): TypeError {
  return new TypeError(`Invalid ${what}`);
}

const kit = fieldKit(invalid);

/** The parser of a record with exactly these fields, read in the order written. Each field names its own fault. */
export function strictRecord<const F extends Fields>(
  what: string,
  fields: F,
  wrongKeys = what,
): Reader<RecordOf<F>> {
  const read = recordReader({ refusal: () => invalid(wrongKeys), mayLack: () => false }, fields);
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
  return (value) => kit.list(value, (item) => read(item), most, what);
}

export function choice<const Choice extends string | number | boolean>(
  what: string,
  choices: readonly Choice[],
): Reader<Choice> {
  return named(what, kit.oneOf(choices));
}

export function flag(what: string): Reader<boolean> {
  return named(what, kit.boolean);
}

export function wholeNumber(what: string, least?: number, most?: number): Reader<number> {
  return (value) => kit.integer(value, what, least, most);
}

/** A text of `least` to `most` UTF-16 units that matches the pattern, when there is one. */
export function boundedText(what: string, most: number, least = 0, pattern?: RegExp): Reader<string> {
  return named(
    what,
    kit.form(
      'a text',
      (text) => text.length >= least && text.length <= most && (pattern?.test(text) ?? true),
    ),
  );
}
