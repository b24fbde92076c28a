import { base64Length } from '../media/base64.ts';
import { isMediaMime } from '../media/types.ts';
import { MAX_PROMPT_IMAGE_BYTES } from './limits.ts';

/** Whether a data URL holds exactly the file that it is said to hold: this type, this many bytes. */
export function validPromptImageDataUrl(dataUrl: string, mimeType: string, byteSize: number): boolean {
  if (!isMediaMime(mimeType) || !Number.isInteger(byteSize)) return false;
  if (byteSize < 1 || byteSize > MAX_PROMPT_IMAGE_BYTES) return false;
  const start = `data:${mimeType};base64,`;
  const padding = (3 - (byteSize % 3)) % 3;
  const digits = base64Length(byteSize) - padding;
  return (
    dataUrl.length === start.length + digits + padding &&
    dataUrl.startsWith(start) &&
    dataUrl.endsWith('='.repeat(padding)) &&
    /^[A-Za-z\d+/]+$/.test(dataUrl.slice(start.length, start.length + digits))
  );
}
