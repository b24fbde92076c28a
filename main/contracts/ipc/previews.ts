/*
 * Reads the messages about interactive previews and about artifacts that are shown, read in chunks
 * or saved. The requests are put together from field readers, and those that place a preview share
 * one reader of bounds. Bad requests and views throw, while bad metrics of a page give null. Zoom
 * and measures both rest on `isWithin`, so a change there reaches views, snapshots and metrics
 * alike.
 */
import type { WindowErrorName } from './error-names.ts';
import { isPlainRecord, isWholeNumberWithin } from '../values/records.ts';
import { OpaqueAttachmentHandleIdSchema } from '../harness/identifiers.ts';
import { optional } from '../values/record-reader.ts';
import {
  DesktopContractError,
  desktopRecord,
  desktopRequest,
  harnessField,
  parseInteger,
  parseNonNegativeInteger,
  parseOpaqueId,
  parsePossiblyEmptyBoundedString,
} from './fields.ts';
import { MAX_ARTIFACT_PREVIEW_CHUNK_BYTES, MAX_ARTIFACT_PREVIEW_TEXT_CHARS } from './limits.ts';

/**
 * Small but above 0, so a zoom that passed can be divided by. As a power of two it has an exact
 * floating-point value.
 */
export const MIN_HTML_PREVIEW_ZOOM = 1 / 65_536;
export const MAX_HTML_PREVIEW_ZOOM = 4;
/**
 * The upper limit for width, height, scroll position and gutter alike; the limit itself still
 * passes.
 */
export const MAX_MEASURE = 32_768;
export const HTML_PREVIEW_SCHEME = 'ostrel-preview';

export class PreviewUnavailableError extends Error {
  /**
   * `satisfies` makes the compiler check that the name is a known window error name, yet keeps the
   * literal type.
   */
  override readonly name = 'PreviewUnavailableError' satisfies WindowErrorName;
  readonly code = 'preview-unavailable';

  constructor(options?: ErrorOptions) {
    super('Interactive preview content is not available', options);
  }
}

/** How the window wants an interactive preview shown. */
export interface HtmlPreviewView {
  /** A view counts only when its number is above that of the view shown. */
  readonly sequence: number;
  readonly visible: boolean;
  readonly zoom: 'fit' | number;
  readonly pan: boolean;
  readonly resetScroll: boolean;
  readonly focus?: boolean;
}

/**
 * With sequence 0 it gives way to a view numbered 1 or higher.
 */
export const DEFAULT_HTML_PREVIEW_VIEW: HtmlPreviewView = {
  sequence: 0,
  visible: true,
  zoom: 'fit',
  pan: false,
  resetScroll: false,
};

/**
 * `focus` is optional and missing from the default view, so it is added by hand. Another optional
 * field would need the same, or `parseHtmlPreviewView` would refuse it.
 */
const VIEW_KEYS: ReadonlySet<string> = new Set([...Object.keys(DEFAULT_HTML_PREVIEW_VIEW), 'focus']);

export function parseHtmlPreviewView(value: unknown): HtmlPreviewView {
  // This finds only unknown keys. An empty record gets past it and then fails on the type of
  // `sequence`.
  if (isPlainRecord(value) && Object.keys(value).every((key) => VIEW_KEYS.has(key))) {
    const { sequence, visible, zoom, pan, resetScroll, focus } = value;
    if (
      isWholeNumberWithin(sequence, 0, Number.MAX_SAFE_INTEGER) &&
      typeof visible === 'boolean' &&
      (zoom === 'fit' || isPreviewZoom(zoom)) &&
      typeof pan === 'boolean' &&
      typeof resetScroll === 'boolean' &&
      (focus === undefined || typeof focus === 'boolean')
    ) {
      // An absent `focus` stays absent: spreading `false` adds nothing, so no key with an
      // undefined value appears.
      return { sequence, visible, zoom, pan, resetScroll, ...(focus !== undefined && { focus }) };
    }
  }
  throw new Error('Invalid preview view');
}

export function parseHtmlPreviewZoom(value: unknown): number {
  if (!isPreviewZoom(value)) throw new DesktopContractError('Invalid preview zoom');
  return value;
}

/** What a previewed document reports of its size and scroll position. */
export interface HtmlPreviewMetrics {
  readonly width: number;
  readonly height: number;
  readonly left: number;
  readonly top: number;
  readonly mediaIssue?: 'preview-media-decode';
  /** The page names something from elsewhere that it may not load. */
  readonly incomplete?: true;
  /** The width that the vertical scroll bar takes. */
  readonly gutter?: number;
  /** A canvas of fixed size, a document of fixed width, or any other. */
  readonly mode: 'fixed' | 'long' | 'regular';
}

/** The document is untrusted: anything but good measures counts as none. */
export function parseHtmlPreviewMetrics(value: unknown): HtmlPreviewMetrics | null {
  if (!isPlainRecord(value)) return null;
  const { width, height, left, top, mediaIssue, incomplete, gutter, mode } = value;
  if (!isMeasure(width) || !isMeasure(height) || !isMeasure(left) || !isMeasure(top)) return null;
  // A number out of range spoils the whole report, so `gutter: -1` gives null. A gutter of another
  // type, such as the text `15`, is merely left out below.
  if (typeof gutter === 'number' && !isMeasure(gutter)) return null;
  if (mode !== 'fixed' && mode !== 'long' && mode !== 'regular') return null;
  // Copies known fields only. `mediaIssue` and `incomplete` survive at their one accepted value
  // and are otherwise dropped without refusing the measures.
  return {
    width,
    height,
    left,
    top,
    ...(mediaIssue === 'preview-media-decode' && { mediaIssue }),
    ...(incomplete === true && { incomplete }),
    ...(typeof gutter === 'number' && { gutter }),
    mode,
  };
}

/**
 * Both ends are included and fractions pass. NaN needs no test of its own, since its comparisons
 * are false, and an infinite value fails against a finite limit.
 */
function isWithin(value: unknown, least: number, most: number): value is number {
  return typeof value === 'number' && value >= least && value <= most;
}

function isPreviewZoom(value: unknown): value is number {
  return isWithin(value, MIN_HTML_PREVIEW_ZOOM, MAX_HTML_PREVIEW_ZOOM);
}

function isMeasure(value: unknown): value is number {
  return isWithin(value, 0, MAX_MEASURE);
}

const readBounds = desktopRecord({
  x: (value) => parseInteger(value, 'bounds.x'),
  y: (value) => parseInteger(value, 'bounds.y'),
  width: (value) => parseInteger(value, 'bounds.width'),
  height: (value) => parseInteger(value, 'bounds.height'),
});
export type PreviewBounds = ReturnType<typeof readBounds>;

/**
 * Works in two steps: `readBounds` makes sure of four whole numbers, then their ranges are
 * compared. It serves as a field reader in the requests below.
 */
export function parsePreviewBounds(value: unknown): PreviewBounds {
  const bounds = readBounds(value);
  // The corner may lie at 0, but each side must be at least 1, so an area without size is refused.
  if (bounds.x < 0 || bounds.y < 0 || bounds.width < 1 || bounds.height < 1) {
    throw new DesktopContractError('Preview bounds must be positive and within window content');
  }
  return bounds;
}

export const parseRunPreviewRequest = desktopRequest({
  previewId: parseOpaqueId,
  bounds: parsePreviewBounds,
  /** Given to refresh a preview in its place. */
  previewSessionId: optional(parseOpaqueId),
});
export const parseSetPreviewBoundsRequest = desktopRequest({
  previewSessionId: parseOpaqueId,
  bounds: parsePreviewBounds,
});
export const parseSetPreviewViewRequest = desktopRequest({
  previewSessionId: parseOpaqueId,
  bounds: parsePreviewBounds,
  view: parseHtmlPreviewView,
});
export const parseClosePreviewRequest = desktopRequest({ previewSessionId: parseOpaqueId });

export const parsePrepareArtifactPreviewRequest = desktopRequest({
  attachmentHandleId: harnessField(OpaqueAttachmentHandleIdSchema),
});

function parseChunkLength(value: unknown): number {
  const length = parseNonNegativeInteger(value, 'artifact preview chunk length');
  // The integer reader lets 0 through, so the lower limit is tested here: a chunk must hold at
  // least one byte.
  if (length < 1 || length > MAX_ARTIFACT_PREVIEW_CHUNK_BYTES) {
    throw new DesktopContractError('Artifact preview chunk length exceeds its bound');
  }
  return length;
}

export const parseReadArtifactPreviewChunkRequest = desktopRequest({
  length: parseChunkLength,
  previewHandleId: parseOpaqueId,
  // Not compared with the size of an artifact, which this reader does not know.
  offset: (value) => parseNonNegativeInteger(value, 'artifact preview chunk offset'),
});

/** Closing an artifact, opening it in its application and showing it in its folder name it alike. */
export const parseCloseArtifactPreviewRequest = desktopRequest({ previewHandleId: parseOpaqueId });
/**
 * The same function under another name, not a copy. A field that just one of these actions needs
 * would first require a reader of its own.
 */
export const parseOpenArtifactExternallyRequest = parseCloseArtifactPreviewRequest;
export const parseRevealArtifactInFolderRequest = parseCloseArtifactPreviewRequest;

export const parseSaveArtifactTextRequest = desktopRequest({
  previewHandleId: parseOpaqueId,
  /** The revision of the text that the member edited. */
  expectedRevision: parseOpaqueId,
  // Empty text is allowed, so a member can clear an artifact.
  text: (value) => parsePossiblyEmptyBoundedString(value, 'artifact text', MAX_ARTIFACT_PREVIEW_TEXT_CHARS),
});
