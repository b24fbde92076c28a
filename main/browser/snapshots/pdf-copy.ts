/*
 * Makes a snapshot of a single PDF: it opens the source, confirms its kind, copies it in pieces
 * into a new folder and wraps the copy as a document with one entry. The digest of the copied
 * bytes serves as the revision, so equal files have equal revisions.
 */
import { mkdtemp } from 'node:fs/promises';
import path from 'node:path';
import { PreviewUnavailableError } from '../../contracts/ipc/previews.ts';
import { removeTree } from '../../support/remove-tree.ts';
import { identityOf, SteadyFile } from '../../support/steady-file.ts';
import { MAX_PDF_BYTES, pdfContent } from '../artifacts/content.ts';
import { writeCopy } from './copy.ts';
import { PreviewDocument } from './document.ts';

const entryPath = 'document.pdf';
const limits = { maxResourceBytes: MAX_PDF_BYTES, maxTotalBytes: 4 * MAX_PDF_BYTES, maxResourceCount: 256 };

/** Fails when the file is no PDF, is too large, or changes while it is copied. */
export async function createPdfPreviewDocument(
  sourcePath: string,
  snapshotDirectory: string,
  check: () => void,
): Promise<PreviewDocument> {
  const source = await SteadyFile.open(sourcePath);
  let directory: string | undefined;
  try {
    // Before the folder is made, so a file of another kind leaves nothing to remove.
    if ((await pdfContent(source)).kind !== 'binary') throw new PreviewUnavailableError();
    directory = await mkdtemp(path.join(snapshotDirectory, 'ostrel-pdf-preview-'));
    const file = path.join(directory, entryPath);
    const { byteSize, digest: revision } = await writeCopy(file, source.pieces(), check);
    const entries = new Map([[entryPath, { path: entryPath, file, mediaType: 'application/pdf', byteSize }]]);
    // Taken from the opened file, not from a second look at the path, which might by then lead to
    // another file.
    const sources = new Map([[sourcePath, identityOf(source.status)]]);
    return new PreviewDocument(
      { kind: 'pdf', directory, entryPath, entries, issues: [], revision, sources, limits },
      check,
    );
  } catch (error) {
    if (directory !== undefined) await removeTree(directory);
    throw error;
  } finally {
    await source.close();
  }
}
