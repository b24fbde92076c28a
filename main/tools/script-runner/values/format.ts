// How the console shows values. Runs no program code.
import { Arr } from './kinds.ts';
import { coerceToString, isNullish, Obj, ToolReference, type Value } from './object.ts';
import { containsOpaqueReference } from './references.ts';

/**
 * Compared with the number of open containers: 33 nested levels are written out, and the next one
 * becomes '...'.
 */
const MAX_CONSOLE_DEPTH = 32;

function formatNested(value: Value, path: Set<Obj>): string {
  if (isNullish(value)) return 'null';
  if (typeof value === 'string') return JSON.stringify(value);
  if (value instanceof ToolReference) return '[opaque reference]';
  if (!(value instanceof Obj)) return String(value);
  if (path.size > MAX_CONSOLE_DEPTH) return '...';
  if (path.has(value)) return '[Circular]';
  path.add(value);
  // The children share `path` with their parent. Removing the value afterwards lets the same
  // object appear again in a sibling without being called circular.
  const text = value.inspect((child) => formatNested(child, path));
  path.delete(value);
  return text;
}

export function formatValue(value: Value): string {
  if (value === undefined) return 'undefined';
  // A string is bare at the top level but quoted inside a container: 'a' prints a, while ['a']
  // shows "a".
  return typeof value === 'string' ? value : formatNested(value, new Set());
}

function rowsOf(data: Value): [index: string, item: Value][] {
  // Array.from also visits holes, so a sparse array still gets a row for each index.
  if (data instanceof Arr) return Array.from(data.items, (item, index) => [String(index), item]);
  return data instanceof Obj ? data.entries() : [['0', data]];
}

/**
 * Primitives and arrays fill a single 'Value' column, even when columns were chosen; their row
 * then stays blank unless 'Value' is among them.
 */
function cellsOf(item: Value, columns: readonly string[] | undefined): Map<string, Value> {
  if (!(item instanceof Obj) || item instanceof Arr) return new Map([['Value', item]]);
  return new Map(columns ? columns.map((name) => [name, item.get(name)]) : item.entries());
}

export function formatConsoleTable(data: Value, chosen: Value): string {
  if (data === undefined) return 'undefined';
  if (containsOpaqueReference(data)) return '[opaque reference]';
  const columns = chosen instanceof Arr ? Array.from(chosen.items, coerceToString) : undefined;
  const rows = rowsOf(data).map(([index, item]) => ({ index, cells: cellsOf(item, columns) }));
  // Without chosen columns, names follow first appearance: [{a: 1}, {b: 2}] gives columns a and b,
  // with a blank cell in each row.
  const names = columns ?? [...new Set(rows.flatMap(({ cells }) => [...cells.keys()]))];
  const cell = (value: Value) => (value === undefined ? '' : formatValue(value));
  const lines = rows.map(({ index, cells }) => [index, ...names.map((name) => cell(cells.get(name)))]);
  return [['(index)', ...names], ...lines].map((line) => line.join('\t')).join('\n');
}
