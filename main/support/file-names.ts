import { cutWhole } from '../contracts/values/text.ts';

const LONGEST_SUGGESTION = 240;

/** Some systems give these names to devices, whatever extension follows. */
const DEVICE_NAME = /^(?:con|prn|aux|nul|com[1-9]|lpt[1-9])(?:\..*)?$/i;

function isDeviceName(name: string): boolean {
  return DEVICE_NAME.test(name);
}

/** A name from outside as one that every file system takes and none reads as a path. */
export function suggestedFileName(name: string): string {
  const cleaned = cutWhole(name.replace(/[<>:"/\\|?*\p{Cc}]/gu, '_'), LONGEST_SUGGESTION).replace(
    /[. ]+$/,
    '',
  );
  return cleaned === '' || isDeviceName(cleaned) ? `attachment-${cleaned || 'download'}` : cleaned;
}
