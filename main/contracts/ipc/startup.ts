/*
 * Builds the reader that turns unknown data into a startup snapshot, field by field; the reason
 * code is the one field that may be left out.
 */
import { STARTUP_PHASES, type StartupSnapshot } from '../desktop/startup.ts';
import { optional } from '../values/record-reader.ts';
import { desktopRequest, parseEnum, parseNonNegativeInteger } from './fields.ts';
import { parseEnteredAt, parseReasonCode } from './moments.ts';

export const parseStartupSnapshot: (value: unknown) => StartupSnapshot = desktopRequest({
  phase: (value) => parseEnum(value, STARTUP_PHASES, 'startup phase'),
  sequence: (value) => parseNonNegativeInteger(value, 'startup sequence'),
  enteredAt: parseEnteredAt,
  reasonCode: optional(parseReasonCode),
});
