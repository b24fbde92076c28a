import { cutWhole } from '../../contracts/values/text.ts';
import { isDeviceName, withoutUnsafeCharacters } from '../../support/file-names.ts';
import { extensionOf } from './types.ts';

const MAX_NAME_LENGTH = 60;
const EXTENSION = /\.[A-Za-z][A-Za-z\d]{0,9}$/;

/** A name from a connector as a short file name with an extension. A long one loses the end of its stem. */
export function safeFilename(name: string | undefined, mimeType: string): string {
  const safe = withoutUnsafeCharacters(name?.split(/[/\\]/).at(-1) ?? '');
  const [own = ''] = EXTENSION.exec(safe) ?? [];
  const stem = cutWhole(safe.slice(0, safe.length - own.length), MAX_NAME_LENGTH - own.length);
  if (/^\.*$/.test(stem + own) || isDeviceName(stem + own)) return `attachment${extensionOf(mimeType)}`;
  return stem + (own || extensionOf(mimeType));
}

/** "report (2).pdf" for the second try. */
export function numberedFilename(name: string, attempt: number): string {
  if (attempt === 1) return name;
  const dot = name.lastIndexOf('.');
  const end = dot > 0 ? dot : name.length;
  return `${name.slice(0, end)} (${attempt})${name.slice(end)}`;
}
