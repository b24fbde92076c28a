/**
 * Relates MIME types, file endings and first bytes by lookups in two fixed tables. One way leads
 * from a type to an ending for a new name, the other from a name or its bytes to a type.
 */
export const UNKNOWN_MIME_TYPE = 'application/octet-stream';

const EXTENSIONS: ReadonlyMap<string, string> = new Map([
  ['application/vnd.openxmlformats-officedocument.wordprocessingml.document', '.docx'],
  ['application/vnd.openxmlformats-officedocument.spreadsheetml.sheet', '.xlsx'],
  ['application/vnd.openxmlformats-officedocument.presentationml.presentation', '.pptx'],
  ['application/pdf', '.pdf'],
  ['image/png', '.png'],
  ['image/jpeg', '.jpg'],
  ['image/gif', '.gif'],
  ['image/webp', '.webp'],
  ['audio/wav', '.wav'],
  ['audio/mpeg', '.mp3'],
  ['application/zip', '.zip'],
  ['text/plain', '.txt'],
  ['text/csv', '.csv'],
  ['application/json', '.json'],
  ['text/html', '.html'],
  ['message/rfc822', '.eml'],
  ['application/vnd.ms-outlook', '.msg'],
]);

/**
 * Each character stands for one byte, as in the head that `signature` builds. That head has eight
 * bytes, just enough for the PNG start; a longer one would not match.
 */
const SIGNATURES: readonly (readonly [start: string, mimeType: string])[] = [
  ['%PDF-', 'application/pdf'],
  ['\x89PNG\r\n\x1a\n', 'image/png'],
  ['\xff\xd8\xff', 'image/jpeg'],
  ['GIF87a', 'image/gif'],
  ['GIF89a', 'image/gif'],
  ['PK\x03\x04', 'application/zip'],
];

/**
 * Takes a bare type only: "text/csv; charset=utf-8" does not pass.
 */
export function isMimeType(value: unknown): value is string {
  return typeof value === 'string' && /^[\w.+-]{1,127}\/[\w.+-]{1,127}$/.test(value);
}

export function extensionOf(mimeType: string): string {
  return EXTENSIONS.get(mimeType) ?? '.bin';
}

/** The type that the first bytes show. */
export function signature(bytes: Uint8Array): string | null {
  const head = String.fromCharCode(...bytes.subarray(0, 8));
  return SIGNATURES.find(([start]) => head.startsWith(start))?.[1] ?? null;
}

/** By the name first: an office document's bytes only say that it is an archive. */
export function connectorFileMimeType(bytes: Uint8Array, name: string): string {
  const ending = /\.[a-z\d]{1,10}$/.exec(name.toLowerCase())?.[0];
  // "Report.XLSX" is found as ".xlsx". An ending outside the table, such as ".jpeg", leaves the
  // choice to the bytes.
  const [byName] = [...EXTENSIONS].find(([, extension]) => extension === ending) ?? [];
  return byName ?? signature(bytes) ?? UNKNOWN_MIME_TYPE;
}
