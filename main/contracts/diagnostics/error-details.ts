import { containsCredentialLikeValue } from '../safety/credentials.ts';
import { capitalized } from '../values/text.ts';
import { redactDiagnosticErrorText } from './error-text.ts';
import type { DiagnosticValue } from './events.ts';

const PREFIXES = ['error', 'cause1', 'cause2', 'cause3'] as const;
const DETAILS = [
  'upstreamStatus',
  'databaseCode',
  'responseIssue',
  'providerErrorCode',
  'providerCode',
  'providerRequestId',
  'providerStage',
  'cfRay',
] as const;
const MAX_REASONS = 8;
const MAX_STACK_LENGTH = 16_384;
const STACK_LINES = 12;
const MAX_LOCATIONS = 6;
const MAX_LOCATIONS_LENGTH = 512;
const SOURCE_LOCATION = /[/\\]([\w.-]+\.(?:ts|tsx|mts|cts|js|jsx|mjs|cjs):\d+:\d+)\)?\s*$/;

export type ErrorDetails = Readonly<Record<string, DiagnosticValue>>;
type Fields = Readonly<Record<string, unknown>>;

export const UNREADABLE_ERROR: ErrorDetails = Object.freeze({
  errorName: 'unreadable-error',
  errorCode: 'unknown',
});

/** A failure and up to three causes as flat, bounded attributes. An exotic value may throw here. */
export function readErrorDetails(error: unknown): ErrorDetails {
  const details: Record<string, DiagnosticValue> = {};
  const visited = new Set<unknown>();
  let current = error;
  for (const prefix of PREFIXES) {
    if (current === null || current === undefined || visited.has(current)) break;
    visited.add(current);
    if (!isObject(current)) {
      details[`${prefix}Code`] = 'unknown';
      details[`${prefix}Name`] = 'unknown';
      if (typeof current === 'string') details[`${prefix}Message`] = redactDiagnosticErrorText(current);
      break;
    }
    for (const [name, value] of describeLevel(current)) {
      if (value !== null) details[nameAt(prefix, name)] = value;
    }
    current = current['cause'];
  }
  return details;
}

function safeToken(value: unknown): string | null {
  if (typeof value !== 'string' || !/^[\w.:-]{1,96}$/.test(value)) return null;
  return containsCredentialLikeValue(value) ? null : value;
}

export function isObject(value: unknown): value is Fields {
  return typeof value === 'object' && value !== null;
}

function describeLevel(level: Fields): readonly (readonly [string, DiagnosticValue])[] {
  const diagnostics = isObject(level['diagnostics']) ? level['diagnostics'] : null;
  const source = diagnostics ?? level;
  const response = isObject(level['response']) ? level['response'] : {};
  const data = isObject(level['data']) ? level['data'] : {};
  return [
    ['errorCode', safeIdentifier(level['code'] ?? level['_tag']) ?? 'unknown'],
    ['errorName', safeIdentifier(level['name'] ?? level['_tag']) ?? 'error'],
    ['errorStatus', httpStatus(level['status'] ?? response['status'])],
    ...DETAILS.map(
      (key) => [key, key === 'upstreamStatus' ? httpStatus(source[key]) : safeToken(source[key])] as const,
    ),
    ['providerErrorReasons', reasons(diagnostics?.['providerErrorReasons'])],
    ['providerErrorDescription', redacted(diagnostics?.['providerErrorDescription'])],
    ['errorCorrelationId', safeToken(level['correlationId'])],
    ['errorMessage', redacted(level['message'] ?? data['message'])],
    ['errorLocations', locations(level['stack'] ?? data['stack'])],
  ];
}

/** "errorCode" of a cause is "cause1Code", and "upstreamStatus" is "cause1UpstreamStatus". */
function nameAt(prefix: (typeof PREFIXES)[number], name: string): string {
  if (prefix === 'error') return name;
  const rest = name.startsWith('error') ? name.slice('error'.length) : name;
  return prefix + capitalized(rest);
}

function safeIdentifier(value: unknown): string | null {
  if (typeof value !== 'string' || !/^[\w.-]{1,80}$/.test(value)) return null;
  return containsCredentialLikeValue(value) ? null : value.toLowerCase();
}

function httpStatus(value: unknown): number | null {
  return Number.isInteger(value) && (value as number) >= 100 && (value as number) <= 599
    ? (value as number)
    : null;
}

function redacted(value: unknown): string | null {
  return typeof value === 'string' ? redactDiagnosticErrorText(value) : null;
}

function reasons(value: unknown): string | null {
  if (!Array.isArray(value)) return null;
  const tokens = value.map(safeToken).filter((token) => token !== null);
  return tokens.length === 0 ? null : tokens.slice(0, MAX_REASONS).join(', ');
}

function locations(stack: unknown): string | null {
  if (typeof stack !== 'string') return null;
  const lines = stack
    .slice(0, MAX_STACK_LENGTH)
    .split('\n')
    .slice(1, 1 + STACK_LINES);
  const places = lines.flatMap((line) => SOURCE_LOCATION.exec(line)?.[1] ?? []);
  return places.length === 0
    ? null
    : places.slice(0, MAX_LOCATIONS).join('; ').slice(0, MAX_LOCATIONS_LENGTH);
}

/** For whoever must report a failure and cannot fail at that. */
export function safeErrorDetails(error: unknown): ErrorDetails {
  try {
    return readErrorDetails(error);
  } catch {
    return UNREADABLE_ERROR;
  }
}
