import type { SqliteConnection } from '../sqlite/connection.ts';
import { expectSqliteNumber, expectSqliteString } from '../sqlite/row-readers.ts';
import { DatabasePages, type StoredRecord, type StoredValue, type TreePage } from './pages.ts';

const SCHEMA_PAGE = 1;
const CONSTRAINT = 19;

interface Column {
  readonly name: string;
  readonly type: string;
  readonly required: boolean;
}

interface Table {
  readonly name: string;
  /** In the order in which a row stores them. */
  readonly columns: readonly Column[];
  /** The column that is kept as the row's id. */
  readonly rowIdColumn: string | null;
  readonly holds: TreePage['holds'];
}

/** By table, what stands in a lost row for the columns that no index holds. */
export type StandIns = Readonly<Record<string, Readonly<Record<string, StoredValue>>>>;

/**
 * Fills tables of a new database with what the sound pages of a damaged file hold. A lost inner page costs the engine all
 * rows below it; here they are found by their own pages. The file's write-ahead log must have been folded in.
 */
export function rescueTables(
  damaged: string,
  target: SqliteConnection,
  names: readonly string[],
  standIns: StandIns = {},
): void {
  const pages = DatabasePages.open(damaged);
  if (pages === null) return;
  try {
    const trees = findTrees(pages, target);
    target.exec('PRAGMA foreign_keys = OFF');
    target.transaction(() => {
      for (const name of names) {
        const table = describeTable(target, name);
        for (const number of trees.pagesOf(table)) {
          for (const record of pages.treePage(number)?.records() ?? []) insertRow(target, table, record);
        }
        const standIn = standIns[name];
        if (!standIn) continue;
        for (const known of indexedValues(target, name, trees.recordsOf)) {
          const values = table.columns.map((column) => known[column.name] ?? standIn[column.name] ?? null);
          insertRow(target, table, { rowId: null, values });
        }
      }
    });
    target.exec('PRAGMA foreign_keys = ON');
  } finally {
    pages.close();
  }
}

/** What the indexes of a table tell of each of its rows. */
function indexedValues(
  target: SqliteConnection,
  table: string,
  recordsOf: (index: string) => readonly StoredRecord[],
): Iterable<Readonly<Record<string, StoredValue>>> {
  const rows = new Map<StoredValue, Record<string, StoredValue>>();
  for (const index of target.all('SELECT name FROM pragma_index_list(@table)', { table })) {
    const name = expectSqliteString(index, 'name');
    const columns = target.all('SELECT name FROM pragma_index_info(@name) ORDER BY seqno', { name });
    for (const { values } of recordsOf(name)) {
      const rowId = values.at(-1) ?? null;
      const row = rows.get(rowId) ?? {};
      rows.set(rowId, row);
      for (const [place, column] of columns.entries())
        row[expectSqliteString(column, 'name')] = values[place] ?? null;
    }
  }
  return rows.values();
}

function describeTable(target: SqliteConnection, name: string): Table {
  const isWithoutRowId =
    target.get('SELECT wr FROM pragma_table_list WHERE schema = @main AND name = @name', {
      main: 'main',
      name,
    })?.['wr'] === 1;
  const columns = target.all('SELECT name, type, "notnull" AS required, pk FROM pragma_table_info(@name)', {
    name,
  });
  const key = (row: (typeof columns)[number]) => expectSqliteNumber(row, 'pk');
  const ordered = isWithoutRowId
    ? [...columns.filter(key).toSorted((a, b) => key(a) - key(b)), ...columns.filter((row) => key(row) === 0)]
    : columns;
  const [only, ...others] = columns.filter(key);
  const isRowId = !isWithoutRowId && others.length === 0 && only?.['type'] === 'INTEGER';
  return {
    name,
    columns: ordered.map((row) => ({
      name: expectSqliteString(row, 'name'),
      type: expectSqliteString(row, 'type'),
      required: row['required'] === 1,
    })),
    rowIdColumn: isRowId ? expectSqliteString(only, 'name') : null,
    holds: isWithoutRowId ? 'index' : 'table',
  };
}

/** Which pages belong to which table or index. */
function findTrees(pages: DatabasePages, target: SqliteConnection) {
  const seen = new Set<number>();
  const broken = new Set<string>();
  const found = new Map<string, number[]>();
  const walk = (name: string, root: number): void => {
    const own: number[] = [];
    const open = [root];
    for (let number = open.pop(); number !== undefined; number = open.pop()) {
      const page = seen.has(number) ? null : pages.treePage(number);
      if (page === null) {
        broken.add(name);
        continue;
      }
      seen.add(number);
      own.push(number);
      open.push(...page.children.toReversed());
    }
    found.set(name, own);
  };
  walk('sqlite_schema', SCHEMA_PAGE);
  const roots = new Map<string, number>();
  for (const number of found.get('sqlite_schema') ?? []) {
    for (const { values } of pages.treePage(number)?.records() ?? []) {
      const [, name, , root] = values;
      if (typeof name === 'string' && typeof root === 'number' && root > 0) roots.set(name, root);
    }
  }
  // Where the list of tables is damaged itself: a new database has them in the same places.
  for (const row of target.all('SELECT name, rootpage FROM sqlite_schema WHERE rootpage > 0')) {
    const name = expectSqliteString(row, 'name');
    if (!roots.has(name)) roots.set(name, expectSqliteNumber(row, 'rootpage'));
  }
  for (const [name, root] of roots) walk(name, root);
  const lost = Array.from({ length: pages.count }, (_, index) => index + 1).filter(
    (number) => !seen.has(number),
  );
  return {
    recordsOf: (name: string) =>
      (found.get(name) ?? []).flatMap((number) => pages.treePage(number)?.records() ?? []),
    pagesOf({ name, holds }: Table): readonly number[] {
      const own = found.get(name) ?? [];
      // Below a lost inner page lie pages that nothing names any more.
      return broken.has(name)
        ? [...own, ...lost.filter((number) => pages.treePage(number)?.holds === holds)]
        : own;
    },
  };
}

function insertRow(target: SqliteConnection, table: Table, { rowId, values }: StoredRecord): void {
  const { name, columns, rowIdColumn } = table;
  // A column that was added later is missing in older rows, and gets its default.
  const row = columns.slice(0, values.length).map((column, index) => ({
    column,
    value: column.name === rowIdColumn ? rowId : (values[index] ?? null),
  }));
  if (values.length > columns.length || !row.every(({ column, value }) => fits(column, value))) return;
  const parameters = Object.fromEntries(row.map(({ value }, index) => [`v${index}`, value]));
  try {
    target.run(
      `INSERT OR IGNORE INTO ${name} (${row.map(({ column }) => column.name).join(', ')})
       VALUES (${row.map((_, index) => `@v${index}`).join(', ')})`,
      parameters,
    );
  } catch (error) {
    // Text that is damaged inside its page breaks a rule of the table.
    if (!isRefusedRow(error)) throw error;
  }
}

function fits({ type, required }: Column, value: StoredValue): boolean {
  if (value === null) return !required;
  return (type === 'TEXT') === (typeof value === 'string');
}

function isRefusedRow(error: unknown): boolean {
  return error instanceof Error && 'errcode' in error && (Number(error.errcode) & 0xff) === CONSTRAINT;
}
