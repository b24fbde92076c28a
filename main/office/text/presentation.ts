/*
 * Turns the slides of a presentation package into lines of Markdown on a shared TextOutput. The
 * slide list is resolved to parts first, then every part that exists yields a heading, its shapes
 * in tree order and its speaker notes. Shape text takes one path: the styles a shape inherits are
 * merged for the paragraph's list level, and the runs are laid over that as formatted spans. One
 * SlideTemplates serves all slides, so layouts and masters they have in common are not parsed
 * again.
 */
import { invalidPackage } from './error.ts';
import { type Format, markdown, PLAIN, type Span } from './marks.ts';
import { counted, listLevel, table, type TextOutput, widestRow } from './output.ts';
import type { OfficePackage } from './package.ts';
import { optionalXml, relationshipOfType, relationships } from './relationships.ts';
import {
  drawingLayer,
  type Inheritance,
  ownListStyle,
  placeholderOf,
  SlideTemplates,
} from './slide-styles.ts';
import {
  alternative,
  attribute,
  child,
  elements,
  find,
  ownText,
  parseXml,
  relationshipId,
  type XmlElement,
} from './xml.ts';

/**
 * The text walk stays out of these elements, since they describe formatting and hold nothing to
 * print.
 */
const PROPERTIES = new Set(['pPr', 'rPr', 'endParaRPr']);
/**
 * Used for speaker notes, where only the shape's own list style counts.
 */
const NO_INHERITANCE: Inheritance = () => [];

interface Paragraph {
  readonly text: string;
  /**
   * Serves both as the index into the inherited list styles and as the depth of indentation.
   */
  readonly level: number;
  readonly properties: XmlElement | undefined;
}

/** Writes one section for each slide. Returns what the file is. */
export function extractPresentation(file: OfficePackage, mainPart: string, output: TextOutput): string {
  const root = child(parseXml(file.text(mainPart)), 'presentation');
  if (!root) throw invalidPackage();
  const related = relationships(file, mainPart);
  // The order comes from the slide list, not from the relationship map. A reference that does not
  // resolve to a slide relationship is dropped here, before numbering, so it is not counted
  // either.
  const slides = elements(child(root, 'sldIdLst')).flatMap((reference) => {
    const relationship = related.get(relationshipId(reference));
    return relationship?.type.endsWith('/slide') ? [relationship.target] : [];
  });
  const templates = new SlideTemplates(file, root);
  for (const [index, part] of slides.entries()) {
    if (output.truncated) break;
    // A slide whose part is absent is passed over but keeps its number: if the first of two is
    // absent, the other is still "Slide 2" and the returned text still counts two.
    if (file.has(part)) writeSlide(file, part, index + 1, templates, output);
  }
  return `PowerPoint presentation with ${counted(slides.length, 'slide')}`;
}

function writeSlide(
  file: OfficePackage,
  part: string,
  number: number,
  templates: SlideTemplates,
  output: TextOutput,
) {
  const slide = child(parseXml(file.text(part)), 'sld');
  const related = relationships(file, part);
  const inheritance = templates.inheritanceOf(relationshipOfType(related, '/slideLayout'));
  const tree = find(slide, 'spTree');
  // Several title paragraphs become one heading, joined by spaces. They are read before the other
  // shapes because the heading has to come first, wherever the title stands in the tree.
  const titles = elements(tree, 'sp')
    .filter(isTitle)
    .flatMap((shape) => paragraphs(shape, inheritance));
  const title = titles.map(({ text }) => text).join(' ');
  output.blank();
  output.push(
    `## Slide ${number}${title && `: ${title}`}${attribute(slide, 'show') === '0' ? ' (hidden)' : ''}`,
  );
  slideShapes(elements(tree), inheritance, output);

  // Only body placeholders hold the notes themselves; other shapes on the notes page, such as a
  // slide number, are left out.
  const notes = elements(find(optionalXml(file, relationshipOfType(related, '/notesSlide')), 'spTree'), 'sp')
    .filter((shape) => placeholderType(shape) === 'body')
    .flatMap((shape) => paragraphs(shape, NO_INHERITANCE));
  if (notes.length === 0) return;
  output.blank();
  output.push('Speaker notes:');
  for (const { text } of notes) output.push(text);
}

/**
 * Titles are skipped because the heading is where their text belongs. Groups and alternative
 * content recurse with the same inheritance, and a graphic frame without a table writes nothing.
 */
function slideShapes(shapes: readonly XmlElement[], inheritance: Inheritance, output: TextOutput): void {
  for (const shape of shapes) {
    if (shape.name === 'sp' && !isTitle(shape)) writeShape(shape, inheritance, output);
    else if (shape.name === 'graphicFrame') writeTable(find(shape, 'tbl'), output);
    else if (shape.name === 'grpSp') slideShapes(elements(shape), inheritance, output);
    else if (shape.name === 'AlternateContent') slideShapes(alternative(shape), inheritance, output);
  }
}

function writeShape(shape: XmlElement, inheritance: Inheritance, output: TextOutput): void {
  // Body and object placeholders are lists unless told otherwise, while other shapes need a bullet
  // or numbering of their own. An explicit buNone beats both. A body paragraph "Cost" at level 1
  // gives "  - Cost", and with buNone just "  Cost".
  const isList = ['body', 'obj'].includes(placeholderType(shape) ?? '');
  for (const { text, level, properties } of paragraphs(shape, inheritance)) {
    const has = (name: string) => child(properties, name) !== undefined;
    const hasBullet = !has('buNone') && (isList || has('buChar') || has('buAutoNum'));
    output.push(`${'  '.repeat(level)}${hasBullet ? '- ' : ''}${text}`);
  }
}

function writeTable(node: XmlElement | undefined, output: TextOutput): void {
  const cellText = (cell: XmlElement) =>
    elements(child(cell, 'txBody'), 'p')
      .map((paragraph) => drawingText(paragraph, PLAIN, PLAIN))
      .join('\n');
  const rows = elements(node, 'tr').map((row) => elements(row, 'tc').map(cellText));
  const width = widestRow(rows);
  // The width is 0 when there is no table or it has no cells, and then nothing is written.
  if (width > 0) table(rows, width, output);
}

/**
 * Undefined means that the shape is no placeholder at all; a placeholder without a type counts as
 * body.
 */
function placeholderType(shape: XmlElement): string | undefined {
  const placeholder = placeholderOf(shape);
  return placeholder && (attribute(placeholder, 'type') ?? 'body');
}

function isTitle(shape: XmlElement): boolean {
  return ['title', 'ctrTitle'].includes(placeholderType(shape) ?? '');
}

/** Those that hold text. What a title inherits is not marked. */
function paragraphs(shape: XmlElement, inheritance: Inheritance): Paragraph[] {
  // The order matters: Object.assign lets later entries win, so the shape's own list style must
  // stay last. Styles that are absent or empty give undefined for the level, which Object.assign
  // ignores.
  const styles = [...inheritance(shape), ownListStyle(shape)];
  const isHeading = isTitle(shape);
  return elements(child(shape, 'txBody'), 'p').flatMap((paragraph) => {
    const properties = child(paragraph, 'pPr');
    const level = listLevel(attribute(properties, 'lvl'));
    const inherited: Format = Object.assign({}, ...styles.map((style) => style?.[level]));
    const text = drawingText(paragraph, inherited, isHeading ? inherited : PLAIN);
    return text ? [{ text, level, properties }] : [];
  });
}

function drawingText(paragraph: XmlElement, inherited: Format, baseline: Format): string {
  const spans: Span[] = [];
  const collect = (nodes: readonly XmlElement[], format: Format) => {
    for (const node of nodes) {
      if (node.name === 't') spans.push({ text: ownText(node), format });
      else if (node.name === 'br') spans.push({ text: '\n', format });
      else if (node.name === 'r' || node.name === 'fld')
        collect(elements(node), { ...inherited, ...drawingLayer(child(node, 'rPr')) });
      else if (node.name === 'AlternateContent') collect(alternative(node), format);
      else if (!PROPERTIES.has(node.name)) collect(elements(node), format);
    }
  };
  collect(elements(paragraph), inherited);
  return markdown(spans, baseline).trim();
}
