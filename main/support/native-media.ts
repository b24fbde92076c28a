import type { MediaMime } from '../contracts/media/types.ts';

const JPEG_MARK = 0xff;
const JPEG_SCAN = 0xda;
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
  if (head.startsWith('\xff\xd8\xff'))
    return bytes.includes(JPEG_END, jpegScanAt(bytes)) ? 'image/jpeg' : undefined;
  if (/^RIFF.{4}WEBPVP8[ LX]/s.test(head))
    return bytes.length >= bytes.readUInt32LE(4) + 8 ? 'image/webp' : undefined;
  // Its end may be missing: readers show the frames that are there.
  if (/^GIF8[79]a/.test(head)) return 'image/gif';
  return bytes.subarray(0, PDF_HEAD_BYTES).includes('%PDF-') ? 'application/pdf' : undefined;
}

/** Behind the header, in which a small preview has an end of its own. Phones append films, so no search from the end. */
function jpegScanAt(bytes: Buffer): number {
  let place = 2;
  while (place + 4 <= bytes.length && bytes[place] === JPEG_MARK && bytes[place + 1] !== JPEG_SCAN) {
    // A mark may be repeated to fill space.
    place += bytes[place + 1] === JPEG_MARK ? 1 : 2 + bytes.readUInt16BE(place + 2);
  }
  return place;
}
