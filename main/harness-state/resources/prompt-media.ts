import { fileURLToPath } from 'node:url';
import type { PrivateAttachment } from '../../contracts/harness/private-records.ts';
import { isMediaMime, MAX_MEDIA_BYTES } from '../../contracts/media/types.ts';
import { FileChangedError, SteadyFile } from '../../support/steady-file.ts';

/** Puts the bytes of a small media file into the attachment, so that they travel inside the prompt. */
export async function withPromptImageBytes(attachment: PrivateAttachment): Promise<PrivateAttachment> {
  const { uri, mimeType, byteSize } = attachment;
  if (!isMediaMime(mimeType) || byteSize < 1 || byteSize > MAX_MEDIA_BYTES) return attachment;
  const file = await SteadyFile.open(fileURLToPath(uri));
  try {
    if (file.size !== byteSize) throw new Error('Changed prompt media');
    const bytes = await file.read(0, byteSize).catch(renamed('Incomplete prompt media'));
    await file.assertUnchanged().catch(renamed('Changed prompt media'));
    return {
      ...attachment,
      dataUrl: `data:${mimeType};base64,${Buffer.from(bytes.buffer).toString('base64')}`,
    };
  } finally {
    await file.close();
  }
}

function renamed(message: string): (cause: unknown) => never {
  return (cause) => {
    throw cause instanceof FileChangedError ? new Error(message, { cause }) : cause;
  };
}
