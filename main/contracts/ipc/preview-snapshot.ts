/*
 * Reads what is told of an interactive preview: its snapshot, the session that a request names,
 * and a still picture. A snapshot needs a phase and a sequence, while its other fields may be
 * absent. Its view is checked by the reader that also serves the requests, so both keep the same
 * limits.
 */
import { optional } from '../values/record-reader.ts';
import {
  DesktopContractError,
  desktopRecord,
  desktopRequest,
  parseBoundedString,
  parseEnum,
  parseNonNegativeInteger,
  parseOpaqueId,
} from './fields.ts';
import { parseReasonCode } from './moments.ts';
import { parseHtmlPreviewView, parseHtmlPreviewZoom } from './previews.ts';

export const PREVIEW_PHASES = [
  'idle',
  'starting',
  'running',
  'unresponsive',
  'crashed',
  'closing',
  'closed',
  'error',
] as const;

/** The interactive preview as the window sees it. */
export const parsePreviewSnapshot = desktopRequest({
  phase: (value) => parseEnum(value, PREVIEW_PHASES, 'preview phase'),
  sequence: (value) => parseNonNegativeInteger(value, 'preview sequence'),
  previewSessionId: optional((value) => parseOpaqueId(value, 'previewSessionId')),
  reasonCode: optional(parseReasonCode),
  zoomFactor: optional(parseHtmlPreviewZoom),
  view: optional(parseHtmlPreviewView),
  /** The first problem that the preview met with its resources. */
  resourceIssue: optional((value) => parseBoundedString(value, 'resourceIssue', 128)),
});
export type PreviewSnapshot = ReturnType<typeof parsePreviewSnapshot>;

export const parsePreviewSession = desktopRequest({ previewSessionId: parseOpaqueId });

/**
 * Counts characters, not bytes: base64 writes 3 bytes as 4 characters, so this allows a picture of
 * about 525,000 bytes.
 */
const MAX_PICTURE_LENGTH = 700_000;
const readPicture = desktopRecord({
  jpegBase64: (value) => {
    const text = parseBoundedString(value, 'preview capture', MAX_PICTURE_LENGTH);
    // The standard base64 alphabet with at most two `=` at the end. A `data:` prefix fails on its
    // colon.
    if (!/^[A-Za-z0-9+/]+={0,2}$/.test(text)) throw new DesktopContractError('Invalid preview capture');
    return text;
  },
});
export type PreviewCapture = ReturnType<typeof readPicture>;

/** A still picture of the preview; null when there is none to give. */
export function parsePreviewCapture(value: unknown): PreviewCapture | null {
  // Null is answered before the record reader runs; undefined does not count as "none" and goes on
  // to that reader.
  return value === null ? null : readPicture(value);
}
