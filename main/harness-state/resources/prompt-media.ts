import { fileURLToPath } from 'node:url';
import type { PrivateAttachment } from '../../contracts/harness/private-records.ts';
import { isMediaMime, MAX_MEDIA_BYTES, MEDIA_MIMES } from '../../contracts/media/types.ts';
import { nativeMediaType } from '../../support/native-media.ts';
import { FileChangedError, SteadyFile } from '../../support/steady-file.ts';

/**
 * Puts the bytes of a small media file into the attachment, so that they travel inside the prompt. What is only named
 * like a picture stays a file that the agent can open.
 */
export async function withPromptImageBytes(attachment: PrivateAttachment): Promise<PrivateAttachment> {
  const { uri, mimeType, byteSize } = attachment;
  if (!isMediaMime(mimeType) || byteSize < 1 || byteSize > MAX_MEDIA_BYTES) return attachment;
  const file = await SteadyFile.open(fileURLToPath(uri));
  try {
    if (file.size !== byteSize) throw new Error('Changed prompt media');
    const bytes = await file.read(0, byteSize).catch(renamed('Incomplete prompt media'));
    await file.assertUnchanged().catch(renamed('Changed prompt media'));
    const content = Buffer.from(bytes.buffer);
    const shown = nativeMediaType(content);
    if (!shown && MEDIA_MIMES[mimeType] === 'image') return attachment;
    const type = shown ?? mimeType;
    return { ...attachment, mimeType: type, dataUrl: `data:${type};base64,${content.toString('base64')}` };
  } finally {
    await file.close();
  }
}

function renamed(message: string): (cause: unknown) => never {
  return (cause) => {
    throw cause instanceof FileChangedError ? new Error(message, { cause }) : cause;
  };
}
