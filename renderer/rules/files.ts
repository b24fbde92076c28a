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

/** The files that a paste brings. Office programs put a picture of the copied text beside it, which nobody wants. */
export function pastedFiles({ files, types }: Pick<DataTransfer, 'files' | 'types'>): File[] {
  return types.includes('text/html') && types.includes('text/plain') ? [] : [...files];
}

/** How many columns a line of code takes, its tabs included. */
export function visualColumnWidth(line: string): number {
  let columns = 0;
  for (const character of line) columns += character === '\t' ? TAB_WIDTH - (columns % TAB_WIDTH) : 1;
  return columns;
}

const UNITS = ['byte', 'kilobyte', 'megabyte', 'gigabyte'] as const;

export function fileSizeText(bytes: number, region: string): string {
  const power = Math.min(Math.floor(Math.log10(Math.max(bytes, 1)) / 3), UNITS.length - 1);
  return new Intl.NumberFormat(region, {
    style: 'unit',
    unit: UNITS[power] ?? 'byte',
    // The short form of the smallest unit has no plural: "6 byte".
    unitDisplay: power === 0 ? 'long' : 'short',
    maximumFractionDigits: power > 1 ? 1 : 0,
  }).format(bytes / 1000 ** power);
}
