import { stat } from 'node:fs/promises';
import { extname } from 'node:path';
import { cutWhole, kilobytes } from '../contracts/values/text.ts';
import { inExactFolder } from '../support/exact-path.ts';
import { NoPlainFileError, readSteadyFile } from '../support/steady-file.ts';
import { runThread, threadBeside } from '../support/threads.ts';
import {
  MAX_OFFICE_SOURCE_BYTES,
  OfficeTextError,
  officeTextKind,
  type OfficeTextKind,
} from './office-kinds.ts';

const FILE_TEXT_MAX_LENGTH = 1_000_000;
const MAX_TEXT_FILE_BYTES = 4_194_304;

const TEXT_FILE = /^\.(?:md|markdown|txt|text|csv|tsv|jsonl?|xml|html?|ya?ml|log|eml|ics|ini|toml|sql)$/;

type FileText =
  | { readonly kind: 'pdf' }
  | { readonly kind: 'text'; readonly text: string; readonly truncated: boolean };

/** A large workbook takes seconds, so it is read in a thread. */
export async function extractOffice(bytes: Uint8Array, kind: OfficeTextKind): Promise<string> {
  const entry = threadBeside(import.meta.url, 'office-text-thread');
  if (entry === null) return (await import('./office-text.ts')).extractOfficeText(bytes, kind);
  try {
    return (await runThread(entry, { bytes, kind })) as string;
  } catch (cause) {
    // Errors lose their class on the way between threads.
    const { name, message } = cause as Error;
    throw name === 'OfficeTextError' ? new OfficeTextError(message, { cause }) : cause;
  }
}

/** `path` is a real one. A PDF is only recognised here; the media service converts it. Errors name the file by `label`. */
export async function readFileText(path: string, label: string): Promise<FileText> {
  const extension = extname(path).toLowerCase();
  if (extension === '.pdf') return { kind: 'pdf' };
  const text = await readWholeText(path, extension, label);
  return {
    kind: 'text',
    text: cutWhole(text, FILE_TEXT_MAX_LENGTH),
    truncated: text.length > FILE_TEXT_MAX_LENGTH,
  };
}

async function readWholeText(path: string, extension: string, label: string): Promise<string> {
  if (TEXT_FILE.test(extension))
    return new TextDecoder().decode(await readBounded(path, MAX_TEXT_FILE_BYTES, label));
  const kind = officeTextKind(extension);
  if (!kind) {
    throw new Error(
      `Only text files (.md, .txt, .csv, .json and similar), Word, Excel and PowerPoint files, and PDFs can be read as text. ${label} is none of these.`,
    );
  }
  const bytes = await readBounded(path, MAX_OFFICE_SOURCE_BYTES, label);
  try {
    return await extractOffice(bytes, kind);
  } catch (cause) {
    throw cause instanceof OfficeTextError ? new Error(`${label}: ${cause.message}`, { cause }) : cause;
  }
}

async function readBounded(path: string, maxBytes: number, label: string): Promise<Uint8Array> {
  const read = (place: string) => readSteadyFile(place, maxBytes);
  const bytes = await inExactFolder(path, read).catch((cause: unknown) => {
    throw cause instanceof NoPlainFileError ? new Error(`${label} is not a file.`, { cause }) : cause;
  });
  if (bytes) return bytes;
  const { size } = await stat(path);
  throw new Error(
    `${label} is ${kilobytes(size)}, too large to read as text (limit ${kilobytes(maxBytes)}).`,
  );
}
