import { containsCredentialLikeValue } from '../safety/credentials.ts';
import { cutText, cutWhole } from '../values/text.ts';
import type { DiagnosticAttributes, DiagnosticValue } from './events.ts';
import { normalizeCode } from './identifiers.ts';

const MAX_ATTRIBUTES = 32;
const MAX_TEXT_LENGTH = 160;
const MAX_EXPLANATION_LENGTH = 512;
/** More of a text than this never shows, so no more is searched for secrets to cut out. */
const MAX_SEARCHED_TEXT_LENGTH = 4096;
const REDACTED = '[redacted]';

const SENSITIVE_KEY =
  /authorization|bearer|capability|cookie|credential|email|organization|password|path|prompt|response|secret|session|token|url|user/i;
const EXPLANATION_NAME = /^(?:error|providererror|cause[123])(?:message|locations)$/;
const LOCAL_PATH_OR_URL_VALUE =
  /\b(?:file|https?|wss?):\/\/|(?:^|[\s"'(])(?:[a-z]:[\\/]|\/(?:applications|home|opt|private|tmp|users|var|volumes)\b)/i;
const SECRET_VALUE =
  /bearer\s+[a-z0-9._~-]+|(?:access|auth|key|password|secret|token)[_-]?[a-z0-9]*\s*[=:]\s*[^\s&]+/gi;

/** The attributes of an event as they may be kept: few, short, and without what only looks like an identifier. */
export function sanitizeAttributes(attributes: DiagnosticAttributes): DiagnosticAttributes {
  const sanitized = new Map<string, DiagnosticValue>();
  for (const [key, value] of Object.entries(attributes).slice(0, MAX_ATTRIBUTES)) {
    const name = normalizeCode(key, 'attribute');
    sanitized.set(name, SENSITIVE_KEY.test(key) ? REDACTED : sanitizeValue(name, value));
  }
  return Object.fromEntries(sanitized);
}

function sanitizeValue(name: string, value: DiagnosticValue): DiagnosticValue {
  if (typeof value !== 'string') return value;
  return sanitizeString(value, EXPLANATION_NAME.test(name) ? MAX_EXPLANATION_LENGTH : MAX_TEXT_LENGTH);
}

export function sanitizeString(text: string, limit: number = MAX_TEXT_LENGTH): string {
  if (containsCredentialLikeValue(text) || LOCAL_PATH_OR_URL_VALUE.test(text)) return REDACTED;
  return cutText(cutWhole(text, MAX_SEARCHED_TEXT_LENGTH).replace(SECRET_VALUE, REDACTED), limit);
}
