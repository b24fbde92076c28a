/*
 * Turns a table read into a query string in PostgREST's filter syntax, after refusing a missing or
 * starred column list and a limit out of range. Plain filters become parameters of their own,
 * which must all hold. Alternatives, a scope that includes global rows and the cursor are nested
 * terms, gathered into a single `and` parameter. Inside nested terms commas and brackets are
 * syntax, so values there go through `operand`, while plain ones rely on URL encoding alone.
 */
import { isWholeNumberWithin } from '../../contracts/values/records.ts';
import { CloudSupabaseError } from '../errors.ts';

type Scalar = string | number | boolean;

export interface SelectFilter {
  readonly column: string;
  readonly operator: 'eq' | 'lte' | 'ilike' | 'not.ilike' | 'is' | 'not.is' | 'in';
  readonly value: Scalar | null | readonly string[];
}

export interface SelectOrganizationScope {
  readonly column: string;
  readonly organizationId: string;
  /** Also rows of no organization: they belong to all. */
  readonly includeGlobal: boolean;
}

/** The last row already read, by the ordering column and the unique one that breaks its ties. */
export interface SelectCursor {
  /**
   * The cursor does not set the order itself: the caller must pass an `order` with the same two
   * columns and direction, or pages will skip or repeat rows.
   */
  readonly column: string;
  readonly idColumn: string;
  readonly value: string | null;
  readonly id: string;
  readonly ascending: boolean;
  readonly nulls?: 'last' | undefined;
}

export interface SelectOrder {
  readonly column: string;
  readonly ascending: boolean;
  readonly nulls?: 'last' | undefined;
}

export interface SelectRequest {
  readonly table: string;
  readonly columns: readonly string[];
  readonly limit: number;
  readonly filters?: readonly SelectFilter[] | undefined;
  readonly anyOf?: readonly SelectFilter[] | undefined;
  readonly organizationScope?: SelectOrganizationScope | undefined;
  readonly cursor?: SelectCursor | null | undefined;
  readonly order?: readonly SelectOrder[] | undefined;
  readonly signal?: AbortSignal | undefined;
}

const MAX_ROWS = 200;

function refusal(message: string): CloudSupabaseError {
  return new CloudSupabaseError('invalid_argument', message);
}

/** The query string of a table read. */
export function selectQuery(request: SelectRequest): string {
  const { columns, limit, filters = [], organizationScope: scope, order = [] } = request;
  // Looks for the star anywhere in an entry, so a nested `tasks(*)` is refused as well.
  if (columns.length === 0 || columns.some((column) => column.includes('*'))) {
    throw refusal('Every query requires an explicit select list.');
  }
  if (!isWholeNumberWithin(limit, 1, MAX_ROWS)) {
    throw refusal(`Transport query limit must be from 1 to ${MAX_ROWS}.`);
  }
  const query = new URLSearchParams({ select: columns.join(','), limit: String(limit) });
  // Appended, not set, so that two filters on one column both stay.
  for (const filter of filters) query.append(filter.column, filterValue(filter));
  if (scope && !scope.includeGlobal) query.append(scope.column, `eq.${scope.organizationId}`);
  const compound = compoundPredicates(request);
  if (compound.length > 0) query.append('and', `(${compound.join(',')})`);
  if (order.length > 0) query.append('order', order.map(orderTerm).join(','));
  return query.toString();
}

function orderTerm({ column, ascending, nulls }: SelectOrder): string {
  return `${column}.${ascending ? 'asc' : 'desc'}${nulls === 'last' ? '.nullslast' : ''}`;
}

function compoundPredicates({ anyOf = [], organizationScope: scope, cursor }: SelectRequest): string[] {
  const predicates: string[] = [];
  if (anyOf.length > 0) {
    predicates.push(
      `or(${anyOf.map((filter) => `${filter.column}.${filterValue(filter, operand)}`).join(',')})`,
    );
  }
  if (scope?.includeGlobal) {
    predicates.push(`or(${scope.column}.eq.${operand(scope.organizationId)},${scope.column}.is.null)`);
  }
  if (cursor) predicates.push(cursorPredicate(cursor));
  return predicates;
}

function cursorPredicate({ column, idColumn, value, id, ascending, nulls }: SelectCursor): string {
  // Ascending by `name` after "Bo" with id 7, this gives `or(name.gt.Bo,and(name.eq.Bo,id.gt.7))`:
  // later names, or the same name with a later id.
  const comparison = ascending ? 'gt' : 'lt';
  const tie = `${idColumn}.${comparison}.${operand(id)}`;
  if (value === null) return `and(${column}.is.null,${tie})`;
  const at = operand(value);
  // With nulls sorted last, rows without a value still lie ahead of a cursor that has one, and
  // neither comparison would match them.
  const emptyRows = nulls === 'last' ? `,${column}.is.null` : '';
  return `or(${column}.${comparison}.${at},and(${column}.eq.${at},${tie})${emptyRows})`;
}

/** What follows the column's name. `write` quotes a scalar where other terms stand beside it. */
function filterValue({ operator, value }: SelectFilter, write: (value: Scalar) => string = String): string {
  if (operator === 'is' || operator === 'not.is') return `${operator}.${String(value)}`;
  if (operator === 'in') {
    if (!Array.isArray(value)) throw refusal('The in filter requires an array.');
    // List entries are quoted whatever they hold: `a` and `b,c` become `in.("a","b,c")`, still two
    // entries.
    return `in.(${value.map(quoted).join(',')})`;
  }
  if (value === null || typeof value === 'object') throw refusal(`${operator} requires a scalar value.`);
  return `${operator}.${write(value)}`;
}

// A comma or a bracket would end the term here, and the rest of the value would be read as a condition.
function operand(value: Scalar): string {
  const text = String(value);
  return /[,()"]/.test(text) ? quoted(text) : text;
}

/**
 * Quotes and backslashes inside get a backslash before them, so `5"` becomes `"5\""` and the text
 * cannot close its own quotes.
 */
function quoted(text: string): string {
  return `"${text.replace(/["\\]/g, String.raw`\$&`)}"`;
}
