/*
 * Picks the kind of viewer for an artifact from its name and declared type, and checks that the
 * bytes of a picture begin as its type demands. Office files are sorted out first, then the table
 * of kinds is searched from the top.
 */
import path from 'node:path';

const OFFICE_TYPES = [
  'application/msword',
  'application/vnd.ms-powerpoint',
  'application/vnd.openxmlformats-officedocument.wordprocessingml.document',
  'application/vnd.openxmlformats-officedocument.presentationml.presentation',
];

/** The first bytes of each picture format, read as Latin-1. */
const RASTER_SIGNATURES = new Map([
  ['image/avif', /^.{4}ftypavi[fs]/s],
  ['image/bmp', /^BM/],
  ['image/gif', /^GIF8[79]a/],
  ['image/jpeg', /^\xff\xd8\xff/],
  ['image/png', /^\x89PNG\r\n\x1a\n/],
  ['image/webp', /^RIFF.{4}WEBP/s],
]);
/**
 * Must cover the longest signature: AVIF and WebP need twelve bytes.
 */
export const SIGNATURE_BYTES = 16;

/** The first row whose extension or type matches decides. */
const KINDS = [
  ['html', /^\.(?:html?|xhtml)$/, /^(?:text\/html|application\/xhtml\+xml)$/],
  ['pdf', /^\.pdf$/, /^application\/pdf$/],
  ['image', /^\.(?:avif|bmp|gif|jpe?g|png|webp)$/, /^image\/(?:avif|bmp|gif|jpeg|png|webp)$/],
  ['csv', /^\.csv$/, /^text\/csv$/],
  ['workbook', /^\.xlsx$/, /^application\/vnd\.openxmlformats-officedocument\.spreadsheetml\.sheet$/],
  ['markdown', /^\.(?:md|markdown)$/, /^text\/markdown$/],
  ['json', /^\.json$/, /^application\/json$/],
  ['yaml', /^\.ya?ml$/, /^(?:application|text)\/yaml$/],
  ['source', /^\.(?:css|jsx?|sql|tsx?|xml)$/, null],
  ['plain', /^\.(?:log|toml|txt)$/, /^text\//],
] as const;

export interface ArtifactName {
  readonly displayName: string;
  readonly mimeType: string;
}

const extensionOf = ({ displayName }: ArtifactName) => path.posix.extname(displayName).toLowerCase();

/** Null for what has no viewer, Word and PowerPoint files among them. */
export function artifactKind(artifact: ArtifactName): (typeof KINDS)[number][0] | null {
  // Goes first, since a `.docx` declared as `text/plain` would otherwise match the `plain` row.
  if (isExternalOfficeArtifact(artifact)) return null;
  const [extension, type] = [extensionOf(artifact), artifact.mimeType.toLowerCase()];
  // Order matters: `a.css` of type `text/css` is `source`, because that row comes before `plain`,
  // which takes whatever begins with `text/`.
  return KINDS.find(([, extensions, types]) => extensions.test(extension) || types?.test(type))?.[0] ?? null;
}

function isExternalOfficeArtifact({ displayName, mimeType }: ArtifactName): boolean {
  const [type = ''] = mimeType.toLowerCase().split(';');
  return /\.(?:docx?|pptx?)$/i.test(displayName) || OFFICE_TYPES.includes(type.trim());
}

/** The extension goes before the declared type. */
export function rasterImageType(artifact: ArtifactName): string {
  // `photo.JPG` gives `image/jpeg`. An extension that has no signature leaves the declared type,
  // which need not be a picture's.
  const byExtension = `image/${extensionOf(artifact).slice(1).replace('jpg', 'jpeg')}`;
  return RASTER_SIGNATURES.has(byExtension) ? byExtension : artifact.mimeType.toLowerCase();
}

export function validRasterSignature(mimeType: string, bytes: Uint8Array): boolean {
  // One character for each byte, so `\x89` in a pattern means the byte 0x89. Fewer bytes than a
  // signature needs simply fail to match.
  const head = String.fromCharCode(...bytes.subarray(0, SIGNATURE_BYTES));
  return RASTER_SIGNATURES.get(mimeType)?.test(head) ?? false;
}
