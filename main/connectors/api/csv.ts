import { isPlainRecord, type PlainRecord } from '../../contracts/values/records.ts';
import { microsoftDateToIso } from './shaping.ts';

const FORMULA_START = /^[-=+@\t\r]/;
/** "-1+cmd()" starts like a number too, so all of the text must be one. */
const NEGATIVE_NUMBER = /^-[\d.][\d.,]*(?:e[+-]?\d+)?%?$/i;

/** OData's deferred links and metadata objects, which say nothing to a reader of the table. */
function isStub(value: unknown): boolean {
  return isPlainRecord(value) && Object.keys(value).every((name) => name.startsWith('__'));
}

function cellText(value: unknown): string {
  if (value === undefined || value === null || isStub(value)) return '';
  if (typeof value !== 'string') return JSON.stringify(value);
  if (FORMULA_START.test(value) && !NEGATIVE_NUMBER.test(value)) return `'${value}`;
  return microsoftDateToIso(value) ?? value;
}

function csvCell(value: unknown): string {
  const text = cellText(value);
  return /[",\r\n]|^\s|\s$/.test(text) ? `"${text.replaceAll('"', '""')}"` : text;
}

function columnsOf(rows: readonly PlainRecord[]): string[] {
  const names = new Set<string>();
  const stubbed = new Set<string>();
  const filled = new Set<string>();
  for (const row of rows) {
    for (const [name, value] of Object.entries(row)) {
      names.add(name);
      if (value !== null) (isStub(value) ? stubbed : filled).add(name);
    }
  }
  return [...names].filter((name) => !name.startsWith('__') && (filled.has(name) || !stubbed.has(name)));
}

/** Null when the table would have more than `maxLength` characters. */
export function rowsToCsv(
  rows: readonly unknown[],
  maxLength: number,
): { columns: string[]; text: string } | null {
  const records = rows.every(isPlainRecord) ? rows : null;
  const columns = records ? columnsOf(records) : ['value'];
  const line = (cells: readonly unknown[]) => `${cells.map(csvCell).join(',')}\r\n`;
  let text = line(columns);
  for (const row of records ?? rows.map((value): PlainRecord => ({ value }))) {
    text += line(columns.map((name) => (Object.hasOwn(row, name) ? row[name] : undefined)));
    // Rows that each bring their own columns make a table far larger than the answer was.
    if (text.length > maxLength) return null;
  }
  return { columns, text };
}
