/*
 * Accepts a comment's picture as a base64 data URL of a listed image type, judged by its form and
 * length without decoding it.
 */
import { hasExactKeys, isPlainRecord } from '../values/records.ts';

export const MAX_COMMENT_IMAGE_BYTES = 5 * 1024 * 1024;
export const COMMENT_IMAGE_MIME_TYPES = [
  'image/avif',
  'image/bmp',
  'image/gif',
  'image/jpeg',
  'image/png',
  'image/webp',
  'image/svg+xml',
] as const;

/**
 * Base64 writes 3 bytes as 4 characters: 5,242,880 bytes make 1,747,627 groups, or 6,990,508
 * characters.
 */
const MAX_BODY_LENGTH = 4 * Math.ceil(MAX_COMMENT_IMAGE_BYTES / 3);
const HEADS: ReadonlySet<string> = new Set(COMMENT_IMAGE_MIME_TYPES.map((type) => `data:${type};base64`));

/** A picture of a comment, as the window shows it. */
export interface TaskAttachmentImage {
  readonly dataUrl: string;
}

export function parseTaskAttachmentImage(value: unknown): TaskAttachmentImage {
  if (isPlainRecord(value) && hasExactKeys(value, ['dataUrl'])) {
    const { dataUrl } = value;
    if (typeof dataUrl === 'string' && isImage(dataUrl)) return { dataUrl };
  }
  throw new Error('Invalid comment image');
}

function isImage(dataUrl: string): boolean {
  const comma = dataUrl.indexOf(',');
  const size = dataUrl.length - comma - 1;
  // Without a comma the head is empty and matches no type. The length is tested before the
  // pattern, which spares scanning an oversized body.
  return (
    HEADS.has(dataUrl.slice(0, Math.max(comma, 0))) &&
    size > 0 &&
    size <= MAX_BODY_LENGTH &&
    size % 4 === 0 &&
    /^[A-Za-z0-9+/]+={0,2}$/.test(dataUrl.slice(comma + 1))
  );
}
