/*
 * Checks the requests for pictures in a mail and the answers to them, for pictures inside the
 * message and for those on the web. Answers carry each picture as a data URL, next to the content
 * id or address it belongs to. The same count limits a request and its answer.
 */
import { boundedText, invalid, listOf, strictRecord } from '../values/strict-records.ts';
import { line, parseMailCalendarId } from './fields.ts';

/** The most pictures of one request or answer. */
export const INLINE_IMAGE_IDS = 24;
export const REMOTE_IMAGE_URL = 2048;
/** Room for a picture of 2 MiB as base64. */
export const INLINE_IMAGE_DATA_MAX = 2_900_000;

const parseContentId = line('content id', 300);
const readAddress = line('image address', REMOTE_IMAGE_URL);
/**
 * 2 MiB is 2,796,204 characters of base64, which with the prefix stays below the limit. SVG is not
 * among the accepted types.
 */
const dataUrl = boundedText(
  'inline image data',
  INLINE_IMAGE_DATA_MAX,
  1,
  /^data:image\/(?:png|gif|jpeg|webp);base64,[A-Za-z0-9+/=]+$/,
);

function parseImageAddress(value: unknown): string {
  const address = readAddress(value);
  // The scheme must be written in lower case, and the address goes on as it came, without being
  // normalized.
  if (!address.startsWith('https://')) throw invalid('image address');
  return address;
}

export const parseMailInlineImagesRequest = strictRecord('inline images request', {
  accountId: parseMailCalendarId,
  messageId: parseMailCalendarId,
  contentIds: listOf('content ids', INLINE_IMAGE_IDS, parseContentId),
});
export const parseMailInlineImages = listOf(
  'inline images',
  INLINE_IMAGE_IDS,
  strictRecord('inline image', { dataUrl, contentId: parseContentId }),
);

const readRemoteRequest = strictRecord('remote images request', {
  urls: listOf('image addresses', INLINE_IMAGE_IDS, parseImageAddress),
});

/**
 * The record makes sure that nothing but urls was sent; callers need just the list.
 */
export function parseMailRemoteImagesRequest(value: unknown): readonly string[] {
  return readRemoteRequest(value).urls;
}

export const parseMailRemoteImages = listOf(
  'remote images',
  INLINE_IMAGE_IDS,
  strictRecord('remote image', { url: parseImageAddress, dataUrl }),
);
