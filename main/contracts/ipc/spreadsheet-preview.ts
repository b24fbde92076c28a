/*
 * Checks the preview of one spreadsheet sheet that arrives as unknown data, and returns it with a
 * type derived from the reader itself. Small record and list readers bound each field alone. The
 * exported parser runs them first and then adds the rules that span several fields: rising row
 * numbers, one format per value, and a bound on the rows taken together. Cell formats are stored
 * once per sheet, and rows point to them by zero-based index.
 */
import {
  assertJsonBound,
  DesktopContractError,
  desktopList,
  desktopRecord,
  integerWithin,
  parseBoundedNativeLabel,
  parseBoundedString,
  parseEnum,
  parseFlag,
  parsePossiblyEmptyBoundedString,
} from './fields.ts';
import {
  MAX_ARTIFACT_PREVIEW_CELL_CHARS,
  MAX_ARTIFACT_PREVIEW_CELL_FORMATS,
  MAX_ARTIFACT_PREVIEW_COLUMNS,
  MAX_ARTIFACT_PREVIEW_MERGES,
  MAX_ARTIFACT_PREVIEW_ROWS,
  MAX_ARTIFACT_PREVIEW_TEXT_CHARS,
  MAX_SPREADSHEET_ROW_NUMBER,
} from './limits.ts';

const CELL_KINDS = ['boolean', 'error', 'formula', 'number', 'text'] as const;
export const MAX_COLUMN_WIDTH = 255;

const column = integerWithin(1, MAX_ARTIFACT_PREVIEW_COLUMNS);
const row = integerWithin(1, MAX_SPREADSHEET_ROW_NUMBER);

const parseArtifactPreviewCellFormat = desktopRecord({
  bold: parseFlag,
  kind: (value, label) => parseEnum(value, CELL_KINDS, label),
  numberFormat: (value, label) => (value === null ? null : parseBoundedString(value, label, 255)),
});

const parseArtifactPreviewSheetRow = desktopRecord({
  number: row,
  values: desktopList('artifact spreadsheet row', [0, MAX_ARTIFACT_PREVIEW_COLUMNS], (cell) =>
    parsePossiblyEmptyBoundedString(cell, 'artifact spreadsheet cell', MAX_ARTIFACT_PREVIEW_CELL_CHARS),
  ),
  /** For each value the place of its format among the sheet's formats. */
  formats: desktopList('artifact spreadsheet row', [0, MAX_ARTIFACT_PREVIEW_COLUMNS], (format) =>
    integerWithin(0, MAX_ARTIFACT_PREVIEW_CELL_FORMATS - 1)(format, 'artifact spreadsheet cell format'),
  ),
});

const readMerge = desktopRecord({ column, columnSpan: column, row, rowSpan: row });

/**
 * The field readers bound start and span singly, yet together they can run past the edge. The
 * first cell counts as part of the span, hence the minus one: column 3 with columnSpan 2 ends at
 * column 4.
 */
function parseArtifactPreviewMerge(value: unknown) {
  const merge = readMerge(value);
  if (
    merge.column + merge.columnSpan - 1 > MAX_ARTIFACT_PREVIEW_COLUMNS ||
    merge.row + merge.rowSpan - 1 > MAX_SPREADSHEET_ROW_NUMBER
  ) {
    throw new DesktopContractError('Artifact spreadsheet merge is invalid');
  }
  return merge;
}

const readSheet = desktopRecord({
  name: (value, label) => parseBoundedNativeLabel(value, label, 128),
  /** Null stands for the usual width. */
  columnWidths: desktopList('artifact spreadsheet columns', [0, MAX_ARTIFACT_PREVIEW_COLUMNS], (width) => {
    if (width === null) return null;
    // NaN fails both comparisons and is refused like a negative width; zero, fractions and exactly
    // 255 pass.
    if (typeof width === 'number' && width >= 0 && width <= MAX_COLUMN_WIDTH) return width;
    throw new DesktopContractError('Artifact spreadsheet column width is invalid');
  }),
  formats: desktopList(
    'artifact spreadsheet formats',
    [1, MAX_ARTIFACT_PREVIEW_CELL_FORMATS],
    parseArtifactPreviewCellFormat,
  ),
  frozen: desktopRecord({
    columns: integerWithin(0, MAX_ARTIFACT_PREVIEW_COLUMNS),
    rows: integerWithin(0, MAX_SPREADSHEET_ROW_NUMBER),
  }),
  merges: desktopList(
    'artifact spreadsheet merges',
    [0, MAX_ARTIFACT_PREVIEW_MERGES],
    parseArtifactPreviewMerge,
  ),
  rows: desktopList(
    'artifact spreadsheet rows',
    [0, MAX_ARTIFACT_PREVIEW_ROWS],
    parseArtifactPreviewSheetRow,
  ),
  truncated: parseFlag,
});
export type ArtifactPreviewSheet = ReturnType<typeof readSheet>;
export type ArtifactPreviewCellFormat = ArtifactPreviewSheet['formats'][number];

/** One sheet of a workbook: only the rows that hold something, each with its number. */
export function parseArtifactPreviewSheet(value: unknown): ArtifactPreviewSheet {
  const sheet = readSheet(value);
  // Row numbers start at 1, so zero lets the first row through whatever its number.
  let last = 0;
  for (const { number, values, formats } of sheet.rows) {
    // Strictly rising numbers rule out duplicates as well: 2, 5, 9 passes, while 2, 5, 5 fails at
    // the second 5. Gaps are allowed.
    if (number <= last) throw new DesktopContractError('Artifact spreadsheet rows are out of order');
    // The row reader can cap an index by the general maximum alone, because it does not see the
    // sheet's own list. With 3 formats, index 2 is the last that passes.
    if (formats.length !== values.length || formats.some((format) => format >= sheet.formats.length)) {
      throw new DesktopContractError('Artifact spreadsheet row is invalid');
    }
    last = number;
  }
  assertJsonBound(sheet.rows, MAX_ARTIFACT_PREVIEW_TEXT_CHARS, 'Artifact spreadsheet sheet');
  return sheet;
}
