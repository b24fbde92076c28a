/*
 * Streams worksheet XML into a map of rows and writes that as a table. The stream handlers share
 * the current row, the next free column, the open cell and the open field, so they rely on events
 * coming in document order. Each finished cell is turned into text and kept only within the column
 * limit and the character budget; the table is then cut to the columns in use. String cells hold
 * just an index, so the shared strings must have been read beforehand.
 */
import { type DateStyle, excelDate } from './excel-dates.ts';
import { table, type TextOutput } from './output.ts';
import { streamXml } from './xml.ts';

/**
 * Columns A to BL.
 */
const MAX_SHEET_COLUMNS = 64;
/** A cell's share of the table's separators. */
const CELL_OVERHEAD = 3;
const CELL_REFERENCE = /^\$?([A-Z]{1,3})\$?([1-9]\d{0,6})$/i;
const BOOLEANS = new Map([
  ['1', 'TRUE'],
  ['0', 'FALSE'],
]);

/** What all sheets of a workbook share. */
export interface Workbook {
  readonly strings: readonly string[];
  readonly styles: readonly (DateStyle | null)[];
  readonly is1904: boolean;
}

interface Cell {
  readonly column: number;
  readonly type: string;
  readonly style: number;
  /**
   * Not readonly, because the text handler appends to the value and the formula piece by piece.
   */
  value: string;
  formula: string;
}

/**
 * Keys are row numbers as in the sheet. The arrays are indexed by column from 0 and have holes
 * where a cell has no text.
 */
type Rows = Map<number, string[]>;

export function sharedStrings(xml: string): readonly string[] {
  const strings: string[] = [];
  let text = '';
  let isText = false;
  // Counts open phonetic runs, whose text is a reading aid and must not end up in the string.
  let phonetic = 0;
  streamXml(xml, {
    open(name) {
      // Reset only here, so the runs of a rich string add up: "ab" and "c" give "abc".
      if (name === 'si') text = '';
      else if (name === 'rPh') phonetic += 1;
      else if (name === 't') isText = phonetic === 0;
    },
    text(piece) {
      if (isText) text += piece;
    },
    close(name) {
      // Empty strings are pushed too, since leaving one out would shift the index of all that
      // follow.
      if (name === 'si') strings.push(text);
      else if (name === 'rPh') phonetic -= 1;
      else if (name === 't') isText = false;
    },
  });
  return strings;
}

/** Writes the cells that hold something as a table. Returns whether any were left out. */
export function writeWorksheet(xml: string, workbook: Workbook, output: TextOutput): boolean {
  const { rows, isPartial } = readCells(xml, workbook, output.remaining);
  // Both can be true at once: no rows, yet a partial result, if the only cells lie beyond the
  // column limit.
  if (rows.size === 0) {
    output.push('(No cell values.)');
    return isPartial;
  }
  let [first, end] = [MAX_SHEET_COLUMNS, 0];
  for (const cells of rows.values()) {
    // findIndex also visits holes, and a stored row has at least one non-empty text, so the result
    // is never -1. With cells only in B and D, first is 1 and end is 4, which gives the columns B,
    // C and D.
    first = Math.min(first, cells.findIndex(Boolean));
    end = Math.max(end, cells.length);
  }
  function* lines() {
    yield ['Row', ...Array.from({ length: end - first }, (_, index) => columnName(first + index))];
    for (const [row, cells] of [...rows].toSorted(([left], [right]) => left - right))
      yield [String(row), ...cells.slice(first)];
  }
  output.blank();
  table(lines(), end - first + 1, output);
  return isPartial;
}

function readCells(xml: string, workbook: Workbook, budget: number): { rows: Rows; isPartial: boolean } {
  const rows: Rows = new Map();
  let [row, nextColumn, taken, phonetic] = [0, 0, 0, 0];
  let cell: Cell | null = null;
  let field: 'value' | 'formula' | null = null;
  let isPartial = false;

  const keep = (column: number, text: string) => {
    if (text === '') return;
    // The cost is added before the test, so the total stays over the budget once it has passed it,
    // and that also stops the stream. With a budget of 10, "abcd" costs 7 and is kept; "x" would
    // bring the total to 11 and is dropped. Cells beyond the column limit cost nothing.
    if (column < MAX_SHEET_COLUMNS) taken += text.length + CELL_OVERHEAD;
    if (column >= MAX_SHEET_COLUMNS || taken > budget) return void (isPartial = true);
    const cells = rows.get(row) ?? [];
    cells[column] = text;
    rows.set(row, cells);
  };
  streamXml(
    xml,
    {
      open(name, { r: reference = '', t: type = 'n', s: style = '0' }) {
        if (name === 'c') {
          // A missing or malformed reference gives no letters and no digits; the cell then takes
          // the next column of the current row.
          const [, letters, digits] = CELL_REFERENCE.exec(reference) ?? [];
          if (digits) row = Number(digits);
          cell = {
            column: letters ? columnIndex(letters) : nextColumn,
            type,
            style: Number(style),
            value: '',
            formula: '',
          };
          // After C5, a cell without a reference lands in D5.
          nextColumn = cell.column + 1;
        } else if (name === 'row') [row, nextColumn] = [Number(reference) || row + 1, 0];
        else if (name === 'rPh') phonetic += 1;
        else if (name === 'f') field = 'formula';
        else if (name === 'v' || (name === 't' && phonetic === 0)) field = 'value';
      },
      text(piece) {
        if (cell && field) cell[field] += piece;
      },
      close(name) {
        // Any closing tag ends the field, so whitespace between elements is not added to the cell.
        field = null;
        if (name === 'rPh') phonetic -= 1;
        if (name !== 'c' || !cell) return;
        keep(cell.column, shownText(cell, workbook));
        cell = null;
      },
    },
    () => taken > budget,
  );
  return { rows, isPartial };
}

function shownText(cell: Cell, workbook: Workbook): string {
  // An empty value must not reach shownValue: Number('') is 0, so a string cell would show the
  // first shared string.
  const value = cell.value === '' ? '' : shownValue(cell, workbook);
  // A formula A1+2 with the value 3 gives "3 (=A1+2)".
  if (cell.formula === '') return value;
  return value === '' ? `=${cell.formula} (not calculated yet)` : `${value} (=${cell.formula})`;
}

function shownValue({ type, style, value }: Cell, { strings, styles, is1904 }: Workbook): string {
  if (type === 's') return strings[Number(value)] ?? '';
  if (type === 'b') return BOOLEANS.get(value) ?? value;
  // Only numeric cells can be dates; for other types the style is ignored.
  const dateStyle = type === 'n' ? styles[style] : null;
  return dateStyle ? excelDate(value, dateStyle, is1904) : value;
}

function columnIndex(letters: string): number {
  let number = 0;
  // In base 36 the letter A is 10, so subtracting 9 makes it 1, in either case. "AB" gives 1, then
  // 1 * 26 + 2 = 28, and 27 once counted from 0.
  for (const letter of letters) number = number * 26 + Number.parseInt(letter, 36) - 9;
  return number - 1;
}

function columnName(index: number): string {
  // The reverse of columnIndex: 27 gives columnName(0), which is "A", followed by "B".
  return (index >= 26 ? columnName(Math.floor(index / 26) - 1) : '') + String.fromCharCode(65 + (index % 26));
}
