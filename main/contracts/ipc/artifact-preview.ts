/*
 * Turns unknown values into typed previews of a file, or throws. A handle has its content measured
 * first, then read by its kind, and text content then passes rules that span several fields. The
 * bytes come as separate chunks, which name the handle, their offset and whether the end is
 * reached.
 */
import type { WindowErrorName } from './error-names.ts';
import { optional } from '../values/record-reader.ts';
import { isPlainRecord } from '../values/records.ts';
import {
  assertJsonBound,
  DesktopContractError,
  desktopList,
  desktopRecord,
  desktopRequest,
  integerWithin,
  parseBoundedNativeLabel,
  parseEnum,
  parseFlag,
  parseNativeMimeType,
  parseNonNegativeInteger,
  parseOpaqueId,
  parsePossiblyEmptyBoundedString,
} from './fields.ts';
import { MAX_ARTIFACT_PREVIEW_CHUNK_BYTES, MAX_ARTIFACT_PREVIEW_TEXT_CHARS } from './limits.ts';
import { parseEmbeddedMarkdownMedia } from './markdown-media.ts';
import { parseArtifactPreviewSheet } from './spreadsheet-preview.ts';
import { variantReader } from '../values/variant-reader.ts';

// What the viewers of the window show of a file. Its bytes travel apart, in chunks.

export class ArtifactPreviewServiceError extends Error {
  /**
   * satisfies checks the name against the shared list at compile time and keeps its literal type.
   */
  override readonly name = 'ArtifactPreviewServiceError' satisfies WindowErrorName;
  readonly code: 'unavailable' | 'capacity-exceeded' | 'missing' | 'changed' | 'open-failed';

  /**
   * The message is the same for every code, so callers must tell cases apart by code; options can
   * carry the cause.
   */
  constructor(code: ArtifactPreviewServiceError['code'], options?: ErrorOptions) {
    super('The artifact preview is unavailable.', options);
    this.code = code;
  }
}

const ARTIFACT_TEXT_LANGUAGES = ['json', 'markdown', 'plain', 'source', 'yaml'] as const;
const ARTIFACT_UNSUPPORTED_REASONS = [
  'html-requires-isolation',
  'invalid-content',
  'preview-too-large',
  'unsupported-format',
] as const;
export const MAX_ARTIFACT_PREVIEW_SLIDES = 100;

/**
 * Leaves 65,536 characters beyond the text maximum. The text field itself is not measured against
 * it, but sheets, slides, paragraphs and embedded media are.
 */
const MAX_CONTENT_JSON_CHARS = MAX_ARTIFACT_PREVIEW_TEXT_CHARS + 64 * 1024;

/**
 * Takes the maximum first and returns a reader of value and label, the shape that the field tables
 * expect.
 */
const openText = (most: number) => (value: unknown, label: string) =>
  parsePossiblyEmptyBoundedString(value, label, most);

const slideTitle = openText(1024);
const parseArtifactPreviewSlide = desktopRecord({
  number: integerWithin(1, Number.MAX_SAFE_INTEGER),
  // Null means no title and is kept apart from an empty one.
  title: (value, label) => (value === null ? null : slideTitle(value, label)),
  lines: desktopList('artifact slide', [0, 500], (line) => openText(4096)(line, 'artifact slide line')),
});

const truncated = parseFlag;
/**
 * The kind picks one of these field tables. The return type is a union over kind, which lets the
 * code below narrow to text.
 */
const readContent = variantReader(
  {
    binary: { media: (value, label) => parseEnum(value, ['image', 'pdf'], label) },
    text: {
      language: (value, label) => parseEnum(value, ARTIFACT_TEXT_LANGUAGES, label),
      /** Given when the text can be edited: the revision that a save must name. */
      revision: optional(parseOpaqueId),
      embeddedMedia: optional(parseEmbeddedMarkdownMedia),
      text: openText(MAX_ARTIFACT_PREVIEW_TEXT_CHARS),
      truncated,
    },
    spreadsheet: {
      sheets: desktopList('artifact spreadsheet', [1, 20], parseArtifactPreviewSheet),
      truncated,
    },
    presentation: {
      slides: desktopList(
        'artifact presentation',
        [1, MAX_ARTIFACT_PREVIEW_SLIDES],
        parseArtifactPreviewSlide,
      ),
      truncated,
    },
    document: {
      paragraphs: desktopList('artifact document', [0, 1000], (text) =>
        openText(8192)(text, 'artifact paragraph'),
      ),
      truncated,
    },
    unsupported: { reasonCode: (value, label) => parseEnum(value, ARTIFACT_UNSUPPORTED_REASONS, label) },
  },
  desktopRecord,
  () => new DesktopContractError('artifact preview kind is invalid'),
);
export type ArtifactPreviewContent = ReturnType<typeof readContent>;

/**
 * Adds the rules that no single field can check. Whole Markdown with revision "r1" passes; the
 * same revision on JSON, on cut text or beside embedded media is refused.
 */
export function parseArtifactPreviewContent(value: unknown): ArtifactPreviewContent {
  const content = readContent(value);
  if (content.kind !== 'text') return content;
  const markdown = content.language === 'markdown';
  if (content.embeddedMedia && !markdown) throw new DesktopContractError('Invalid embedded Markdown media');
  // A revision marks the text as editable, and saving a cut text would lose the rest of the file.
  if (content.revision !== undefined && (!markdown || content.truncated || content.embeddedMedia)) {
    throw new DesktopContractError('Only whole Markdown text can be edited');
  }
  return content;
}

export const parseArtifactPreviewHandle = desktopRequest({
  previewHandleId: parseOpaqueId,
  displayName: (value, label) => parseBoundedNativeLabel(value, label, 255),
  mimeType: parseNativeMimeType,
  byteSize: parseNonNegativeInteger,
  content: (value) => {
    // The text has a bound of its own; as JSON its quotes and line breaks would count twice.
    const measured = isPlainRecord(value) ? { ...value, text: undefined } : value;
    // Measured before parsing, so oversized content is refused before its lists are walked. The
    // original value is parsed afterwards, since the copy has lost its text.
    assertJsonBound(measured, MAX_CONTENT_JSON_CHARS, 'Artifact preview content');
    return parseArtifactPreviewContent(value);
  },
});
export type ArtifactPreviewHandle = ReturnType<typeof parseArtifactPreviewHandle>;

export const parseArtifactPreviewChunk = desktopRequest({
  previewHandleId: parseOpaqueId,
  offset: parseNonNegativeInteger,
  bytes: (value) => {
    // There is no lower limit, so an empty chunk passes.
    if (!(value instanceof Uint8Array) || value.byteLength > MAX_ARTIFACT_PREVIEW_CHUNK_BYTES) {
      throw new DesktopContractError('Artifact preview chunk is invalid');
    }
    // Copies the bytes, so later writes to the sender's array do not reach the chunk.
    return new Uint8Array(value);
  },
  eof: parseFlag,
});
export type ArtifactPreviewChunk = ReturnType<typeof parseArtifactPreviewChunk>;

/** The file as it was saved: the next save names this revision. */
export const parseSavedArtifactText = desktopRequest({ revision: parseOpaqueId });
