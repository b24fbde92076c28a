import {
  defaultTreeAdapter,
  type DefaultTreeAdapterMap,
  type DefaultTreeAdapterTypes,
  Parser,
  type TreeAdapter,
} from 'parse5';
import { wordSet } from '../../contracts/values/text.ts';

const MAX_HTML_CHARACTERS = 4_000_000;
const MAX_DEPTH = 200;

// HTML's repair rules take quadratic time and space on made-up markup, and anybody can send a mail.
const CHUNK_CHARACTERS = 16_384;
const MAX_OPEN_ELEMENTS = 2 * MAX_DEPTH;
const MAX_ELEMENTS = 100_000;
const MAX_ATTRIBUTES = 256;
/** Reopening a formatting element copies its attributes, so these can add up to more than the input. */
const MAX_ATTRIBUTE_CHARACTERS = 2 * MAX_HTML_CHARACTERS;

/** Left out with all their content. Of a form, that is its controls: its text belongs to the mail. */
const DROP = wordSet(
  `script style iframe frame frameset object embed applet noscript template svg math head title meta link base
   input button select textarea audio video source track canvas portal dialog`,
);

export type HtmlElement = DefaultTreeAdapterTypes.Element;

interface HtmlVisitor {
  text(text: string): void;
  open(element: HtmlElement): void;
  close(element: HtmlElement): void;
}

class LimitReached extends Error {}

/** Visits what a reader may see of the HTML, in document order. */
export function walkHtml(html: string, visitor: HtmlVisitor): void {
  const visit = ({ childNodes }: DefaultTreeAdapterTypes.ParentNode, depth: number) => {
    if (depth > MAX_DEPTH) return;
    for (const node of childNodes) {
      if (defaultTreeAdapter.isTextNode(node)) visitor.text(node.value);
      // Other namespaces begin only at "svg" and "math".
      else if (defaultTreeAdapter.isElementNode(node) && !DROP.has(node.tagName)) {
        visitor.open(node);
        visit(node, depth + 1);
        visitor.close(node);
      }
    }
  };
  visit(parseBounded(html.slice(0, MAX_HTML_CHARACTERS)), 0);
}

/** At a limit, the document ends with what was read so far. */
function parseBounded(html: string): DefaultTreeAdapterTypes.Document {
  const parser = new Parser({ treeAdapter: boundedAdapter() });
  try {
    for (let at = 0; at < html.length; at += CHUNK_CHARACTERS) {
      parser.tokenizer.write(html.slice(at, at + CHUNK_CHARACTERS), at + CHUNK_CHARACTERS >= html.length);
      // The parser has no hook inside a tag, where it compares each attribute with all before it.
      const tag = Reflect.get(parser.tokenizer, 'currentToken') as { attrs?: readonly unknown[] } | null;
      if ((tag?.attrs?.length ?? 0) > MAX_ATTRIBUTES) break;
    }
  } catch (error) {
    if (!(error instanceof LimitReached)) throw error;
  }
  return parser.document;
}

function boundedAdapter(): TreeAdapter<DefaultTreeAdapterMap> {
  let [open, elements, attributeCharacters] = [0, 0, 0];
  const adapter: TreeAdapter<DefaultTreeAdapterMap> = {
    ...defaultTreeAdapter,
    createElement(name, namespace, attributes) {
      for (const attribute of attributes)
        attributeCharacters += attribute.name.length + attribute.value.length;
      if (++elements > MAX_ELEMENTS || attributeCharacters > MAX_ATTRIBUTE_CHARACTERS)
        throw new LimitReached();
      return defaultTreeAdapter.createElement(name, namespace, attributes);
    },
    onItemPush() {
      if (++open > MAX_OPEN_ELEMENTS) throw new LimitReached();
    },
    onItemPop: () => void (open -= 1),
    // Only "html" and "body" gather attributes, and neither is shown.
    adoptAttributes: () => undefined,
    // What strays in a table goes in front of it, and that table is among the last children.
    insertBefore(parent, node, table) {
      parent.childNodes.splice(parent.childNodes.lastIndexOf(table), 0, node);
      node.parentNode = parent;
    },
    insertTextBefore: (parent, text, table) =>
      adapter.insertBefore(parent, adapter.createTextNode(text), table),
  };
  return adapter;
}
