import { createCanvas } from '@napi-rs/canvas';
import { expect, test } from 'vitest';
import { nativeMediaType } from './native-media.ts';

const canvas = createCanvas(40, 40);
const context = canvas.getContext('2d');
for (let row = 0; row < 40; row += 1) {
  context.fillStyle = `hsl(${row * 9} 80% 50%)`;
  context.fillRect(row, 0, 40, row);
}
const [png, jpeg, webp] = [
  canvas.toBuffer('image/png'),
  canvas.toBuffer('image/jpeg'),
  canvas.toBuffer('image/webp'),
];
/** As cameras write it: the header holds a small picture of its own. */
const photo = Buffer.concat([jpeg.subarray(0, 2), segment(0xe1, jpeg), jpeg.subarray(2)]);

/** Phones append one to a photo. Any bytes may stand in it, also those that begin a picture. */
const FILM = Buffer.from('ftypmp42\xff\xda', 'latin1');

function segment(marker: number, content: Buffer): Buffer {
  const head = Buffer.from([0xff, marker, 0, 0]);
  head.writeUInt16BE(content.length + 2, 2);
  return Buffer.concat([head, content]);
}

test.each([
  ['image/png', png],
  ['image/jpeg', jpeg],
  ['image/jpeg', photo],
  ['image/webp', webp],
])('%s is known by its content, and only while it is whole', (type, bytes) => {
  expect(nativeMediaType(bytes)).toBe(type);
  expect(nativeMediaType(Buffer.concat([bytes, FILM]))).toBe(type);
  for (const share of [0, 0.5, 0.9]) {
    expect(nativeMediaType(bytes.subarray(0, bytes.length * share))).toBeUndefined();
  }
});

test.each([
  ['GIF89a…', 'image/gif'],
  ['\n%PDF-1.7\n', 'application/pdf'],
  ['<html>Please sign in</html>', undefined],
  ['RIFF….WAVEfmt ', undefined],
])('%j is %s', (content, type) => {
  expect(nativeMediaType(Buffer.from(content))).toBe(type);
});
