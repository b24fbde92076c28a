import { hasExactKeys, isPlainRecord } from './records.ts';
import { invalid, type Reader } from './strict-records.ts';

/** A service that the window calls by method names: what each method takes, and what it may answer. */
export type MethodTable = Readonly<
  Record<string, { readonly input: Reader<unknown>; readonly result: Reader<unknown> }>
>;

/** A call as it came. Whoever carries it out reads the input again with the method's own parser. */
export interface MethodCall<Table extends MethodTable> {
  readonly method: keyof Table & string;
  readonly input: unknown;
}

export function parseNoResult(value: unknown): null {
  if (value !== null && value !== undefined) throw new TypeError('Expected no result');
  return null;
}

function isMethodOf<Table extends MethodTable>(table: Table, value: unknown): value is keyof Table & string {
  return typeof value === 'string' && Object.hasOwn(table, value);
}

/** The parser of calls to one table's methods. */
export function methodCall<Table extends MethodTable>(
  table: Table,
  words: { readonly request: string; readonly service: string },
): Reader<MethodCall<Table>> {
  return (value) => {
    if (!isPlainRecord(value) || !hasExactKeys(value, ['method', 'input'])) throw invalid(words.request);
    const { method, input } = value;
    if (!isMethodOf(table, method)) throw new TypeError(`Unknown ${words.service} operation`);
    table[method]?.input(input);
    return { method, input: input ?? null };
  };
}
