import type { EngineFilePart } from '../../contracts/engine/parts.ts';
import { LONG_PDF_PAGES } from '../../contracts/media/requests.ts';

export const LOAD_LONG_PDF_GUIDE = 'load_capabilities({ids:["skill:ostrel-long-pdf"]})';

export interface PdfTotals {
  readonly files: number;
  readonly pages: number;
}

/** Stands in the place of a PDF that is too long for a chat, alone or together with the others of its message. */
export function longPdfNote(name: string, pages: number, savedPath?: string, together?: PdfTotals): string {
  const others = together
    ? `, and the ${together.files} PDFs of this message have ${together.pages} together`
    : '';
  const where =
    savedPath === undefined
      ? 'Its local path is unavailable.'
      : `It is saved at ${JSON.stringify(savedPath)}.`;
  return `${JSON.stringify(name)} has ${pages} pages${others}. A chat takes at most ${LONG_PDF_PAGES} at once, so you have not seen it. ${where} To read it, first call ${LOAD_LONG_PDF_GUIDE}.`;
}

export function fileSource(uri: string, label = uri): NonNullable<EngineFilePart['source']> {
  return { type: 'file', path: uri, text: { value: label, start: 0, end: label.length } };
}
