const DOCUMENT_NAME = /\.(?:docx?|pptx?)$/i;
const DOCUMENT_TYPES = new Set([
  'application/msword',
  'application/vnd.ms-powerpoint',
  'application/vnd.openxmlformats-officedocument.wordprocessingml.document',
  'application/vnd.openxmlformats-officedocument.presentationml.presentation',
]);
const TAB_WIDTH = 4;

export function isWordOrPowerPointFile(file: {
  readonly mimeType?: string | null;
  readonly displayName: string;
}): boolean {
  const type = file.mimeType?.split(';', 1)[0]?.trim().toLowerCase() ?? '';
  return DOCUMENT_NAME.test(file.displayName) || DOCUMENT_TYPES.has(type);
}

/** How many columns a line of code takes, its tabs included. */
export function visualColumnWidth(line: string): number {
  let columns = 0;
  for (const character of line) columns += character === '\t' ? TAB_WIDTH - (columns % TAB_WIDTH) : 1;
  return columns;
}
