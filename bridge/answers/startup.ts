/*
 * Checks an unknown value into a startup snapshot. The parsers for the reason code and the time
 * first take a bounded string, then throw a contract error if its form is wrong.
 */
import { STARTUP_PHASES, type StartupSnapshot } from '../../main/contracts/desktop/startup.ts';
import {
  DesktopContractError,
  desktopRequest,
  parseBoundedString,
  parseEnum,
} from '../../main/ipc/records/fields.ts';
import { parseNonNegativeInteger } from '../../main/ipc/records/fields.ts';
import { optional } from '../../main/ipc/records/contract.ts';

/**
 * Groups of lower-case letters and digits, joined by single dots or hyphens: 'engine.start-failed'
 * passes, while 'Engine', 'a..b' and '-a' do not.
 */
const REASON_CODE = /^[a-z0-9]+(?:[.-][a-z0-9]+)*$/;

export function parseReasonCode(value: unknown): string {
  const code = parseBoundedString(value, 'reasonCode', 64);
  if (!REASON_CODE.test(code)) throw new DesktopContractError('reasonCode must be a machine-readable code');
  return code;
}

/**
 * Date.parse serves as a test only; the text itself is returned, not a date made from it.
 */
export function parseEnteredAt(value: unknown): string {
  const time = parseBoundedString(value, 'enteredAt', 64);
  if (Number.isNaN(Date.parse(time))) throw new DesktopContractError('enteredAt must be an ISO timestamp');
  return time;
}

export const parseStartupSnapshot: (value: unknown) => StartupSnapshot = desktopRequest({
  phase: (value) => parseEnum(value, STARTUP_PHASES, 'startup phase'),
  sequence: (value) => parseNonNegativeInteger(value, 'startup sequence'),
  enteredAt: parseEnteredAt,
  reasonCode: optional(parseReasonCode),
});
