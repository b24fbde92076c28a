import {
  MAX_ARTIFACT_PREVIEW_CELL_CHARS as MAX_CELL_CHARS,
  MAX_ARTIFACT_PREVIEW_COLUMNS as MAX_COLUMNS,
  MAX_ARTIFACT_PREVIEW_MERGES,
  MAX_ARTIFACT_PREVIEW_ROWS,
  MAX_SPREADSHEET_ROW_NUMBER,
} from '../../../contracts/ipc/limits.ts';
import { MAX_COLUMN_WIDTH, type ArtifactPreviewSheet } from '../../../contracts/ipc/spreadsheet-preview.ts';
import { CellFormats } from '../cell-formats.ts';
import { parseRange, readCell, spreadsheetColumn, type WorkbookTables } from './cells.ts';
import { attributeNumber, attributeValue, boundedText, children, elements } from './xml-scan.ts';

/** About what each thing weighs as JSON, in characters. */
const COST = { sheet: 96, row: 48, cell: 2, emptyCell: 5, merge: 72, columnWidth: 8 };

type Row = ArtifactPreviewSheet['rows'][number];
type Merge = ArtifactPreviewSheet['merges'][number];

interface WorksheetInput extends WorkbookTables {
  readonly name: string;
  /** Shared by the sheets of a workbook. */
  readonly budget: { remaining: number };
}

export function extractWorksheet(xml: string, input: WorksheetInput): ArtifactPreviewSheet {
  return new WorksheetReader(xml, input).read();
}

class WorksheetReader {
  readonly #xml: string;
  readonly #input: WorksheetInput;
  readonly #formats = new CellFormats((cost) => this.#spend(cost));
  #truncated = false;

  constructor(xml: string, input: WorksheetInput) {
    this.#xml = xml;
    this.#input = input;
  }

  read(): ArtifactPreviewSheet {
    const { name } = this.#input;
    this.#spend(JSON.stringify(name).length + COST.sheet);
    const rows = this.#rows();
    const merges = this.#merges(rows.at(-1)?.number ?? 0);
    const columnCount = Math.max(
      0,
      ...rows.map(({ values }) => values.length),
      ...merges.map(({ column, columnSpan }) => column + columnSpan - 1),
    );
    const widths = columnWidths(this.#xml, columnCount);
    return {
      columnWidths: this.#spend(widths.length * COST.columnWidth) ? widths : [],
      formats: this.#formats.list,
      frozen: frozenPanes(this.#xml),
      merges,
      name,
      rows,
      truncated: this.#truncated,
    };
  }

  #rows(): Row[] {
    const rows: Row[] = [];
    let number = 0;
    for (const row of children(this.#xml, 'sheetData', 'row')) {
      const declared = attributeNumber(row, 'r');
      number = Number.isInteger(declared) && declared > number ? declared : number + 1;
      if (!this.#fits(number <= MAX_SPREADSHEET_ROW_NUMBER)) break;
      const { formats, values, cost } = this.#cells(row.body ?? '');
      if (values.length === 0) continue;
      if (!this.#fits(rows.length < MAX_ARTIFACT_PREVIEW_ROWS) || !this.#spend(cost)) break;
      rows.push({ formats, number, values });
    }
    return rows;
  }

  #cells(row: string) {
    const formats: number[] = [];
    const values: string[] = [];
    let cost = COST.row;
    let column = -1;
    for (const element of elements(row, 'c')) {
      const reference = attributeValue(element, 'r');
      column = reference === undefined ? column + 1 : spreadsheetColumn(reference);
      const cell = this.#fits(column < MAX_COLUMNS) && readCell(element, this.#input);
      if (!cell) continue;
      this.#fits(cell.value.length <= MAX_CELL_CHARS);
      while (values.length < column) {
        values.push('');
        formats.push(0);
        cost += COST.emptyCell;
      }
      values[column] = boundedText(cell.value, MAX_CELL_CHARS);
      formats[column] = this.#formats.indexOf(cell.format);
      cost += JSON.stringify(values[column]).length + String(formats[column]).length + COST.cell;
      if (cost > this.#input.budget.remaining) break;
    }
    return { formats, values, cost };
  }

  #merges(lastRow: number): Merge[] {
    const merges: Merge[] = [];
    for (const element of children(this.#xml, 'mergeCells', 'mergeCell')) {
      const range = parseRange(attributeValue(element, 'ref') ?? '');
      if (!range || range.row > lastRow || !this.#fits(range.column <= MAX_COLUMNS)) continue;
      const columnSpan = Math.min(range.columnSpan, MAX_COLUMNS - range.column + 1);
      const rowSpan = Math.min(range.rowSpan, lastRow - range.row + 1);
      if (columnSpan === 1 && rowSpan === 1) continue;
      if (!this.#fits(merges.length < MAX_ARTIFACT_PREVIEW_MERGES) || !this.#spend(COST.merge)) break;
      merges.push({ ...range, columnSpan, rowSpan });
    }
    return merges;
  }

  #spend(cost: number): boolean {
    const { budget } = this.#input;
    if (!this.#fits(cost <= budget.remaining)) return false;
    budget.remaining -= cost;
    return true;
  }

  /** Whatever does not fit marks the sheet as truncated. */
  #fits(fits: boolean): boolean {
    this.#truncated ||= !fits;
    return fits;
  }
}

function columnWidths(xml: string, columnCount: number): (number | null)[] {
  const widths = Array.from<number | null>({ length: columnCount }).fill(null);
  for (const element of children(xml, 'cols', 'col')) {
    const [first, last] = [attributeNumber(element, 'min'), attributeNumber(element, 'max')];
    if (!Number.isInteger(first) || !Number.isInteger(last) || first < 1 || last < first) continue;
    const width = attributeNumber(element, 'width');
    const isHidden = ['1', 'true'].includes(attributeValue(element, 'hidden') ?? '');
    const isSaved = !isHidden && Number.isFinite(width) && width > 0;
    widths.fill(isSaved ? Math.min(width, MAX_COLUMN_WIDTH) : null, first - 1, last);
  }
  return widths.slice(0, widths.findLastIndex((width) => width !== null) + 1);
}

function frozenPanes(xml: string): ArtifactPreviewSheet['frozen'] {
  const pane = children(xml, 'sheetViews', 'pane').next().value;
  const split = (name: string, most: number) => {
    if (!pane || !['frozen', 'frozenSplit'].includes(attributeValue(pane, 'state') ?? '')) return 0;
    const count = attributeNumber(pane, name);
    return Number.isFinite(count) && count > 0 ? Math.min(Math.trunc(count), most) : 0;
  };
  return { columns: split('xSplit', MAX_COLUMNS), rows: split('ySplit', MAX_SPREADSHEET_ROW_NUMBER) };
}
