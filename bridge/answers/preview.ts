/*
 * Checks an unknown value into a preview snapshot: a phase from a fixed list, a sequence number
 * and three optional fields. The type is taken from the parser, so the two cannot drift apart.
 */
import { optional } from '../../main/ipc/records/contract.ts';
import {
  desktopRequest,
  parseBoundedString,
  parseEnum,
  parseNonNegativeInteger,
  parseOpaqueId,
} from '../../main/ipc/records/fields.ts';
import { parseReasonCode } from './startup.ts';

/**
 * `as const` keeps the literal strings in the type instead of widening them to string.
 */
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

export const parsePreviewSnapshot = desktopRequest({
  phase: (value) => parseEnum(value, PREVIEW_PHASES, 'preview phase'),
  sequence: (value) => parseNonNegativeInteger(value, 'preview sequence'),
  previewSessionId: optional((value) => parseOpaqueId(value, 'previewSessionId')),
  reasonCode: optional(parseReasonCode),
  resourceIssue: optional((value) => parseBoundedString(value, 'resourceIssue', 128)),
});
export type PreviewSnapshot = ReturnType<typeof parsePreviewSnapshot>;
