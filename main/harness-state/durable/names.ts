import { isDeviceName } from '../../support/file-names.ts';
import { OFFICE_MIME_TYPES } from '../resources/media-types.ts';

// The engine's plugin recognises an attachment by these two names.
export const CONTENT_NAME = 'content';
const TOOL_SOURCE_NAME = 'tool-source';

const MAX_NAME_BYTES = 255;

const EXTENSIONS: ReadonlyMap<string, string> = new Map([
  ...Object.entries(OFFICE_MIME_TYPES).map(([extension, type]) => [type, extension] as const),
  ['application/vnd.ms-excel.sheet.macroenabled.12', '.xlsm'],
  ['application/pdf', '.pdf'],
  ['text/csv', '.csv'],
  ['text/plain', '.txt'],
]);

/** Tools tell a file's format by its extension. */
export function toolFilename(file: { readonly displayName: string; readonly mimeType: string }): string {
  const extension = /\.[a-z\d]{1,16}$/.exec(file.displayName.replace(/[ .]+$/, '').toLowerCase())?.[0];
  return TOOL_SOURCE_NAME + (extension ?? EXTENSIONS.get(file.mimeType.toLowerCase()) ?? '');
}

/** The member's name for a file, as every file system takes it. */
export function portableName(displayName: string): string {
  const name = displayName.replace(/[<>:"/\\|?*\p{Cc}]/gu, '_').replace(/[ .]+$/, '') || 'attachment';
  return isDeviceName(name) ? `_${name}` : name;
}

export function externalFilename(displayName: string): string {
  const name = portableName(displayName);
  if (Buffer.byteLength(name) > MAX_NAME_BYTES) throw new Error('Attachment filename too long');
  return name;
}
