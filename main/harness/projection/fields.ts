// Tool inputs and outputs are whatever a model or a server wrote: read them leniently.
import { parseJson } from '../../contracts/values/json.ts';
import { isPlainRecord, type PlainRecord } from '../../contracts/values/records.ts';

export function textOf(value: unknown): string | undefined {
  return typeof value === 'string' ? value : undefined;
}

/** Trimmed; undefined when blank. */
export function filledText(value: unknown): string | undefined {
  return textOf(value)?.trim() || undefined;
}

export function recordOf(value: unknown): PlainRecord | undefined {
  return isPlainRecord(value) ? value : undefined;
}

export function listOf(value: unknown): readonly unknown[] | undefined {
  return Array.isArray(value) ? value : undefined;
}

/** The records among the first `maximum` entries of a list. */
export function recordsOf(value: unknown, maximum = Infinity): PlainRecord[] {
  return listOf(value)?.slice(0, maximum).filter(isPlainRecord) ?? [];
}

/** Undefined for text that is too long or not JSON. */
export function boundedJson(text: string, maximum: number): unknown {
  return text.length > maximum ? undefined : parseJson(text);
}

type Defined<Fields> = { [Key in keyof Fields]?: Exclude<Fields[Key], undefined> };

/** Leaves out the keys whose value is undefined: the boundary rule refuses a record that holds one. */
export function defined<Fields extends object>(fields: Fields): Defined<Fields> {
  return Object.fromEntries(
    Object.entries(fields).filter(([, value]) => value !== undefined),
  ) as Defined<Fields>;
}
