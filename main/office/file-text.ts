import { stat } from 'node:fs/promises';
import { extname } from 'node:path';
import { cutWhole, kilobytes } from '../contracts/values/text.ts';
import { NoPlainFileError, readSteadyFile } from '../support/steady-file.ts';

const FILE_TEXT_MAX_LENGTH = 1_000_000;
const MAX_TEXT_FILE_BYTES = 4_194_304;

const TEXT_FILE = /^\.(?:md|markdown|txt|text|csv|tsv|jsonl?|xml|html?|ya?ml|log|eml|ics|ini|toml|sql)$/;
const OFFICE_FILE = /^\.(?:doc|xls|ppt)[xm]$/;

type FileText =
  | { readonly kind: 'pdf' }
  | { readonly kind: 'text'; readonly text: string; readonly truncated: boolean };

/** A PDF is only recognised here; the media service converts it. Errors name the file by `label`. */
export async function readFileText(path: string, label: string): Promise<FileText> {
  const extension = extname(path).toLowerCase();
  if (extension === '.pdf') return { kind: 'pdf' };
  // Absent: the extraction of text from Office files.
  if (OFFICE_FILE.test(extension)) throw new Error(`${label}: Office files can't be converted to text here.`);
  if (!TEXT_FILE.test(extension)) {
    throw new Error(
      `Only text files (.md, .txt, .csv, .json and similar), Word, Excel and PowerPoint files, and PDFs can be read as text. ${label} is none of these.`,
    );
  }
  const bytes = await readSteadyFile(path, MAX_TEXT_FILE_BYTES).catch((cause: unknown) => {
    throw cause instanceof NoPlainFileError ? new Error(`${label} is not a file.`, { cause }) : cause;
  });
  if (!bytes) {
    const { size } = await stat(path);
    throw new Error(
      `${label} is ${kilobytes(size)}, too large to read as text (limit ${kilobytes(MAX_TEXT_FILE_BYTES)}).`,
    );
  }
  const text = new TextDecoder().decode(bytes);
  return {
    kind: 'text',
    text: cutWhole(text, FILE_TEXT_MAX_LENGTH),
    truncated: text.length > FILE_TEXT_MAX_LENGTH,
  };
}
