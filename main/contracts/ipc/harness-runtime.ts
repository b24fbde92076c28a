/*
 * Reads the snapshot that tells the window which phase the agent engine is in, since when and,
 * optionally, why. The phase names are a constant list that the reader checks against, and the
 * snapshot type is inferred from the reader, so the two cannot drift apart.
 */
import { optional } from '../values/record-reader.ts';
import { desktopRequest, parseEnum, parseNonNegativeInteger } from './fields.ts';
import { parseEnteredAt, parseReasonCode } from './moments.ts';

export const HARNESS_RUNTIME_PHASES = [
  'unconfigured',
  'starting',
  'ready',
  'degraded',
  'stopping',
  'stopped',
] as const;

/** The life of the agent engine as the window sees it. */
export const parseHarnessRuntimeSnapshot = desktopRequest({
  phase: (value) => parseEnum(value, HARNESS_RUNTIME_PHASES, 'harness runtime phase'),
  // Zero is allowed; negative numbers and fractions are not.
  sequence: (value) => parseNonNegativeInteger(value, 'harness runtime sequence'),
  enteredAt: parseEnteredAt,
  reasonCode: optional(parseReasonCode),
  executionPhase: optional((value) =>
    parseEnum(value, ['starting', 'ready', 'unavailable'], 'harness execution phase'),
  ),
});
export type HarnessRuntimeSnapshot = ReturnType<typeof parseHarnessRuntimeSnapshot>;
