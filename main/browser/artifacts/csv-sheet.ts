/*
 * Turns a CSV file into a one-sheet spreadsheet preview. The text is read and parsed within fixed
 * limits; then one decimal mark is chosen for the whole file, and cells are read as booleans,
 * numbers or plain text by it. Rows are added until their JSON would exceed what the window takes,
 * and a cut at any of these stages marks the sheet as truncated.
 */
import type { ArtifactPreviewContent } from '../../contracts/ipc/artifact-preview.ts';
import {
  MAX_ARTIFACT_PREVIEW_CELL_CHARS,
  MAX_ARTIFACT_PREVIEW_COLUMNS,
  MAX_ARTIFACT_PREVIEW_ROWS,
  MAX_ARTIFACT_PREVIEW_TEXT_CHARS,
} from '../../contracts/ipc/limits.ts';
import type { ArtifactPreviewSheet } from '../../contracts/ipc/spreadsheet-preview.ts';
import { CellFormats, PLAIN_TEXT_FORMAT, type Cell } from './cell-formats.ts';
import { parseCsv, type CsvLimits } from './csv.ts';
import { invalidContent, MARKDOWN_SOURCE_MAX_BYTES, readBoundedUtf8, type ReadableFile } from './source.ts';

const LIMITS: CsvLimits = {
  rows: MAX_ARTIFACT_PREVIEW_ROWS,
  columns: MAX_ARTIFACT_PREVIEW_COLUMNS,
  cellChars: MAX_ARTIFACT_PREVIEW_CELL_CHARS,
  totalChars: 384 * 1024,
};

/** A longer one is an identifier, and would lose digits as a number. */
const MAX_CSV_NUMBER_DIGITS = 15;
/**
 * Keyed by decimal mark; the other character may only group digits in threes. Leading zeros do not
 * match, so 0012 stays text.
 */
const CSV_NUMBERS = {
  ',': /^(-?)(0|[1-9]\d*|[1-9]\d{0,2}(?:\.\d{3})+)(?:,(\d+))?$/,
  '.': /^(-?)(0|[1-9]\d*|[1-9]\d{0,2}(?:,\d{3})+)(?:\.(\d+))?$/,
};
type DecimalMark = keyof typeof CSV_NUMBERS;

export async function prepareCsv(file: ReadableFile): Promise<ArtifactPreviewContent> {
  const source = await readBoundedUtf8(file, MARKDOWN_SOURCE_MAX_BYTES);
  if (!source) return invalidContent;
  const { rows, truncated } = parseCsv(source.text, LIMITS);
  const sheet = csvSheet(rows, truncated || source.truncated);
  return { kind: 'spreadsheet', sheets: [sheet], truncated: sheet.truncated };
}

function csvSheet(records: readonly (readonly string[])[], isCut: boolean): ArtifactPreviewSheet {
  // Chosen from all cells together, because one alone can be unclear: 1,234 is 1.234 with a
  // decimal comma and 1234 with a decimal point.
  const mark = csvDecimalMark(records.flat());
  const formats = new CellFormats();
  const rows: ArtifactPreviewSheet['rows'][number][] = [];
  // The window bounds the rows as JSON, where a quote counts twice.
  let room = MAX_ARTIFACT_PREVIEW_TEXT_CHARS - 1;
  for (const [index, record] of records.entries()) {
    // Without a filled cell `findLastIndex` gives -1, so the slice is empty and the row is
    // skipped, while `index` still counts it.
    const cells = record.slice(0, record.findLastIndex(Boolean) + 1).map((text) => readCell(text, mark));
    if (cells.length === 0) continue;
    const row = {
      formats: cells.map(({ format }) => formats.indexOf(format)),
      number: index + 1,
      values: cells.map(({ value }) => value),
    };
    room -= JSON.stringify(row).length + 1;
    // The row that does not fit is left out whole, and the negative `room` later marks the sheet
    // as truncated.
    if (room < 0) break;
    rows.push(row);
  }
  return {
    columnWidths: [],
    formats: formats.list,
    frozen: { columns: 0, rows: 0 },
    merges: [],
    name: 'CSV',
    rows,
    truncated: isCut || room < 0,
  };
}

/** Null when no cell, or cells of both kinds, can be read in one way only. */
function csvDecimalMark(cells: readonly string[]): DecimalMark | null {
  // A cell votes for a mark only if it can be read with that one and not with the other, so 7 and
  // 1,234 have no say.
  const hasVote = (mark: DecimalMark, other: DecimalMark) =>
    cells.some((cell) => readCsvNumber(cell, mark) && !readCsvNumber(cell, other));
  const [comma, point] = [hasVote(',', '.'), hasVote('.', ',')];
  return comma === point ? null : comma ? ',' : '.';
}

function readCell(text: string, mark: DecimalMark | null): Cell {
  if (/^(?:true|false)$/i.test(text)) {
    return { format: { ...PLAIN_TEXT_FORMAT, kind: 'boolean' }, value: text.toUpperCase() };
  }
  const isAmbiguous = mark === null && /[.,]/.test(text);
  // Without a known mark, only cells free of both characters are tried as numbers; either pattern
  // reads those alike, so the point is as good as the comma.
  return (!isAmbiguous && readCsvNumber(text, mark ?? '.')) || { format: PLAIN_TEXT_FORMAT, value: text };
}

/** The format shows the number as it was written. */
function readCsvNumber(text: string, mark: DecimalMark): Cell | null {
  const [, sign, written, decimals = ''] = CSV_NUMBERS[mark].exec(text) ?? [];
  if (written === undefined) return null;
  const whole = written.replace(/\D/g, '');
  // A lone zero before the mark is not counted, so 0,5 has one digit and a zero may be followed by
  // 15 decimals.
  if ((whole === '0' ? 0 : whole.length) + decimals.length > MAX_CSV_NUMBER_DIGITS) return null;
  const fraction = decimals && `.${decimals}`;
  // With a decimal comma, 1.234,50 has the whole part 1234, which differs from the written 1.234,
  // so the format is `#,##0.00` and the value 1234.50.
  const numberFormat = (whole === written ? '0' : '#,##0') + fraction.replace(/\d/g, '0');
  return { format: { bold: false, kind: 'number', numberFormat }, value: sign + whole + fraction };
}
