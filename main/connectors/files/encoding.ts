/*
 * Turns base64 text from a connector into bytes or throws an `AttachmentFailure`, with the size
 * bounded before decoding and again after it.
 */
import { base64Length } from '../../contracts/media/base64.ts';
import { AttachmentFailure } from './failure.ts';

export const CONNECTOR_ATTACHMENT_MAX_BYTES = 25 * 1024 * 1024;

/** Strict: Node.js skips what it cannot decode, which would save a damaged file as a good one. */
export function decodeAttachmentData(text: unknown, urlSafe = false): Buffer {
  if (typeof text !== 'string' || text.length > base64Length(CONNECTOR_ATTACHMENT_MAX_BYTES)) {
    throw new AttachmentFailure('attachment_too_large_or_invalid');
  }
  const encoding = urlSafe ? 'base64url' : 'base64';
  const bytes = Buffer.from(text, encoding);
  // Encoding the bytes again shows what the decoder skipped or dropped: "YR==" decodes to "a",
  // which encodes as "YQ==", so it is refused.
  if (
    bytes.length > CONNECTOR_ATTACHMENT_MAX_BYTES ||
    unpadded(bytes.toString(encoding)) !== unpadded(text)
  ) {
    throw new AttachmentFailure('invalid_attachment_encoding');
  }
  return bytes;
}

function unpadded(text: string): string {
  return text.slice(0, text.endsWith('==') ? -2 : text.endsWith('=') ? -1 : undefined);
}
