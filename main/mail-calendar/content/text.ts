import { cutWhole } from '../../contracts/values/text.ts';
import { walkHtml } from './html-tree.ts';

const BLOCK = new Set('p div br li tr h1 h2 h3 h4 h5 h6 blockquote pre hr table ul ol'.split(' '));

export function escapeText(text: string): string {
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;');
}

export function escapeAttribute(text: string): string {
  return escapeText(text).replaceAll('"', '&quot;');
}

export function textToHtml(text: string): string {
  return text.split(/\r?\n/).map(escapeText).join('<br>');
}

export function htmlToText(html: string): string {
  const pieces: string[] = [];
  walkHtml(html, {
    text: (text) => pieces.push(text.replace(/\s+/g, ' ')),
    open: ({ tagName }) => BLOCK.has(tagName) && pieces.push('\n'),
    close: ({ tagName }) => BLOCK.has(tagName) && tagName !== 'br' && pieces.push('\n'),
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

/** Keeps tabs and line breaks. Whatever is no text gives the empty one. */
export function cleanText(value: unknown, maxLength: number): string {
  if (typeof value !== 'string') return '';
  // oxlint-disable-next-line no-control-regex
  return cutWhole(value.replace(/[\0-\x08\x0b\x0c\x0e-\x1f\x7f]/g, '').replace(/\r\n?/g, '\n'), maxLength);
}

/** One trimmed line. Whatever is no text gives the empty one. */
export function cleanLine(value: unknown, maxLength: number): string {
  if (typeof value !== 'string') return '';
  // oxlint-disable-next-line no-control-regex
  return cutWhole(value.replace(/[\0-\x1f\x7f]+/g, ' ').trim(), maxLength);
}
