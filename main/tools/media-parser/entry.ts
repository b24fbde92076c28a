// ostrel-media-parser SOURCE FOLDER [page-count | pdf-images | chat-picture]: prints the text of a PDF or a picture as JSON.
import { readFile } from 'node:fs/promises';
import process from 'node:process';
import type { ChatPicture, MediaExtraction } from '../../contracts/media/requests.ts';
import { TextRecognizer } from './ocr.ts';

// The libraries print their warnings, and standard output belongs to the result.
Object.assign(console, { log() {}, info() {}, warn() {} });

async function parse(
  source: string,
  mode: string | undefined,
): Promise<ChatPicture | MediaExtraction | { totalPages: number }> {
  const bytes = await readFile(source);
  const recognizer = new TextRecognizer();
  if (!source.endsWith('.pdf')) {
    const { chatPicture, readablePicture } = await import('./picture.ts');
    if (mode === 'chat-picture') return chatPicture(bytes);
    return { text: await recognizer.read(await readablePicture(bytes)), truncated: false };
  }
  const { extractPdf, openPdf } = await import('./pdf.ts');
  const document = await openPdf(bytes);
  if (mode === 'page-count') return { totalPages: document.numPages };
  return extractPdf(document, recognizer, mode === 'pdf-images');
}

const [source = '', , mode] = process.argv.slice(2);
const result = JSON.stringify(await parse(source, mode));
// The recognizer's thread would keep the process alive.
process.stdout.write(result, () => process.exit(0));
