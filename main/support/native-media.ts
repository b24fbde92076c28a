import type { MediaMime } from '../contracts/media/types.ts';

const JPEG_SCAN = Buffer.from([0xff, 0xda]);
const JPEG_END = Buffer.from([0xff, 0xd9]);
const HEAD_BYTES = 16;
/** Some programs write a line of their own in front. */
const PDF_HEAD_BYTES = 1_024;

/**
 * The type of a picture or PDF that models take as it is, by its content: names and declared types may be wrong, and
 * providers refuse the whole conversation for it. Undefined for everything else, also for a picture that is cut off.
 */
export function nativeMediaType(bytes: Buffer): MediaMime | undefined {
  const head = bytes.toString('latin1', 0, HEAD_BYTES);
  if (/^\x89PNG\r\n\x1a\n.{4}IHDR/s.test(head)) return bytes.includes('IEND') ? 'image/png' : undefined;
  // A preview inside the header has an end of its own, but the picture's scan follows it.
  if (head.startsWith('\xff\xd8\xff'))
    return bytes.lastIndexOf(JPEG_END) > bytes.lastIndexOf(JPEG_SCAN) ? 'image/jpeg' : undefined;
  if (/^RIFF.{4}WEBPVP8[ LX]/s.test(head))
    return bytes.length >= bytes.readUInt32LE(4) + 8 ? 'image/webp' : undefined;
  // Its end may be missing: readers show the frames that are there.
  if (/^GIF8[79]a/.test(head)) return 'image/gif';
  return bytes.subarray(0, PDF_HEAD_BYTES).includes('%PDF-') ? 'application/pdf' : undefined;
}
