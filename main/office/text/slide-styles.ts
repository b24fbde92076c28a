/*
 * Works out which text formatting the shapes of a slide inherit from the presentation, the master
 * and the layout. SlideTemplates reads layout and master parts into templates kept by part path,
 * and hands out a function that lists the styles for a given shape, weakest first. A list style is
 * either empty or holds one format for each list level, so callers pick the entry for their level
 * from every style and merge them in order. The shape's own list style is not in that list;
 * callers add it last.
 */
import { type Format, layerOf } from './marks.ts';
import type { OfficePackage } from './package.ts';
import { relationshipOfType, relationships } from './relationships.ts';
import { attribute, child, createNodeBudget, elements, find, parseXml, type XmlElement } from './xml.ts';

const LIST_LEVELS = 9;
/**
 * Folds placeholder types that share a style into one key. Types not named here keep their own
 * name.
 */
const MASTER_TYPES = new Map([
  ['ctrTitle', 'title'],
  ['subTitle', 'body'],
  ['obj', 'body'],
]);

/** One layer for each list level; empty for a list style that is not there. */
type ListStyle = readonly Format[];

/** What the shapes of a slide inherit, the weakest first. */
export type Inheritance = (shape: XmlElement) => readonly (ListStyle | undefined)[];

/** What a layout or a master gives to the placeholders of slides. */
interface Template {
  readonly byIndex: ReadonlyMap<string, ListStyle>;
  /**
   * The keys have been through masterType, so a subTitle shape is found under "body".
   */
  readonly byType: ReadonlyMap<string, ListStyle>;
  readonly textStyles: Readonly<Record<'title' | 'body' | 'other', ListStyle>>;
}

export function placeholderOf(shape: XmlElement): XmlElement | undefined {
  return find(child(shape, 'nvSpPr'), 'ph');
}

export function ownListStyle(shape: XmlElement): ListStyle {
  return listStyle(child(shape, 'txBody', 'lstStyle'));
}

export function drawingLayer(properties: XmlElement | undefined): Format {
  // There are three outcomes: a missing attribute gives undefined, which leaves the matter to
  // weaker layers, while false is an explicit "off". An underline of "none" is such a false.
  const read = (name: string, isOn: (value: string) => boolean) => {
    const value = attribute(properties, name);
    return value === undefined ? undefined : isOn(value);
  };
  return layerOf({
    bold: read('b', isTrue),
    italic: read('i', isTrue),
    underline: read('u', (value) => value !== 'none'),
    strike: read('strike', (value) => value !== 'noStrike'),
  });
}

/** The layouts and masters of one presentation, each read once. */
export class SlideTemplates {
  readonly #file: OfficePackage;
  readonly #deckDefault: ListStyle;
  readonly #templates = new Map<string, Template>();
  /**
   * All layout and master parses draw on this one budget instead of getting a new one each.
   */
  readonly #budget = createNodeBudget();

  constructor(file: OfficePackage, presentation: XmlElement) {
    this.#file = file;
    this.#deckDefault = listStyle(child(presentation, 'defaultTextStyle'));
  }

  inheritanceOf(layoutPart: string | undefined): Inheritance {
    const layout = this.#template(layoutPart);
    // The master is reached through the layout's relationships, so a slide without a layout has no
    // master and is left with the deck default.
    const master = this.#template(
      layoutPart && relationshipOfType(relationships(this.#file, layoutPart), '/slideMaster'),
    );
    return (shape) => {
      const placeholder = placeholderOf(shape);
      if (!placeholder) return [this.#deckDefault, master?.textStyles.other];
      const type = masterType(placeholder);
      // The layout is matched by index first and by type only if that index is unknown. A subTitle
      // with idx "1" thus gets the deck default, the master's body text style, the master's body
      // placeholder, then the layout's shape with idx "1".
      return [
        this.#deckDefault,
        master?.textStyles[type === 'title' || type === 'body' ? type : 'other'],
        master?.byType.get(type),
        layout?.byIndex.get(attribute(placeholder, 'idx') ?? '') ?? layout?.byType.get(type),
      ];
    };
  }

  #template(part: string | undefined): Template | undefined {
    if (!this.#file.has(part)) return undefined;
    // Parsing happens only on the first request for a part, as the right side of ?? is not
    // evaluated when the template is known.
    const template = this.#templates.get(part) ?? readTemplate(parseXml(this.#file.text(part), this.#budget));
    this.#templates.set(part, template);
    return template;
  }
}

function readTemplate(root: XmlElement): Template {
  const [byIndex, byType] = [new Map<string, ListStyle>(), new Map<string, ListStyle>()];
  // Backwards, so that the first shape of a kind stays.
  for (const shape of elements(find(root, 'spTree'), 'sp').toReversed()) {
    const placeholder = placeholderOf(shape);
    if (!placeholder) continue;
    const [index, style] = [attribute(placeholder, 'idx'), ownListStyle(shape)];
    byType.set(masterType(placeholder), style);
    if (index) byIndex.set(index, style);
  }
  const textStyles = find(root, 'txStyles');
  const style = (name: string) => listStyle(child(textStyles, `${name}Style`));
  return {
    byIndex,
    byType,
    textStyles: { title: style('title'), body: style('body'), other: style('other') },
  };
}

/**
 * A placeholder without a type is taken as obj and so ends up as "body".
 */
function masterType(placeholder: XmlElement): string {
  const type = attribute(placeholder, 'type') ?? 'obj';
  return MASTER_TYPES.get(type) ?? type;
}

function listStyle(list: XmlElement | undefined): ListStyle {
  if (elements(list).length === 0) return [];
  const layer = (name: string) => drawingLayer(child(list, name, 'defRPr'));
  const common = layer('defPPr');
  // Levels count from 0 here but from 1 in the XML: index 0 reads lvl1pPr and index 8 reads
  // lvl9pPr. What a level sets itself overrides the common defPPr.
  return Array.from({ length: LIST_LEVELS }, (_, level) => ({ ...common, ...layer(`lvl${level + 1}pPr`) }));
}

function isTrue(value: string): boolean {
  return ['1', 'true', 'on'].includes(value.toLowerCase());
}
