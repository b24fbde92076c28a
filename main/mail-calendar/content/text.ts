import { cutWhole, shownFileName, wordSet } from '../../contracts/values/text.ts';
import { type HtmlElement, walkHtml } from './html-tree.ts';

const BLOCK = wordSet('p div br li tr h1 h2 h3 h4 h5 h6 blockquote pre hr table ul ol');

export function escapeText(text: string): string {
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;');
}

export function escapeAttribute(text: string): string {
  return escapeText(text).replaceAll('"', '&quot;');
}

export function textToHtml(text: string): string {
  return text.split(/\r?\n/).map(escapeText).join('<br>');
}

interface TextOptions {
  /** Writes each link's address behind its text, for a text that is to replace the HTML. */
  readonly withAddresses?: boolean;
}

export function htmlToText(html: string, { withAddresses = false }: TextOptions = {}): string {
  const pieces: string[] = [];
  let linkStart = 0;
  walkHtml(html, {
    text: (text) => pieces.push(text.replace(/\s+/g, ' ')),
    open({ tagName }) {
      if (BLOCK.has(tagName)) pieces.push('\n');
      if (tagName === 'a') linkStart = pieces.length;
    },
    close(element) {
      const { tagName } = element;
      if (withAddresses && tagName === 'a') pieces.push(addressOf(element, pieces.slice(linkStart).join('')));
      if (BLOCK.has(tagName) && tagName !== 'br') pieces.push('\n');
    },
  });
  const lines = pieces
    .join('')
    .split('\n')
    .map((line) => line.trim());
  return lines
    .join('\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim();
}

/** Nothing for a link whose text is its address already. */
function addressOf({ attrs }: HtmlElement, text: string): string {
  const href = attrs.find(({ name }) => name === 'href')?.value.trim() ?? '';
  const address = /^mailto:(.+)/i.exec(href)?.[1] ?? (/^https?:/i.test(href) ? href : '');
  const bare = (url: string) => url.trim().replace(/^https?:\/\/|\/$/gi, '');
  return address === '' || bare(text) === bare(address) ? '' : ` (${address})`;
}

/** Keeps tabs and line breaks. Whatever is no text gives the empty one. */
export function cleanText(value: unknown, maxLength: number): string {
  if (typeof value !== 'string') return '';
  // oxlint-disable-next-line no-control-regex
  return cutWhole(value.replace(/[\0-\x08\x0b\x0c\x0e-\x1f\x7f]/g, '').replace(/\r\n?/g, '\n'), maxLength);
}

/** An attachment's name, which must not read as another type than it has. */
export function fileLine(value: unknown, maxLength: number): string {
  return typeof value === 'string' && value.trim() !== '' ? cleanLine(shownFileName(value), maxLength) : '';
}

/** One trimmed line. Whatever is no text gives the empty one. */
export function cleanLine(value: unknown, maxLength: number): string {
  if (typeof value !== 'string') return '';
  // oxlint-disable-next-line no-control-regex
  return cutWhole(value.replace(/[\0-\x1f\x7f]+/g, ' ').trim(), maxLength);
}
