// What is pasted into a mail, with the formats that the editor itself can write. Nothing of it is loaded.
import { wordSet } from '../../../../main/contracts/values/text.ts';
import { webAddress } from '../../../parts/markdown/links.tsx';
import { parseForeign } from '../html.ts';

const LEFT_OUT = new Set(['SCRIPT', 'STYLE', 'TITLE', 'META', 'LINK', 'NOSCRIPT', 'TEMPLATE']);
const BLOCKS = wordSet(
  'P DIV H1 H2 H3 H4 H5 H6 BLOCKQUOTE PRE TR CAPTION DT DD SECTION ARTICLE HEADER FOOTER',
);
const LISTS = new Set(['UL', 'OL', 'LI']);
const FORMATS = 'a, b, i, li';
const CELLS_IN_A_ROW = ':is(td, th) + :is(td, th)';
/** Mail programs collapse tabs, and blanks alone would hide an empty cell. */
const CELL_GAP = ' | ';

/** Null when there is nothing to keep but plain text. */
export function pastedHtml(html: string): string | null {
  const content = document.createElement('div');
  const source = parseForeign(html);
  copyPasted(source, content);
  const isFormatted = content.querySelector(FORMATS) ?? source.querySelector(CELLS_IN_A_ROW);
  return isFormatted && content.textContent.trim() !== '' ? content.innerHTML : null;
}

function copyPasted(source: Node, target: HTMLElement): void {
  for (const child of source.childNodes) {
    // Between two blocks, a line break only lays out the source.
    if (child instanceof Text) {
      if (child.data.trim() !== '' || !child.data.includes('\n'))
        target.append(child.data.replace(/\s+/g, ' '));
    } else if (child instanceof HTMLElement && !LEFT_OUT.has(child.tagName)) {
      if (child instanceof HTMLTableCellElement && child.cellIndex > 0) target.append(CELL_GAP);
      if (child.tagName === 'BR') target.append(document.createElement('br'));
      else copyPasted(child, openFormats(child, target));
    }
  }
}

/** Returns the innermost of the elements that stand for this one, or the target itself. */
function openFormats(source: HTMLElement, target: HTMLElement): HTMLElement {
  const { tagName } = source;
  const style = source.getAttribute('data-style') ?? '';
  const weight = /font-weight\s*:\s*(\w+)/i.exec(style)?.[1];
  const isBold = weight ? /^(?:bold|bolder|[6-9]00)$/i.test(weight) : tagName === 'B' || tagName === 'STRONG';
  const isItalic = /font-style\s*:\s*italic/i.test(style) || tagName === 'I' || tagName === 'EM';
  const href = source instanceof HTMLAnchorElement ? (source.getAttribute('href') ?? '') : '';
  const address = webAddress(href) ?? (/^mailto:/i.test(href) ? href : null);
  const names = [
    LISTS.has(tagName) && tagName.toLowerCase(),
    BLOCKS.has(tagName) && !fillsCell(source) && 'div',
    address && 'a',
    isBold && 'b',
    isItalic && 'i',
  ];
  let inner = target;
  for (const name of names) {
    if (!name) continue;
    const element = document.createElement(name);
    if (name === 'a') element.setAttribute('href', address ?? '');
    inner.append(element);
    inner = element;
  }
  return inner;
}

/** A word processor writes a paragraph into each cell; as a line of its own, it would break up the row. */
function fillsCell(source: HTMLElement): boolean {
  const cell = source.closest('td, th');
  return cell !== null && cell.textContent.trim() === source.textContent.trim();
}
