/*
 * Decides how a file is previewed and prepares what the viewer needs. `prepareArtifactContent`
 * gets the kind from the name and type, then checks the size and leading bytes of PDFs and images,
 * or reads and converts text, Markdown, CSV and workbooks. PDFs and images yield only a marker of
 * their medium, not their bytes. Refusals come back as `unsupported` results with a reason.
 */
import type { ArtifactPreviewContent } from '../../contracts/ipc/artifact-preview.ts';
import { MAX_ARTIFACT_PREVIEW_TEXT_CHARS } from '../../contracts/ipc/limits.ts';
import { prepareCsv } from './csv-sheet.ts';
import {
  artifactKind,
  rasterImageType,
  SIGNATURE_BYTES,
  validRasterSignature,
  type ArtifactName,
} from './kinds.ts';
import {
  invalidContent,
  MARKDOWN_SOURCE_MAX_BYTES,
  readBoundedUtf8,
  tooLarge,
  type ReadableFile,
  type RegisterImage,
} from './source.ts';

export const MAX_PDF_BYTES = 50 * 1024 * 1024;
const MAX_IMAGE_BYTES = 25 * 1024 * 1024;
/** Never more bytes than the window takes characters. */
const MAX_TEXT_BYTES = MAX_ARTIFACT_PREVIEW_TEXT_CHARS;

interface ArtifactInput extends ArtifactName {
  readonly file: ReadableFile;
  readonly registerImage: RegisterImage;
}

/**
 * What the viewers show of a file. Bad content is a result, not an error. Markdown that is shown whole and as stored
 * has an empty `revision`, for the caller to fill in or remove.
 */
export async function prepareArtifactContent(input: ArtifactInput): Promise<ArtifactPreviewContent> {
  const { file } = input;
  const kind = artifactKind(input);
  switch (kind) {
    case null:
      return { kind: 'unsupported', reasonCode: 'unsupported-format' };
    case 'html':
      return { kind: 'unsupported', reasonCode: 'html-requires-isolation' };
    case 'pdf':
      return pdfContent(file);
    case 'image':
      // The stated size is checked first, so an image that is too large is not read at all.
      if (file.size > MAX_IMAGE_BYTES) return tooLarge;
      return validRasterSignature(rasterImageType(input), await head(file))
        ? { kind: 'binary', media: 'image' }
        : invalidContent;
    case 'csv':
      return prepareCsv(file);
    case 'workbook':
      // Loaded on demand, so previews of other kinds do not pay for the workbook reader.
      return (await import('./workbook/workbook.ts')).prepareXlsx(file);
    case 'markdown':
      return prepareMarkdownFile(input);
    default: {
      const source = await readBoundedUtf8(file, MAX_TEXT_BYTES);
      // The kinds left over are text languages, so the kind itself becomes the `language`.
      return source ? { kind: 'text', language: kind, ...source } : invalidContent;
    }
  }
}

export async function pdfContent(file: ReadableFile): Promise<ArtifactPreviewContent> {
  if (file.size > MAX_PDF_BYTES) return tooLarge;
  const isPdf = String.fromCharCode(...(await head(file))).startsWith('%PDF-');
  return isPdf ? { kind: 'binary', media: 'pdf' } : invalidContent;
}

function head(file: ReadableFile): Promise<Uint8Array> {
  // Bounded by the size, so a file shorter than a signature is not read past its end; its few
  // bytes then fail the comparison.
  return file.read(0, Math.min(file.size, SIGNATURE_BYTES));
}

async function prepareMarkdownFile({ file, registerImage }: ArtifactInput): Promise<ArtifactPreviewContent> {
  const source = await readBoundedUtf8(file, MARKDOWN_SOURCE_MAX_BYTES);
  if (!source) return invalidContent;
  const { prepareMarkdown } = await import('./markdown.ts');
  const shown = prepareMarkdown(source.text, registerImage);
  const truncated = source.truncated || shown.truncated;
  // A replaced data URL changes the text, so such a preview gets no revision even when nothing was
  // cut.
  const isAsStored = !truncated && shown.text === source.text;
  // `truncated` follows the spread because `shown` knows only of its own cut, not of one made
  // while reading.
  return { kind: 'text', language: 'markdown', ...shown, truncated, ...(isAsStored && { revision: '' }) };
}
