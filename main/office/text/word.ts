/*
 * Writes the body of a Word document and then its comments as Markdown lines. Block elements are
 * walked recursively through their wrappers until paragraphs and tables are reached, and every
 * paragraph, whether in the body, a cell, a text box or a comment, is turned into text by
 * paragraphText. That function and innerLines call each other, because a paragraph can hold a text
 * box that holds paragraphs. The styles are loaded once and handed down to all of them.
 */
import { invalidPackage } from './error.ts';
import { type Format, markdown, PLAIN, type Span } from './marks.ts';
import { listLevel, table, type TextOutput, widestRow } from './output.ts';
import type { OfficePackage } from './package.ts';
import { optionalXml, relationshipOfType, relationships } from './relationships.ts';
import { valueOf, WordStyles } from './word-styles.ts';
import { alternative, attribute, child, elements, find, ownText, parseXml, type XmlElement } from './xml.ts';

const MAX_HEADING_LEVEL = 6;
/**
 * Elements that stand for a character instead of holding text. Tab stops inside pPr are named
 * "tab" as well, so the walk must keep skipping pPr or they would turn into tabs.
 */
const CHARACTERS = new Map([
  ['tab', '\t'],
  ['br', '\n'],
  ['cr', '\n'],
  ['noBreakHyphen', '-'],
]);
/** Properties, deleted revisions, field instructions and text that was moved away. */
const UNSHOWN = new Set(['pPr', 'rPr', 'del', 'delText', 'instrText', 'moveFrom']);
/**
 * Inserted and moved-in blocks are shown like normal ones. Deleted and moved-away blocks are not
 * listed, so wordBlocks passes over them.
 */
const BLOCK_WRAPPERS = new Set(['customXml', 'ins', 'smartTag', 'moveTo']);

/** Writes the body and the review comments. Returns what the file is. */
export function extractDocument(file: OfficePackage, mainPart: string, output: TextOutput): string {
  const related = relationships(file, mainPart);
  // Without a styles part this still works: lookups find nothing and ids serve as names.
  const styles = new WordStyles(optionalXml(file, relationshipOfType(related, '/styles')));
  const body = find(parseXml(file.text(mainPart)), 'body');
  if (!body) throw invalidPackage();
  wordBlocks(elements(body), styles, output);

  const comments = elements(child(optionalXml(file, relationshipOfType(related, '/comments')), 'comments'));
  if (comments.length > 0) {
    output.blank();
    output.push('## Comments');
  }
  for (const comment of comments) {
    // The paragraphs of a comment are joined by spaces into a single list item, and a comment with
    // no text gets none.
    const texts = elements(comment, 'p').map((paragraph) => paragraphText(paragraph, styles).text.trim());
    const text = texts.filter(Boolean).join(' ');
    if (text) output.push(`- ${attribute(comment, 'author') ?? 'Comment'}: ${text}`);
  }
  return 'Word document';
}

function wordBlocks(blocks: readonly XmlElement[], styles: WordStyles, output: TextOutput): void {
  for (const block of blocks) {
    // Checked before every block at every depth, so that a long document stops being converted
    // once the output is full.
    if (output.truncated) return;
    if (block.name === 'p') writeParagraph(block, styles, output);
    else if (block.name === 'tbl') writeTable(tableRows(block, styles), output);
    else if (block.name === 'sdt') wordBlocks(elements(child(block, 'sdtContent')), styles, output);
    else if (block.name === 'AlternateContent') wordBlocks(alternative(block), styles, output);
    else if (BLOCK_WRAPPERS.has(block.name)) wordBlocks(elements(block), styles, output);
  }
}

function writeParagraph(paragraph: XmlElement, styles: WordStyles, output: TextOutput): void {
  const { text: whole, headingLevel, style } = paragraphText(paragraph, styles);
  // Numbering on the paragraph itself beats that of its style.
  const numbering = child(paragraph, 'pPr', 'numPr') ?? styles.numberingOf(style);
  // The number 0 takes a paragraph out of its style's list.
  const isListed = numbering !== undefined && valueOf(numbering, 'numId') !== '0';
  // A page break often opens a heading, and would part the text from its mark.
  const text = headingLevel > 0 || isListed ? whole.trim() : whole.trimEnd();
  // The heading test comes before the list test, so a numbered heading is written as a heading
  // without a bullet. Markdown has six levels, so "heading 8" gets six marks.
  if (text === '') output.blank();
  else if (headingLevel > 0) output.push(`${'#'.repeat(Math.min(headingLevel, MAX_HEADING_LEVEL))} ${text}`);
  else if (isListed) output.push(`${'  '.repeat(listLevel(valueOf(numbering, 'ilvl')))}- ${text}`);
  else output.push(text);
}

function writeTable(rows: readonly string[][], output: TextOutput): void {
  const width = widestRow(rows);
  if (width === 0) return;
  output.blank();
  table(rows, width, output);
}

function tableRows(node: XmlElement, styles: WordStyles): string[][] {
  const cellText = (cell: XmlElement) => innerLines(cell, styles).join('\n').trim();
  return wrapped(node, 'tr').map((row) => wrapped(row, 'tc').map(cellText));
}

/** Forms wrap whole rows and cells in content controls. */
function wrapped(node: XmlElement | undefined, name: string): XmlElement[] {
  // Recursion handles content controls within content controls. Children of other names, such as
  // row or cell properties, are dropped.
  return elements(node).flatMap((item) => {
    if (item.name === 'sdt') return wrapped(child(item, 'sdtContent'), name);
    return item.name === name ? [item] : [];
  });
}

/** The lines of a table cell or a text box, where Markdown has no room for a table. */
function innerLines(holder: XmlElement, styles: WordStyles): string[] {
  return elements(holder).flatMap((item) => {
    if (item.name === 'p') return paragraphText(item, styles).text;
    // A nested table becomes one line for each row: cells "a" and "b" give "a / b".
    if (item.name === 'tbl') return tableRows(item, styles).map((row) => row.join(' / '));
    return item.name === 'sdt' ? innerLines(child(item, 'sdtContent') ?? item, styles) : [];
  });
}

/** The level is 0 for a paragraph that is no heading. */
function paragraphText(paragraph: XmlElement, styles: WordStyles) {
  // Falls back from the paragraph's own style to the document's default and then to the empty id,
  // which has an empty name and so is no heading.
  const style = valueOf(paragraph, 'pPr', 'pStyle') ?? styles.paragraphDefault ?? '';
  const name = styles.nameOf(style);
  // "Title" counts as level 1, "Heading 3" and "heading3" give 3, and "heading 10" does not match
  // and gives 0.
  const headingLevel = name === 'title' ? 1 : Number(/^heading ?([1-9])$/.exec(name)?.[1] ?? 0);

  const spans: Span[] = [];
  const collect = (nodes: readonly XmlElement[], format: Format) => {
    for (const node of nodes) {
      // Compared with undefined below, not tested for truth, so an empty text element still ends
      // here instead of being walked into.
      const text = node.name === 't' ? ownText(node) : CHARACTERS.get(node.name);
      if (text !== undefined) spans.push({ text, format });
      else if (node.name === 'r') collect(elements(node), styles.runFormat(style, child(node, 'rPr')));
      else if (node.name === 'txbxContent')
        spans.push({ text: `\n${innerLines(node, styles).join('\n')}\n`, format: null });
      else if (node.name === 'AlternateContent') collect(alternative(node), format);
      else if (!UNSHOWN.has(node.name)) collect(elements(node), format);
    }
  };
  collect(elements(paragraph), PLAIN);
  // A heading is compared with its own style's format, so that a bold heading style does not put
  // bold marks around the whole heading.
  const text = markdown(spans, headingLevel > 0 ? styles.runFormat(style) : PLAIN);
  return { text, headingLevel, style };
}
