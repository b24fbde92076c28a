/*
 * Sorts the files of one message into images, documents and text notes for a plan's agent. Images
 * that have a data URL are passed on as they are, as are PDFs for claude-code; what else has a
 * known type goes through the given conversion, and its outcome is written as a note under the
 * file's heading. The files are handled one after another and share one budget for page images, so
 * an early PDF can leave less room for a later one.
 */
import { createReadStream } from 'node:fs';
import { buffer } from 'node:stream/consumers';
import { fileURLToPath } from 'node:url';
import type { PlanCliId } from '../../contracts/ipc/plan-providers.ts';
import { mediaFailureResult } from '../../contracts/media/failures.ts';
import { attachmentReferenceHeading } from '../../contracts/media/prompt-files.ts';
import type { MediaRequest, MediaResult } from '../../contracts/media/requests.ts';
import { MAX_MEDIA_SOURCE_BYTES, MEDIA_MIMES, mediaMimeForFile } from '../../contracts/media/types.ts';
import type { PlanDocument, PlanImage } from './runner.ts';

/** Characters of data URL that the page images of one message may take. */
const PAGE_IMAGE_BUDGET = 25_165_824;

interface PlanAttachedFile {
  readonly uri: string;
  readonly mimeType: string;
  readonly displayName: string;
  readonly dataUrl?: string | undefined;
}

export type PlanMediaConversion = (
  request: Pick<MediaRequest, 'sessionId' | 'filename' | 'mime' | 'data'>,
  signal: AbortSignal,
) => Promise<MediaResult>;

interface PlanAttachmentInput {
  readonly cli: PlanCliId;
  readonly sessionId: string;
  readonly files: readonly PlanAttachedFile[];
  readonly convert?: PlanMediaConversion | undefined;
}

interface PlanAttachmentContent {
  readonly images: PlanImage[];
  readonly documents: PlanDocument[];
  readonly notes: string[];
}

/** What the agent is sent of a message's files. A failed conversion becomes a note; only an abort rejects. */
export async function planAttachmentContent(
  { cli, sessionId, files, convert }: PlanAttachmentInput,
  signal: AbortSignal,
): Promise<PlanAttachmentContent> {
  const content: PlanAttachmentContent = { images: [], documents: [], notes: [] };
  let budget = PAGE_IMAGE_BUDGET;
  for (const file of files) {
    const { mimeType, displayName, dataUrl } = file;
    const mime = mediaMimeForFile(mimeType, displayName);
    // A file of unknown type is left out without a note.
    if (!mime) continue;
    if (MEDIA_MIMES[mime] === 'image') {
      if (dataUrl) content.images.push({ mimeType, dataUrl });
      continue;
    }
    // For another CLI, or without a data URL, a PDF goes on to the conversion below.
    if (MEDIA_MIMES[mime] === 'pdf' && dataUrl && cli === 'claude-code') {
      content.documents.push({ name: displayName, dataUrl });
      continue;
    }
    if (!convert) continue;

    let result: MediaResult;
    try {
      // The file is read inside the try as well, so one that cannot be read becomes a note just
      // like a failed conversion.
      result = await convert({ sessionId, filename: displayName, mime, data: await fileData(file) }, signal);
    } catch (error) {
      if (signal.aborted) throw error;
      result = mediaFailureResult(error);
    }
    const heading = attachmentReferenceHeading(displayName);
    if (result.kind === 'error') {
      content.notes.push(`${heading}\n${result.code ? `[${result.code}] ` : ''}${result.message}`);
    }
    if (result.kind !== 'text') continue;

    const lines = [heading, result.text];
    if (result.pdfImages) {
      const included: number[] = [];
      for (const { page, mime, data } of result.pdfImages.pages) {
        const pageUrl = `data:${mime};base64,${data}`;
        // Stops at the first page that does not fit instead of looking for smaller ones. With 100
        // left and pages of 60, 50 and 30, only the first is sent, although the third would fit
        // too.
        if (pageUrl.length > budget) break;
        budget -= pageUrl.length;
        content.images.push({ mimeType: mime, dataUrl: pageUrl });
        included.push(page);
      }
      lines.push(pageCoverage(displayName, included, result.pdfImages.totalPages));
    }
    // Compared with undefined because 0 is a valid position.
    if (result.nextStartSeconds !== undefined) {
      lines.push(
        `The transcript stops at ${result.nextStartSeconds} seconds; the rest of the recording has not been transcribed.`,
      );
    }
    content.notes.push(lines.join('\n'));
  }
  return content;
}

function pageCoverage(name: string, included: readonly number[], totalPages: number): string {
  // With pages 1 and 2 of 5 this reads "included pages 1, 2 of 5", and the sentence about
  // incomplete coverage follows.
  const coverage = `PDF page images for ${JSON.stringify(name)}: included pages ${included.join(', ') || 'none'} of ${totalPages}.`;
  return included.length < totalPages
    ? `${coverage} Visual coverage is incomplete because of rendering or media limits; do not claim to have visually inspected omitted pages.`
    : coverage;
}

/** In base64. One byte past the limit is read, so that the conversion can tell that the file is too large. */
async function fileData({ uri, dataUrl }: PlanAttachedFile): Promise<string> {
  // What follows the first comma is taken as base64 without being decoded or checked.
  if (dataUrl?.includes(',')) return dataUrl.slice(dataUrl.indexOf(',') + 1);
  // The end position is inclusive and counts from 0, which is what yields the one extra byte.
  const bytes = await buffer(createReadStream(fileURLToPath(uri), { end: MAX_MEDIA_SOURCE_BYTES }));
  return bytes.toString('base64');
}
