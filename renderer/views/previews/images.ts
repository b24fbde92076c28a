import type { DesktopApi } from '../../../bridge/desktop-api.ts';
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

let lastLoad: Promise<unknown> = Promise.resolve();

/** A picture file that a text refers to. One at a time: only so many files may be open, however many a text names. */
export function loadMarkdownImage(
  { files, artifacts }: Pick<DesktopApi, 'files' | 'artifacts'>,
  request: Parameters<DesktopApi['files']['resolveMarkdownImage']>[0],
): Promise<Blob | null> {
  const load = lastLoad.then(async () => {
    const found = await resultOf(files.resolveMarkdownImage(request));
    const file = found.ok ? found.value[0] : undefined;
    const prepared = file && (await resultOf(artifacts.prepare(file.attachmentHandleId)));
    if (!prepared?.ok) return null;
    const { previewHandleId, content, mimeType } = prepared.value;
    const isImage = content.kind === 'binary' && content.media === 'image';
    const blob = isImage ? await readImage(artifacts, previewHandleId, mimeType) : null;
    void resultOf(artifacts.close(previewHandleId));
    return blob;
  });
  lastLoad = load;
  return load;
}
