/*
 * Two readers of text fields that bound the length at 64 first, then test the form, and hand back
 * text.
 */
import { DesktopContractError, parseBoundedString } from './fields.ts';

/**
 * Lower-case runs joined by single dots or hyphens: `a.b-1` passes, `a..b` and `-a` do not.
 */
const REASON_CODE = /^[a-z0-9]+(?:[.-][a-z0-9]+)*$/;

export function parseReasonCode(value: unknown): string {
  const code = parseBoundedString(value, 'reasonCode', 64);
  if (!REASON_CODE.test(code)) throw new DesktopContractError('reasonCode must be a machine-readable code');
  return code;
}

export function parseEnteredAt(value: unknown): string {
  const time = parseBoundedString(value, 'enteredAt', 64);
  if (Number.isNaN(Date.parse(time))) throw new DesktopContractError('enteredAt must be an ISO timestamp');
  return time;
}
