import type { ArtifactPreviewSheet } from '../../../../main/contracts/ipc/spreadsheet-preview.ts';
import { cellRenderer } from './cell-text.ts';

/** A saved width counts characters. */
const CHARACTER_PIXELS = 7.5;
const PADDING_PIXELS = 18;
const AUTOMATIC_CHARACTERS = { least: 6, most: 40 };

/** The cells as a table takes them: as text, in full rows, and without those that a merged cell covers. */
export function layOutSheet(sheet: ArtifactPreviewSheet, region: string) {
  const { merges, formats } = sheet;
  const renderers = formats.map((format) => cellRenderer(format, region));
  const count = Math.max(
    ...sheet.rows.map(({ values }) => values.length),
    ...merges.map(({ column, columnSpan }) => column + columnSpan - 1),
  );
  const indexes = Array.from({ length: count }, (_, column) => column);

  const rows = sheet.rows.map(({ number, values, formats: formatIndexes }) => {
    const crossing = merges.filter(({ row, rowSpan }) => number >= row && number < row + rowSpan);
    const cells = indexes.flatMap((column) => {
      const merge = crossing.find(
        (area) => column + 1 >= area.column && column + 1 < area.column + area.columnSpan,
      );
      // Empty rows are not shown, so they do not count towards a span.
      const spanned =
        merge &&
        sheet.rows.filter((row) => row.number >= merge.row && row.number < merge.row + merge.rowSpan);
      if (merge && (column + 1 !== merge.column || spanned?.[0]?.number !== number)) return [];
      const [value, format = 0] = [values[column], formatIndexes[column]];
      const text = (value && renderers[format]?.(value)) ?? '';
      return {
        column,
        text,
        format: formats[format],
        columnSpan: merge?.columnSpan,
        rowSpan: spanned?.length,
      };
    });
    return { number, cells };
  });

  // A number that is cut would read as another number, so it widens its column.
  const needed = indexes.map(() => ({ any: AUTOMATIC_CHARACTERS.least, number: 0 }));
  for (const { column, text, format, columnSpan = 1 } of rows.flatMap(({ cells }) => cells)) {
    const need = needed[column];
    if (!need || columnSpan > 1) continue;
    const length = Math.min(text.length, AUTOMATIC_CHARACTERS.most);
    need.any = Math.max(need.any, length);
    if (format?.kind === 'number') need.number = Math.max(need.number, length);
  }
  const columns = needed.map(({ any, number }, column) => ({
    name: columnName(column),
    width: Math.ceil(Math.max(sheet.columnWidths[column] ?? any, number) * CHARACTER_PIXELS + PADDING_PIXELS),
  }));
  return { columns, rows };
}

function columnName(column: number): string {
  return (
    (column >= 26 ? columnName(Math.floor(column / 26) - 1) : '') + String.fromCharCode(65 + (column % 26))
  );
}
