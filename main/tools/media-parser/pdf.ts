/*
 * Turns a PDF into text and, if asked, into page pictures for a chat. Each page gives its text
 * layer, or what OCR reads from a rendering when that layer is short and the page may hide more.
 * Pictures are made first, and both steps draw on one time budget and stop at their own size
 * limits. Whatever is left out is reported through `truncated`, not as an error.
 */
import { createCanvas, type Canvas } from '@napi-rs/canvas';
import { getDocument, OPS, type PDFDocumentProxy, type PDFPageProxy } from 'pdfjs-dist/legacy/build/pdf.mjs';
import { base64Length } from '../../contracts/media/base64.ts';
import {
  MAX_PDF_IMAGE_BYTES,
  MAX_PDF_IMAGE_PAGES,
  type MediaExtraction,
  type PdfPageImages,
} from '../../contracts/media/requests.ts';
import { MAX_MEDIA_TEXT } from '../../contracts/media/types.ts';
import { cutWhole } from '../../contracts/values/text.ts';
import type { TextRecognizer } from './ocr.ts';
import { packageFolder } from './package-path.ts';
import { encodeForChat, MAX_SOURCE_PIXELS, OCR_SIDE } from './picture.ts';

/** No page is begun after this, so that a long scan gives its first pages instead of a timeout. */
const WORK_BUDGET_MS = 80_000;
const PAGE_IMAGE_SIDE = 1_500;
/** A scan often carries a little real text, such as a page number or the scanner's stamp. */
const MIN_TEXT_LAYER_LENGTH = 100;
const PICTURE_OPERATIONS = new Set([
  OPS.paintImageXObject,
  OPS.paintImageMaskXObject,
  OPS.paintInlineImageXObject,
]);

export function openPdf(bytes: Buffer): Promise<PDFDocumentProxy> {
  // pdf.js wants a plain Uint8Array and not a Node Buffer, hence the copy.
  return getDocument({
    data: new Uint8Array(bytes),
    cMapUrl: packageFolder('pdfjs-dist', 'cmaps'),
    iccUrl: packageFolder('pdfjs-dist', 'iccs'),
    standardFontDataUrl: packageFolder('pdfjs-dist', 'standard_fonts'),
    wasmUrl: packageFolder('pdfjs-dist', 'wasm'),
    maxImageSize: MAX_SOURCE_PIXELS,
    verbosity: 0,
  }).promise;
}

/**
 * `performance.now()` counts from the start of the process, so loading is included and the budget
 * is never renewed. This fits a process that handles a single document.
 */
const hasTime = () => performance.now() < WORK_BUDGET_MS;

export async function extractPdf(
  document: PDFDocumentProxy,
  recognizer: TextRecognizer,
  withImages: boolean,
): Promise<MediaExtraction> {
  const pdfImages = withImages && (await pageImages(document));
  let text = '';
  let read = 0;
  // `read` counts the pages begun. The text may run past the limit by one page, and that excess is
  // what shows below that something was cut.
  while (read < document.numPages && text.length <= MAX_MEDIA_TEXT && hasTime()) {
    read += 1;
    const page = await document.getPage(read);
    const found = await pageText(page, recognizer);
    // A page without text gets no heading, and a document of one page has none at all.
    if (found !== '') text += document.numPages > 1 ? `[Page ${read}]\n${found}\n\n` : found;
    page.cleanup();
  }
  // With 10 pages and time for 4, `read` stays at 4 and the result is truncated. If the last page
  // passes the limit, only the length tells.
  return {
    text: cutWhole(text.trimEnd(), MAX_MEDIA_TEXT),
    truncated: read < document.numPages || text.trimEnd().length > MAX_MEDIA_TEXT,
    ...(pdfImages && { pdfImages }),
  };
}

async function pageText(page: PDFPageProxy, recognizer: TextRecognizer): Promise<string> {
  const { items } = await page.getTextContent();
  const layer = items
    .map((item) => ('str' in item ? item.str + (item.hasEOL ? '\n' : '') : ''))
    .join('')
    .trim();
  if (layer.length >= MIN_TEXT_LAYER_LENGTH) return layer;
  const { fnArray: operations } = await page.getOperatorList();
  // Without a text layer, letters may also have been drawn as outlines.
  const mayHideText = operations.some((operation) => layer === '' || PICTURE_OPERATIONS.has(operation));
  if (!mayHideText) return layer;
  const seen = await recognizer.read(await (await render(page, OCR_SIDE)).encode('png'));
  // OCR wins only when it found more: a stamp of 12 characters gives way to 900 that were read,
  // but stays if the recognizer returns nothing.
  return seen.length > layer.length ? seen : layer;
}

async function render(page: PDFPageProxy, longSide: number): Promise<Canvas> {
  const { width, height } = page.getViewport({ scale: 1 });
  // Scales the longer side to `longSide`: a page of 750 by 1,000 at 1,500 becomes 1,125 by 1,500.
  // Small pages are enlarged.
  const viewport = page.getViewport({ scale: longSide / Math.max(width, height) });
  const canvas = createCanvas(Math.ceil(viewport.width), Math.ceil(viewport.height));
  await page.render({ canvas: canvas as never, viewport }).promise;
  return canvas;
}

async function pageImages(document: PDFDocumentProxy): Promise<PdfPageImages> {
  const totalPages = document.numPages;
  const pages: PdfPageImages['pages'] = [];
  // Counted in base64 characters, the form in which the pictures are measured below.
  let room = base64Length(MAX_PDF_IMAGE_BYTES);
  for (let page = 1; page <= Math.min(totalPages, MAX_PDF_IMAGE_PAGES) && hasTime(); page++) {
    const picture = await encodeForChat(await render(await document.getPage(page), PAGE_IMAGE_SIDE));
    // Skips just this page, since a later one may be smaller and still fit. The list can therefore
    // have gaps, and each picture carries its page number.
    if (picture.data.length > room) continue;
    room -= picture.data.length;
    pages.push({ page, ...picture });
  }
  return { totalPages, pages, truncated: pages.length < totalPages };
}
