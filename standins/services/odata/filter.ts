/*
 * Turns the text of a $filter into a function that tests one row. The text is cut into tokens, a
 * recursive descent parser consumes them from the front, and each comparison becomes a closure
 * over its field, operator and typed value. Unknown fields and badly written values thus fail
 * while parsing, before a row is tested. The ordering used here also serves for sorting.
 */
import type { DataSet, Row, Value } from './data.ts';

export type Version = 2 | 4;

/** A query that the service refuses with status 400. */
export class QueryError extends Error {}

/**
 * A quoted text is one token, with its prefix, spaces and doubled quotes: 'O''Neil & Daughters'
 * stays whole, and so does datetime'2026-01-02T00:00:00'.
 */
const TOKEN = /\s*(\w*'(?:[^']|'')*'|[()]|[^\s()']+)/gy;

const OPERATORS = new Map<string, (order: number) => boolean>([
  ['eq', (order) => order === 0],
  ['ne', (order) => order !== 0],
  ['gt', (order) => order > 0],
  ['ge', (order) => order >= 0],
  ['lt', (order) => order < 0],
  ['le', (order) => order <= 0],
]);

/**
 * Null equals null and comes before every other value. Two Dates of the same time are different
 * objects, so equality is what remains when neither is less.
 */
export function compare(left: Value | undefined, right: Value | undefined): number {
  if (left === null || left === undefined || right === null || right === undefined) {
    return Number(right === null) - Number(left === null);
  }
  return left < right ? -1 : left > right ? 1 : 0;
}

export function knownField({ fields, type }: DataSet, name: string): string {
  // Looks at own properties only, so that a name such as "constructor" is refused.
  if (Object.hasOwn(fields, name)) return name;
  throw new QueryError(`The type ${type} has no property '${name}'.`);
}

/** Each version takes only its own way of writing dates and long numbers. */
function literal(text: string, type: string | undefined, version: Version): Value {
  if (text === 'null') return null;
  if (type === 'String' && /^'.*'$/s.test(text)) return text.slice(1, -1).replaceAll("''", "'");
  // Version 2 needs the suffix L from ten digits on: 4611686018427387001L there is
  // 4611686018427387001 in version 4. BigInt does not accept the suffix.
  if (type === 'Int64' && (version === 2 ? /^-?(?:\d{1,9}|\d+L)$/ : /^-?\d+$/).test(text)) {
    return BigInt(text.replace('L', ''));
  }
  if ((type === 'Int32' || type === 'Double') && /^-?\d+(?:\.\d+)?$/.test(text)) return Number(text);
  // Both forms lose their wrapping here and get a Z below, because a date with a time but no zone
  // would be read as local time.
  const time = (version === 2 ? /^datetime'([\d:T.-]+)'$/ : /^([\d:T.-]+)Z$/).exec(text)?.[1];
  if (type === 'DateTime' && time !== undefined) return new Date(`${time}Z`);
  throw new QueryError(`${text} is no value of the type Edm.${type}.`);
}

type Condition = (row: Row) => boolean;

/** Comparisons of a field with a value, joined by "and", "or" and parentheses. */
export function parseFilter(text: string, dataSet: DataSet, version: Version): Condition {
  const tokens = Array.from(text.matchAll(TOKEN), ([, token = '']) => token);
  // Removes the first token only if it is the given word.
  const take = (word: string) => tokens[0] === word && tokens.shift() !== undefined;
  const syntaxError = () => new QueryError('The filter has a syntax error.');

  function comparison(): Condition {
    if (take('(')) {
      const inner = alternatives();
      if (!take(')')) throw syntaxError();
      return inner;
    }
    // Missing tokens become empty strings, and an empty operator ends in the syntax error below.
    const [name = '', operator = '', written = ''] = tokens.splice(0, 3);
    const holds = OPERATORS.get(operator);
    if (!holds) throw syntaxError();
    const value = literal(written, dataSet.fields[knownField(dataSet, name)], version);
    return (row) => holds(compare(row[name], value));
  }
  function joined(word: string, next: () => Condition): Condition[] {
    const conditions = [next()];
    while (take(word)) conditions.push(next());
    return conditions;
  }
  function conjunction(): Condition {
    const all = joined('and', comparison);
    return (row) => all.every((condition) => condition(row));
  }
  // The top level, built from conjunctions, so "and" binds tighter: a or b and c means a or (b and
  // c).
  function alternatives(): Condition {
    const any = joined('or', conjunction);
    return (row) => any.some((condition) => condition(row));
  }

  const condition = alternatives();
  // Catches what follows a complete condition, such as a surplus closing parenthesis.
  if (tokens.length > 0) throw syntaxError();
  return condition;
}
