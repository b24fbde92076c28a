/*
 * Resolves Word style ids to names, list numbering and run formats. The constructor indexes the
 * styles part by id, and lookups then climb the basedOn chain from that index. A run's format is
 * put together from the document defaults, its paragraph style, its character style and its own
 * properties, in rising strength. Merged styles are cached by id, which holds only as long as the
 * index does not change after construction.
 */
import { type Format, layerOf, PLAIN } from './marks.ts';
import { attribute, child, elements, type XmlElement } from './xml.ts';

const MAX_STYLE_CHAIN = 32;

interface Style {
  readonly name: string;
  readonly basedOn: string | undefined;
  readonly format: Format;
  readonly numbering: XmlElement | undefined;
}

/** The "val" of a child, which is how Word writes nearly every property. */
export function valueOf(node: XmlElement | undefined, ...names: readonly string[]): string | undefined {
  return attribute(child(node, ...names), 'val');
}

/** The styles of one document. */
export class WordStyles {
  readonly paragraphDefault: string | undefined;
  readonly #defaults: Format;
  readonly #byId = new Map<string, Style>();
  readonly #layers = new Map<string, Format>();

  constructor(part: XmlElement | undefined) {
    const styles = child(part, 'styles');
    this.#defaults = formatLayer(child(styles, 'docDefaults', 'rPrDefault', 'rPr'));
    for (const style of elements(styles, 'style')) {
      const id = attribute(style, 'styleId');
      if (!id) continue;
      this.#byId.set(id, {
        name: valueOf(style, 'name') ?? id,
        basedOn: valueOf(style, 'basedOn'),
        format: formatLayer(child(style, 'rPr')),
        numbering: child(style, 'pPr', 'numPr'),
      });
      const isDefault = ['1', 'true', 'on'].includes(attribute(style, 'default') ?? '');
      // The first default paragraph style stays, even if a later one also claims to be the
      // default.
      if (isDefault && attribute(style, 'type') === 'paragraph') this.paragraphDefault ??= id;
    }
  }

  /**
   * Lower case lets callers compare names without regard to case. An unknown id stands in for its
   * own name, so "Heading1" still gives "heading1".
   */
  nameOf(id: string): string {
    return (this.#byId.get(id)?.name ?? id).toLowerCase();
  }

  /**
   * The nearest style in the chain that has numbering decides, starting with the style itself.
   */
  numberingOf(id: string): XmlElement | undefined {
    return this.#withAncestors(id).find(({ numbering }) => numbering)?.numbering;
  }

  /** In styles, bold, italic and strike are toggles: a bold run style in a bold paragraph style is not bold. */
  runFormat(paragraphStyle: string, properties?: XmlElement): Format {
    const paragraph = this.#layer(paragraphStyle);
    const character = this.#layer(valueOf(properties, 'rStyle'));
    // If neither style sets the flag, the result is undefined and the document defaults show
    // through. Otherwise the two are compared as an exclusive or: true with true gives false, true
    // with unset gives true. Underline is no toggle, so there the character style simply beats the
    // paragraph style.
    const toggled = (flag: keyof Format) =>
      (paragraph[flag] ?? character[flag]) === undefined ? undefined : !paragraph[flag] !== !character[flag];
    const styled = layerOf({
      bold: toggled('bold'),
      italic: toggled('italic'),
      strike: toggled('strike'),
      underline: character.underline ?? paragraph.underline,
    });
    return { ...this.#defaults, ...styled, ...formatLayer(properties) };
  }

  #layer(id: string | undefined): Format {
    if (!id) return PLAIN;
    const known = this.#layers.get(id);
    if (known) return known;
    const formats = this.#withAncestors(id).map(({ format }) => format);
    // Reversed so that the most distant ancestor is applied first and the style itself last,
    // overriding what it is based on.
    const layer: Format = Object.assign({}, ...formats.toReversed());
    this.#layers.set(id, layer);
    return layer;
  }

  /** The style itself comes first. */
  #withAncestors(id: string): readonly Style[] {
    const chain = new Set<Style>();
    let style = this.#byId.get(id);
    // The set ends a cycle and the size limit ends an overlong chain. If A is based on B and B on
    // A, the result is A, B.
    while (style && !chain.has(style) && chain.size < MAX_STYLE_CHAIN) {
      chain.add(style);
      style = this.#byId.get(style.basedOn ?? '');
    }
    return [...chain];
  }
}

function formatLayer(properties: XmlElement | undefined): Format {
  if (!properties) return PLAIN;
  // An element without a value means "on", and an absent element gives undefined, which is not the
  // same as "off".
  const toggle = (name: string) =>
    child(properties, name) &&
    !['0', 'false', 'off'].includes(valueOf(properties, name)?.toLowerCase() ?? '');
  // Single and double strike share one flag: either being on sets it, and it stays undefined only
  // if both are absent.
  return layerOf({
    bold: toggle('b'),
    italic: toggle('i'),
    strike: toggle('strike') || (toggle('dstrike') ?? toggle('strike')),
    underline: child(properties, 'u') && valueOf(properties, 'u') !== 'none',
  });
}
