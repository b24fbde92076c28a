/*
 * Turns any thrown value into flat attributes for a diagnostic event. An object with the name
 * APIError is taken apart here: status, request ids, gateway details from the headers and what the
 * response body says about the error. Any other value goes to readErrorDetails. Provider codes and
 * ids must match a narrow pattern and messages pass through explanation, so a raw body is never
 * copied. What has no value is dropped at the end.
 */
import { modelGatewayFailureDetails } from '../../contracts/harness/model-failure-classification.ts';
import {
  isObject,
  readErrorDetails,
  UNREADABLE_ERROR,
  type ErrorDetails,
} from '../../contracts/diagnostics/error-details.ts';
import { explanation, redactDiagnosticErrorText } from '../../contracts/diagnostics/error-text.ts';
import type { DiagnosticValue } from '../../contracts/diagnostics/events.ts';
import { parseJson } from '../../contracts/values/json.ts';
import { isPlainRecord, type PlainRecord } from '../../contracts/values/records.ts';

/**
 * Counted in characters of the string. A longer body is not parsed at all and is told only by its
 * state, 'oversized'.
 */
const MAX_BODY_LENGTH = 8192;
const MAX_HEADERS = 64;

/**
 * The names are in lower case because the lookup lowers the header's name first. Two of them share
 * providerRequestId; if both are present and valid, the later header wins.
 */
const REQUEST_ID_HEADERS: ReadonlyMap<string, string> = new Map([
  ['x-ostrel-gateway-request-id', 'gatewayRequestId'],
  ['x-request-id', 'providerRequestId'],
  ['request-id', 'providerRequestId'],
  ['cf-ray', 'cfRay'],
]);

/** Any failure as attributes for a diagnostic event. It never throws. */
export function diagnosticErrorDetails(error: unknown): ErrorDetails {
  try {
    // Null means "not a provider error" and leads on to the general reader. A provider error that
    // could not be read comes back as UNREADABLE_ERROR and is not tried again.
    return providerErrorDetails(error) ?? readErrorDetails(error);
  } catch {
    return UNREADABLE_ERROR;
  }
}

/** What a model provider refused, as the agent engine reports it; null for any other failure. */
function providerErrorDetails(error: unknown): ErrorDetails | null {
  if (!isObject(error) || Array.isArray(error)) return null;
  // Reading a property can itself throw, for instance from a getter, so even the look at the name
  // is inside the try.
  try {
    return error['name'] === 'APIError' ? readProviderError(error['data']) : null;
  } catch {
    return UNREADABLE_ERROR;
  }
}

function readProviderError(data: unknown): ErrorDetails {
  const known = { errorName: 'APIError', errorCode: 'unknown' };
  if (!isObject(data)) return known;
  const headers = textHeaders(data['responseHeaders']);
  const { state, body } = readBody(data['responseBody']);
  // The order counts, as a later spread replaces an equal key of an earlier one: the defaults in
  // known come first for that reason. The message that stands beside the body is used only when
  // there is no body; an oversized or malformed one is told by its state.
  return withoutNulls({
    ...known,
    httpStatus: isRefusal(data['statusCode']) ? data['statusCode'] : null,
    retryable: typeof data['isRetryable'] === 'boolean' ? data['isRetryable'] : null,
    ...requestIds(headers),
    ...modelGatewayFailureDetails(Object.fromEntries(headers)),
    providerBodyState: state,
    ...describeBody(body),
    ...(state === 'absent' && { providerErrorMessage: explanation(data['message']) }),
  });
}

function readBody(body: unknown): { readonly state: string; readonly body: PlainRecord | null } {
  if (typeof body !== 'string' || body === '') return { state: 'absent', body: null };
  if (body.length > MAX_BODY_LENGTH) return { state: 'oversized', body: null };
  const parsed = parseJson(body);
  return isPlainRecord(parsed) ? { state: 'parsed', body: parsed } : { state: 'malformed', body: null };
}

function describeBody(body: PlainRecord | null): Readonly<Record<string, string | null>> {
  if (!body) return {};
  const { error } = body;
  // The error may be an object or a bare string. {"error":{"message":"a"}} is asked for "a" first,
  // {"error":"b"} for "b", and {"message":"c"} falls back to the message of the body itself.
  const described = isPlainRecord(error) ? error : {};
  return {
    providerErrorCode: providerToken(described['code']),
    providerErrorType: providerToken(described['type'] ?? described['status']),
    providerErrorMessage:
      explanation(described['message']) ?? explanation(typeof error === 'string' ? error : body['message']),
  };
}

function requestIds(headers: readonly (readonly [string, string])[]): Readonly<Record<string, string>> {
  return Object.fromEntries(
    headers.flatMap(([name, value]) => {
      // HTTP header names do not depend on case. A value that is not 8 to 96 letters, digits, "_"
      // or "-" is left out, not shortened.
      const key = REQUEST_ID_HEADERS.get(name.toLowerCase());
      return key !== undefined && /^[\w-]{8,96}$/.test(value) ? [[key, value] as const] : [];
    }),
  );
}

function textHeaders(headers: unknown): readonly (readonly [string, string])[] {
  if (!isObject(headers)) return [];
  return Object.entries(headers)
    .slice(0, MAX_HEADERS)
    .filter((header): header is [string, string] => typeof header[1] === 'string');
}

function providerToken(value: unknown): string | null {
  // Some providers send numbers as codes: 429 becomes "429" and then has to match the same pattern
  // as text.
  const text = Number.isSafeInteger(value) ? String(value) : value;
  if (typeof text !== 'string' || !/^[\w.-]{1,96}$/.test(text)) return null;
  // A token that redaction would change is dropped whole, since half a code would tell nothing.
  return redactDiagnosticErrorText(text) === text ? text : null;
}

function isRefusal(status: unknown): status is number {
  // Only 400 to 599 counts as a refusal; a status such as 200 is left out of the details.
  return typeof status === 'number' && Number.isInteger(status) && status >= 400 && status <= 599;
}

function withoutNulls(details: Readonly<Record<string, DiagnosticValue | undefined>>): ErrorDetails {
  // Removes null and undefined only. False stays, so retryable: false still reaches the event.
  return Object.fromEntries(
    Object.entries(details).filter(
      (entry): entry is [string, DiagnosticValue] => (entry[1] ?? null) !== null,
    ),
  );
}
