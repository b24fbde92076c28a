/**
 * Tells a file's media type from the extension of its name alone, without looking at the content,
 * and falls back to a general binary type.
 */
const UNKNOWN_TYPE = 'application/octet-stream';

const OFFICE = 'application/vnd.openxmlformats-officedocument';

const TYPES_BY_EXTENSION: ReadonlyMap<string, string> = new Map([
  ['avif', 'image/avif'],
  ['bmp', 'image/bmp'],
  ['csv', 'text/csv'],
  ['docx', `${OFFICE}.wordprocessingml.document`],
  ['gif', 'image/gif'],
  ['htm', 'text/html'],
  ['html', 'text/html'],
  ['jpeg', 'image/jpeg'],
  ['jpg', 'image/jpeg'],
  ['json', 'application/json'],
  ['md', 'text/markdown'],
  ['pdf', 'application/pdf'],
  ['png', 'image/png'],
  ['pptx', `${OFFICE}.presentationml.presentation`],
  ['svg', 'image/svg+xml'],
  ['txt', 'text/plain'],
  ['webp', 'image/webp'],
  ['xlsx', `${OFFICE}.spreadsheetml.sheet`],
  ['yaml', 'application/yaml'],
  ['yml', 'application/yaml'],
  ['zip', 'application/zip'],
]);

/** The media type of a file that a member chose, as its name tells it. */
export function mimeTypeFor(path: string): string {
  // Some character other than a slash must precede the last dot: '/a/b.PDF' gives 'PDF', which is
  // lower-cased for the lookup, while '/a/.png' gives no extension.
  const extension = /[^/\\]\.([^./\\]*)$/.exec(path)?.[1] ?? '';
  return TYPES_BY_EXTENSION.get(extension.toLowerCase()) ?? UNKNOWN_TYPE;
}
