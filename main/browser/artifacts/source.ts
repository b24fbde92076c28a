import type { ArtifactPreviewContent } from '../../contracts/ipc/artifact-preview.ts';
import type { EmbeddedMarkdownMedia } from '../../contracts/ipc/markdown-media.ts';
import type { SteadyFile } from '../../support/steady-file.ts';

export const MARKDOWN_SOURCE_MAX_BYTES = 16 * 1024 * 1024;

export type ReadableFile = Pick<SteadyFile, 'size' | 'read'>;

/** Keeps a picture's bytes for the viewer to read later. */
export type RegisterImage = (
  mimeType: Extract<EmbeddedMarkdownMedia, { kind: 'image' }>['mimeType'],
  bytes: Uint8Array,
) => EmbeddedMarkdownMedia;

export const invalidContent: ArtifactPreviewContent = { kind: 'unsupported', reasonCode: 'invalid-content' };
export const tooLarge: ArtifactPreviewContent = { kind: 'unsupported', reasonCode: 'preview-too-large' };

/** Null for malformed bytes. With `isCut`, half a character at the end is dropped. */
export function decodeUtf8(bytes: Uint8Array, isCut = false): string | null {
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes, { stream: isCut });
  } catch {
    return null;
  }
}

/** The beginning of a file, or null when it is no text. */
export async function readBoundedUtf8(file: ReadableFile, maxBytes: number) {
  const bytes = await file.read(0, Math.min(file.size, maxBytes));
  const truncated = file.size > maxBytes;
  const text = bytes.includes(0) ? null : decodeUtf8(bytes, truncated);
  return text === null ? null : { text: text.replace(/^\uFEFF/, ''), truncated };
}
