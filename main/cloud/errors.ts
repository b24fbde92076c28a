import { containsCredentialLikeValue } from '../contracts/safety/credentials.ts';
import { cutWhole } from '../contracts/values/text.ts';
import type { Clock } from '../support/clock.ts';

export type CloudErrorCode =
  | 'unauthenticated'
  | 'permission_denied'
  | 'not_found'
  | 'conflict'
  | 'stale_revision'
  | 'rate_limited'
  | 'unavailable'
  | 'failed_precondition'
  | 'invalid_argument';

interface CloudErrorOptions {
  readonly cause?: unknown;
  readonly details?: unknown;
  readonly status?: number | null;
  readonly providerCode?: string | null;
  readonly retryAfterMilliseconds?: number | null;
  /** Set only where the transport proves that the request never left this computer. */
  readonly requestNotSent?: boolean;
  /** Any value of the backend may be passed; only a harmless identifier is kept. */
  readonly correlationId?: unknown;
}

const MESSAGE_LIMIT = 512;

/** The one failure of everything that goes to the backend. Callers branch on its fields and, for refusals, on its exact message. */
export class CloudSupabaseError extends Error {
  override readonly name: string = 'CloudSupabaseError';
  readonly details: unknown;
  readonly code: CloudErrorCode;
  readonly retryable: boolean;
  readonly status: number | null;
  /** The backend's own error code, such as "PGRST202" or "email_not_confirmed". */
  readonly providerCode: string | null;
  readonly retryAfterMilliseconds: number | null;
  readonly correlationId: string | null;
  readonly requestNotSent: boolean;

  constructor(code: CloudErrorCode, message: string, options: CloudErrorOptions = {}) {
    super(message, options.cause === undefined ? undefined : { cause: options.cause });
    this.details = options.details ?? null;
    this.code = code;
    this.retryable = code === 'rate_limited' || code === 'unavailable';
    this.status = options.status ?? null;
    this.providerCode = options.providerCode ?? null;
    this.retryAfterMilliseconds = options.retryAfterMilliseconds ?? null;
    this.correlationId = safeCorrelationId(options.correlationId);
    this.requestNotSent = options.requestNotSent ?? false;
  }
}

/** The backend answered more than is ever read at once; asked for less, it may still answer. */
export class ReplyTooLargeError extends CloudSupabaseError {
  constructor(message: string, options: Pick<CloudErrorOptions, 'status'>) {
    super('unavailable', message, options);
  }
}

function safeCorrelationId(value: unknown): string | null {
  if (typeof value !== 'string' || !/^[A-Za-z0-9_.:-]{1,96}$/.test(value)) return null;
  return containsCredentialLikeValue(value) ? null : value;
}

/** Decides before the HTTP status: the backend answers a refusal of the database with a status that tells less. */
const postgresCodeMap: ReadonlyMap<string, CloudErrorCode> = new Map([
  ['22023', 'invalid_argument'],
  ['23503', 'failed_precondition'],
  ['23505', 'conflict'],
  ['23514', 'failed_precondition'],
  ['40001', 'stale_revision'],
  ['PT409', 'stale_revision'],
  ['PT403', 'permission_denied'],
  ['42501', 'permission_denied'],
  ['P0002', 'not_found'],
  ['PGRST116', 'not_found'],
]);

const statusCodeMap: ReadonlyMap<number, CloudErrorCode> = new Map([
  [401, 'unauthenticated'],
  [403, 'permission_denied'],
  [404, 'not_found'],
  [409, 'conflict'],
  [429, 'rate_limited'],
]);

interface ErrorReply {
  readonly retryAfter?: string | null;
  readonly correlationId?: string | null;
  readonly now?: Clock;
}

/** Turns a refused reply into the one cloud error. `payload` is the error body, or an empty record when it was unreadable. */
export function mapCloudError(
  httpStatus: number,
  payload: Readonly<Record<string, unknown>>,
  fallback: string,
  reply: ErrorReply = {},
): CloudSupabaseError {
  const status = refusalStatus(httpStatus, payload);
  const { code: backendCode, error_code: errorCode, details, message } = payload;
  const databaseCode = typeof backendCode === 'string' ? backendCode : null;
  const code =
    postgresCodeMap.get(databaseCode ?? '') ??
    statusCodeMap.get(status) ??
    (status >= 500 ? 'unavailable' : 'failed_precondition');
  return new CloudSupabaseError(code, safeMessage(message, fallback), {
    status,
    details,
    correlationId: reply.correlationId,
    retryAfterMilliseconds: parseRetryAfter(reply.retryAfter, reply.now),
    providerCode: typeof errorCode === 'string' ? errorCode : databaseCode,
    ...(databaseCode === null ? {} : { cause: { name: 'PostgrestError', code: databaseCode } }),
  });
}

/** True for the codes of the sign-in service, which alone can end a session. The data service writes its own in capitals. */
export function isSignInRefusalCode(code: unknown): code is string {
  return typeof code === 'string' && /^[a-z]+(?:_[a-z]+)+$/.test(code);
}

/** The hosted storage refuses with 400 whatever the reason, and names the real status in its body. */
export function refusalStatus(httpStatus: number, { statusCode }: Readonly<Record<string, unknown>>): number {
  const real = typeof statusCode === 'string' || typeof statusCode === 'number' ? String(statusCode) : '';
  return httpStatus === 400 && /^[45]\d\d$/.test(real) ? Number(real) : httpStatus;
}

/** A backend message as one bounded line. Otherwise it stays as it is, since refusals are told apart by it. */
function safeMessage(value: unknown, fallback: string): string {
  if (typeof value !== 'string') return fallback;
  const line = value.replace(/[\r\n\t]+/g, ' ').trim();
  return line === '' ? fallback : cutWhole(line, MESSAGE_LIMIT);
}

/** Reads a "retry-after" header, seconds or an HTTP date, as milliseconds from now. */
export function parseRetryAfter(header: string | null | undefined, now: Clock = Date.now): number | null {
  const text = header?.trim() ?? '';
  const wait = /^\d+$/.test(text) ? Number(text) * 1000 : Math.max(0, parseHttpDate(text) - now());
  return Number.isSafeInteger(wait) ? wait : null;
}

const MAX_PAUSE_MS = 300_000;

/** How long the backend asked to be left alone. "Come back tomorrow" is a mistake of some gateway, and never followed. */
export function requestedPause(error: unknown): number | null {
  if (!(error instanceof CloudSupabaseError) || !error.retryable) return null;
  return error.retryAfterMilliseconds && Math.min(error.retryAfterMilliseconds, MAX_PAUSE_MS);
}

function parseHttpDate(text: string): number {
  return /^[A-Za-z]{3}, \d{2} [A-Za-z]{3} \d{4} \d{2}:\d{2}:\d{2} GMT$/.test(text) ? Date.parse(text) : NaN;
}

/** True when the backend was out of reach: saved data may serve instead, and the work may be tried later. */
export function isCloudTransportUnavailable(error: unknown): boolean {
  if (!(error instanceof CloudSupabaseError) || error.code !== 'unavailable') return false;
  return (error.status ?? 0) >= 500 || isLostConnection(error.cause);
}

// The HTTP client's forms for an exchange that failed and for a reply that broke off.
const LOST_CONNECTION = ['fetch failed', 'terminated'];

function isLostConnection(error: unknown): boolean {
  return error instanceof TypeError && LOST_CONNECTION.includes(error.message);
}
