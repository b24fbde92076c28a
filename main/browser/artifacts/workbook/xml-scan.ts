// Picks elements out of a workbook's parts. Each scan only moves forward and stops when its caller does, so the first
// rows of a long sheet cost no more than those of a short one.

const NAMED_ENTITIES: Readonly<Record<string, string>> = { amp: '&', apos: "'", gt: '>', lt: '<', quot: '"' };

export interface ScannedElement {
  readonly attributes: string;
  /** Null when it is self-closing or has no end tag. */
  readonly body: string | null;
  readonly start: number;
  readonly end: number;
}

/** The elements of one name, which is matched as written and never nested. */
export function* elements(xml: string, name: string): Generator<ScannedElement, undefined> {
  const [opening, closing] = [`<${name}`, `</${name}>`];
  let hasEndTags = true;
  let end = 0;
  for (let start = xml.indexOf(opening); start !== -1; start = xml.indexOf(opening, end)) {
    const afterName = start + opening.length;
    end = afterName;
    if (!/[\s/>]/.test(xml.charAt(afterName))) continue;
    const tagEnd = endOfTag(xml, afterName);
    if (tagEnd === -1) return;
    end = tagEnd + 1;
    let body: string | null = null;
    if (hasEndTags && xml[tagEnd - 1] !== '/') {
      const close = xml.indexOf(closing, end);
      if (close === -1) hasEndTags = false;
      else [body, end] = [xml.slice(end, close), close + closing.length];
    }
    yield { attributes: xml.slice(afterName, tagEnd), body, start, end };
  }
}

/** A ">" may stand in a quoted value, as in the number format "[>100]". */
function endOfTag(xml: string, from: number): number {
  for (let at = from; at < xml.length; at += 1) {
    const character = xml.charAt(at);
    if (character === '>') return at;
    if (character === '"' || character === "'") at = xml.indexOf(character, at + 1);
    if (at === -1) break;
  }
  return -1;
}

/** The elements of one name in the first container of another. */
export function children(xml: string, container: string, name: string) {
  return elements(elements(xml, container).next().value?.body ?? '', name);
}

const attributePatterns = new Map<string, RegExp>();

/** As written, with its entities. */
export function attributeValue({ attributes }: ScannedElement, name: string): string | undefined {
  let pattern = attributePatterns.get(name);
  if (!pattern) attributePatterns.set(name, (pattern = new RegExp(`\\s${name}\\s*=\\s*("[^"]*"|'[^']*')`)));
  return pattern.exec(attributes)?.[1]?.slice(1, -1);
}

export function attributeNumber(element: ScannedElement, name: string): number {
  return Number(attributeValue(element, name) ?? 0);
}

export function firstElementText(xml: string, name: string): string {
  return textOf(elements(xml, name).find(({ body }) => body !== null)?.body ?? '');
}

/** The runs of a string, without the readings that Japanese text carries beside them. */
export function richText(xml: string): string {
  let [spoken, from] = ['', 0];
  for (const { start, end } of elements(xml, 'rPh')) [spoken, from] = [spoken + xml.slice(from, start), end];
  return Array.from(elements(spoken + xml.slice(from), 't'), ({ body }) => textOf(body ?? '')).join('');
}

function textOf(xml: string): string {
  return decodeXmlEntities(xml.replace(/<[^>]*>?/g, (tag) => (tag.endsWith('>') ? '' : tag)));
}

export function decodeXmlEntities(text: string): string {
  return text.replace(/&(#\d+|#x[\da-f]+|amp|apos|gt|lt|quot);/gi, (written, name: string) => {
    if (!name.startsWith('#')) return NAMED_ENTITIES[name.toLowerCase()] ?? written;
    const code = Number(`0${name.slice(1)}`);
    return code > 0x10ffff || (code >= 0xd800 && code <= 0xdfff) ? written : String.fromCodePoint(code);
  });
}

export function boundedText(text: string, limit: number): string {
  return text.replaceAll('\0', '').slice(0, limit);
}
