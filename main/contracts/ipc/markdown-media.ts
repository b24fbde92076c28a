import { hasDuplicates } from '../values/distinct.ts';
import {
  assertJsonBound,
  DesktopContractError,
  desktopList,
  desktopRecord,
  parseBoundedNativeLabel,
  parseEnum,
  parseFlag,
  parseNonNegativeInteger,
  parseOpaqueId,
  parsePossiblyEmptyBoundedString,
} from './fields.ts';
import { variantReader } from '../values/variant-reader.ts';

export const MARKDOWN_IMAGE_MIME_TYPES = [
  'image/avif',
  'image/bmp',
  'image/gif',
  'image/jpeg',
  'image/png',
  'image/webp',
] as const;
/** Followed by an item's id, where the text had a data URL. */
export const EMBEDDED_MEDIA_SCHEME = 'ostrel-embedded:';
export const MAX_MARKDOWN_MEDIA = 32;
export const MAX_MARKDOWN_IMAGE_BYTES = 8 * 1024 * 1024;

const MAX_JSON_CHARS = 64 * 1024;

const cells = desktopList('embedded CSV row', [0, 10], (cell) =>
  parsePossiblyEmptyBoundedString(cell, 'embedded CSV cell', 256),
);
const readItem = variantReader(
  {
    /** Its bytes are read in chunks, like those of a file. */
    image: {
      id: parseOpaqueId,
      mimeType: (value, label) => parseEnum(value, MARKDOWN_IMAGE_MIME_TYPES, label),
      byteSize: (value, label) => {
        const size = parseNonNegativeInteger(value, label);
        if (size < 1 || size > MAX_MARKDOWN_IMAGE_BYTES) {
          throw new DesktopContractError('Invalid embedded image');
        }
        return size;
      },
    },
    csv: { id: parseOpaqueId, rows: desktopList('embedded CSV', [0, 20], cells), truncated: parseFlag },
    omitted: { id: parseOpaqueId, label: (value, label) => parseBoundedNativeLabel(value, label, 80) },
  },
  desktopRecord,
  () => new DesktopContractError('Invalid embedded media kind'),
);
const readItems = desktopList('embedded Markdown media', [0, MAX_MARKDOWN_MEDIA], readItem);
export type EmbeddedMarkdownMedia = ReturnType<typeof readItem>;

/** What a Markdown text shows besides its words; the text marks each place with a link to the item's id. */
export function parseEmbeddedMarkdownMedia(value: unknown): readonly EmbeddedMarkdownMedia[] {
  assertJsonBound(value, MAX_JSON_CHARS, 'Embedded Markdown media');
  const items = readItems(value);
  if (hasDuplicates(items.map(({ id }) => id))) {
    throw new DesktopContractError('Duplicate embedded media');
  }
  return items;
}
