/*
 * Numbers the formats of a sheet's cells, so that a cell can carry a small index into `list`
 * instead of a whole format. Equal formats share an entry, found by their JSON text.
 */
import { MAX_ARTIFACT_PREVIEW_CELL_FORMATS } from '../../contracts/ipc/limits.ts';
import type { ArtifactPreviewCellFormat } from '../../contracts/ipc/spreadsheet-preview.ts';

export const PLAIN_TEXT_FORMAT: ArtifactPreviewCellFormat = { bold: false, kind: 'text', numberFormat: null };

export interface Cell {
  readonly format: ArtifactPreviewCellFormat;
  readonly value: string;
}

/** The distinct formats of one sheet, plain text first. */
export class CellFormats {
  readonly list = [PLAIN_TEXT_FORMAT];
  readonly #indexes = new Map([[JSON.stringify(PLAIN_TEXT_FORMAT), 0]]);
  readonly #spend: (cost: number) => boolean;

  constructor(spend: (cost: number) => boolean = () => true) {
    this.#spend = spend;
  }

  /** A format for which there is no room becomes plain text. */
  indexOf(format: ArtifactPreviewCellFormat): number {
    const key = JSON.stringify(format);
    const known = this.#indexes.get(key);
    if (known !== undefined) return known;
    // Zero is the index of plain text. A full list is tested first, so it spends nothing of the
    // caller's budget.
    if (this.list.length >= MAX_ARTIFACT_PREVIEW_CELL_FORMATS || !this.#spend(key.length + 1)) return 0;
    this.#indexes.set(key, this.list.length);
    // `push` returns the new length, one more than the index just stored in the map.
    return this.list.push(format) - 1;
  }
}
