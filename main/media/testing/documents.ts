/*
 * Makes test files in memory: drawn text as a picture, random noise as a heavy photo, and a
 * hand-written PDF whose scanned pages embed such a picture. The PDF is put together as a Latin-1
 * string, one character for each byte, so string lengths serve directly as stream lengths and file
 * offsets.
 */
import { randomBytes } from 'node:crypto';
import { createCanvas } from '@napi-rs/canvas';

const [WIDTH, HEIGHT] = [1000, 300];

/** A picture that shows the text. */
export function pictureOf(text: string, format: 'png' | 'jpeg' | 'webp' = 'png'): Buffer {
  const canvas = createCanvas(WIDTH, HEIGHT);
  const context = canvas.getContext('2d');
  context.fillStyle = 'white';
  context.fillRect(0, 0, WIDTH, HEIGHT);
  context.fillStyle = 'black';
  context.font = '44px "DejaVu Sans", "Liberation Sans", sans-serif';
  context.fillText(text, 40, 160);
  // PNG is lossless and takes no quality.
  return format === 'png' ? canvas.encodeSync(format) : canvas.encodeSync(format, 90);
}

/** Noise, which takes as many bytes as the finest photo. */
export function photoOf(width: number, height: number): Buffer {
  const canvas = createCanvas(width, height);
  const context = canvas.getContext('2d');
  const image = context.createImageData(width, height);
  // Every fourth byte is the alpha value and stays at 255, so the noise is opaque.
  image.data.set(randomBytes(image.data.length).map((value, index) => (index % 4 === 3 ? 255 : value)));
  context.putImageData(image, 0, 0);
  return canvas.encodeSync('jpeg', 90);
}

/** A string is a page of real text; `scan` is a page that only shows it. */
export function pdfOf(...pages: readonly (string | { readonly scan: string })[]): Buffer {
  const stream = (fields: string, data: string) =>
    `<< ${fields} /Length ${data.length} >>\nstream\n${data}\nendstream`;
  const objects = [
    '<< /Type /Catalog /Pages 2 0 R >>',
    `<< /Type /Pages /Kids [${pages.map((_, index) => `${3 + 3 * index} 0 R`).join(' ')}] /Count ${pages.length} >>`,
  ];
  for (const page of pages) {
    const isText = typeof page === 'string';
    // Objects are numbered from 1, and each page adds itself, its contents and its font or image.
    // The first page finds 2 objects, so it becomes 3, its contents 4 and its resource 5, which
    // matches the `3 + 3 * index` in the page list.
    const [contents, resource] = [objects.length + 2, objects.length + 3];
    // The image is drawn 500 by 150 points, the same 10:3 shape as its 1000 by 300 pixels.
    objects.push(
      `<< /Type /Page /Parent 2 0 R /MediaBox [0 0 595 842] /Contents ${contents} 0 R /Resources << /${isText ? 'Font' : 'XObject'} << /A ${resource} 0 R >> >> >>`,
      stream('', isText ? `BT /A 12 Tf 72 770 Td (${page}) Tj ET` : '500 0 0 150 40 600 cm /A Do'),
      isText
        ? '<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>'
        : stream(
            `/Subtype /Image /Width ${WIDTH} /Height ${HEIGHT} /ColorSpace /DeviceRGB /BitsPerComponent 8 /Filter /DCTDecode`,
            pictureOf(page.scan, 'jpeg').toString('latin1'),
          ),
    );
  }
  let body = '%PDF-1.4\n';
  let table = `xref\n0 ${objects.length + 1}\n0000000000 65535 f \n`;
  for (const [index, object] of objects.entries()) {
    // The offset is read before the object is added, so it points at the object's first byte. Each
    // entry must be exactly 20 bytes long, hence the padding and the space before the newline.
    table += `${String(body.length).padStart(10, '0')} 00000 n \n`;
    body += `${index + 1} 0 obj\n${object}\nendobj\n`;
  }
  const trailer = `trailer\n<< /Size ${objects.length + 1} /Root 1 0 R >>\nstartxref\n${body.length}\n%%EOF\n`;
  // Any other encoding would change the JPEG bytes and shift the offsets.
  return Buffer.from(body + table + trailer, 'latin1');
}
