import { truncateUtf8, utf8Size } from '../contracts/values/text.ts';

/** File systems count bytes, 255 at most; the rest is room for a number that makes the name unused. */
export const MAX_NAME_BYTES = 240;

/** Beside what paths reserve, the marks that turn text round and so disguise a file's ending. */
const UNSAFE_CHARACTERS = /[<>:"/\\|?*\p{Cc}\p{Bidi_Control}]/gu;

/** Some systems give these names to devices, whatever extension follows. */
const DEVICE_NAME = /^(?:con|prn|aux|nul|com[1-9]|lpt[1-9])(?:\..*)?$/i;

/** Systems leave these in any folder that somebody looks at. */
const SYSTEM_FILES: ReadonlySet<string> = new Set(['.DS_Store', 'Thumbs.db', 'desktop.ini']);

export function isDeviceName(name: string): boolean {
  return DEVICE_NAME.test(name);
}

export function isSystemFile(name: string): boolean {
  return SYSTEM_FILES.has(name);
}

/** Some systems also drop the dots and spaces at the end of a name. */
export function withoutUnsafeCharacters(name: string): string {
  return name.replace(UNSAFE_CHARACTERS, '_').replace(/(?<![. ])[. ]+$/, '');
}

/** A name from outside as one that every file system takes and none reads as a path. */
export function suggestedFileName(name: string): string {
  const safe = withoutUnsafeCharacters(name);
  const [ending = ''] = /(?<=.)\.[^. ]{1,16}$/u.exec(safe) ?? [];
  const stem = truncateUtf8(safe.slice(0, safe.length - ending.length), MAX_NAME_BYTES - utf8Size(ending));
  const cleaned = (stem + ending).replace(/[. ]+$/, '');
  return cleaned === '' || isDeviceName(cleaned) ? `attachment-${cleaned || 'download'}` : cleaned;
}
