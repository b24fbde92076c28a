/*
 * Prepares Markdown with embedded data URLs for display. Each URL is first swapped for a short
 * key, so that the lexer has little to read; the lexer then tells which keys are real
 * destinations. Those are decoded into a media list and their keys become references, while the
 * other keys turn into a placeholder or back into their URL. The text is cut to the preview limit
 * only at the very end.
 */
import { randomUUID } from 'node:crypto';
import { Marked } from 'marked';
import { MAX_ARTIFACT_PREVIEW_TEXT_CHARS } from '../../contracts/ipc/limits.ts';
import {
  EMBEDDED_MEDIA_SCHEME,
  MARKDOWN_IMAGE_MIME_TYPES,
  MAX_MARKDOWN_IMAGE_BYTES,
  MAX_MARKDOWN_MEDIA,
  type EmbeddedMarkdownMedia,
} from '../../contracts/ipc/markdown-media.ts';
import { cutWhole } from '../../contracts/values/text.ts';
import { runWithTimeLimit } from '../../support/time-limit.ts';
import { parseCsv } from './csv.ts';
import { dataUrlType, decodeDataUrl, replaceDataUrls } from './data-urls.ts';
import { validRasterSignature } from './kinds.ts';
import { decodeUtf8, type RegisterImage } from './source.ts';

/**
 * Shared by the pictures of one text and counted in decoded bytes.
 */
const MAX_IMAGE_TOTAL_BYTES = 16 * 1024 * 1024;
const MAX_CSV_BYTES = 2 * 1024 * 1024;
const MAX_CSV_TOTAL_CHARS = 4096;
/** Far more than is shown, since link definitions stand at the end. */
const MAX_LEXED_CHARS = 4 * MAX_ARTIFACT_PREVIEW_TEXT_CHARS;
const LEXER_TIMEOUT_MS = 3000;
/**
 * Matches text that stops right where a link's destination would begin, as in `![chart](`.
 */
const OPEN_LINK = /\[[^\]\n]{0,512}\]\(\s*<?$/;
const MAX_OPEN_LINK_CHARS = 1024;

/** Swaps the data URLs of images and links, which can be megabytes each, for references to a list of media. */
export function prepareMarkdown(source: string, registerImage: RegisterImage) {
  // New for each call, so that words already in the source are not taken for a key.
  const nonce = randomUUID().replaceAll('-', '');
  const urls = new Map<string, string>();
  const keyed = replaceDataUrls(source, (url) => {
    const key = `ostrel-candidate:${nonce}-${urls.size}`;
    urls.set(key, url);
    return key;
  });
  const keyPattern = new RegExp(`ostrel-candidate:${nonce}-\\d+`, 'g');
  // Keys behind the cut are in neither set and get their URL back.
  const { used, omitted } = findUses(keyed.slice(0, MAX_LEXED_CHARS), urls, keyPattern);

  const media = new MediaList(nonce, registerImage);
  // A URL that is written twice has two keys, and so takes two places in the list.
  const references = new Map([...used].map(([key, url]) => [key, EMBEDDED_MEDIA_SCHEME + media.add(url)]));
  // A reference wins over the placeholder, as a definition in use is in both sets. A key inside a
  // code block is in neither, so its URL is shown as written.
  const text = keyed.replace(
    keyPattern,
    (key) => references.get(key) ?? (omitted.has(key) ? '[Embedded media]' : (urls.get(key) ?? key)),
  );
  return {
    text: cutWhole(text, MAX_ARTIFACT_PREVIEW_TEXT_CHARS),
    truncated: text.length > MAX_ARTIFACT_PREVIEW_TEXT_CHARS,
    ...(media.items.length > 0 && { embeddedMedia: media.items }),
  };
}

/** Which keys are destinations, and which stand in a broken link or in a definition. */
function findUses(text: string, urls: ReadonlyMap<string, string>, keyPattern: RegExp) {
  const used = new Map<string, string>();
  const omitted = new Set<string>();
  if (urls.size === 0) return { used, omitted };
  const marked = new Marked({ gfm: true });
  try {
    // If this throws, the links found so far stay in `used`, and the catch block hides the rest.
    runWithTimeLimit(LEXER_TIMEOUT_MS, () => {
      const tokens = marked.lexer(text);
      for (const { href } of Object.values(tokens.links)) omitted.add(href);
      void marked.walkTokens(tokens, (token) => {
        if (token.type === 'image' || token.type === 'link') {
          const url = urls.get(token.href);
          if (url !== undefined) used.set(token.href, url);
        } else if (token.type === 'text' && !token.tokens?.length) {
          // A key still found in plain text did not become a link; an opening bracket before it
          // shows that one was meant.
          for (const { 0: key, index } of token.raw.matchAll(keyPattern)) {
            const before = token.raw.slice(Math.max(0, index - MAX_OPEN_LINK_CHARS), index);
            if (OPEN_LINK.test(before)) omitted.add(key);
          }
        }
      });
    });
    return { used, omitted };
  } catch {
    // Too deep or too slow for the lexer: the words are still shown.
    return { used, omitted: new Set(urls.keys()) };
  }
}

class MediaList {
  readonly items: EmbeddedMarkdownMedia[] = [];
  readonly #nonce: string;
  readonly #registerImage: RegisterImage;
  /**
   * Both rooms only shrink, so earlier media are served first.
   */
  #imageRoom = MAX_IMAGE_TOTAL_BYTES;
  #csvRoom = MAX_CSV_TOTAL_CHARS;

  constructor(nonce: string, registerImage: RegisterImage) {
    this.#nonce = nonce;
    this.#registerImage = registerImage;
  }

  /** Returns the id to refer to. */
  add(url: string): string {
    // Beyond the limit nothing more is listed, and the remaining URLs share this one id.
    if (this.items.length >= MAX_MARKDOWN_MEDIA) return 'omitted';
    const type = dataUrlType(url);
    const id = `media_${this.#nonce}_${this.items.length}`;
    const decoded = type === 'text/csv' ? this.#table(url, id) : this.#image(url, type);
    const item = decoded ?? { kind: 'omitted', id, label: labelOf(type) };
    this.items.push(item);
    // A picture's id comes from `#registerImage`, so it differs from the `id` made above.
    return item.id;
  }

  #image(url: string, type: string): EmbeddedMarkdownMedia | null {
    const mimeType = MARKDOWN_IMAGE_MIME_TYPES.find((known) => known === type);
    const bytes = mimeType && decodeDataUrl(url, Math.min(MAX_MARKDOWN_IMAGE_BYTES, this.#imageRoom));
    // Checked before the room is reduced, so a refused picture costs nothing.
    if (!bytes || !validRasterSignature(mimeType, bytes)) return null;
    this.#imageRoom -= bytes.length;
    return this.#registerImage(mimeType, bytes);
  }

  #table(url: string, id: string): EmbeddedMarkdownMedia | null {
    const bytes = this.#csvRoom > 0 ? decodeDataUrl(url, MAX_CSV_BYTES) : null;
    const text = bytes && !bytes.includes(0) ? decodeUtf8(bytes) : null;
    if (text === null) return null;
    const table = parseCsv(text, { rows: 20, columns: 10, cellChars: 256, totalChars: this.#csvRoom });
    // Only the characters kept are charged: a row of `ab` and `c` costs 3. The parser stays within
    // the room, so this never falls below zero.
    this.#csvRoom -= table.rows.flat().join('').length;
    return { kind: 'csv', id, ...table };
  }
}

function labelOf(type: string): string {
  if (type.startsWith('audio/')) return 'Embedded audio';
  if (type === 'application/pdf') return 'Embedded PDF';
  return type === 'text/csv' ? 'Embedded CSV' : 'Embedded image';
}
