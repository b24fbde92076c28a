import { Parser } from 'htmlparser2';
import { tooLarge } from './error.ts';

const PARSE_CHUNK_CHARACTERS = 65_536;
// Millions of the smallest elements pack into a few kilobytes, and would exhaust the heap or the stack.
const MAX_NODES = 2_000_000;
const MAX_DEPTH = 256;
const MAX_ATTRIBUTES = 1_024;

type Attributes = Readonly<Record<string, string>>;

export interface XmlElement {
  /** Without its prefix. */
  readonly name: string;
  /** By their names as written. */
  readonly attributes: Attributes;
  readonly children: (XmlElement | string)[];
}

type Maybe = XmlElement | undefined;

interface XmlHandlers {
  open(name: string, attributes: Attributes): void;
  text(text: string): void;
  close(name: string): void;
}

/** Trees that are kept together share one. */
export const createNodeBudget = () => ({ left: MAX_NODES });

/** Malformed markup is no failure: every opened element is closed once. Feeds no more once `isDone`. */
export function streamXml(xml: string, handlers: XmlHandlers, isDone = () => false): void {
  let depth = 0;
  let attributeCount = 0;
  const parser = new Parser(
    {
      onattribute() {
        if (++attributeCount > MAX_ATTRIBUTES) throw tooLarge();
      },
      onopentag(name, attributes) {
        if (++depth > MAX_DEPTH) throw tooLarge();
        attributeCount = 0;
        handlers.open(localName(name), attributes);
      },
      ontext: (text) => handlers.text(text),
      onclosetag(name) {
        depth -= 1;
        handlers.close(localName(name));
      },
    },
    { xmlMode: true, decodeEntities: true },
  );
  for (let at = 0; at < xml.length && !isDone(); at += PARSE_CHUNK_CHARACTERS) {
    parser.write(xml.slice(at, at + PARSE_CHUNK_CHARACTERS));
  }
  parser.end();
}

/** Returns a nameless root around the document element. */
export function parseXml(xml: string, budget = createNodeBudget()): XmlElement {
  const root: XmlElement = { name: '', attributes: {}, children: [] };
  const open: XmlElement[] = [];
  const add = (node: XmlElement | string) => {
    if (--budget.left < 0) throw tooLarge();
    (open.at(-1) ?? root).children.push(node);
  };
  streamXml(xml, {
    open(name, attributes) {
      const element = { name, attributes, children: [] };
      add(element);
      open.push(element);
    },
    text: add,
    close: () => void open.pop(),
  });
  return root;
}

function localName(name: string): string {
  return name.slice(name.indexOf(':') + 1);
}

/** The child elements, or those of one name. */
export function elements(node: Maybe, name?: string): XmlElement[] {
  return (node?.children ?? []).filter(
    (item): item is XmlElement => typeof item !== 'string' && (name === undefined || item.name === name),
  );
}

/** Follows the first child of each name in turn. */
export function child(node: Maybe, ...names: readonly string[]): Maybe {
  let found = node;
  for (const name of names) {
    found = found?.children.find(
      (item): item is XmlElement => typeof item !== 'string' && item.name === name,
    );
  }
  return found;
}

/** The first descendant of that name, in document order. */
export function find(node: Maybe, name: string): Maybe {
  for (const item of elements(node)) {
    const found = item.name === name ? item : find(item, name);
    if (found) return found;
  }
  return undefined;
}

/** Also finds the name behind a prefix. */
export function attribute(
  node: Pick<XmlElement, 'attributes'> | undefined,
  name: string,
): string | undefined {
  const attributes = node?.attributes ?? {};
  return attributes[name] ?? Object.entries(attributes).find(([written]) => localName(written) === name)?.[1];
}

export function relationshipId({ attributes }: XmlElement): string {
  return Object.entries(attributes).find(([written]) => /^[^:]+:id$/.test(written))?.[1] ?? '';
}

/** What an "AlternateContent" element offers first. Its fallback says the same again. */
export function alternative(node: XmlElement): XmlElement[] {
  return elements(child(node, 'Choice'));
}

export function ownText({ children }: XmlElement): string {
  return children.filter((item) => typeof item === 'string').join('');
}
