// Just enough XML for metadata documents. They are large and come from outside, so every scan is linear.

const PREFIX = String.raw`(?:[A-Za-z_][\w.-]*:)?`;
const ROOT = new RegExp(
  String.raw`^\s*(?:<\?xml[^>]*\?>\s*)?(?:<!DOCTYPE[^>]*>\s*)?<${PREFIX}Edmx\b([^>]*)>`,
);
const ENTITIES: Readonly<Record<string, string>> = { amp: '&', apos: "'", gt: '>', lt: '<', quot: '"' };

export function decodeXmlText(text: string): string {
  return text.replaceAll(/&(amp|apos|gt|lt|quot);/g, (whole, name: string) => ENTITIES[name] ?? whole);
}

function withoutSections(text: string, start: string, end: string): string {
  let kept = '';
  let position = 0;
  for (;;) {
    const opening = text.indexOf(start, position);
    const closing = opening === -1 ? -1 : text.indexOf(end, opening + start.length);
    if (closing === -1) return kept + text.slice(position);
    kept += text.slice(position, opening);
    position = closing + end.length;
  }
}

export function withoutCommentsAndCdata(text: string): string {
  return withoutSections(withoutSections(text, '<!--', '-->'), '<![CDATA[', ']]>');
}

/** The attribute text of the root element, if that is an `Edmx`. */
export function edmxRoot(text: string): string | undefined {
  return ROOT.exec(text)?.[1];
}

const attributePatterns = new Map<string, RegExp>();

export function attribute(attributes: string, name: string): string | undefined {
  let pattern = attributePatterns.get(name);
  if (!pattern) {
    pattern = new RegExp(String.raw`(?:^|\s)${name}\s*=\s*(?:"([^"]*)"|'([^']*)')`);
    attributePatterns.set(name, pattern);
  }
  const found = pattern.exec(attributes);
  return found ? decodeXmlText(found[1] ?? found[2] ?? '') : undefined;
}

interface Tag {
  /** With its prefix. */
  readonly name: string;
  readonly attributes: string;
  readonly start: number;
  readonly end: number;
}

function* tags(text: string, element: string): Generator<Tag> {
  const opening = new RegExp(String.raw`<(${PREFIX}${element})\b`, 'g');
  for (let found = opening.exec(text); found; found = opening.exec(text)) {
    const close = text.indexOf('>', opening.lastIndex);
    if (close === -1) return;
    const attributes = text.slice(opening.lastIndex, close);
    yield { name: found[1] ?? '', attributes, start: found.index, end: close + 1 };
    opening.lastIndex = close + 1;
  }
}

/** The attribute text of each opening tag of an element. */
export function openingTags(text: string, element: string): string[] {
  return Array.from(tags(text, element), ({ attributes }) => attributes);
}

/** The outermost elements of a name with their content, which is empty where the closing tag is missing. */
export function* blocks(text: string, element: string): Generator<{ attributes: string; body: string }> {
  if (!text.includes(element)) return;
  // Found in one pass, last first: a search from each opening tag would be quadratic where they are missing.
  const closings = new Map<string, number[]>();
  for (const { 1: name = '', index } of text.matchAll(new RegExp(`</(${PREFIX}${element})`, 'g'))) {
    const positions = closings.get(name) ?? [];
    closings.set(name, positions);
    positions.push(index);
  }
  for (const positions of closings.values()) positions.reverse();

  let resume = 0;
  for (const { name, attributes, start, end } of tags(text, element)) {
    if (start < resume) continue;
    const positions = attributes.endsWith('/') ? [] : (closings.get(name) ?? []);
    while ((positions.at(-1) ?? Infinity) < end) positions.pop();
    resume = positions.at(-1) ?? end;
    yield { attributes, body: text.slice(end, resume) };
  }
}
