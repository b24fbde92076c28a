/*
 * Rebuilds a mail's HTML from nothing instead of deleting from it: tags and attributes are written
 * out when an allowlist knows them, and text is escaped. The tree walk drives this through three
 * callbacks that share a list of output pieces and a stack of open tags. Attributes are filtered
 * before the tag is chosen, since the filtered result decides whether the body is kept as a block
 * and whether a picture becomes a placeholder. A separate function shortens the finished HTML.
 */
import { isMailAttribute, MAIL_ELEMENTS } from '../../contracts/mail/html.ts';
import { wordSet } from '../../contracts/values/text.ts';
import { REMOTE_IMAGE_URL } from '../../contracts/mail/images.ts';
import { type HtmlElement, walkHtml } from './html-tree.ts';
import { httpsLink, webLink } from './links.ts';
import { escapeAttribute, escapeText } from './text.ts';

const VOID = wordSet('br hr img col');
/** Shown as plain blocks, so that their texts do not run together. */
const SECTIONS = wordSet(
  'article section main header footer aside nav form fieldset legend details summary address',
);
const STYLE_PROPERTIES =
  wordSet(`color background-color font-weight font-style font-size font-family text-decoration
  text-align text-indent line-height vertical-align white-space margin margin-top margin-bottom margin-left margin-right
  padding padding-top padding-bottom padding-left padding-right border border-top border-bottom border-left border-right
  border-collapse border-color border-width border-style width max-width height display`);
/**
 * Compared exactly, so "flex" or "none !important" is dropped and the element keeps its default
 * display.
 */
const DISPLAY_VALUES = wordSet('block inline inline-block none table table-cell table-row');
/** What a background says beside its colour. */
const BACKGROUND_WORDS =
  wordSet(`none transparent inherit initial unset revert important repeat repeat-x repeat-y no-repeat space round
  scroll fixed local left right top bottom center auto cover contain border-box padding-box content-box text to at circle
  ellipse closest-side closest-corner farthest-side farthest-corner`);
/**
 * The order of alternatives matters: a whole rgb() or hsl() colour must be tried before the
 * opening of any other function, or it would be split into its parts.
 */
const BACKGROUND_TOKENS = /#[\da-f]{3,8}\b|(?:rgb|hsl)a?\([\w\s.,%/]*\)|[\w-]*\(|[\w-]+|\)/gi;

/**
 * 700,000 base64 characters hold about 525,000 bytes.
 */
const DATA_IMAGE = /^data:image\/(?:png|gif|jpe?g|webp);base64,[A-Za-z0-9+/=\s]{1,700000}$/;
const CONTENT_ID = /^cid:([!-~]{1,200})$/i;
const ACTIVE_VALUE = /javascript:|url\s*\(/i;
/**
 * Backslashes are refused because a CSS escape could spell one of the other words without matching
 * it.
 */
const ACTIVE_STYLE = /url\s*\(|expression|javascript:|@import|[\\<>]|behavior|-moz-binding/i;
const MAX_VALUE_CHARACTERS = 500;
const MAX_STYLE_VALUE_CHARACTERS = 200;
const MAX_MAILTO_CHARACTERS = 2048;
const MAX_LINK_CHARACTERS = 4096;
const OPENS_OUTSIDE = ' target="_blank" rel="noopener noreferrer nofollow"';

/** HTML that runs nothing and loads nothing by itself. Pictures that it does not hold become hidden placeholders. */
export function sanitizeMailHtml(html: string): string {
  const pieces: string[] = [];
  // One entry per element being visited, null where its tags are left out but its content stays.
  // Opening must push even then, or a later close would pop the wrong name.
  const open: (string | null)[] = [];
  walkHtml(html, {
    text: (text) => pieces.push(escapeText(text)),
    open(element) {
      const safe = safeAttributes(element);
      // A body without a background of its own adds nothing to the look, so its tags are left out.
      const isSection = SECTIONS.has(element.tagName) || (element.tagName === 'body' && hasGround(safe));
      const tagName = isSection ? 'div' : MAIL_ELEMENTS.has(element.tagName) ? element.tagName : null;
      open.push(tagName);
      if (tagName !== null) pieces.push(startTag(tagName, element, safe));
    },
    close() {
      const tagName = open.pop();
      if (tagName && !VOID.has(tagName)) pieces.push(`</${tagName}>`);
    },
  });
  return pieces.join('').trim();
}

/** Cuts sanitised HTML outside of any tag. */
export function cutHtml(html: string, maxLength: number): string {
  if (html.length <= maxLength) return html;
  const head = html.slice(0, maxLength);
  // Escaping leaves angle brackets to tags alone, so a last "<" behind the last ">" means that the
  // cut fell inside a tag. "<p>Hi</p>" cut at 7 is "<p>Hi</", which becomes "<p>Hi".
  const tag = head.lastIndexOf('<');
  return (tag > head.lastIndexOf('>') ? head.slice(0, tag) : head).toWellFormed();
}

function safeAttributes({ tagName, attrs }: HtmlElement): Map<string, string> {
  const safe = new Map<string, string>();
  for (const { name, value } of tagName === 'body' ? attrs.map(asStyle) : attrs) {
    const kept = isMailAttribute(tagName, name) ? safeValue(name, value) : null;
    if (kept !== null) safe.set(name, kept);
  }
  return safe;
}

/** Only a table takes this attribute, and the body becomes a plain block. */
function asStyle({ name, value }: HtmlElement['attrs'][number]) {
  // The value is rewritten before filtering, so a semicolon in it can only add declarations that
  // safeStyle judges too.
  return name === 'bgcolor' ? { name: 'style', value: `background-color: ${value}` } : { name, value };
}

function hasGround(safe: ReadonlyMap<string, string>): boolean {
  // Relies on the "name: value; name: value" form that safeStyle writes.
  return safe.has('bgcolor') || /(?:^|; )background-color: (?!transparent)/.test(safe.get('style') ?? '');
}

function startTag(tagName: string, { attrs }: HtmlElement, safe: Map<string, string>): string {
  if (tagName !== 'img' || safe.has('src'))
    return `<${tagName}${attributeText(safe)}${safe.has('href') ? OPENS_OUTSIDE : ''}>`;

  // Read from the raw attributes, because the filter has already dropped a source that is not an
  // embedded picture.
  const source = attrs.find(({ name }) => name === 'src')?.value.trim() ?? '';
  const contentId = CONTENT_ID.exec(source)?.[1];
  const [name, value] = contentId
    ? ['data-cid', contentId]
    : ['data-remote-src', httpsLink(source, REMOTE_IMAGE_URL)];
  safe.delete('alt');
  // Without a content id or an https address, nothing is written at all, as for an http picture.
  return value === null ? '' : `<img ${name}="${escapeAttribute(value)}" hidden${attributeText(safe)}>`;
}

function attributeText(attributes: ReadonlyMap<string, string>): string {
  let text = '';
  for (const [name, value] of attributes) text += ` ${name}="${escapeAttribute(value)}"`;
  return text;
}

function safeValue(name: string, value: string): string | null {
  if (name === 'style') return safeStyle(value);
  if (name === 'href') return safeHref(value.trim());
  if (name === 'src') return DATA_IMAGE.test(value.trim()) ? value.trim() : null;
  return value.length > MAX_VALUE_CHARACTERS || ACTIVE_VALUE.test(value) ? null : value;
}

function safeStyle(style: string): string | null {
  const kept = new Map<string, string>();
  for (const declaration of style.split(';')) {
    const colon = declaration.indexOf(':');
    // A declaration without a colon gets an empty property name, which the allowlist then refuses.
    const property = declaration.slice(0, Math.max(colon, 0)).trim().toLowerCase();
    const value = declaration.slice(colon + 1).trim();
    if (property === 'background' || property === 'background-image') {
      // Reduced to one colour token, so a picture's address never reaches the output.
      const color = backgroundColor(value);
      if (color !== null && color.length <= MAX_STYLE_VALUE_CHARACTERS) kept.set('background-color', color);
      continue;
    }
    if (!STYLE_PROPERTIES.has(property) || value === '' || value.length > MAX_STYLE_VALUE_CHARACTERS)
      continue;
    if (property === 'display' ? DISPLAY_VALUES.has(value) : !ACTIVE_STYLE.test(value)) {
      // Setting an existing key would keep its old position. In "margin-left: 5px; margin: 0;
      // margin-left: 9px" the last value must come after "margin", or "margin" would override it.
      kept.delete(property);
      kept.set(property, value);
    }
  }
  return [...kept].map(([property, value]) => `${property}: ${value}`).join('; ') || null;
}

/** The colour of a background, or else the first one of its gradient. */
function backgroundColor(value: string): string | null {
  // Depth counts open functions other than url(), whose content is skipped. "linear-gradient(to
  // right, #fff, #000)" meets both colours at depth 1 and gives "#fff"; a further "red" behind it,
  // at depth 0, would win.
  let [depth, inAddress] = [0, false];
  let ofGradient: string | null = null;
  for (const [token] of value.matchAll(BACKGROUND_TOKENS)) {
    if (token === ')') {
      if (!inAddress) depth -= 1;
      inAddress = false;
    } else if (inAddress) continue;
    else if (/^url\b/i.test(token)) inAddress = true;
    else if (token.endsWith('(')) depth += 1;
    else if (/^#|\)$/.test(token) || (/^[a-z]/i.test(token) && !BACKGROUND_WORDS.has(token.toLowerCase()))) {
      if (depth === 0) return token;
      ofGradient ??= token;
    }
  }
  return ofGradient;
}

function safeHref(value: string): string | null {
  if (/^mailto:/i.test(value)) return value.length <= MAX_MAILTO_CHARACTERS ? value : null;
  return webLink(value, ['http:', 'https:'], MAX_LINK_CHARACTERS);
}
