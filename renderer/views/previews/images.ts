import type { DesktopApi } from '../../../bridge/desktop-api.ts';
import type { OpaqueAttachmentHandleId } from '../../../main/contracts/harness/identifiers.ts';
import { MAX_ARTIFACT_PREVIEW_CHUNK_BYTES } from '../../../main/contracts/ipc/limits.ts';
import { resultOf } from '../chats/state/relay.ts';

/** The bytes of an open picture, or of one that is embedded in an open text. */
export async function readImage(
  artifacts: DesktopApi['artifacts'],
  previewHandleId: string,
  mimeType: string,
): Promise<Blob | null> {
  const chunks: BlobPart[] = [];
  for (let offset = 0; ; offset += MAX_ARTIFACT_PREVIEW_CHUNK_BYTES) {
    const length = MAX_ARTIFACT_PREVIEW_CHUNK_BYTES;
    const chunk = await resultOf(artifacts.read({ previewHandleId, offset, length }));
    if (!chunk.ok) return null;
    chunks.push(chunk.value.bytes);
    if (chunk.value.eof) return new Blob(chunks, { type: mimeType });
  }
}

const MAX_SMALL_PREVIEW_BYTES = 10_000_000;

let lastLoad: Promise<unknown> = Promise.resolve();

/** One at a time: only so many files may be open, however many a chat shows. */
function loadInTurn(load: () => Promise<Blob | null>): Promise<Blob | null> {
  const loading = lastLoad.then(load);
  lastLoad = loading;
  return loading;
}

async function loadImage(
  artifacts: DesktopApi['artifacts'],
  attachmentHandleId: OpaqueAttachmentHandleId,
  maxBytes = Number.POSITIVE_INFINITY,
): Promise<Blob | null> {
  const prepared = await resultOf(artifacts.prepare(attachmentHandleId));
  if (!prepared.ok) return null;
  const { previewHandleId, content, mimeType, byteSize } = prepared.value;
  const isImage = content.kind === 'binary' && content.media === 'image' && byteSize <= maxBytes;
  const blob = isImage ? await readImage(artifacts, previewHandleId, mimeType) : null;
  void resultOf(artifacts.close(previewHandleId));
  return blob;
}

/** For a small preview; null for a picture that takes long to read. */
export function loadAttachedImage(
  artifacts: DesktopApi['artifacts'],
  attachmentHandleId: OpaqueAttachmentHandleId,
): Promise<Blob | null> {
  return loadInTurn(() => loadImage(artifacts, attachmentHandleId, MAX_SMALL_PREVIEW_BYTES));
}

/** A picture file that a text refers to. */
export function loadMarkdownImage(
  { files, artifacts }: Pick<DesktopApi, 'files' | 'artifacts'>,
  request: Parameters<DesktopApi['files']['resolveMarkdownImage']>[0],
): Promise<Blob | null> {
  return loadInTurn(async () => {
    const found = await resultOf(files.resolveMarkdownImage(request));
    const file = found.ok ? found.value[0] : undefined;
    return file ? loadImage(artifacts, file.attachmentHandleId) : null;
  });
}
