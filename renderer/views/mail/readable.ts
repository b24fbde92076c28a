// A mail loses some of its backgrounds here, such as pictures and those of its style sheet. What was written on them in
// their own colour would be invisible.

/** Lower than any that a designer chooses for a text that is to be read. */
const MIN_CONTRAST = 1.5;
/** For colours that are not the sender's own choice, such as those of links. */
const MIN_OWN_CONTRAST = 4.5;
/** Texts this small are hidden on purpose, as for the preview in a list of mails. */
const MIN_FONT_PX = 4;
const MAX_TEXTS = 5_000;

type Color = readonly [red: number, green: number, blue: number];

const WHITE: Color = [255, 255, 255];

/** Gives the texts that cannot be told from what is behind them a colour that can. */
export function keepReadable(content: ParentNode & Node): void {
  const grounds = new Map<Element, Color>();
  colorLinksAndBullets(content, grounds);
  const walker = document.createTreeWalker(content, NodeFilter.SHOW_TEXT);
  const unreadable: (readonly [text: Text, color: string])[] = [];
  for (let count = 0; count < MAX_TEXTS && walker.nextNode(); count += 1) {
    const text = walker.currentNode as Text;
    const parent = text.parentElement;
    if (parent === null || text.data.trim() === '') continue;
    const color = readableColor(parent, MIN_CONTRAST, grounds);
    if (color !== null) unreadable.push([text, color]);
  }
  for (const [text, color] of unreadable) {
    const readable = document.createElement('span');
    readable.style.color = color;
    text.replaceWith(readable);
    readable.append(text);
  }
}

/** A link's underline and an entry's bullet have the colour of the element, not that of the text in it. */
function colorLinksAndBullets(content: ParentNode, grounds: Map<Element, Color>): void {
  const unreadable: (readonly [element: HTMLElement, color: string])[] = [];
  for (const element of [...content.querySelectorAll<HTMLElement>('a[href], li')].slice(0, MAX_TEXTS)) {
    const isOwnColor = element instanceof HTMLAnchorElement && element.style.color === '';
    const color = readableColor(element, isOwnColor ? MIN_OWN_CONTRAST : MIN_CONTRAST, grounds);
    if (color !== null) unreadable.push([element, color]);
  }
  for (const [element, color] of unreadable) element.style.color = color;
}

/** Null when what is written in the element can be read, or is hidden on purpose. */
function readableColor(element: Element, minContrast: number, grounds: Map<Element, Color>): string | null {
  const { color, fontSize } = getComputedStyle(element);
  const written = colorOf(color);
  if (written === null || parseFloat(fontSize) < MIN_FONT_PX) return null;
  const ground = groundOf(element, grounds);
  if (contrast(written, ground) >= minContrast) return null;
  return luminance(ground) > 0.2 ? 'rgb(0, 0, 0)' : 'rgb(255, 255, 255)';
}

function groundOf(element: Element, known: Map<Element, Color>): Color {
  const root = element.getRootNode();
  const around = element.parentElement ?? (root instanceof ShadowRoot ? root.host : null);
  const ground =
    known.get(element) ??
    colorOf(getComputedStyle(element).backgroundColor) ??
    (around === null ? WHITE : groundOf(around, known));
  known.set(element, ground);
  return ground;
}

/** Null for one that lets what is behind it shine through. */
function colorOf(computed: string): Color | null {
  const [red, green, blue, alpha = 1] = computed.startsWith('rgb')
    ? (computed.match(/[\d.]+/g) ?? []).map(Number)
    : [];
  return red === undefined || green === undefined || blue === undefined || alpha < 0.5
    ? null
    : [red, green, blue];
}

function contrast(one: Color, other: Color): number {
  const [light, dark] = [luminance(one), luminance(other)].toSorted((left, right) => right - left);
  return (light! + 0.05) / (dark! + 0.05);
}

function luminance(color: Color): number {
  const [red, green, blue] = color.map((value) => {
    const part = value / 255;
    return part <= 0.04045 ? part / 12.92 : ((part + 0.055) / 1.055) ** 2.4;
  });
  return 0.2126 * red! + 0.7152 * green! + 0.0722 * blue!;
}
