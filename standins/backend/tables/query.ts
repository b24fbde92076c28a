import type { SQLInputValue } from 'node:sqlite';
import { COLLECTIONS, type Collection } from '../store/collections.ts';
import { columnOf } from '../store/rows.ts';
import { refuse } from '../http/errors.ts';

const MAX_ROWS = 200;
const COMPARISONS: Readonly<Record<string, string>> = {
  eq: '=',
  neq: '<>',
  lt: '<',
  lte: '<=',
  gt: '>',
  gte: '>=',
};
const NEVER_EMPTY = new Set(['id', 'updated_at']);
/** All identifiers but those of a board's stages and steps. */
const UUID_COLUMN = /^(?!.*(state|node)_id$)(.+_)?id$/;
const FLAGS = new Map([
  ['true', 1],
  ['false', 0],
]);

interface TableQuery {
  readonly columns: readonly string[];
  readonly condition: string;
  readonly order: string;
  readonly limit: number;
  readonly values: Readonly<Record<string, SQLInputValue>>;
}

/** Turns the parameters of a table read into SQL. Column names come from the fixed lists, all values are bound. */
export function parseTableQuery(table: Collection, parameters: URLSearchParams): TableQuery {
  const reader = new ConditionReader(table);
  const conditions: string[] = [];
  for (const [name, value] of parameters) {
    if (name === 'select' || name === 'limit' || name === 'order') continue;
    if (name === 'and' || name === 'or') conditions.push(reader.group(name, value));
    else conditions.push(reader.comparison(name, value));
  }
  const columns = (parameters.get('select') ?? '').split(',');
  columns.forEach((column) => reader.assertColumn(column));
  return {
    columns,
    condition: conditions.map((condition) => ` AND ${condition}`).join(''),
    order: (parameters.get('order') ?? '')
      .split(',')
      .filter((term) => term !== '')
      .map((term) => reader.order(term))
      .join(', '),
    limit: readLimit(parameters.get('limit')),
    values: reader.values,
  };
}

function readLimit(text: string | null): number {
  if (text === null) return MAX_ROWS;
  const limit = Number(text);
  if (!/^\d+$/.test(text) || limit < 1 || limit > MAX_ROWS)
    throw refuse.badQuery(`"limit" is 1 to ${MAX_ROWS}`);
  return limit;
}

class ConditionReader {
  readonly values: Record<string, SQLInputValue> = {};
  readonly #table: Collection;

  constructor(table: Collection) {
    this.#table = table;
  }

  assertColumn(column: string): void {
    if (!Object.hasOwn(COLLECTIONS[this.#table], column)) throw refuse.missingColumn(this.#table, column);
  }

  order(term: string): string {
    const [column = '', direction = 'asc', nulls] = term.split('.');
    this.assertColumn(column);
    if (!['asc', 'desc'].includes(direction) || ![undefined, 'nullslast', 'nullsfirst'].includes(nulls)) {
      throw refuse.badQuery(`"order" cannot read ${term}`);
    }
    // An index gives the order only where nothing is said of empty values.
    if (NEVER_EMPTY.has(column)) return `${columnOf(column)} ${direction}`;
    // Empty values count as the largest unless the query says where they go.
    const last = nulls === undefined ? direction === 'asc' : nulls === 'nullslast';
    return `${columnOf(column)} ${direction} NULLS ${last ? 'LAST' : 'FIRST'}`;
  }

  /** Reads "(term,term,…)", where a term is a comparison or a further group. */
  group(kind: 'and' | 'or', text: string): string {
    if (!text.startsWith('(') || !text.endsWith(')')) throw refuse.badQuery(`cannot read the group ${text}`);
    const terms = splitTerms(text.slice(1, -1)).map((term) => {
      const nested = /^(and|or)(?=\()/.exec(term)?.[1] as 'and' | 'or' | undefined;
      if (nested) return this.group(nested, term.slice(nested.length));
      const dot = term.indexOf('.');
      return this.comparison(term.slice(0, dot), term.slice(dot + 1), unquoted);
    });
    return `(${terms.join(kind === 'and' ? ' AND ' : ' OR ')})`;
  }

  /** Operands in a group may stand in quotes; those of a parameter of their own are taken as they are. */
  comparison(
    column: string,
    text: string,
    operandOf: (text: string) => string = (operand) => operand,
  ): string {
    this.assertColumn(column);
    const negated = text.startsWith('not.');
    const [, operator = '', operand = ''] = /^(\w+)\.(.*)$/s.exec(negated ? text.slice(4) : text) ?? [];
    const condition = this.#condition(column, operator, operator === 'in' ? operand : operandOf(operand));
    // An empty value fulfils neither a comparison nor its opposite.
    return negated ? `NOT ${condition}` : condition;
  }

  #condition(column: string, operator: string, operand: string): string {
    const field = columnOf(column);
    if (operator === 'is') {
      if (operand === 'null') return `(${field} IS NULL)`;
      const flag = FLAGS.get(operand);
      if (flag !== undefined) return `(${field} IS ${this.#bind(flag)})`;
    } else if (operator === 'in') {
      const items = splitTerms(operand.replace(/^\(|\)$/g, '')).map((item) =>
        this.#bind(this.#typed(column, unquoted(item))),
      );
      return `(${field} IN (${items.join(',')}))`;
    } else if (operator === 'ilike') {
      return `(fold(${field}) LIKE fold(${this.#bind(operand.replaceAll('*', '%'))}) ESCAPE '\\')`;
    } else if (Object.hasOwn(COMPARISONS, operator)) {
      return `(${field} ${COMPARISONS[operator]} ${this.#bind(this.#typed(column, operand))})`;
    }
    throw refuse.badQuery(`cannot read the condition ${operator}.${operand}`);
  }

  /** SQLite compares no text with a figure, so an operand takes the type of its column. */
  #typed(column: string, operand: string): SQLInputValue {
    if (UUID_COLUMN.test(column)) {
      if (!/^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i.test(operand)) throw refuse.notUuid(operand);
      return operand.toLowerCase();
    }
    const first: unknown = (COLLECTIONS[this.#table] as Readonly<Record<string, unknown>>)[column];
    if (typeof first === 'number') return Number(operand);
    return typeof first === 'boolean' ? (FLAGS.get(operand) ?? null) : operand;
  }

  #bind(value: SQLInputValue): string {
    const name = `value${Object.keys(this.values).length}`;
    this.values[name] = value;
    return `:${name}`;
  }
}

/** Splits at the commas that stand in no quotes and no inner parentheses. */
function splitTerms(text: string): string[] {
  const terms: string[] = [];
  let depth = 0;
  let quoted = false;
  let start = 0;
  for (let index = 0; index < text.length; index += 1) {
    const sign = text[index];
    if (quoted && sign === '\\') index += 1;
    else if (sign === '"') quoted = !quoted;
    else if (!quoted && sign === '(') depth += 1;
    else if (!quoted && sign === ')') depth -= 1;
    else if (!quoted && depth === 0 && sign === ',') {
      terms.push(text.slice(start, index));
      start = index + 1;
    }
  }
  if (start < text.length) terms.push(text.slice(start));
  return terms;
}

function unquoted(operand: string): string {
  const quoted = /^"(.*)"$/s.exec(operand)?.[1];
  return quoted === undefined ? operand : quoted.replace(/\\(.)/gs, '$1');
}
