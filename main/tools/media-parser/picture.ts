import { createCanvas, loadImage, type Canvas } from '@napi-rs/canvas';
import { CHAT_IMAGE_BASE64_BYTES, CHAT_IMAGE_EDGE } from '../../contracts/agents/engine-names.ts';
import type { ChatPicture } from '../../contracts/media/requests.ts';

/** A few kilobytes can declare a picture that takes gigabytes to decode. */
export const MAX_SOURCE_PIXELS = 120_000_000;
/** About an A4 page at 300 dpi. */
export const OCR_SIDE = 3_500;
const MAX_ENLARGEMENT = 2;
const JPEG_QUALITIES = [85, 70, 50, 25];

/** The picture as a PNG of a size that OCR reads well. */
export async function readablePicture(bytes: Buffer): Promise<Buffer> {
  return (await drawn(bytes, OCR_SIDE, MAX_ENLARGEMENT)).encode('png');
}

export async function chatPicture(bytes: Buffer): Promise<ChatPicture> {
  return encodeForChat(await drawn(bytes, CHAT_IMAGE_EDGE, 1));
}

/** Without a loss where that fits: it keeps small print readable. */
export async function encodeForChat(canvas: Canvas): Promise<ChatPicture> {
  const png = (await canvas.encode('png')).toString('base64');
  if (png.length <= CHAT_IMAGE_BASE64_BYTES) return { mime: 'image/png', data: png };
  for (const quality of JPEG_QUALITIES) {
    const data = (await canvas.encode('jpeg', quality)).toString('base64');
    if (data.length <= CHAT_IMAGE_BASE64_BYTES) return { mime: 'image/jpeg', data };
  }
  throw new Error('The picture cannot be made small enough.');
}

/** On white, upright, with its long side at most this long. */
async function drawn(bytes: Buffer, longSide: number, maxEnlargement: number): Promise<Canvas> {
  if (declaredPixels(bytes) > MAX_SOURCE_PIXELS) throw new Error('The picture has too many pixels.');
  const image = await loadImage(bytes);
  const scale = Math.min(maxEnlargement, longSide / Math.max(image.width, image.height));
  const canvas = createCanvas(Math.ceil(image.width * scale), Math.ceil(image.height * scale));
  const context = canvas.getContext('2d');
  context.fillStyle = 'white';
  context.fillRect(0, 0, canvas.width, canvas.height);
  context.drawImage(image, 0, 0, canvas.width, canvas.height);
  return canvas;
}

/** Goes by content, as the decoder does, and throws for every other format that it would take, such as SVG. */
function declaredPixels(bytes: Buffer): number {
  const tag = (start: number, end: number) => bytes.toString('latin1', start, end);
  if (tag(0, 4) === '\x89PNG' && tag(12, 16) === 'IHDR')
    return bytes.readUInt32BE(16) * bytes.readUInt32BE(20);
  if (tag(0, 3) === 'GIF') return bytes.readUInt16LE(6) * bytes.readUInt16LE(8);
  if (tag(0, 2) === '\xff\xd8') return jpegPixels(bytes);
  switch (tag(0, 4) === 'RIFF' && tag(8, 16)) {
    case 'WEBPVP8 ':
      return (bytes.readUInt16LE(26) & 0x3fff) * (bytes.readUInt16LE(28) & 0x3fff);
    case 'WEBPVP8L':
      return ((bytes.readUInt32LE(21) & 0x3fff) + 1) * (((bytes.readUInt32LE(21) >> 14) & 0x3fff) + 1);
    case 'WEBPVP8X':
      return (bytes.readUIntLE(24, 3) + 1) * (bytes.readUIntLE(27, 3) + 1);
    default:
      throw new Error('This is no PNG, JPEG, GIF or WebP picture.');
  }
}

function jpegPixels(bytes: Buffer): number {
  for (let at = 2; ;) {
    const marker = bytes.readUInt8(at + 1);
    const startsFrame = marker >> 4 === 0xc && ![0xc4, 0xc8, 0xcc].includes(marker);
    if (bytes[at] !== 0xff || marker === 0xff || marker === 0) at += 1;
    else if (startsFrame) return bytes.readUInt16BE(at + 5) * bytes.readUInt16BE(at + 7);
    else at += 2 + bytes.readUInt16BE(at + 2);
  }
}
