import { MAX_ARTIFACT_PREVIEW_COLUMNS } from '../../../contracts/ipc/limits.ts';
import type { ArtifactPreviewCellFormat } from '../../../contracts/ipc/spreadsheet-preview.ts';
import type { Cell } from '../cell-formats.ts';
import type { CellStyle } from './styles.ts';
import {
  attributeNumber,
  attributeValue,
  firstElementText,
  richText,
  type ScannedElement,
} from './xml-scan.ts';

/** The window counts every date from 1900. */
const DAYS_FROM_1900_TO_1904 = 1462;
const DECIMAL = /^[+-]?(?:\d+(?:\.\d*)?|\.\d+)(?:e[+-]?\d+)?$/i;

export interface WorkbookTables {
  readonly sharedStrings: readonly string[];
  /** There are more of them than were read. */
  readonly lacksStrings: boolean;
  readonly styles: readonly CellStyle[];
  /** Its days count from 1904, as in workbooks from older Macs. */
  readonly is1904: boolean;
}

/** Null for an empty cell. */
export function readCell(
  cell: ScannedElement,
  { sharedStrings, lacksStrings, styles, is1904 }: WorkbookTables,
): Cell | null {
  const { body } = cell;
  if (!body) return null;
  const type = attributeValue(cell, 't') ?? 'n';
  const style = styles[attributeNumber(cell, 's')];
  const as = (kind: ArtifactPreviewCellFormat['kind'], value: string) => {
    const numberFormat = kind === 'number' ? (style?.numberFormat ?? null) : null;
    return value === '' ? null : { format: { bold: style?.bold ?? false, kind, numberFormat }, value };
  };
  if (type === 'inlineStr') return as('text', richText(body));
  const stored = firstElementText(body, 'v');
  if (stored === '') {
    // No program has calculated it yet.
    const formula = type === 'str' ? '' : firstElementText(body, 'f');
    return formula.trim() === '' ? null : as('formula', formula);
  }
  const trimmed = stored.trim();
  if (type === 's') return as('text', sharedStrings[Number(stored)] ?? (lacksStrings ? '…' : ''));
  if (type === 'b') return as('boolean', /^(?:1|true)$/i.test(trimmed) ? 'TRUE' : 'FALSE');
  if (type === 'e') return as('error', stored);
  const isNumber = type === 'n' && DECIMAL.test(trimmed) && Number.isFinite(Number(trimmed));
  if (!isNumber) return as('text', stored);
  return as('number', is1904 && style?.isDate ? String(Number(trimmed) + DAYS_FROM_1900_TO_1904) : trimmed);
}

/** Counts from 0. A malformed reference lies beyond the preview. */
export function spreadsheetColumn(reference: string): number {
  const letters = /^([a-z]+)\d+$/i.exec(reference)?.[1];
  return letters === undefined ? MAX_ARTIFACT_PREVIEW_COLUMNS : columnNumber(letters) - 1;
}

/** Counts from 1. */
export function parseRange(reference: string) {
  const [, left, top, right = left, bottom = top] =
    /^([a-z]+)(\d+)(?::([a-z]+)(\d+))?$/i.exec(reference.replaceAll('$', '')) ?? [];
  if (left === undefined || right === undefined) return null;
  const [column, row] = [columnNumber(left), Number(top)];
  const [columnSpan, rowSpan] = [columnNumber(right) - column + 1, Number(bottom) - row + 1];
  return row >= 1 && columnSpan >= 1 && rowSpan >= 1 ? { column, columnSpan, row, rowSpan } : null;
}

function columnNumber(letters: string): number {
  let number = 0;
  for (const letter of letters.toUpperCase()) number = number * 26 + letter.charCodeAt(0) - 64;
  return number;
}
