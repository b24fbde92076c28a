// Rewrites the references of a document to their places in its snapshot.
import { tokenize, tokenTypes } from 'css-tree/tokenizer';
import { string as cssString, url as cssUrl } from 'css-tree/utils';
import { init, parse as lexModule } from 'es-module-lexer';
import { parse, serialize, type DefaultTreeAdapterTypes as Html } from 'parse5';
import { runWithTimeLimit } from '../../support/time-limit.ts';

/** The HTML parser takes quadratic time over deeply nested elements. */
const TRANSFORM_TIMEOUT_MS = 10_000;
const CHARSET_SEARCH_BYTES = 1024;
/**
 * Written with one character for each byte, as the head of the document is when they are compared.
 */
const BYTE_ORDER_MARKS = [
  ['\xef\xbb\xbf', 'utf-8'],
  ['\xff\xfe', 'utf-16le'],
  ['\xfe\xff', 'utf-16be'],
] as const;

type MapReference = (reference: string, isDownload?: boolean) => string;
/**
 * Offsets are half-open, and a list of edits must be in ascending order without overlaps.
 */
type Edit = readonly [start: number, end: number, text: string];

/**
 * The worker thread runs this twice and hands out the answers by position, so the order of the
 * calls to map must depend on the document and not on what map returns.
 */
export async function transformDocument(
  bytes: Uint8Array,
  mediaType: string,
  map: MapReference,
  allowDownloadLinks: boolean,
  timeoutMs = TRANSFORM_TIMEOUT_MS,
): Promise<string> {
  await init();
  const text = decodeText(bytes);
  return runWithTimeLimit(timeoutMs, () => {
    if (mediaType === 'text/css') return mapStyles(text, map);
    if (mediaType === 'text/javascript') return mapModule(text, map);
    const document = parse(text);
    mapElements(document, map, allowDownloadLinks);
    return serialize(document);
  });
}

/** Copies are served as UTF-8, and older office programs save pages in other encodings. */
function decodeText(bytes: Uint8Array): string {
  // One character per byte lets an ASCII declaration be found before the encoding is known.
  const head = String.fromCharCode(...bytes.subarray(0, CHARSET_SEARCH_BYTES));
  const marked = BYTE_ORDER_MARKS.find(([mark]) => head.startsWith(mark));
  if (marked) return new TextDecoder(marked[1]).decode(bytes);
  const declared = /(?:<meta[^>]*charset\s*=\s*["']?|^@charset ")([\w-]+)/i.exec(head)?.[1];
  // UTF-8 is tried even before a declared encoding, since text in another one rarely passes the
  // fatal check. A lone 0xE9 before a plain letter fails it, for example.
  for (const encoding of declared ? ['utf-8', declared] : ['utf-8']) {
    try {
      return new TextDecoder(encoding, { fatal: true }).decode(bytes);
    } catch {
      // Unknown, or not what the bytes are.
    }
  }
  // This encoding has a character for each byte value, so the last attempt cannot fail.
  return new TextDecoder('windows-1252').decode(bytes);
}

function applyEdits(text: string, edits: readonly Edit[]): string {
  let [result, from] = ['', 0];
  // With "abcdef" and the edit [1, 3, "X"], the result becomes "aX" and copying goes on at 3,
  // which gives "aXdef".
  for (const [start, end, inserted] of edits)
    [result, from] = [result + text.slice(from, start) + inserted, end];
  return result + text.slice(from);
}

/** Works on tokens, so that text which is no valid CSS stays as it is, for the browser to pass over. */
function mapStyles(css: string, map: MapReference): string {
  const edits: Edit[] = [];
  let expectsAddress = false;
  tokenize(css, (type, start, end) => {
    if (type === tokenTypes.WhiteSpace || type === tokenTypes.Comment) return;
    const token = css.slice(start, end);
    // An unquoted url(a.png) is one token, while a quoted address follows "url(" as a string token
    // of its own.
    const isBare = type === tokenTypes.Url;
    if (isBare || (expectsAddress && type === tokenTypes.String)) {
      const reference = isBare ? cssUrl.decode(token) : cssString.decode(token);
      const mapped = map(reference);
      const quoted = JSON.stringify(mapped);
      if (mapped !== reference) edits.push([start, end, isBare ? `url(${quoted})` : quoted]);
    }
    expectsAddress = /^(?:url\(|@import)$/i.test(token);
  });
  return applyEdits(css, edits);
}

function mapModule(source: string, map: MapReference): string {
  let imports;
  try {
    [imports] = lexModule(source);
  } catch {
    // Source that the lexer cannot read is passed on unchanged.
    return source;
  }
  const edits = imports.flatMap((found): Edit[] => {
    // A dynamic import with a computed address has no fixed specifier to map.
    if (typeof found.specifier !== 'string' || (found.type === 'dynamic' && found.glob)) return [];
    const mapped = map(found.specifier);
    if (mapped === found.specifier) return [];
    // The span of a static import leaves its quotes out.
    const quotes = found.type === 'dynamic' ? 0 : 1;
    // In "import './a.js'" the span is 8 to 14, so the edit covers 7 to 15 and replaces the quotes
    // too.
    return [[found.start - quotes, found.end + quotes, JSON.stringify(mapped)]];
  });
  return applyEdits(source, edits);
}

function mapElements(parent: Html.ParentNode, map: MapReference, allowDownloadLinks: boolean): void {
  for (const element of parent.childNodes) {
    if (!('tagName' in element)) continue;
    const { attrs, tagName } = element;
    // Undefined means that the attribute is absent; a bare "download" gives an empty string and
    // still counts.
    const valueOf = (wanted: string) => attrs.find(({ name }) => name === wanted)?.value;
    const isResourceLink =
      tagName === 'link' && /^(?:stylesheet|icon|preload|modulepreload)$/i.test(valueOf('rel') ?? '');
    const isDownload = allowDownloadLinks && tagName === 'a' && valueOf('download') !== undefined;
    for (const attribute of attrs) {
      const { name, value } = attribute;
      if (name === 'src' || name === 'poster') attribute.value = map(value);
      else if (name === 'href' && (isResourceLink || isDownload)) attribute.value = map(value, isDownload);
      else if (name === 'srcset') attribute.value = mapPreviewSrcset(value, map);
      else if (name === 'style') attribute.value = mapStyles(value, map);
    }
    const isModule = tagName === 'script' && valueOf('type') === 'module';
    // Classic inline scripts are left alone.
    const mapText = tagName === 'style' ? mapStyles : isModule ? mapModule : null;
    for (const text of element.childNodes) {
      if (mapText && 'value' in text) text.value = mapText(text.value, map);
    }
    // The children of a template hang on its content, not on the element itself.
    mapElements('content' in element ? element.content : element, map, allowDownloadLinks);
  }
}

function mapPreviewSrcset(value: string, map: MapReference): string {
  const candidates: string[] = [];
  // An address runs to the next white space, so commas inside a data URL do not split it.
  const nextAddress = /[^\s,]\S*/g;
  for (let found = nextAddress.exec(value); found; found = nextAddress.exec(value)) {
    const address = found[0].replace(/(?<!,),+$/, '');
    const start = nextAddress.lastIndex;
    let end = start;
    // An address that ends with a comma has no descriptors.
    for (let depth = 0; address === found[0] && end < value.length; end += 1) {
      // A comma within parentheses belongs to the descriptor.
      if (value[end] === ',' && depth <= 0) break;
      depth += Number(value[end] === '(') - Number(value[end] === ')');
    }
    candidates.push(map(address) + value.slice(start, end));
    // In "a.png 1x, b.png 2x" the search goes on at 8, the comma. Without this, "1x," would be
    // taken for an address.
    nextAddress.lastIndex = end;
  }
  return candidates.join(', ');
}
