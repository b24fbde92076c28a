/*
 * Builds attachments in memory: text with CRLF line ends, a one-page PDF and a PNG put together
 * from its chunks. Each function returns a complete MailFile and keeps no state.
 */
import { crc32, deflateSync } from 'node:zlib';
import type { MailFile } from './message.ts';

export function textFile(name: string, mimeType: string, ...lines: string[]): MailFile {
  return { name, mimeType, bytes: Buffer.from(`${lines.join('\r\n')}\r\n`) };
}

/** One page with a few lines of plain ASCII text. */
export function pdfFile(name: string, ...lines: string[]): MailFile {
  // The ' operator moves down a line before it prints. Lines go in unescaped, so they must not
  // contain a backslash or an unpaired bracket.
  const page = `BT /F1 12 Tf 18 TL 72 770 Td ${lines.map((line) => `(${line}) '`).join(' ')} ET`;
  const objects = [
    '<< /Type /Catalog /Pages 2 0 R >>',
    '<< /Type /Pages /Kids [3 0 R] /Count 1 >>',
    '<< /Type /Page /Parent 2 0 R /MediaBox [0 0 595 842] /Contents 4 0 R /Resources << /Font << /F1 5 0 R >> >> >>',
    `<< /Length ${page.length} >>\nstream\n${page}\nendstream`,
    '<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>',
  ];
  let body = '%PDF-1.4\n';
  let table = 'xref\n0 6\n0000000000 65535 f \n';
  for (const [index, object] of objects.entries()) {
    // The offset is noted before the object is appended: the first is 9, the length of the header.
    // Characters count as bytes here, which holds for ASCII alone.
    table += `${String(body.length).padStart(10, '0')} 00000 n \n`;
    body += `${index + 1} 0 obj\n${object}\nendobj\n`;
  }
  const trailer = `trailer\n<< /Size 6 /Root 1 0 R >>\nstartxref\n${body.length}\n%%EOF\n`;
  return { name, mimeType: 'application/pdf', bytes: Buffer.from(body + table + trailer) };
}

/** A cup of coffee on its saucer, seen from above. */
export function cupPicture(name: string): MailFile {
  const [width, height] = [240, 140];
  const rings = [
    { radius: 30, color: [0x6b, 0x42, 0x26] },
    { radius: 38, color: [0xff, 0xfd, 0xf8] },
    { radius: 58, color: [0x0e, 0x6b, 0x78] },
  ];
  const pixels: number[] = [];
  for (let y = 0; y < height; y += 1) {
    // Each PNG row starts with a filter byte, so a row has 1 + 240 × 3 = 721 bytes.
    pixels.push(0);
    for (let x = 0; x < width; x += 1) {
      const distance = Math.hypot(x - width / 2, y - height / 2);
      // The first ring that is wide enough wins, so they must go from small to large. A distance
      // of 35 skips 30 and takes 38.
      pixels.push(...(rings.find(({ radius }) => distance < radius)?.color ?? [0xea, 0xdf, 0xcb]));
    }
  }
  const uint32 = (value: number) => Buffer.from(value.toString(16).padStart(8, '0'), 'hex');
  const chunk = (type: string, ...data: Buffer[]) => {
    const content = Buffer.concat([Buffer.from(type), ...data]);
    // The length leaves out the four bytes of the type, while the checksum includes them.
    return Buffer.concat([uint32(content.length - 4), content, uint32(crc32(content))]);
  };
  const bytes = Buffer.concat([
    Buffer.from('89504e470d0a1a0a', 'hex'),
    chunk('IHDR', uint32(width), uint32(height), Buffer.of(8, 2, 0, 0, 0)),
    chunk('IDAT', deflateSync(Buffer.from(pixels))),
    chunk('IEND'),
  ]);
  return { name, mimeType: 'image/png', bytes };
}
